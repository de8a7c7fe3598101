/*
 * Lays out roads by hand on a stage, bakes them and checks the path graph and the lane entities
 * that come out. A test places segments, nodes and paths, changes what it needs, and then calls
 * Bake, since later changes would not reach the city. Afterwards IndexOf and LaneOf lead from a
 * path or node of the stage to its counterpart in the city, by position alone. RoadThatNarrows is
 * a ready layout that several tests share.
 */
#include "tests/city/road/TestRoads.h"

#include "city/graph/Components.h"
#include "city/graph/PathGraph.h"
#include "city/graph/RoadConfigAuthoring.h"
#include "engine/baking/Baking.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/PathInScene.h"

namespace city {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Roads by hand, and the city that they become.
struct RoadBaking : TestRoads {
    EntityManager city;

    // Segments are connected before the path data is baked, so that the links between segments are
    // included. UpdateSections comes last, once the baked entities are in the city.
    void Bake() {
        roads.Owner().Add<TrafficRoadConfigAuthoring>();
        roads.Owner().Add<RoadStatConfigAuthoring>();
        roads.Owner().Add<PathGraphEntityAuthoring>();
        roads.ConnectSegments();
        roads.BakePathData();
        LoadBaked(city, engine::Bake(stage.ActiveScene().Roots()));
        UpdateSections(city);
    }
    const PathGraph& Graph() const { return city.Single<PathGraph>(); }
    // -1 when it is in no graph.
    int IndexOf(const Path& path) const {
        // Compares both ends, with 0.01 for the two distances together. Paths that share both ends
        // can't be told apart: the lowest index wins, so a layout should avoid them when it asks
        // for an index.
        for (int i = 0; i < Graph().Count(); ++i) {
            if (Distance(Graph().GetStartPosition(i), path.StartPosition()) +
                    Distance(Graph().GetEndPosition(i), path.EndPosition()) <
                0.01f)
                return i;
        }
        return -1;
    }
    Entity LaneOf(const TrafficNode& node, int lane = 0, bool external = false) {
        const Vec3 place = TrafficNodeExtension::GetLanePosition(node, lane, external);
        Query<const TrafficNodeSettingsComponent, const LocalToWorld> lanes(city);
        Entity found;
        lanes.Each([&](Entity entity, const TrafficNodeSettingsComponent&, const LocalToWorld& at) {
            // Gives a null entity when no lane stands there, and the last one found if several do.
            if (Distance(at.Position, place) < 0.01f) found = entity;
        });
        return found;
    }
    // The path must be in the graph, as an index of -1 would be passed on unchecked.
    std::vector<int> Next(const Path& path) const { return List(Graph().GetConnectedPaths(IndexOf(path))); }
    static std::vector<int> List(std::span<const int> list) { return {list.begin(), list.end()}; }
};

// A road of two lanes each way that narrows to one, over two segments with 50 m between them.
struct RoadThatNarrows : RoadBaking {
    // The members refer to one another and are initialized in the order of their declaration:
    // segments, then nodes, then paths. In the world, middle is at z 25 and far at 100 - 25 = 75.
    RoadSegment &south = Segment(), &north = Segment({0, 0, 100});
    TrafficNode &entry = Node(south, {0, 0, -25}, 180, 2), &middle = Node(south, {0, 0, 25}, 0, 2);
    TrafficNode &far = Node(north, {0, 0, -25}, 180, 1), &end = Node(north, {0, 0, 25}, 0, 1);
    Path &inner = Connect(entry, middle, 0, 0), &outer = Connect(entry, middle, 1, 1), &change = Connect(entry, middle, 0, 1);
    Path& last = Connect(far, end);
};

TEST_F(RoadThatNarrows, LeadsFromLaneToLane) {
    change.pathRoadType = PathRoadType::TurnRoad;
    Bake();
    // These links belong to no Connect call of the layout. They are there once Bake has connected
    // the segments, so they are looked up afterwards.
    const Path &innerLink = *middle.externalLanes[0].paths[0], &outerLink = *middle.externalLanes[1].paths[0];
    EXPECT_THAT(Next(inner), ElementsAre(IndexOf(innerLink)));
    EXPECT_THAT(Next(change), ElementsAre(IndexOf(outerLink)));
    EXPECT_THAT(Next(innerLink), ElementsAre(IndexOf(last)));
    // Both lanes of the wide road end on the single lane of the narrow one.
    EXPECT_THAT(Next(outerLink), ElementsAre(IndexOf(last)));

    const PathGraph& graph = Graph();
    // The two begin on the same lane, whereas change and outer end on the same one and count as
    // intersecting.
    EXPECT_THAT(List(graph.GetNeighbourPaths(IndexOf(inner))), ElementsAre(IndexOf(change)));
    EXPECT_THAT(List(graph.GetParallelPaths(IndexOf(outer))), ElementsAre(IndexOf(inner))) << "not the turning one";
    EXPECT_TRUE(graph.HasRelatedPath(IndexOf(change), IndexOf(outer), RelationType::Intersected));
    EXPECT_NEAR(graph.GetPathData(IndexOf(inner)).PathLength, 50, 0.01f);

    // The lane, the places to appear on its way, and the lane at the end.
    const PathConnectionElement way = city.Get<PathConnectionElement>(LaneOf(middle, 0, true))[0];
    EXPECT_EQ(way.ConnectedNodeEntity, LaneOf(far));
    EXPECT_FALSE(way.SameHash());
    PathConnectionElement step = way;
    // Goes from sub node to sub node until both hashes agree, which marks the last stretch. Each
    // stop must stand exactly on the path node that its connection names. The limit of 9 ends a
    // chain that never arrives, and the check after the loop then fails.
    for (int steps = 0; !step.SameHash() && steps < 9; ++steps) {
        const Entity subNode = step.ClosestConnectedNode();
        step = city.Get<PathConnectionElement>(subNode)[0];
        EXPECT_EQ(step.GlobalPathIndex, way.GlobalPathIndex);
        EXPECT_EQ(graph.GetPathNodeData(way.GlobalPathIndex, step.StartLocalNodeIndex).Position,
                  city.Get<LocalToWorld>(subNode).Position);
    }
    EXPECT_EQ(step.ClosestConnectedNode(), LaneOf(far));
}

TEST_F(RoadThatNarrows, ABrokenPathCostsOnlyItself) {
    // One path gets no target and another loses a waypoint. Both must drop out of the graph and be
    // named in the log, while inner keeps its one successor.
    change.connectedTrafficNode = nullptr;
    outer.wayPoints[0] = nullptr;
    Bake();
    EXPECT_EQ(IndexOf(change), -1);
    EXPECT_EQ(IndexOf(outer), -1);
    EXPECT_EQ(Next(inner).size(), 1u);
    EXPECT_TRUE(log.Contains(fmt::format("'{}' leads nowhere", PathInScene(change))));
    EXPECT_TRUE(log.Contains(fmt::format("'{}' Waypoint index '0' is null", PathInScene(outer))));
}

TEST_F(RoadThatNarrows, TheTypeOfANodeSaysWhatItsLanesAreFor) {
    far.trafficNodeType = TrafficNodeType::Parking;
    end.trafficNodeType = TrafficNodeType::DestroyVehicle;
    Bake();
    const auto& parking = city.Get<TrafficNodeSettingsComponent>(LaneOf(far));
    EXPECT_TRUE(parking.IsAvailableForSpawn);
    EXPECT_FALSE(parking.IsAvailableForSpawnTarget);
    // A parking lane takes a single car. The lane where vehicles are destroyed has -1 instead of a
    // count.
    EXPECT_EQ(city.Get<TrafficNodeCapacityComponent>(LaneOf(far)).Capacity, 1);
    EXPECT_EQ(city.Get<TrafficNodeCapacityComponent>(LaneOf(end, 0, true)).Capacity, -1);
    EXPECT_THAT(Next(last), IsEmpty()) << "cars end there";
}

TEST_F(RoadBaking, NobodyIsLedToAStreetThatIsClosedToHim) {
    RoadSegment &junction = Segment(), &south = Segment({0, 0, -100}), &north = Segment({0, 0, 100}),
                &west = Segment({-100, 0, 0});
    const auto ring = [&](RoadSegment& segment, float yaw) -> TrafficNode& {  // where cars turn back
        TrafficNode& node = Node(segment, Zero, yaw);
        // The path leads from the node back to itself, so each outer street has a way on.
        Connect(node, node);
        return node;
    };
    TrafficNode &fromSouth = Node(junction, {0, 0, -20}, 180), &toNorth = Node(junction, {0, 0, 20}, 0),
                &toWest = Node(junction, {-20, 0, 0}, 270);
    ring(south, 0), ring(north, 180), ring(west, 90);
    Path &ahead = Connect(fromSouth, toNorth), &left = Connect(fromSouth, toWest);
    for (const TrafficNode* node : {&toNorth, &toWest}) Connect(*const_cast<TrafficNode*>(node), fromSouth);
    // Bake connects the segments too, but the link to the north must exist now, so that its mask
    // can be set before baking.
    roads.ConnectSegments();
    toNorth.externalLanes[0].paths[0]->trafficGroupMask = {.TrafficMaskGroup = TrafficGroupMask::MaskType::Allowed,
                                                           .TrafficGroupAllowed = TrafficGroupType::PublicTransport};
    Bake();
    const auto admits = [&](const Path& path, TrafficGroupType who) {
        return Graph().GetPathData(IndexOf(path)).IsAvailable(who);
    };
    // No mask was set on ahead itself. It is closed to Default because the link behind it admits
    // public transport alone, while the way to the west stays open.
    EXPECT_FALSE(admits(ahead, TrafficGroupType::Default));
    EXPECT_TRUE(admits(ahead, TrafficGroupType::PublicTransport));
    EXPECT_TRUE(admits(left, TrafficGroupType::Default));
}

TEST_F(RoadBaking, APathMayJoinAnother) {
    RoadSegment& segment = Segment();
    TrafficNode &south = Node(segment, {0, 0, -25}, 180), &north = Node(segment, {0, 0, 25}, 0);
    TrafficNode& west = Node(segment, {-25, 0, 0}, 270);
    Node(Segment({0, 0, 60}), {0, 0, 0}, 180);  // where the road goes on
    Path& main = Connect(south, north);
    Path &late = Connect(west, north), &early = Connect(west, north);
    early.nodes.back()->SetPosition(main.GetMiddlePosition());
    // Follows the move of the last node, so that the path ends at the middle of main and not at
    // the north node.
    early.CreatePath(false);
    for (Path* slip : {&late, &early}) {
        slip->pathConnectionType = PathConnectionType::PathPoint;
        slip->connectedPath = main;
    }
    Bake();
    EXPECT_THAT(Next(late), ElementsAre(IndexOf(*north.externalLanes[0].paths[0]))) << "as the one that it joins";
    EXPECT_THAT(Next(early), IsEmpty()) << "its cars drive on along the other path";
    // Both know the path they join. It makes no difference whether they meet it at its end or
    // halfway.
    for (const Path* slip : {&late, &early}) EXPECT_EQ(Graph().GetPathData(IndexOf(*slip)).ConnectedPathIndex, IndexOf(main));
    for (const PathConnectionElement& slip : city.Get<PathConnectionElement>(LaneOf(west)))
        EXPECT_EQ(slip.ConnectedNodeEntity, LaneOf(south)) << "the lane where the other path begins";
}

}  // namespace
}  // namespace city
