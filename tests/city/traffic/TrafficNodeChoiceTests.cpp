#include "city/traffic/route/TrafficNodeChoice.h"

#include "city/transport/Components.h"
#include "tests/city/graph/SmallRoads.h"

#include <gtest/gtest.h>

#include <ranges>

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

TEST_F(Fork, AWeightOfZeroOnlyCountsWhereThereIsAChoice) {
    Entities.Edit<TrafficNodeSettingsComponent>(Roads.EndLane(Right)).Weight = 0;
    for (int car = 0; car < 20; ++car) EXPECT_EQ(Choose({car, 3}), Left);
    Entities.Edit<TrafficNodeSettingsComponent>(Roads.EndLane(Left)).Weight = 0;
    int right = 0;
    for (int car = 0; car < 1000; ++car) right += Choose({car, 12.7f}) == Right;
    EXPECT_NEAR(right, 500, 50);
}

TEST_F(Fork, FullAndForbiddenExitsAreLeftOut) {
    Entities.Edit<TrafficNodeCapacityComponent>(Roads.EndLane(Right)).Capacity = 0;
    for (int car = 0; car < 20; ++car) EXPECT_EQ(Choose({car, 3}), Left);
    EXPECT_EQ(Choose({1, 3}, [&](const PathConnectionElement& exit) { return exit.GlobalPathIndex != Left; }), -1);
    EXPECT_EQ(Choose({1, 3, TrafficGroupType::Tram}), -1);
}

// Like the street that leads to a full car park.
TEST_F(Fork, ALockedEntranceIsTakenWhereThereIsNoOtherWay) {
    const auto lock = [&](int way) {
        Entities.Edit<TrafficNodeCapacityComponent>(Roads.EndLane(way)).Capacity = 0;
        Entities.Add<TrafficAreaLockedLane>(Roads.EndLane(way));
    };
    lock(Right);
    for (int car = 0; car < 20; ++car) EXPECT_EQ(Choose({car, 3}), Left);
    lock(Left);
    EXPECT_NE(Choose({1, 3}), -1);
}

TEST(Crossings, NobodyTurnsIntoAnArmWithoutAStreet) {
    EntityManager entities;
    SmallRoads roads(entities);
    const int stem = roads.Path({{0, 0, 0}, {100, 0, 0}}), bare = roads.Path({{100, 0, 0}, {120, 0, 0}}),
              turn = roads.Path({{100, 0, 0}, {110, 0, 10}});
    roads.Path({{110, 0, 10}, {110, 0, 100}});
    for (const int way : {bare, turn}) roads[way].Options = PathOptions::EnterOfCrossroad;
    roads.Build();
    const auto choose = [&](int car) {
        return ChooseNextNode(entities, entities.Single<PathGraph>(), roads.EndLane(stem), {car, 3})->GlobalPathIndex;
    };
    const auto countTurns = [&] { return std::ranges::count(std::views::iota(0, 1000), turn, choose); };
    EXPECT_EQ(countTurns(), 1000);
    // Unless cars are meant to vanish there.
    entities.Edit<TrafficNodeSettingsComponent>(roads.EndLane(bare)).TrafficNodeType = TrafficNodeType::DestroyVehicle;
    EXPECT_NEAR(countTurns(), 500, 50);
}

TEST(Crossings, WhoComesRoundALoopOnlyTurnsIntoItAgainWhereThereIsNoOtherWay) {
    for (const bool hasOther : {true, false}) {
        EntityManager entities;
        SmallRoads roads(entities);
        const int loop = roads.Path({{0, 0, 0}, {100, 0, 0}}), again = roads.Path({{100, 0, 0}, {110, 0, 10}});
        roads[again].Options = PathOptions::BackIntoLoop;
        if (hasOther) roads.Path({{100, 0, 0}, {110, 0, -10}});
        roads.Build();
        for (int car = 0; car < 20; ++car) {
            const auto* way = ChooseNextNode(entities, entities.Single<PathGraph>(), roads.EndLane(loop), {car, 3});
            EXPECT_EQ(way->GlobalPathIndex == again, !hasOther);
        }
    }
}

}  // namespace
}  // namespace city
