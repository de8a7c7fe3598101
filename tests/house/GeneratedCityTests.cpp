#include "game/generator/CityGen.h"
#include "game/generator/ManageGenerate.h"
#include "game/generator/streets/traffic/WaypointTraffic.h"
#include "tests/game/world/TestWorld.h"

#include <gtest/gtest.h>

namespace game {

// Nobody sends the city: the server and its guests build it, whenever they come.
TEST(GeneratedCity, IsTheSameForAllFriends) {
    TestWorld world;
    TestPeer& first = world.Join(1);
    TestPeer& late = world.Join(2);
    TestPeer& elsewhere = world.Join(3, "Beta");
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

}  // namespace game
