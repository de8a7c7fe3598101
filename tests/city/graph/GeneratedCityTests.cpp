/*
 * Checks generated cities as a car would meet them, on the finished path graph. One test wanders
 * at random from path to path and demands that no walk gets stuck or jumps. The other goes through
 * the paths once and counts those that end or begin at a parking lane.
 */
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "city/graph/PathGraph.h"
#include "city/run/CityRun.h"
#include "engine/base/Random.h"
#include "engine/entities/Query.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(GeneratedCity, CarsCouldDriveForEver) {
    CityRun city({.Roads = {.Columns = 10, .Rows = 10, .Lanes = 2, .SideLanes = 1, .MissingStreets = 0.05f}});
    ASSERT_TRUE(city.Start());
    const PathGraph& graph = city.Entities().Single<PathGraph>();
    // The fixed seed makes a failing walk repeatable.
    RandomGenerator random(1);
    for (int walk = 0; walk < 1000; ++walk) {
        int path = random.NextInt(0, graph.Count());
        for (int hop = 0; hop < 1000; ++hop) {
            const std::span<const int> next = graph.GetConnectedPaths(path);
            ASSERT_FALSE(next.empty()) << "path " << path;
            const int chosen = next[random.NextInt(0, static_cast<int>(next.size()))];
            // A link in the graph is not enough: the next path must also begin within 0.5 of where
            // this one ends.
            ASSERT_LT(Distance(graph.GetEndPosition(path), graph.GetStartPosition(chosen)), 0.5f) << path << " to " << chosen;
            path = chosen;
        }
    }
}

TEST(GeneratedCity, EveryParkingPlaceCanBeReachedAndLeft) {
    CityRun city({.Roads = {.Columns = 4, .Rows = 4, .Lanes = 2, .SideLanes = 1}, .ParkingStreets = 0.25f});
    ASSERT_TRUE(city.Start());
    const EntityManager& entities = city.Entities();
    const PathGraph& graph = entities.Single<PathGraph>();
    const auto isPlace = [&](Entity lane) {
        return entities.Get<TrafficNodeSettingsComponent>(lane).TrafficNodeType == TrafficNodeType::Parking;
    };
    int entered = 0, left = 0;
    for (int path = 0; path < graph.Count(); ++path) {
        const RuntimePathData ends = (*entities.Single<RuntimePathDataRef>().PathDataHashMap)[path];
        ASSERT_TRUE(ends.SourceNode && ends.ConnectedNode) << path;
        // A path without successors is accepted if it joins another path, whose index it then
        // holds.
        EXPECT_TRUE(!graph.GetConnectedPaths(path).empty() || graph.GetPathData(path).ConnectedPathIndex >= 0) << path;
        entered += isPlace(ends.ConnectedNode);
        left += isPlace(ends.SourceNode);
    }
    // 6 * 12 = 72 paths must arrive at parking lanes and as many must leave them.
    EXPECT_EQ(entered, 6 * 12);
    EXPECT_EQ(left, 6 * 12);
}

}  // namespace
}  // namespace city
