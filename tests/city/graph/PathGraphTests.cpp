/*
 * Checks the path graph on a few paths written out by hand: the lists it keeps for each path,
 * oncoming lanes, the pieces of a street and positions along a path. Paths are first plain
 * PathBlobData, which functions such as FindBays may still complete; the graph is then built from
 * them and queried by path index. The last test lets SmallRoads find the links between paths by
 * itself.
 */
#include "SmallRoads.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// A path refers to its successors by their index in the vector that the graph is built from. Other
// fields keep their defaults until a test sets them.
PathBlobData Through(std::vector<Vec3> points, std::vector<int> next) {
    PathBlobData path;
    for (const Vec3& point : points) path.RouteNodes.push_back({.Position = point});
    path.NextConnectedPathsIndexes = std::move(next);
    return path;
}

// An east road into a fork, and a road that crosses it.
PathGraph SmallGraph() {
    std::vector<PathBlobData> paths{
        Through({{0, 0, 0}, {10, 0, 0}, {30, 0, 0}}, {1, 2}),
        Through({{30, 0, 0}, {60, 0, 0}}, {}),
        Through({{30, 0, 0}, {50, 0, 0}, {50, 0, -20}}, {0}),
        Through({{20, 0, 10}, {20, 0, -10}}, {2}),
    };
    // The crossing at x 20 lies between node 1 at x 10 and node 2 at x 30, so it belongs to node
    // 1.
    paths[0].IntersectedPaths = {{.IntersectedPathIndex = 3, .IntersectPosition = {20, 0, 0}, .LocalNodeIndex = 1}};
    paths[1].NeighbourPathsIndexes = {2};
    paths[1].ParallelPathsIndexes = {3, 0};
    // The sum of the two legs, 20 + 20, entered by hand.
    paths[2].PathLength = 40;
    return PathGraph(paths);
}

std::vector<int> List(std::span<const int> list) { return {list.begin(), list.end()}; }

TEST(PathGraph, KeepsTheListsOfEachPath) {
    const PathGraph graph = SmallGraph();
    EXPECT_EQ(graph.Count(), 4);
    EXPECT_FALSE(graph.Exist(-1) || graph.Exist(4));

    EXPECT_EQ(List(graph.GetConnectedPaths(0)), (std::vector{1, 2}));
    EXPECT_TRUE(graph.GetConnectedPaths(1).empty());
    // The reverse list is nowhere given: paths 0 and 3 are in it because both name 2 as a
    // successor.
    EXPECT_EQ(List(graph.GetConnectedByPaths(2)), (std::vector{0, 3}));
    EXPECT_EQ(List(graph.GetNeighbourPaths(1)), (std::vector{2}));
    // The order is kept as given, not sorted.
    EXPECT_EQ(List(graph.GetParallelPaths(1)), (std::vector{3, 0}));
    EXPECT_EQ(graph.GetIntersectedPaths(0).front().IntersectPosition, Vec3(20, 0, 0));
    EXPECT_EQ(graph.GetPathData(2).PathLength, 40);
    EXPECT_EQ(graph.GetPathData(2).NodeCount, 3);
    EXPECT_EQ(graph.GetPathNodeData(2, 1).Position, Vec3(50, 0, 0));
    EXPECT_EQ(graph.GetEndPosition(2), Vec3(50, 0, -20));

    EXPECT_TRUE(graph.HasRelatedPath(0, 3, RelationType::Intersected));
    EXPECT_TRUE(graph.HasRelatedPath(2, 3, RelationType::ConnectedBy));
    EXPECT_FALSE(graph.HasRelatedPath(0, 3, RelationType::Connected));
}

// Drivers get round a car that stands in the way in a street with tram rails, too.
TEST(PathGraph, KnowsTheOncomingLanesOfAStreet) {
    using enum TrafficGroupType;
    const struct {
        PathOptions Options;
        TrafficGroupType Group;
        bool IsLane;
    } cases[] = {{PathOptions::None, Default, true},
                 {PathOptions::Rail, Default | Tram, true},
                 {PathOptions::Rail, Tram, false},
                 {PathOptions::Rail, Default, false}};  // for trains
    for (const auto& [options, group, isLane] : cases) {
        // Two lanes 4 apart that run in opposite directions, so that only options and group decide
        // whether they are a pair.
        std::vector<PathBlobData> paths{Through({{0, 0, 0}, {50, 0, 0}}, {}), Through({{50, 0, 4}, {0, 0, 4}}, {})};
        for (PathBlobData& path : paths) path.Options = options, path.TrafficGroup = group;
        FindOncomingLanes(paths);
        EXPECT_EQ(paths[0].OncomingLane, isLane ? 1 : -1) << static_cast<int>(group);
    }
}

// Whether or not a lane lies on the other side, too. The street has a bend and a parking place, and ends at a crossing.
TEST(PathGraph, KnowsThePiecesOfAStreet) {
    std::vector<PathBlobData> paths{
        Through({{0, 0, 0}, {50, 0, 0}}, {1}),    Through({{50, 0, 0}, {60, 0, 10}}, {2}),
        Through({{60, 0, 10}, {60, 0, 50}}, {5}), Through({{60, 0, 10}, {55, 0, 25}}, {4}),  // into the parking place
        Through({{55, 0, 25}, {60, 0, 50}}, {5}), Through({{60, 0, 50}, {60, 0, 80}}, {6}),
        Through({{60, 0, 80}, {60, 0, 120}}, {}),
    };
    paths[1].PathRoadType = PathRoadType::TurnRoad;
    // Puts the way into the parking place first, so that taking the first successor would pick the
    // wrong piece.
    paths[1].NextConnectedPathsIndexes = {3, 2};
    paths[2].NeighbourPathsIndexes = {3}, paths[3].NeighbourPathsIndexes = {2};
    paths[5].Options = PathOptions::EnterOfCrossroad;
    // Works on the path data, so it has to come before the graph is built from them.
    FindBays(paths);
    const PathGraph graph(paths);
    EXPECT_EQ(graph.FindPieceBefore(0), std::nullopt);
    EXPECT_EQ(graph.FindNextPiece(0), 1);
    EXPECT_EQ(graph.FindNextPiece(1), 2);
    EXPECT_EQ(graph.FindPieceBefore(2), 1);
    // The street ends here, because the next path enters a crossroad.
    EXPECT_EQ(graph.FindNextPiece(2), std::nullopt);
    EXPECT_EQ(graph.FindPieceBefore(5), 2);  // not the way out of the parking place
    EXPECT_EQ(graph.FindNextPiece(5), 6);
    // Just the straight stretches 0, 2 and 6 hold a queue, not the bend, the ways in and out of
    // the parking place, or the path that enters the crossroad.
    const bool holdsQueue[] = {true, false, true, false, false, false, true};
    for (int path = 0; path < graph.Count(); ++path) EXPECT_EQ(graph.GetPathData(path).HoldsQueue(), holdsQueue[path]) << path;
}

TEST(PathGraph, KnowsPlacesAlongAPath) {
    const PathGraph graph = SmallGraph();
    struct {
        float Distance;
        Vec3 Position, Direction;
        int Node;
    } const places[] = {
        {0, {30, 0, 0}, {1, 0, 0}, 0},
        {20, {50, 0, 0}, {1, 0, 0}, 0},
        {25, {50, 0, -5}, {0, 0, -1}, 1},
        {99, {50, 0, -20}, {0, 0, -1}, 2},
    };
    for (const auto& place : places) {
        const PositionOnRoad found = graph.GetPositionOnRoad(2, place.Distance);
        EXPECT_EQ(found.Position, place.Position) << place.Distance;
        EXPECT_EQ(found.Direction, place.Direction) << place.Distance;
        EXPECT_EQ(found.PathNodeIndex, place.Node) << place.Distance;
    }

    // The answer is the node at the end of the leg beside the point. Being 5 above and 1 to the
    // side does no harm, but a point before the start gives -1.
    EXPECT_EQ(graph.GetTargetWaypointIndexByPoint(2, {40, 5, 1}), 1);
    EXPECT_EQ(graph.GetTargetWaypointIndexByPoint(2, {50, 0, -10}), 2);
    EXPECT_EQ(graph.GetTargetWaypointIndexByPoint(2, {29, 0, 0}), -1);

    EXPECT_EQ(graph.GetClosestPoint(2, {35, 0, 3}), Vec3(35, 0, 0));
    EXPECT_EQ(graph.GetClosestPoint(2, {55, 0, 5}), Vec3(50, 0, 0));  // outside the corner
    EXPECT_EQ(graph.GetClosestPoint(2, {0, 0, 0}), Vec3(30, 0, 0));
}

TEST(SmallRoads, JoinThemselves) {
    EntityManager entities;
    SmallRoads roads(entities);
    const int first = roads.Ring(8, 100);
    // Begins where the first path of the ring ends, so there the road forks. No link is named:
    // Build must find them from the positions.
    const int exit = roads.Path({roads[first].RouteNodes[1].Position, {500, 0, 0}});
    const int bridge = roads.Path({{0, 0, 0}, {0, 0, 200}});
    roads.Build();

    const PathGraph& graph = entities.Single<PathGraph>();
    EXPECT_EQ(List(graph.GetConnectedPaths(first)), (std::vector{first + 1, exit}));
    EXPECT_EQ(List(graph.GetConnectedPaths(first + 7)), (std::vector{first}));
    // They are neighbours because they begin at the same place.
    EXPECT_EQ(List(graph.GetNeighbourPaths(exit)), (std::vector{first + 1}));
    EXPECT_NEAR(graph.GetPathData(first).PathLength, 100, 0.01f);
    EXPECT_TRUE(graph.HasRelatedPath(bridge, first, RelationType::Intersected));
    EXPECT_EQ(entities.Single<RuntimePathDataRef>().TryToGetConnectedNode(first), roads.Lane(exit));
}

}  // namespace
}  // namespace city
