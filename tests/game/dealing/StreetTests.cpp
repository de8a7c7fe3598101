#include "tests/game/dealing/TestDealers.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(Street, TakesFourAndTheFifthMeetsOthersInTheNextOne) {
    TestDealers street;
    std::vector<TestPeer*> peers;
    for (const char* name : {"Ann", "Ben", "Cem", "Dan", "Eve"}) {
        peers.push_back(&street.Join(name));
        street.Run(0.5f);
    }
    const auto countPlayers = [] { return Stage::Current().FindAll<PlayerController>().size(); };
    EXPECT_TRUE(street.RunUntil(5, [&] { return peers[0]->Do(countPlayers) == 4 && peers[4]->Do(countPlayers) == 1; }));
}

}  // namespace
}  // namespace game
