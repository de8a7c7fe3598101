#include "city/traffic/route/TrafficNodeChoice.h"

#include "tests/city/graph/SmallRoads.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct Fork : testing::Test {
    EntityManager Entities;
    SmallRoads Roads{Entities};
    int Stem = Roads.Path({{0, 0, 0}, {100, 0, 0}});
    int Left = Roads.Path({{100, 0, 0}, {200, 0, 50}});
    int Right = Roads.Path({{100, 0, 0}, {200, 0, -50}});

    void SetUp() override {
        Roads.Build();
        Entities.Edit<TrafficNodeSettingsComponent>(Roads.EndLane(Left)).Weight = 1;
        Entities.Edit<TrafficNodeSettingsComponent>(Roads.EndLane(Right)).Weight = 3;
    }
    int Choose(const NodeChooser& car, const std::function<bool(const PathConnectionElement&)>& admits = {}) {
        const auto* exit = ChooseNextNode(Entities, Entities.Single<PathGraph>(), Roads.EndLane(Stem), car, admits);
        return exit ? exit->GlobalPathIndex : -1;
    }
};

TEST_F(Fork, CarsSplitByWeight) {
    int right = 0;
    for (int car = 0; car < 1000; ++car) right += Choose({car, 12.7f}) == Right;
    EXPECT_NEAR(right, 750, 50);
    EXPECT_EQ(Choose({5, 12.1f}), Choose({5, 12.9f}));
}

TEST_F(Fork, FullAndForbiddenExitsAreLeftOut) {
    Entities.Edit<TrafficNodeCapacityComponent>(Roads.EndLane(Right)).Capacity = 0;
    for (int car = 0; car < 20; ++car) EXPECT_EQ(Choose({car, 3}), Left);
    EXPECT_EQ(Choose({1, 3}, [&](const PathConnectionElement& exit) { return exit.GlobalPathIndex != Left; }), -1);
    EXPECT_EQ(Choose({1, 3, TrafficGroupType::Tram}), -1);
}

}  // namespace
}  // namespace city
