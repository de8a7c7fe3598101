/*
 * Tests the generated city from the server's side and from the players'. Each lambda given to Do
 * runs as that peer, so Stage::Current() inside it is the stage of the server or of the player in
 * question. That is how the same question about fingerprints, cars or pedestrians gets a different
 * answer for each of them.
 */
#include "engine/navigation/NavMeshAgent.h"
#include "game/civilians/Pedestrian.h"
#include "game/generator/CityGen.h"
#include "game/generator/ManageGenerate.h"
#include "game/generator/streets/traffic/WaypointTraffic.h"
#include "tests/game/items/Fight.h"

#include <gtest/gtest.h>

namespace game {

// Nobody sends the city: the server and its guests build it, whenever they come.
TEST(GeneratedCity, IsTheSameForAllFriends) {
    TestWorld world;
    TestPeer& first = world.Join(1);
    TestPeer& late = world.Join(2);
    TestPeer& elsewhere = world.Join(3, "Beta");
    // Fingerprints of the cities on the stage of whoever runs it: two on the server, one for each
    // player.
    const auto fingerprints = [] {
        std::vector<uint64_t> found;
        for (const ManageGenerate* city : Stage::Current().FindAll<ManageGenerate>()) found.push_back(city->fingerprint);
        return found;
    };
    const std::vector<uint64_t> served = world.Server.Do(fingerprints);
    ASSERT_EQ(served.size(), 2);
    EXPECT_NE(served[0], served[1]);
    EXPECT_EQ(first.Do(fingerprints), std::vector{served[0]});
    EXPECT_EQ(late.Do(fingerprints), std::vector{served[0]});
    EXPECT_EQ(elsewhere.Do(fingerprints), std::vector{served[1]});
    // The server's two cities share one stage, so the second stands 1500 further along z, and its
    // player has it at that same place.
    EXPECT_EQ(elsewhere.Do([] { return Stage::Current().FindFirst<CityGen>()->Owner().Position(); }), Vec3(0, 0, 1500));
}

// Cars are scenery: each player has his own, and the server drives none.
TEST(GeneratedCity, HasCarsWhereSomebodyPlays) {
    TestWorld world;
    TestPeer& player = world.Join(1);
    world.Run(0.5f);
    const auto countCars = [] { return Stage::Current().FindFirst<WaypointTraffic>()->Cars().size(); };
    EXPECT_EQ(world.Server.Do(countCars), 0);
    EXPECT_GT(player.Do(countCars), 100);
}

// They are scenery, which the server knows nothing of.
TEST(GeneratedCity, HasPassersbyWhoCanBeShot) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    Ref<Pedestrian> victim;  // the player's own, as all that follows
    // Looks anew and keeps what it finds, so once the loop below ends, victim is set.
    const auto isThere = [&] { return static_cast<bool>(victim = Stage::Current().FindFirst<Pedestrian>()); };
    // Pedestrians do not come at once. The wait is given up after 30 seconds of the world's time.
    for (int seconds = 0; !me.Do(isThere); ++seconds) {
        ASSERT_LT(seconds, 30);
        world.Run(1);
    }
    // The weapon is handed out on the server, while the victim exists only with the player.
    world.Server.Do([] {
        ThingsOf(1).Restore(
            {.Slots = fmt::format("[[0,{},1,0.0],[1,{},12,0.0]]", StableHash("Revolver"), StableHash("Rounds"))});
        Put(1, Zero);
    });
    constexpr Vec3 Place{0, 0, 12};
    const int health = me.Do([&] { return victim->health; });
    me.Do([] { Devices().Press(MouseButton::Right); });
    // A victim that is gone counts as hit, and it is asked first because its health can no longer
    // be read then.
    const auto isHit = [&] { return !victim || victim->health < health; };
    // The first 120 frames are for taking aim, the button is then held for ten, and the rest
    // leaves time for the hit to arrive.
    for (int frame = 0; frame < 300 && !me.Do(isHit); ++frame) {
        me.Do([&] {
            // Repeated every frame, since the pedestrian would otherwise walk out of the line of
            // fire.
            victim->Owner().Get<NavMeshAgent>()->Warp(Me().Place()->Origin() + Place);
            if (frame == 120) Devices().Press(MouseButton::Left);
            if (frame == 130) Devices().Release(MouseButton::Left);
        });
        LookAt(world, me, Place + Up * 1.2f, /*frames=*/1);
    }
    EXPECT_TRUE(me.Do(isHit));
}

}  // namespace game
