/*
 * Turns short text layouts into streets and checks which are made, where they meet, which are left
 * out and whether their lanes lead on. Convert generates only when the layout could be read; the
 * streets then hang below the fixture's roads, where Made finds them by name. A later Convert in
 * the same test replaces what an earlier one made, except for locked streets. A road line gives a
 * name, a width, a number of lanes and then points of three coordinates.
 */
#include "TestRoads.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/PathHelper.h"
#include "city/road/splines/SplineFileGenerator.h"

#include <sstream>

namespace city {
namespace {

struct SplineRoads : TestRoads {
    SplineFileGenerator& generator = stage.Create("Splines").Add<SplineFileGenerator>();
    RSGeneratorConfig& config = Assets::Create<RSGeneratorConfig>("Config");

    SplineRoads() {
        config.RoadSegmentCreatorPrefab =
            Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH)->Get<RoadSegmentCreator>();
        generator.config = config;
    }
    bool Convert(const std::string& layout) {
        std::istringstream text(layout);
        if (!generator.Read(text)) return false;
        generator.Generate();
        return true;
    }
    RoadSegmentCreator& Made(std::string_view name) { return *Ref(roads.Owner().FindChild(name))->Get<RoadSegmentCreator>(); }

    void ExpectEveryLaneToLeadOn() {
        for (const TrafficNode* node : stage.FindAll<TrafficNode>()) {
            const auto expectPaths = [&](const LaneArray* lane, int index, bool external) {
                // An empty lane leading out of the segment is accepted where the node allows it;
                // one inside the segment is not.
                if (external && node->IgnoreEmptyLanes()) return;
                EXPECT_TRUE(lane && !lane->paths.empty()) << node->CrossroadName() << " " << node->Name() << " " << index;
            };
            TrafficNodeExtension::IterateAllLanes(*node, expectPaths, /*includeExternal=*/true, /*includeNull=*/true);
        }
        EXPECT_EQ(log.Count(LogLevel::Error), 0);
    }
};

TEST(SplineRoadHash, IsThatOfTheCell) {
    EXPECT_EQ(RSGeneratorExtension::GetHash({0.2f, 0, 0.9f}), -769849019);
    EXPECT_EQ(RSGeneratorExtension::GetHash({0.8f, 0, 0.1f}), -769849019);
    // This is cell -1. Rounding towards zero would put it in cell 0 and give the hash above.
    EXPECT_EQ(RSGeneratorExtension::GetHash({-0.1f, 0, 0}), -2053268620);
}

TEST_F(SplineRoads, AVillageBecomesStreetsAndCrossingsWithLights) {
    generator.file = "content/Splines/Village.txt";
    ASSERT_TRUE(generator.ReadLayout());
    generator.Generate();
    EXPECT_EQ(generator.generatedSegments.size(), 7u);
    EXPECT_EQ(generator.deadEndNodes.size(), 4u);
    EXPECT_EQ(Made("High Street").laneCount, 2);
    EXPECT_EQ(Made("Mill Lane").laneCount, 1);
    EXPECT_EQ(Made("Gallows").lights.trafficLights->ChildCount(), 3);
    ExpectEveryLaneToLeadOn();
}

TEST_F(SplineRoads, WideOneWayAndSharpArmsAllLeadOn) {
    // Case doesn't matter in names: "old main street" contains Old, so the first entry passes it
    // by and the second makes it one-way.
    config.customDatas = {{.RoadKeyName = "Main", .ExcludeWord = "Old", .SpeedLimit = 40},
                          {.RoadKeyName = "Main", .ForceOneway = true, .ReverseDirection = true}};
    // The empty word must not match the other roads: Wide is expected without addAlongLine, but
    // South with it.
    config.ignoreNodeRoads = {"", "WIDE"};
    ASSERT_TRUE(Convert(R"(crossing X 0 0 0
        road "Main Street" 8 2  0 0 0  100 0 0
        road "old main street" 8 2  0 0 0  70 0 70
        road Wide 24 6  -100 0 0  0 0 0
        road South 8 2  0 0 0  -30 0 -100
        road Further 8 2  -50 0 -200  -30 0 -100
        road Stub 8 2  300 0 0  305 0 0
        piece StraightRoad1 130 0 0 90)"));
    EXPECT_EQ(Made("Main Street").straightRoadPathSpeedLimit, 40);
    EXPECT_TRUE(Made("old main street").drawnStreet.oneWay);
    EXPECT_TRUE(!Made("Wide").drawnStreet.addAlongLine && Made("South").drawnStreet.addAlongLine);
    EXPECT_EQ(generator.failedSegments.size(), 1u);
    EXPECT_EQ(generator.deadEndNodes.size(), 3u);
    ExpectEveryLaneToLeadOn();

    EXPECT_FALSE(log.Contains("Cars need"));
    // The layout asks for 2 lanes and this entry overrides that with 8, so 8 m / 8 lanes = 1.0 m.
    config.customDatas = {{.RoadKeyName = "Main", .CustomLaneCount = true, .LaneCount = 8}};
    ASSERT_TRUE(Convert("road \"Main Street\" 8 2  0 0 0  100 0 0"));
    EXPECT_TRUE(log.Contains("'Main Street' is 8 m wide, which leaves each of its 8 lanes 1.0 m"));
}

TEST_F(SplineRoads, MeetWhereTheyTouchOrAreReported) {
    struct Case {
        std::string Layout;
        size_t Segments, DeadEnds, LeftOut;  // dead ends count only when nothing is left out
    };
    const std::string east = "road E 8 2  0 0 0  200 0 0\n", west = "road W 8 2  0 0 0  -200 0 0\n";
    // In the first case the crossings cut E into three and N into two; with S and the two
    // crossings that makes 8, and 2 + 2 + 1 dead ends. The second names no crossing, yet its three
    // streets get one: 3 + 1 = 4. In the fourth, Sharp leaves within 6 degrees of E and one street
    // is left out. In the last, Back turns round on itself and Wall goes straight up, and both
    // are.
    const Case cases[] = {
        {"\xEF\xBB\xBF" + east +
             "road N 8 2  130 0 -90  130 0 90  # across\r\nroad S 8 2  60 0 1  60 0 -90\n"
             "crossing X 130 0 0\ncrossing T 60 0 0",
         8, 5, 0},
        {east + west + "road N 8 2  0 0 0  0 0 90", 4, 3, 0},
        {"road Ring 8 2  0 0 0  40 0 0  80 0 60  0 0 120  -80 0 60  -40 0 0  0 0 0", 2, 0, 0},
        {east + west + "road Sharp 8 2  0 0 0  200 0 20", 3, 0, 1},
        {east + "road Back 8 2  0 0 50  100 0 50  40 0 50\nroad Wall 8 2  0 0 90  0 100 90", 1, 0, 2},
    };
    for (const auto& [layout, segments, deadEnds, leftOut] : cases) {
        SCOPED_TRACE(layout);
        ASSERT_TRUE(Convert(layout));
        EXPECT_EQ(generator.generatedSegments.size(), segments);
        EXPECT_EQ(generator.failedSegments.size(), leftOut);
        if (leftOut > 0) continue;
        EXPECT_EQ(generator.deadEndNodes.size(), deadEnds);
        ExpectEveryLaneToLeadOn();
    }
}

TEST_F(SplineRoads, ALoopWithoutAWayOutIsNamed) {
    const std::string wayIn = "road \"Way in\" 8 2  0 0 0  120 0 0  240 0 0\n";
    // Here the arms of the loop leave the meeting point at about 40 and 99 degrees from Way in, in
    // the second layout at 90 and about 171. Only the first, with an arm so close to Way in, is
    // reported.
    ASSERT_TRUE(Convert(wayIn + "road Loop 8 2  0 0 0  -10 0 60  30 0 110  70 0 90  45 0 38  0 0 0"));
    EXPECT_TRUE(log.Contains("No way leads out of the street at"));
    log.Clear();
    ASSERT_TRUE(Convert(wayIn + "road Loop 8 2  0 0 0  -60 0 10  -90 0 60  -30 0 90  0 0 60  0 0 0"));
    EXPECT_FALSE(log.Contains("No way leads out"));
}

TEST_F(SplineRoads, TwoThatMeetAtACornerKeepTheirFootpathsOffTheLanes) {
    ASSERT_TRUE(Convert("road A 8 2  100 0 0  0 0 0\nroad B 8 2  0 0 0  0 0 100"));
    ExpectEveryLaneToLeadOn();
    for (const PedestrianNode* node : stage.FindAll<PedestrianNode>()) {
        const Vec3 at = node->Owner().Position();
        // Lanes are 8 / 2 = 4 m wide, so their edge is 2 m from the path and more than 3 m leaves
        // a margin.
        for (const Path* lane : stage.FindAll<Path>()) EXPECT_GT(Distance(PathHelper::GetAttachPoint(*lane, at), at), 3.0f);
    }
}

// Where two streets meet, no lanes move apart for the tails of buses.
TEST_F(SplineRoads, NoTwoMeetInTheMiddleOfABend) {
    ASSERT_TRUE(Convert("road Long 8 2  150 0 0  0 0 0\nroad Short 8 2  0 0 0  0 0 100"));
    // Long lies on z = 0, so points this close to it show that the bend towards Short is no part
    // of Long.
    for (const Vec3& point : PathHelper::ControlPoints(*Made("Long").drawnStreet.CustomPath())) EXPECT_NEAR(point.z, 0, 0.5f);
}

TEST_F(SplineRoads, ALockedStreetOutlivesTheNextConversion) {
    ASSERT_TRUE(Convert("road A 8 2  0 0 0  100 0 0\nroad B 8 2  100 0 0  200 0 0"));
    const Ref<RoadSegmentCreator> a = Made("A"), b = Made("B");
    a->Owner().Get<RSSceneBinding>()->lockAutoRecreation = true;
    // The first layout has another name at the place of A, the second has the name A at another
    // place. Either is enough to be taken for the locked street, so no second one appears beside
    // it and the count stays 2.
    for (const char* layout : {"road Renamed 8 2  0 0 0  100 0 0\n", "road A 8 2  -50 0 0  100 0 0\n"}) {
        ASSERT_TRUE(Convert(layout + std::string("road B 8 2  100 0 0  300 0 0")));
        EXPECT_TRUE(a && !b);
        EXPECT_EQ(roads.Owner().ChildCount(), 2);
        ExpectEveryLaneToLeadOn();
    }
}

TEST_F(SplineRoads, ADrawnStreetGoesOnFromADeadEndUnlessADesignerLockedThat) {
    ASSERT_TRUE(Convert("road A 8 2  0 0 0  100 0 0"));
    RoadSegmentCreator &a = Made("A"), &next = stage.Copy(*config.RoadSegmentCreatorPrefab, &roads.Owner());
    next.drawnStreet.SetCustomPath(std::array<Vec3, 2>{{{110, 0, 0}, {200, 0, 0}}});
    TrafficNode& end = *a.TryToGetNode(1);
    const auto leadsOn = [&] {
        // Undoes the connection of the previous call, so that the answer comes from this
        // ConnectSegments.
        end.LeaveNeighbour();
        roads.ConnectSegments();
        return end.GetAnyPath(/*external=*/true) != nullptr;
    };
    EXPECT_TRUE(leadsOn());
    end.lockPathAutoCreation = true;
    EXPECT_FALSE(leadsOn());
    // With this flag off, the lock isn't taken for a designer's and no longer holds the street
    // back.
    a.Owner().Get<RSSceneBinding>()->hasOpenDeadEnds = false;
    EXPECT_TRUE(leadsOn()) << "an earlier version locked it";
}

TEST_F(SplineRoads, AWrongLineIsNamedAndChangesNothing) {
    ASSERT_TRUE(Convert("road A 8 2  0 0 0  100 0 0"));
    for (const char* line :
         {"street A", "road", "road A 8 2  0 0 0", "road A 8 2.5  0 0 0  50 0 0", "road A 0 2  0 0 0  50 0 0", "crossing X 0 0",
          "crossing X 0 0 nan", "crossing X 0 0 1e30", "piece P 0 0 0 x", "road A 8 2  0 0 0  90000 0 0"}) {
        log.Clear();
        EXPECT_FALSE(Convert(std::string("# fine\n") + line)) << line;
        EXPECT_TRUE(log.Contains(":2: ")) << line;
        EXPECT_EQ(stage.FindAll<IRoadObject>().size(), 1u);
    }
}

}  // namespace
}  // namespace city
