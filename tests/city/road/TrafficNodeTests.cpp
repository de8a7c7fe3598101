/*
 * Checks how road nodes place their lanes, keep lists of paths and get joined to nodes of other
 * segments. The fixture sets up one node at the origin, and most tests put a second one opposite
 * it, change some fields and let `roads` connect the two. The results are then read from
 * `externalLanes`, from the paths' ends and waypoints, from links between pedestrian nodes and
 * from the captured log. Connecting is often repeated after a change, because a second pass has to
 * keep what still fits and replace what does not.
 */
#include "TestRoads.h"

namespace city {
namespace {

using namespace TrafficNodeExtension;
using testing::ElementsAre;
using testing::IsEmpty;

// `near` looks along +z from the origin. A node made by `Far` stands at z = gap and is turned by
// 180 degrees, so it looks back at `near`.
struct TrafficNodes : TestRoads {
    // Two segments whose nodes look at each other across `gap` metres.
    TrafficNode& near = Node(Segment(), {0, 0, 0}, 0);
    // This also overwrites the lane count of `near`, with 1 by default. Tests that need roads of
    // unequal width must therefore set their counts after this call.
    TrafficNode& Far(float gap, int lanes = 1) {
        near.laneCount = lanes;
        return Node(Segment({0, 0, gap}), {0, 0, 0}, 180, lanes);
    }
    // Both pedestrian nodes start at zero. `Resize` comes last because it moves them to their
    // places, for which it needs the offset and the nodes themselves.
    void AddCrosswalk(TrafficNode& node) {
        auto& crosswalk = node.Owner().Add<TrafficNodeCrosswalk>();
        node.trafficNodeCrosswalk = crosswalk;
        crosswalk.crossWalkOffset = {1, 0, -2};
        crosswalk.pedestrianNode1 = Pedestrian(Zero, &node.Owner());
        crosswalk.pedestrianNode2 = Pedestrian(Zero, &node.Owner());
        node.Resize();
    }
};

TEST_F(TrafficNodes, LanesLieOnTheRightOfTheirTraffic) {
    near.laneWidth = 3.8f;
    near.dividerWidth = 1;
    near.laneCount = 2;
    // Half the divider and half a lane give 0.5 + 1.9 = 2.4, and the next lane lies 3.8 further
    // out at 6.2. Lanes of the other direction have the same distances with a negative x.
    EXPECT_THAT(GetLanePosition(near, 0, true), IsNear(Vec3{2.4f, 0, 0}));
    EXPECT_THAT(GetLanePosition(near, 1, true), IsNear(Vec3{6.2f, 0, 0}));
    EXPECT_THAT(GetLanePosition(near, 1, false), IsNear(Vec3{-6.2f, 0, 0}));
    EXPECT_THAT(GetNodeRotation(near, 1) * Forward, IsNear(Vec3{0, 0, -1})) << "own lanes lead in";
    // This is the width of one half of the road: two lanes of 3.8 and half the divider make 7.6 +
    // 0.5 = 8.1.
    EXPECT_FLOAT_EQ(near.CalculatedRouteWidth(), 8.1f);

    // One-way lanes lie around the middle of the node and the divider no longer counts, so the
    // half width is 2 * 3.8 / 2 = 3.8. Lane 0 lies half a lane aside, and on which side depends on
    // the direction of the traffic.
    near.isOneWay = true;
    EXPECT_THAT(GetLanePosition(near, 0, false), IsNear(Vec3{1.9f, 0, 0})) << "centred on the node";
    EXPECT_FLOAT_EQ(near.CalculatedRouteWidth(), 3.8f);
    near.isEndOfOneWay = true;
    EXPECT_THAT(GetLanePosition(near, 0, true), IsNear(Vec3{-1.9f, 0, 0}));

    // The offset is (lane - (count - 1) / 2) * width. For lane 0 of 3 lanes of 4 m this is (0 - 1)
    // * 4 = -4, and for lane 0 of 2 it is -0.5 * 4 = -2.
    struct {
        int Count, Lane;
        float Offset;
    } const cases[] = {{2, 0, -2}, {2, 1, 2}, {3, 0, -4}, {3, 1, 0}, {3, 2, 4}};
    for (const auto& c : cases) EXPECT_EQ(GetOneWaypointOffset(c.Count, c.Lane, 4), c.Offset) << c.Count << ' ' << c.Lane;
}

// The last argument of `AddPath` chooses the outer lanes. The start of a one-way road has inner
// lanes only, so it refuses an outer path and logs why. Marked as the end, it takes the same path
// on the outer side and refuses it on the inner one.
TEST_F(TrafficNodes, AOneWayNodeHasLanesOnOneSide) {
    near.laneCount = 3;
    near.isOneWay = true;
    EXPECT_EQ(near.GetLaneCount(true), 0);
    EXPECT_EQ(near.GetLaneCount(false), 3);
    Path& path = Line({{0, 0, 0}, {0, 0, 9}});
    EXPECT_FALSE(near.AddPath(path, 0, false, true));
    EXPECT_TRUE(log.Contains("Trying to add 'ExternalLane' type path 'Line' to an IsOneWay True & IsEndOfOneWay False"));
    near.isEndOfOneWay = true;
    EXPECT_TRUE(near.AddPath(path, 0, false, true));
    EXPECT_FALSE(near.AddPath(path, 0, false, false));
}

TEST_F(TrafficNodes, PathsComeToLanesAndLeaveThem) {
    Path& first = Line({{0, 0, 0}, {0, 0, 9}});
    Path& last = Line({{0, 0, 0}, {0, 0, 9}});
    // Adding to lane 2 of an empty list makes lanes 0 and 1 as well, so the size becomes 3. A path
    // that is there already is refused and changes nothing.
    EXPECT_TRUE(near.AddPath(last, 2, true, true));
    EXPECT_FALSE(near.AddPath(last, 2, true, true)) << "there already";
    EXPECT_EQ(near.externalLanes.size(), 3u);
    EXPECT_TRUE(near.autoPathIsCreated);
    EXPECT_TRUE(near.AddPath(first, 0, true, true));
    EXPECT_EQ(near.GetLaneIndexOfPathCheckAll(last), 2);
    // Lane 0 holds a path too, yet the one of lane 2 is returned. Callers must not expect to get
    // the lowest lane.
    EXPECT_EQ(near.GetAnyPath(true), &last);

    EXPECT_TRUE(near.TryToRemovePath(last));
    // Lane 2 is dropped, while lane 1 stays although it is empty. Once the last path has gone, the
    // whole list is cleared.
    EXPECT_EQ(near.externalLanes.size(), 2u) << "other lanes keep their place";
    EXPECT_TRUE(near.TryToRemovePath(first));
    EXPECT_THAT(near.externalLanes, IsEmpty());
    EXPECT_FALSE(near.TryToRemovePath(first));
}

TEST_F(TrafficNodes, PathsAreFoundByTheirPlace) {
    TrafficNode& far = Far(10);
    std::vector<Path*> paths;
    // The number of paths made so far serves as the target lane, so paths[i] leads to lane i. Lane
    // 0 gets the paths 0 and 1, and lane 1 gets 2, 3 and 4.
    for (const int lane : {0, 0, 1, 1, 1}) paths.push_back(&Connect(near, far, lane, static_cast<int>(paths.size())));
    // The absolute index counts on through the lanes: after the two paths of lane 0, index 3 is
    // the second path of lane 1. A local index starts anew in each lane, so lane 1 with index 2 is
    // paths[4]. An index past the end gives null.
    EXPECT_EQ(GetPathByAbsoluteIndex(near, 3), paths[3]);
    EXPECT_EQ(GetPathByAbsoluteIndex(near, 5), nullptr);
    EXPECT_EQ(GetPathByLocalIndex(near, 1, 2, false), paths[4]);
    EXPECT_EQ(GetPathByLocalIndex(near, 1, 3, false), nullptr);
    // The search takes the source lane and the target lane. The path to lane 3 starts in lane 1,
    // so asking for it from lane 0 finds nothing.
    EXPECT_EQ(near.TryToGetPath(1, 3, far, false), paths[3]);
    EXPECT_EQ(near.TryToGetPath(0, 3, far, false), nullptr);

    // The destroyed path leaves a null entry behind in its lane, and `CheckForNullPaths` reports
    // it by its local index: paths[3] was number 1 in lane 1.
    EXPECT_TRUE(near.DestroyPath(1, 3, far, false));
    near.CheckForNullPaths();
    EXPECT_TRUE(log.Contains("Right Lane '1' Local index '1' is null"));
}

TEST_F(TrafficNodes, FacingNodesAreJoinedLaneByLane) {
    // The waypoints include both ends. Gaps of 30 to 40 m are thus cut into two stretches and 50 m
    // into three, while 12 m stay in one piece.
    struct {
        float Gap;
        size_t Waypoints;
    } const cases[] = {{30, 3}, {35, 3}, {40, 3}, {50, 4}, {12, 2}};
    for (const auto& c : cases) {
        TrafficNode& far = Far(c.Gap, 2);
        roads.ForceConnectSegments();
        for (const auto& [from, to] : {std::pair{&near, &far}, {&far, &near}}) {
            ASSERT_EQ(from->externalLanes.size(), 2u) << c.Gap;
            for (int lane = 0; lane < 2; ++lane) {
                const Path& path = *GetPathByLocalIndex(*from, lane, 0, true);
                EXPECT_EQ(path.connectedTrafficNode, to);
                EXPECT_THAT(path.StartPosition(), IsNear(GetLanePosition(*from, lane, true)));
                EXPECT_THAT(path.EndPosition(), IsNear(GetLanePosition(*to, lane, false)));
                EXPECT_EQ(path.wayPoints.size(), c.Waypoints) << c.Gap;
                // With two waypoints, index 1 is the end of the path, where no car may spawn. With
                // more, it is a point on the way, where cars may.
                EXPECT_EQ(path.wayPoints[1]->spawnNode, c.Waypoints > 2) << c.Gap;
            }
        }
        // These are the streets that lead into `near`, so they belong to the other node, and they
        // come in the order of its lanes.
        EXPECT_THAT(GetAllConnectedOuterPaths(near, false),
                    ElementsAre(GetPathByLocalIndex(far, 0, 0, true), GetPathByLocalIndex(far, 1, 0, true)));
        // The next round puts its node at another distance. This one has to be gone by then, or
        // `near` would face two nodes at once.
        DestroyNow(&far.Owner());
    }
}

TEST_F(TrafficNodes, AStreetBendsToANeighbourThatLiesAside) {
    TrafficNode& far = Far(40, 2);
    // The far node now stands 12 m to the side at a distance of 40 m, still turned straight back,
    // so the street has to bend twice.
    far.Owner().SetPosition(far.Owner().Position() + Right * 12.0f);
    roads.Join(near, far);
    const std::vector<Vec3> inner = near.externalLanes.at(0).paths[0]->WaypointPositions();
    const std::vector<Vec3> outer = near.externalLanes.at(1).paths[0]->WaypointPositions();
    ASSERT_EQ(inner.size(), outer.size());
    // Beginning with the direction of the node itself also checks the first stretch. A dot product
    // above 0.9 allows a turn of up to about 26 degrees from one stretch to the next.
    Vec3 before = near.Owner().Forward();
    for (size_t i = 1; i < inner.size(); ++i) {
        const Vec3 way = Normalized(inner[i] - inner[i - 1]);
        EXPECT_GT(Dot(way, before), 0.9f) << "a kink at " << i;
        EXPECT_GT(Distance(inner[i], outer[i]), near.laneWidth - 0.1f) << i;
        before = way;
    }
    // The far node looks back along the street, so arriving straight means driving against its
    // forward direction.
    EXPECT_GT(Dot(before, -far.Owner().Forward()), 0.9f);
    const size_t middle = inner.size() / 2;
    // Keeping the lanes a lane width apart is not enough in the bend. They must spread by at least
    // another 0.3 m in the middle.
    EXPECT_GT(Distance(inner[middle], outer[middle]), near.laneWidth + 0.3f) << "there is no room for the tail of a bus";
}

TEST_F(TrafficNodes, OuterLanesMergeWhereTheRoadNarrows) {
    TrafficNode& far = Far(30);
    // Set after `Far`, which has just given `near` a single lane. Its lane 1 then has no
    // counterpart and must end in lane 0.
    near.laneCount = 2;
    roads.ConnectSegments();
    EXPECT_EQ(GetPathByLocalIndex(near, 1, 0, true)->connectedLaneIndex, 0);
    EXPECT_THAT(GetPathByLocalIndex(near, 1, 0, true)->EndPosition(), IsNear(GetLanePosition(far, 0, false)));
}

TEST_F(TrafficNodes, EveryLaneIsEnteredWhereTheRoadWidens) {
    TrafficNode& far = Far(30);
    far.laneCount = 3;
    roads.ConnectSegments();
    // The only lane of `near` gets one path to each of the three lanes opposite.
    for (int lane = 0; lane < 3; ++lane) EXPECT_TRUE(near.TryToGetPath(0, lane, far, true)) << lane;
}

TEST_F(TrafficNodes, ARoadOfOneLaneOneWayIsFoundBetweenWiderOnes) {
    TrafficNode& far = Far(30);
    const TrafficNode& beyond = Far(60);
    // The lanes of `near` now begin 6 m from the middle of the road, while the only lane of `far`
    // lies on it. Looking straight ahead from a lane could pass beside that narrow node.
    near.dividerWidth = 12;
    far.isOneWay = true;
    // Comes after the fields are set, so that both nodes take on their new widths before the
    // search.
    for (TrafficNode* node : {&near, &far}) node->Resize();
    roads.ConnectSegments();
    ASSERT_TRUE(near.GetAnyPath(/*external=*/true));
    EXPECT_EQ(near.GetAnyPath(true)->connectedTrafficNode, &far);
    EXPECT_FALSE(beyond.GetAnyPath(true)) << "nobody drives against it";
}

TEST_F(TrafficNodes, ConnectingAgainKeepsWhatADesignerSet) {
    Far(50);
    roads.ConnectSegments();
    // A `Ref` turns false once its path is destroyed, which the test relies on below. A plain
    // pointer would dangle.
    Ref<Path> old = GetPathByLocalIndex(near, 0, 0, true);
    old->pathSpeedLimit = 60;
    old->trafficGroupMask.TrafficMaskGroup = TrafficGroupMask::MaskType::Allowed;
    old->wayPoints[1]->speedLimit = 30;
    old->wayPoints[1]->customGroup = true;
    old->wayPoints[1]->trafficGroupMask.GroupIndex = 7;

    // Nothing has changed since the last pass, so the path itself must survive, not just an equal
    // one.
    roads.ConnectSegments();
    EXPECT_TRUE(old) << "they are connected";
    // A spacing of 10 m cuts the 50 m into 5 stretches with 6 waypoints. The paths are made anew,
    // so the settings must be carried over from the old ones.
    roads.connectionWaypointOffset = 10;
    roads.ForceConnectSegments();
    EXPECT_FALSE(old);
    const Path& path = *GetPathByLocalIndex(near, 0, 0, true);
    ASSERT_EQ(path.wayPoints.size(), 6u);
    EXPECT_EQ(path.trafficGroupMask.TrafficMaskGroup, TrafficGroupMask::MaskType::Allowed);
    EXPECT_EQ(path.wayPoints[1]->speedLimit, 30);
    EXPECT_EQ(path.wayPoints[1]->trafficGroupMask.GroupIndex, 7);
    // The old path had only 4 waypoints, so this one has no predecessor with the same index. It
    // gets the limit of the path, not the 30 of the single waypoint.
    EXPECT_EQ(path.wayPoints[5]->speedLimit, 60);
}

TEST_F(TrafficNodes, ConnectingAgainFollowsSegmentsThatMoved) {
    TrafficNode& far = Far(30);
    roads.ConnectSegments();
    // The segment moves and takes its node along. A plain pass, without force, must notice that
    // the old path ends in the wrong place.
    far.Owner().Parent()->SetPosition({0, 0, 60});
    roads.ConnectSegments();
    for (const TrafficNode* node : {&near, &far}) {
        const Path& path = *GetPathByLocalIndex(*node, 0, 0, true);
        EXPECT_THAT(path.EndPosition(), IsNear(GetLanePosition(*path.connectedTrafficNode, 0, false)));
    }

    // The end of a one-way road has no inner lanes, so the path from `near` must go. The one in
    // the other direction remains.
    far.isOneWay = far.isEndOfOneWay = true;
    roads.ConnectSegments();
    EXPECT_THAT(near.externalLanes, IsEmpty()) << "into the end of a one-way street";
    EXPECT_EQ(far.externalLanes.size(), 1u);

    DestroyNow(&far.Owner());
    const TrafficNode& next = Far(40);
    roads.ConnectSegments();
    EXPECT_EQ(GetPathByLocalIndex(near, 0, 0, true)->connectedTrafficNode, &next);
}

TEST_F(TrafficNodes, OnlyNodesThatLookAtEachOtherAreNeighbours) {
    TrafficNode& far = Far(30);
    far.Owner().SetRotation(Identity);
    roads.ConnectSegments();
    EXPECT_THAT(near.externalLanes, IsEmpty()) << "it looks away";

    far.Owner().SetRotation(AngleAxis(180, Up));
    // Kept so that it can be put back, because nodes that share a crossroad are never joined by a
    // street.
    const Ref<TrafficLightCrossroad> other = far.trafficLightCrossroad;
    far.trafficLightCrossroad = near.trafficLightCrossroad;
    roads.ConnectSegments();
    EXPECT_THAT(near.externalLanes, IsEmpty()) << "one crossroad";

    far.trafficLightCrossroad = other;
    // The node stands 3 m higher at a distance of 30 m. The plain search misses it, and the one
    // with several angles finds it.
    far.Owner().SetPosition({0, 3, 30});
    roads.ConnectSegments();
    EXPECT_THAT(near.externalLanes, IsEmpty()) << "up the hill";
    roads.multiAngleRaycast = true;
    roads.ConnectSegments();
    EXPECT_EQ(near.externalLanes.size(), 1u);

    roads.castDistance = 20;
    // Gives up the connection just made, so that the next pass has to find the neighbour again,
    // now with a reach of 20 m for 30 m.
    near.LeaveNeighbour();
    roads.ForceConnectSegments();
    EXPECT_THAT(near.externalLanes, IsEmpty()) << "too far away";
}

TEST_F(TrafficNodes, LockedNodesStayAsTheyAre) {
    Far(30);
    near.lockPathAutoCreation = true;
    roads.ForceConnectSegments();
    EXPECT_THAT(near.externalLanes, IsEmpty());
    EXPECT_TRUE(log.Contains("Has no paths, but external connection is locked."));
    // A parking node may do without outer paths. A path that it does have must still lead to a
    // node, and the line added here leads nowhere.
    near.trafficNodeType = TrafficNodeType::Parking;
    EXPECT_TRUE(near.CheckExternalConnection());
    near.AddPath(Line({{0, 0, 0}, {0, 0, 9}}), 0, true, true);
    EXPECT_FALSE(near.CheckExternalConnection());
    EXPECT_TRUE(log.Contains("connection is null"));
}

TEST_F(TrafficNodes, WithoutATemplateOfPathsANodeIsSkipped) {
    TrafficNode& far = Far(30);
    // Just this node is left out. The pass goes on, and the far node still gets its street.
    near.pathPrefab = nullptr;
    roads.ConnectSegments();
    EXPECT_TRUE(log.Contains("has no path template"));
    EXPECT_EQ(far.externalLanes.size(), 1u);
}

TEST_F(TrafficNodes, BakingReportsWhatIsMissing) {
    TrafficNode& far = Far(30, 2);
    // The node has neither inner nor outer paths yet, and each lack is reported on its own.
    near.Bake();
    EXPECT_TRUE(log.Contains("have no way on"));
    EXPECT_TRUE(log.Contains("No street leads on from"));

    log.Clear();
    near.trafficNodeType = TrafficNodeType::DestroyVehicle;
    near.Bake();
    EXPECT_THAT(log.Lines(), IsEmpty()) << "cars may vanish here";

    near.trafficNodeType = TrafficNodeType::Default;
    // Only lane 0 gets an inner path, so lane 1 of the two remains empty and causes the first of
    // the two expected messages.
    Path& path = Connect(near, far);
    path.wayPoints[1]->spawnNode = true;
    roads.ConnectSegments();
    // It hangs below the node but belongs to no lane, which causes the second message.
    Path& astray = Line({{0, 0, 0}, {0, 0, 9}});
    astray.Owner().SetParent(&near.Owner());
    near.Bake();
    EXPECT_EQ(log.Lines().size(), 2u);
    EXPECT_TRUE(log.Contains("right lane '1' null or empty."));
    EXPECT_TRUE(log.Contains("TrafficNode Untitled/Roads/Segment/Node found not assigned path Line"));

    EXPECT_FLOAT_EQ(path.pathLength, Distance(path.StartPosition(), path.EndPosition()));
    EXPECT_EQ(near.subNodeType, TrafficNodeSubNodeType::Inner | TrafficNodeSubNodeType::Outer);
    EXPECT_NE(path.wayPoints[1]->uniqueId, 0);
    // Ids are given on the first bake and differ between inner and outer lanes. Baking again must
    // not change them.
    const int id = near.lanes[0].UniqueID;
    EXPECT_NE(id, 0);
    EXPECT_NE(id, near.externalLanes[0].UniqueID);
    near.Bake();
    EXPECT_EQ(near.lanes[0].UniqueID, id) << "for good";
}

TEST_F(TrafficNodes, CrosswalksFollowTheRoadAndMeetTheNeighbours) {
    TrafficNode& far = Far(30);
    AddCrosswalk(near);
    AddCrosswalk(far);
    auto& crosswalk = *near.trafficNodeCrosswalk;
    EXPECT_EQ(near.GetColliderSize(), (Vec3{8, 2, 1}));
    // Half the width of 8 and the offset of 1 give x = 5, and z = -2 comes straight from the
    // offset.
    EXPECT_THAT(crosswalk.pedestrianNode2->Owner().Position(), IsNear(Vec3{5, 0, -2}));

    roads.connectCrosswalks = true;
    roads.ConnectSegments();
    // The far node is turned round, so its first pedestrian node lies on the same side of the
    // street as the second one of `near`. Joining streets links along the pavement, and the way
    // across appears only with `Connect`.
    EXPECT_TRUE(crosswalk.pedestrianNode2->HasDoubleConnection(*far.trafficNodeCrosswalk->pedestrianNode1))
        << "along the pavement";
    EXPECT_FALSE(crosswalk.pedestrianNode1->ConnectedTo(*crosswalk.pedestrianNode2));
    crosswalk.Connect();
    EXPECT_TRUE(crosswalk.pedestrianNode1->HasDoubleConnection(*crosswalk.pedestrianNode2));
    crosswalk.Disable();
    EXPECT_FALSE(near.CanConnectCrosswalkTo(&far));
}

TEST_F(TrafficNodes, PavementsDoNotPassBelowARaisedNeighbour) {
    TrafficNode &far = Far(30), &beyond = Far(90);
    for (TrafficNode* node : {&near, &far, &beyond}) AddCrosswalk(*node);
    // Locked, it makes no streets itself, so it is there just as something that `near` might find
    // by mistake.
    beyond.lockPathAutoCreation = true;
    roads.connectCrosswalks = true;
    roads.ConnectSegments();
    // Looking straight ahead, `near` now passes below the raised node and could meet the one at 90
    // m. The pavement must stay with the nearer one.
    far.Owner().Parent()->SetPosition({0, 3, 30});
    roads.ConnectSegments();
    const PedestrianNode& pavement = *near.trafficNodeCrosswalk->pedestrianNode2;
    EXPECT_TRUE(pavement.ConnectedTo(*far.trafficNodeCrosswalk->pedestrianNode1));
    EXPECT_FALSE(pavement.ConnectedTo(*beyond.trafficNodeCrosswalk->pedestrianNode1));
}

TEST_F(TrafficNodes, NoPavementCrossesAStreetThatBendsHoweverItWasJoined) {
    TrafficNode& far = Far(40);
    far.Owner().SetPosition(far.Owner().Position() + Right * 20.0f);
    for (TrafficNode* node : {&near, &far}) AddCrosswalk(*node);
    roads.connectCrosswalks = true;
    const TrafficNodeCrosswalk &here = *near.trafficNodeCrosswalk, &there = *far.trafficNodeCrosswalk;
    roads.Join(near, far);
    // These are the two pairs that lie on the same side of the street. `Join` skips the search, so
    // the check for bends must hold here as well.
    EXPECT_FALSE(here.pedestrianNode1->ConnectedTo(*there.pedestrianNode2) ||
                 here.pedestrianNode2->ConnectedTo(*there.pedestrianNode1));
}

TEST_F(TrafficNodes, PathsAndPavementsToANeighbourThatLeftAreRemoved) {
    TrafficNode& far = Far(30, 2);
    AddCrosswalk(near);
    AddCrosswalk(far);
    roads.connectCrosswalks = true;
    const auto isPaved = [&] {
        return near.trafficNodeCrosswalk->pedestrianNode2->ConnectedTo(*far.trafficNodeCrosswalk->pedestrianNode1);
    };
    // The plain and the forced pass have to clean up alike. Each round first moves the neighbour
    // back and connects it, so that there is something to remove.
    for (const bool force : {false, true}) {
        far.Owner().Parent()->SetPosition({0, 0, 30});
        roads.ConnectSegments();
        ASSERT_TRUE(near.GetAnyPath(true) && isPaved());

        far.Owner().Parent()->SetPosition({200, 0, 30});
        force ? roads.ForceConnectSegments() : roads.ConnectSegments();
        EXPECT_THAT(near.externalLanes, IsEmpty());
        // It is not enough to take the paths off the lanes, their objects must be gone from the
        // scene too. No inner paths were made here, so nothing may be left.
        EXPECT_THAT(roads.Owner().GetAllInChildren<Path>(), IsEmpty());
        EXPECT_FALSE(isPaved());
    }
}

}  // namespace
}  // namespace city
