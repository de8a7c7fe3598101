/*
 * Checks that peers in one process keep their values, worlds, log signatures and scenes apart. A
 * Peer::Scope makes a peer the current one until its block ends, and the same calls are made
 * inside and outside it to compare what each side sees.
 */
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/entities/World.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(Peers, HaveValuesOfTheirOwnThatEndWithThem) {
    static PerPeer<std::shared_ptr<int>> value;
    const auto shared = std::make_shared<int>();
    {
        Peer guest("guest");
        {
            const Peer::Scope as(guest);
            *value = shared;
            World::CreateDefault();
        }
        EXPECT_FALSE(*value);
        EXPECT_FALSE(World::FindDefault());
        // One count is the local pointer, the other the guest's value, which outlives the scope
        // and goes with the guest.
        EXPECT_EQ(shared.use_count(), 2);
    }
    EXPECT_EQ(shared.use_count(), 1);
}

TEST(Peers, SignTheirLogLinesWhileThereAreSeveral) {
    const LogCapture log;
    {
        Peer server("server");
        const Peer::Scope as(server);
        Log::Information("listens");
    }
    Log::Information("alone");
    EXPECT_EQ(log.Lines().at(0).Text, "[server] listens");
    EXPECT_EQ(log.Lines().at(1).Text, "alone");
}

TEST(Peers, FindNothingOfEachOther) {
    Stage home;
    [[maybe_unused]] const Ref<BoxCollider> wall = home.Create("Wall").Add<BoxCollider>();
    // Asks on behalf of whichever peer is current when it is called.
    const auto rayHits = [] { return CastRay({0, 0, -5}, Forward).has_value(); };

    Peer guest("guest");
    {
        const Peer::Scope as(guest);
        // Declared after the scope, so it is destroyed while the guest is still current.
        Stage away;
        EXPECT_FALSE(away.Find("Wall"));
        EXPECT_FALSE(away.FindFirst<BoxCollider>());
        EXPECT_FALSE(rayHits());
#if CITY_CHECKS
        EXPECT_THROW(wall.Get(), std::logic_error);
        EXPECT_THROW(home.Frame(), std::logic_error);
#endif
    }
    // The same ray hits at home, so the miss above was due to the peer and not to the ray.
    EXPECT_TRUE(rayHits());
}

}  // namespace
}  // namespace engine
