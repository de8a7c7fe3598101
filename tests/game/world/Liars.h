#pragma once

#include "tests/game/world/TestWorld.h"

#include <gtest/gtest.h>

// The client that lies on purpose. It is account 2 in "Alpha", beside account 1; account 3 is in "Beta".
namespace game {

struct Known {
    uint32_t Neighbour, Foreigner;
};

struct Lie {
    const char* What;
    std::function<void(BarePlayer& liar, const Known& known)> Tell;
    bool IsClosed = false;  // for it
    bool IsIn = true;
    float Seconds = 0.5f;  // until it must have done no harm
};

// Each is told by a new client. What `stateOf` says of each player on the server is to stay as it is. `prepare` runs there
// before.
inline void ExpectHarmless(std::span<const Lie> lies, const std::function<std::string(int id)>& stateOf,
                           const std::function<void()>& prepare = {}) {
    const LogCapture log;
    TestWorld world;
    TestPeer &neighbour = world.Join(1), &foreigner = world.Join(3, "Beta");
    for (TestPeer* peer : {&neighbour, &foreigner})
        peer->Do([] { NetPlayer::OnMessage->Add([](NetPlayer&, const std::string& line) { ADD_FAILURE() << line; }); });
    const Known known = world.Server.Do([] { return Known{PlayerNumber(1).NetId(), PlayerNumber(3).NetId()}; });
    const auto states = [&] {
        std::map<int, std::string> all;
        for (const auto& [id, player] : *NetPlayer::onlinePlayers) all[id] = stateOf(id);
        return all;
    };

    for (const Lie& lie : lies) {
        SCOPED_TRACE(lie.What);
        BarePlayer& liar = world.AddBare(lie.IsIn ? std::optional(Request{TokenOf(2), "Alpha"}) : std::nullopt);
        world.Run(0.3f);
        EXPECT_FALSE(liar.Objects.contains(known.Foreigner));
        if (prepare) world.Server.Do(prepare), world.Run(0.2f);
        auto expected = world.Server.Do(states);
        world.Den.Do([&] { lie.Tell(liar, known); });
        world.Run(lie.Seconds);
        EXPECT_EQ(liar.ClosedFor.has_value(), lie.IsClosed);
        if (lie.IsClosed) expected.erase(2);
        EXPECT_EQ(world.Server.Do(states), expected);
        EXPECT_EQ(world.Server.Do([] { return Stage::Current().FindAll<NetPlayer>().size(); }), expected.size());
        world.DismissBare();
    }
}

}  // namespace game
