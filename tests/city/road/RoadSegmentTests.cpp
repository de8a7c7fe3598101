/*
 * Lays small road networks by hand, bakes them and checks what baking leaves behind: where lanes
 * cross, which ids objects hold, what happens to broken paths and what survives saving.
 * RoadSegment::BakeData works on one segment, while RoadParent::BakePathData also finds crossings
 * between segments and settles ids. Several tests bake twice, because results must neither pile up
 * nor change. Traffic keeps to the right, so with one lane of width 4 a path runs 2 to the right
 * of the middle of its road, and the expected coordinates build on that.
 */
#include "TestRoads.h"

#include "city/road/TrafficLightObject.h"
#include "engine/base/Random.h"
#include "engine/scene/Assets.h"

#include <filesystem>
#include <fstream>
#include <set>

namespace city {
namespace {

using testing::IsEmpty;
using testing::SizeIs;

struct RoadSegments : TestRoads {
    // Two roads that cross in the middle of the segment.
    RoadSegment& Crossing(const Vec3& position) {
        RoadSegment& segment = Segment(position);
        TrafficNode& south = Node(segment, {0, 0, -10}, 180);
        TrafficNode& north = Node(segment, {0, 0, 10}, 0);
        TrafficNode& west = Node(segment, {-10, 0, 0}, 270);
        TrafficNode& east = Node(segment, {10, 0, 0}, 90);
        Connect(south, north);
        Connect(west, east);
        return segment;
    }
    static Path& PathFrom(RoadSegment& segment, int node) {
        // Nodes come in the order in which Crossing creates them: 0 south, 1 north, 2 west, 3
        // east. Connect lists a path only at the node where it starts, so in a Crossing just 0 and
        // 2 may be asked for.
        return *segment.Owner().GetAllInChildren<TrafficNode>()[node]->lanes[0].paths[0];
    }
};

TEST_F(RoadSegments, CrossingPathsKnowEachOther) {
    // The second crossing point is the world's origin.
    for (const Vec3& position : {Vec3{100, 0, 50}, Vec3{-2, 0, 2}}) {
        RoadSegment& segment = Crossing(position);
        Path& north = PathFrom(segment, 0);
        Path& east = PathFrom(segment, 2);
        // Baking again must replace the crossings, not add the same ones a second time.
        for (int round = 0; round < 2; ++round) {
            segment.BakeData();
            ASSERT_THAT(north.intersects, SizeIs(1));
            ASSERT_THAT(east.intersects, SizeIs(1));
        }
        EXPECT_EQ(north.intersects[0].IntersectedPath, &east);
        EXPECT_EQ(east.intersects[0].IntersectedPath, &north);
        // The way north runs at x = 2 and the way east at z = -2, so they cross at (2, 0, -2) from
        // the segment's middle.
        EXPECT_THAT(north.intersects[0].GetIntersectPoint(north), IsNear(position + Vec3{2, 0, -2}));
        // Nothing is baked after this move, so the 2 + 7 = 9 below comes from the road's present
        // place.
        segment.Owner().SetPosition(position + Vec3{7, 0, 0});
        EXPECT_THAT(north.intersects[0].GetIntersectPoint(north), IsNear(position + Vec3{9, 0, -2})) << "moves along";
    }
}

TEST_F(RoadSegments, CrossingsComeInTheOrderInWhichACarMeetsThem) {
    RoadSegment& segment = Segment({30, 0, 0});
    TrafficNode& south = Node(segment, {0, 0, -20}, 180);
    TrafficNode& north = Node(segment, {0, 0, 20}, 0);
    Path& path = Connect(south, north);
    std::vector<Path*> crossed;
    // The lanes run at z = 10, -14 and -2, 2 to the right of their nodes. A car going north meets
    // -14, -2 and then 10, which is crossed[1], crossed[2], crossed[0], whatever the order of
    // creation.
    for (const float z : {12.0f, -12.0f, 0.0f}) {
        TrafficNode& west = Node(segment, {-10, 0, z}, 270);
        crossed.push_back(&Connect(west, Node(segment, {10, 0, z}, 90)));
    }
    segment.BakeData();
    ASSERT_THAT(path.intersects, SizeIs(3));
    EXPECT_EQ(path.intersects[0].IntersectedPath, crossed[1]);
    EXPECT_EQ(path.intersects[1].IntersectedPath, crossed[2]);
    EXPECT_EQ(path.intersects[2].IntersectedPath, crossed[0]);
}

TEST_F(RoadSegments, WaysFromOneLaneKnowWhereTheyCrossAgain) {
    RoadSegment& segment = Segment({0, 0, 0});
    TrafficNode& south = Node(segment, {0, 0, -20}, 180);
    const Path& ahead = Connect(south, Node(segment, {0, 0, 20}, 0));
    Path& left = Connect(south, Node(segment, {-20, 0, 0}, 270));
    segment.BakeData();
    // Both ways begin at the same point of the same lane, and this shared start doesn't count as a
    // crossing.
    EXPECT_THAT(ahead.intersects, IsEmpty());
    left.SetShape({left.StartPosition(), {10, 0, -5}, left.EndPosition()});  // it swings out to the right first
    segment.BakeData();
    ASSERT_THAT(ahead.intersects, SizeIs(1));
    // The way ahead runs at x = 2. A straight line from the bend at (10, 0, -5) to the end near
    // (-20, 0, 2) meets it at about z = -3.1, far from the shared start at z = -20.
    EXPECT_GT(ahead.intersects[0].GetIntersectPoint(ahead).z, -5);
}

TEST_F(RoadSegments, BakingGoesOnWhereSomethingIsMissing) {
    RoadSegment& bare = Segment({0, 0, 0}, false);
    TrafficNode& node = Node(bare, {0, 0, -10}, 180);
    Connect(node, Node(bare, {0, 0, 10}, 0));
    // It lands behind the path from Connect, hence local index 1 in the message.
    node.lanes[0].paths.push_back(nullptr);
    RoadSegment& whole = Crossing({100, 0, 0});
    roads.BakePathData();
    EXPECT_TRUE(log.Contains("lane 0 local index 1 path is null"));
    EXPECT_THAT(PathFrom(whole, 0).intersects, SizeIs(1));
}

TEST_F(RoadSegments, ACopiedSegmentGetsIdsOfItsOwn) {
    RoadSegment& first = Crossing({0, 0, 0});
    PathFrom(first, 0).wayPoints[0]->spawnNode = true;
    auto& post = stage.Create("Post", &first.Owner()).Add<TrafficLightObject>();
    post.AssignCrossRoad(first.Owner().Get<TrafficLightCrossroad>(), false);
    PedestrianNode& a = Pedestrian({0, 0, 0}, &first.Owner());
    PedestrianNode& b = Pedestrian({50, 0, 0}, &first.Owner());
    PedestrianNode& outside = Pedestrian({0, 0, 90}, &roads.Owner());
    // a and b are children of the segment and are copied with it. The third node hangs below the
    // roads and stays single, so its connection has to follow when a gets a new id.
    a.AddConnection(&b);
    a.AddConnection(&outside);
    roads.BakePathData();
    b.TryToGetConnectionData(&a)->Oneway = true;

    // The copy lies before the original, which is therefore the one to change.
    RoadSegment& copy = stage.Copy(first, &roads.Owner());
    copy.Owner().SetSiblingIndex(0);
    copy.Owner().SetPosition({200, 0, 0});
    log.Clear();
    roads.BakePathData();
    EXPECT_TRUE(log.Contains("RoadSegment 'Segment' all ids have been regenerated"));

    // Five ids for each segment: the crossroad, a lane, a way point, then the pedestrian nodes a
    // and b. A failing comparison prints the index in this list.
    const auto ids = [](RoadSegment& segment) {
        std::vector<int> found{segment.Owner().Get<TrafficLightCrossroad>()->uniqueId};
        found.push_back(PathFrom(segment, 0).sourceTrafficNode->lanes[0].UniqueID);
        found.push_back(PathFrom(segment, 0).wayPoints[0]->uniqueId);
        for (const auto* node : segment.Owner().GetAllInChildren<PedestrianNode>()) found.push_back(node->uniqueId);
        return found;
    };
    // The copy comes first and keeps the ids it was copied with, so it still shows what the
    // original had.
    const auto old = ids(copy), now = ids(first);
    for (size_t i = 0; i < old.size(); ++i) EXPECT_NE(old[i], now[i]) << i;
    EXPECT_EQ(post.connectedId, now[0]) << "its light posts follow";
    ASSERT_TRUE(b.TryToGetConnectionData(&a));
    EXPECT_TRUE(b.TryToGetConnectionData(&a)->Oneway) << "connections keep their settings";
    ASSERT_TRUE(outside.TryToGetConnectionData(&a));
    EXPECT_EQ(outside.TryToGetConnectionData(&a)->SubNodeCount, 4);
    EXPECT_EQ(outside.connectionDataContainer.size(), 1u);

    log.Clear();
    roads.BakePathData();
    EXPECT_FALSE(log.Contains("regenerated"));
}

TEST_F(RoadSegments, TheSecondHolderOfAnIdGetsANewOne) {
    LaneArray& first = PathFrom(Crossing({0, 0, 0}), 0).sourceTrafficNode->lanes[0];
    LaneArray& second = PathFrom(Crossing({200, 0, 0}), 0).sourceTrafficNode->lanes[0];
    PedestrianNode& walker = Pedestrian({0, 0, 90}, &roads.Owner());
    roads.BakePathData();
    // The walker gets its 7 before lawn connects to it, so that connection is made towards an id
    // which the walker is about to lose.
    first.UniqueID = second.UniqueID = walker.uniqueId = 7;
    PedestrianNode& lawn = Pedestrian({0, 0, 95}, &roads.Owner());
    lawn.AddNode(&walker);
    lawn.AddConnectionData(&walker)->Oneway = true;
    // New ids must not be drawn from the shared random numbers, or repairing one would change
    // everything drawn afterwards.
    const uint32_t before = SharedRandom().State();
    roads.BakePathData();
    EXPECT_EQ(SharedRandom().State(), before) << "the same city lives the same";
    EXPECT_EQ(first.UniqueID, 7);
    // Four different values, with 0 among them, mean that the three ids differ from each other and
    // none is 0.
    EXPECT_THAT((std::set{0, first.UniqueID, second.UniqueID, walker.uniqueId}), SizeIs(4));
    EXPECT_TRUE(lawn.IsOneWayConnection(walker)) << "a way that only leads there stays open";
}

TEST_F(RoadSegments, ASavedRoadIsTheSameRoadWhenLoaded) {
    RoadSegment& segment = Crossing({10, 0, 0});
    auto& crossroad = *segment.Owner().Get<TrafficLightCrossroad>();
    auto& handler = stage.Create("Handler", &segment.Owner()).Add<TrafficLightHandler>();
    handler.trafficLightCrossroad = crossroad;
    handler.lightStates = {{LightState::Green, 20}, {LightState::Red, 26}};
    crossroad.trafficLightHandlerData[0] = handler;
    crossroad.customSettings = true;
    crossroad.customArrowLights = {{.path = PathFrom(segment, 2), .relatedTrafficLightHandler = handler}};
    PathFrom(segment, 0).trafficGroupMask = {.TrafficMaskGroup = TrafficGroupMask::MaskType::Forbidden,
                                             .TrafficGroupForbidden = TrafficGroupType::Tram | TrafficGroupType::Truck};
    PedestrianNode& walker = Pedestrian({0, 0, 0}, &segment.Owner());
    walker.ChangeNodeType(PedestrianNodeType::Idle);
    walker.AddConnection(&Pedestrian({50, 0, 0}, &segment.Owner()));
    for (TrafficNode* node : segment.Owner().GetAllInChildren<TrafficNode>()) node->pathPrefab = nullptr;
    // Baked before it is saved. The test bakes nothing after loading, so the crossings checked
    // there have to come with the loaded scene.
    roads.BakePathData();
    log.Clear();

    // mkdtemp writes its letters over the XXXXXX in place and so needs a writable buffer. The
    // temporary string lives until the end of this statement, long enough for the path to copy the
    // name.
    const std::filesystem::path folder = ::mkdtemp((testing::TempDir() + "roads-XXXXXX").data());
    Assets::SetRoot(folder);
    const auto save = [&](const Scene& scene) {
        EXPECT_TRUE(stage.SaveScene(scene, "Roads"));
        std::ifstream in(folder / "Roads.scene");
        return std::string(std::istreambuf_iterator<char>(in), {});
    };
    const std::string saved = save(stage.ActiveScene());
    const Scene* loaded = stage.LoadScene("Roads");
    ASSERT_TRUE(loaded);
    // Both saves go to the same file name, so the first text is kept in a string while the second
    // overwrites the file.
    EXPECT_EQ(save(*loaded), saved);
    Assets::SetRoot("content");
    std::filesystem::remove_all(folder);

    auto& copy = *loaded->Roots()[0]->GetInChildren<RoadSegment>();
    const Path& path = PathFrom(copy, 0);
    ASSERT_THAT(path.intersects, SizeIs(1));
    EXPECT_EQ(path.intersects[0].IntersectedPath, &PathFrom(copy, 2));
    EXPECT_EQ(path.TrafficGroup(), ~(TrafficGroupType::Tram | TrafficGroupType::Truck));
    EXPECT_EQ(copy.Owner().Get<TrafficLightCrossroad>()->GetTotalCycleTime(0), 46);
    const auto walkers = copy.Owner().GetAllInChildren<PedestrianNode>();
    EXPECT_EQ(walkers[0]->TryToGetConnectionData(walkers[1])->SubNodeCount, 2);
    EXPECT_THAT(log.Lines(), IsEmpty());
}

TEST_F(RoadSegments, PathsThatLeadNowhereAreCleared) {
    RoadSegment& segment = Crossing({0, 0, 0});
    // A Ref turns false once its object is destroyed, which shows what was deleted; a plain
    // reference would dangle.
    const Ref<Path> good = PathFrom(segment, 0);
    const Ref<Path> bad = PathFrom(segment, 2);
    bad->connectedTrafficNode = nullptr;
    roads.ClearUnattachedPaths(true);
    EXPECT_TRUE(good);
    EXPECT_FALSE(bad);
    EXPECT_TRUE(log.Contains("Deleted 1 paths"));
    for (const TrafficNode* node : stage.FindAll<TrafficNode>()) node->CheckForNullPaths();
    EXPECT_EQ(log.Count(LogLevel::Error), 0) << "the lanes no longer list it";
}

TEST_F(RoadSegments, LanesForgetPathsThatAreGone) {
    // The lane isn't told, so it still lists a path that is gone until ConnectSegments tidies up.
    DestroyNow(&PathFrom(Crossing({0, 0, 0}), 0).Owner());
    roads.ConnectSegments();
    for (const TrafficNode* node : stage.FindAll<TrafficNode>()) node->CheckForNullPaths();
    EXPECT_FALSE(log.Contains("is null"));
}

TEST_F(RoadSegments, StreetsThatCrossWithoutAJunctionKnowEachOther) {
    const auto street = [&](const Vec3& middle, float yaw, bool isHandMade) {
        // The street is 100 long. Its two nodes lie 50 before and behind the middle, each in a
        // segment of its own, and look at each other so that ConnectSegments joins them.
        const Vec3 half = AngleAxis(yaw, Up) * Vec3(0, 0, 50);
        TrafficNode &from = Node(Segment(middle - half), Zero, yaw), &to = Node(Segment(middle + half), Zero, yaw + 180);
        roads.ConnectSegments();
        // Locked only after the connection is made, because a locked node gets no automatic path.
        from.lockPathAutoCreation = to.lockPathAutoCreation = isHandMade;
        return from.TryToGetPath(0, 0, to, /*external=*/true);
    };
    const Path* one = street({0, 0, 0}, 0, /*isHandMade=*/true);
    const Path *other = street({0, 0, 10}, 90, false), *above = street({0, 8, -10}, 90, false);
    ASSERT_TRUE(one && other && above);
    EXPECT_FALSE(street({20, 0, 10}, 0, false)) << "it would cross one that is not made by hand either";
    roads.BakePathData();
    EXPECT_TRUE(log.Contains("without a junction"));
    ASSERT_THAT(one->intersects, SizeIs(2)) << "both ways of the other street";
    // The hand-made street runs north at x = 2. The other one runs east at z = 10 - 2 = 8 and back
    // at z = 12, so the nearer crossing is (2, 0, 8).
    EXPECT_THAT(one->intersects[0].GetIntersectPoint(*one), IsNear(Vec3(2, 0, 8)));
    EXPECT_THAT(other->intersects, SizeIs(2));
    EXPECT_THAT(above->intersects, IsEmpty()) << "a bridge";
}

TEST_F(RoadSegments, AStreetThatEndsJustBehindALaneOfAnotherOneCrossesIt) {
    RoadSegment &street = Segment({0, 0, 0}), &ending = Segment({0, 0, 0});
    const Path& lane = Connect(Node(street, {0, 0, -40}, 180), Node(street, {0, 0, 40}, 0));
    // This path ends at x = 4, only 2 past the middle of the lane at x = 2. The two lie in
    // different segments, so baking has to compare across them.
    const Path& crossing = Connect(Node(ending, {-40, 0, 0}, 270), Node(ending, {4, 0, 0}, 90));
    roads.BakePathData();
    EXPECT_THAT(lane.intersects, SizeIs(1));
    EXPECT_THAT(crossing.intersects, SizeIs(1));
}

TEST_F(RoadSegments, AStreetThroughTheJointOfTwoOthersCrossesThem) {
    RoadSegment &street = Segment({0, 0, 0}), &first = Segment({0, 0, 0}), &next = Segment({0, 0, 0});
    const Path& lane = Connect(Node(street, {0, 0, -40}, 180), Node(street, {0, 0, 40}, 0));
    TrafficNode& joint = Node(first, {-1, 0, 0}, 90);
    Connect(Node(first, {-40, 0, 0}, 270), joint);
    // ConnectSegments bridges the gap from x = -1 to 1. The lane at x = 2 is met 1 past the start
    // of this path, and the pieces around the joint must count as one crossing, not several.
    Connect(Node(next, {1, 0, 0}, 270), Node(next, {40, 0, 0}, 90));
    roads.ConnectSegments();
    ASSERT_TRUE(joint.GetAnyPath(/*external=*/true));
    roads.BakePathData();
    EXPECT_THAT(lane.intersects, SizeIs(1));
    EXPECT_TRUE(log.Contains("without a junction"));
}

TEST_F(RoadSegments, WhatLiesBesideTheRoadsIsBakedToo) {
    SceneObject& city = stage.Create("City");
    SceneObject& network = stage.Create("Network", &city);
    SceneObject& beside = stage.Create("Pedestrians", &city);
    // The pedestrians now lie in a neighbouring branch below City instead of below the roads, and
    // baking has to reach them there too.
    roads.Owner().SetParent(&network);
    const PedestrianNode& node = Pedestrian({0, 0, 0}, &beside);
    roads.BakePathData();
    EXPECT_NE(node.uniqueId, 0);
}

}  // namespace
}  // namespace city
