/*
 * Exercises a street that is drawn as a line of points: its lanes, footpaths and parking places,
 * its editing, and the warnings about it. Each test gets its own copy of the street template. Draw
 * gives it the line and builds its lanes; the test then changes settings or nodes and reads the
 * paths or the log. A new lane count takes effect through Recalculate, a moved node of the line
 * through SetOffsetLanes with its index. End 0 is where the line begins and end 1 where it stops,
 * and each holds the lanes that start there.
 */
#include "TestRoads.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadPicture.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/StreetJunctions.h"
#include "city/road/StreetSeam.h"
#include "engine/physics/PhysicsAuthoring.h"

namespace city {
namespace {

using TrafficNodeExtension::GetLanePosition;

struct DrawnStreets : TestRoads {
    // Initialised after the base class, so stage and roads are there already. The template itself
    // stays untouched.
    RoadSegmentCreator& street = stage.Copy(
        *Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH)->Get<RoadSegmentCreator>(), &roads.Owner());

    void Draw(const std::vector<Vec3>& points) { street.drawnStreet.SetCustomPath(points); }
    TrafficNode& End(int position) { return *street.TryToGetNode(position); }
    // Counts lanes from the middle of the street outwards. A missing lane or path throws, which
    // fails the test instead of reading past the end.
    Path& Lane(int position, int lane) { return *End(position).lanes.at(lane).paths.at(0); }

    void ExpectAllPathsOnTheirLanes() {
        for (const Path* path : stage.FindAll<Path>()) {
            const std::vector<Vec3> points = path->WaypointPositions();
            const bool external = path->IsExternal();
            // Ends just this helper when it fails; the calling test goes on.
            ASSERT_GE(path->SourceLaneIndex(), 0) << path->Name();
            EXPECT_THAT(points.front(), IsNear(GetLanePosition(*path->sourceTrafficNode, path->SourceLaneIndex(), external)));
            // A path arrives on the other side of its target than the one it left its source from,
            // hence the flipped flag.
            EXPECT_THAT(points.back(),
                        IsNear(GetLanePosition(*path->connectedTrafficNode, path->connectedLaneIndex, !external)));
        }
    }
};

TEST_F(DrawnStreets, LanesRunBesideTheLineOnTheirOwnSide) {
    street.laneCount = 2;
    street.dividerWidth = 2;
    Draw({{0, 0, 0}, {0, 0, 30}, {0, 0, 60}, {30, 0, 90}});
    // Half the divider and half a lane of 4 m make 1 + 2 = 3, and the next lane is 4 m further
    // out. Lanes from end 1 count the line's nodes backwards, so there the same spot is node 2 and
    // lies at -7.
    EXPECT_THAT(Lane(0, 0).nodes[1]->Position(), IsNear(Vec3(3, 0, 30)));
    EXPECT_THAT(Lane(0, 1).nodes[1]->Position(), IsNear(Vec3(7, 0, 30)));
    EXPECT_THAT(Lane(1, 1).nodes[2]->Position(), IsNear(Vec3(-7, 0, 30)));
    ExpectAllPathsOnTheirLanes();
    EXPECT_FALSE(street.trafficLightCrossroad->hasLights);
}

// Narrow gaps in the asphalt are filled, so a bend that left less of it would have none.
TEST_F(DrawnStreets, AWideDividerStaysFreeOfAsphaltInBends) {
    street.dividerWidth = 6;
    Draw({{0, 0, 0}, {0, 0, 40}, {10, 0, 80}});
    DrawList list;
    SceneObject* const roots[] = {&street.Owner()};
    DrawRoadSurfaces(roots, list);
    for (const DrawShape& shape : list.Layers().at(AsphaltLayer)) {
        // Shapes are strokes along a line, so half their width comes off the distance. Half the
        // divider is 3 m, of which 2.5 have to stay free.
        const float toMiddle = PathHelper::DistanceTo(list.Points(shape), {0, 0, 20});
        EXPECT_GT(toMiddle - shape.Size / 2, 2.5f);
    }
}

TEST_F(DrawnStreets, AOneWayStreetHasLanesOnlyWhereItBegins) {
    street.laneCount = 2;
    Draw({{0, 0, 0}, {0, 0, 30}, {20, 0, 60}});
    street.drawnStreet.oneWay = true;
    // The flag doubles as the number of the end where the lanes begin: 1 if reverted, else 0. Two
    // paths on the whole stage mean that the other end has none.
    for (const bool reverted : {true, false}) {
        street.shouldRevertDirection = reverted;
        street.Recalculate();
        // Bends the line to either side in turn, so the lanes have to follow the moved node in
        // both directions of travel.
        street.drawnStreet.CustomPath()->nodes[1]->SetPosition({reverted ? 5 : -5, 0, 30});
        street.drawnStreet.SetOffsetLanes(1);
        EXPECT_EQ(End(reverted).lanes.size(), 2u);
        EXPECT_EQ(stage.FindAll<Path>().size(), 2u);
        ExpectAllPathsOnTheirLanes();
    }
}

TEST_F(DrawnStreets, NewLanesAreLikeMostOthersAndASingleBusLaneStaysTheOnlyOne) {
    const TrafficGroupMask all, buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    // Masks before and after, from the innermost lane outwards. A new lane takes after the
    // majority, as in the last case, where buses have two of three lanes; in a tie of one to one,
    // it is open to all.
    const std::pair<std::vector<TrafficGroupMask>, std::vector<TrafficGroupMask>> cases[] = {
        {{buses}, {buses, buses}}, {{all, buses}, {all, all, buses}}, {{all, all, buses}, {all, buses}},
        {{all, buses}, {all}},     {{buses, all}, {buses, all, all}}, {{buses, buses, all}, {buses, buses, buses, all}},
    };
    for (const auto& [before, after] : cases) {
        street.drawnStreet.oneWay = true;
        street.laneCount = static_cast<int>(before.size());
        Draw({{0, 0, 0}, {0, 0, 60}});
        // Sets each lane anew, so that nothing of the previous case remains.
        for (size_t lane = 0; lane < before.size(); ++lane) Lane(0, lane).trafficGroupMask = before[lane];
        Lane(0, 0).pathSpeedLimit = 30;
        street.laneCount = static_cast<int>(after.size());
        street.drawnStreet.oneWay = false;
        street.Recalculate();
        // End 1 had no lanes while the street was one-way, so its lanes have to take masks and
        // speed limit from the other direction.
        for (const int end : {0, 1}) {
            for (size_t lane = 0; lane < after.size(); ++lane)
                EXPECT_EQ(Lane(end, lane).trafficGroupMask, after[lane]) << &after - &cases[0].second << ", " << lane;
            EXPECT_EQ(Lane(end, 0).wayPoints[0]->speedLimit, 30);
        }
    }
}

TEST_F(DrawnStreets, HaveRoomForAStopWhereOnlyTheirSlopeChanges) {
    const auto isBend = [](const Vec3& last) {
        return !StreetSeam::FindBend({{0, 0, 0}, {0, 0, 50}, last}, {0, 0, 50}, DrawnStreet::Gap).empty();
    };
    // The line rises by 5 m here, and in the next check goes 5 m to the side instead; only the
    // latter counts as a bend.
    EXPECT_FALSE(isBend({0, 5, 100}));
    EXPECT_TRUE(isBend({5, 0, 100}));
}

TEST_F(DrawnStreets, ContinuesFromEitherEnd) {
    Draw({{0, 0, 0}, {0, 0, 30}});
    // The second argument is the end to continue from: 1 appends the point, 0 puts it in front,
    // which shifts the indices of the other nodes.
    street.drawnStreet.ContinuePath({20, 0, 50}, 1);
    street.drawnStreet.ContinuePath({-10, 0, 0}, 0);
    EXPECT_THAT(street.drawnStreet.CustomPath()->WaypointPositions(),
                testing::ElementsAre(IsNear(Vec3(-10, 0, 0)), IsNear(Zero), IsNear(Vec3(0, 0, 30)), IsNear(Vec3(20, 0, 50))));
    // Ends face away from their street, and its first stretch now runs towards positive x.
    EXPECT_THAT(End(0).Owner().Forward(), IsNear(-Right));
    ExpectAllPathsOnTheirLanes();
}

TEST_F(DrawnStreets, VehiclesCanFollowRoundedBends) {
    street.straightRoadPathSpeedLimit = 60;
    Draw({{0, 0, 0}, {0, 0, 80}, {60, 0, 80}});
    EXPECT_LT(Lane(0, 0).wayPoints[1]->speedLimit, 20) << "a sharp corner";
    street.drawnStreet.RoundCustomPath();
    const std::vector<Vec3> line = street.drawnStreet.CustomPath()->WaypointPositions();
    // Looks at the bend in node i - 1, between the two stretches that meet there. A cosine of 0.97
    // allows about 14 degrees. Waypoints of the lane have the same indices as nodes of the line.
    for (size_t i = 2; i < line.size(); ++i) {
        const float cosine = Dot(Normalized(line[i] - line[i - 1]), Normalized(line[i - 1] - line[i - 2]));
        EXPECT_GT(cosine, 0.97f) << i;
        EXPECT_GT(Lane(0, 0).wayPoints[i - 1]->speedLimit, 25) << i;
    }
    EXPECT_EQ(Lane(0, 0).wayPoints[0]->speedLimit, 60);
}

float DistanceTo(const std::vector<Vec3>& line, const Vec3& point) {
    const int stretch = PathHelper::NearestStretch(line, point);
    return Distance(PathHelper::NearestPoint(line[stretch], line[stretch + 1], point), point);
}

TEST_F(DrawnStreets, WhoeverDrawsAHairpinLearnsWhyItsBendLiesFarAway) {
    const Vec3 tip{150, 0, 0}, aside{0, 0, 12};
    // The arms of the hairpin meet at about 11 degrees, so an arc of radius r that touches both
    // stays some 9 r away from the tip. The wide one has two corners 24 m apart instead, and its
    // bends can stay near them.
    const std::vector<Vec3> hairpin{{0, 0, 15}, tip, {0, 0, -15}}, wide{{0, 0, 25}, tip + aside, tip - aside, {0, 0, -25}};
    for (const std::vector<Vec3>& points : {hairpin, wide}) {
        Draw(points);
        street.drawnStreet.RoundCustomPath();
        const bool isFar = DistanceTo(street.drawnStreet.CustomPath()->WaypointPositions(), tip) > 10;
        EXPECT_EQ(isFar, points == hairpin);
        EXPECT_EQ(log.Contains("nearly turns back at 150, 0"), isFar);
        // Otherwise the warning about the hairpin would still be found in the next round.
        log.Clear();
    }
}

TEST_F(DrawnStreets, LanesMoveApartWhereTheTailOfABusSwingsOut) {
    Draw({{0, 0, 0}, {0, 0, 60}, {20, 0, 60}, {20, 0, 0}});
    street.drawnStreet.RoundCustomPath();
    const std::vector<Vec3> inner = Lane(0, 0).WaypointPositions(), outer = Lane(1, 0).WaypointPositions();
    // In this right-hand bend, lane 0 from the beginning is the inner one. Halfway along, the
    // oncoming lane has to be more than 5 m away, while at the start the two keep the usual 4 m
    // from middle to middle.
    EXPECT_GT(DistanceTo(outer, inner[inner.size() / 2]), 5);
    EXPECT_LT(DistanceTo(outer, inner.front()), 4.01f);
    ExpectAllPathsOnTheirLanes();

    // Also in a bend right behind a junction, where others wait.
    Draw({{0, 0, 0}, {0, 0, 12}, {100, 0, 12}});
    street.drawnStreet.RoundCustomPath();
    // Point 1 is the first one after the start, so the lanes have to be apart almost from the
    // beginning.
    EXPECT_GT(DistanceTo(Lane(1, 0).WaypointPositions(), Lane(0, 0).WaypointPositions()[1]), 5.5f);
}

TEST_F(DrawnStreets, NoFootpathCrossesTheRoadInsideASharpCorner) {
    street.drawnStreet.addAlongLine = true;
    street.drawnStreet.nodeSpacing = 3;
    for (const bool isRounded : {false, true}) {
        Draw({{0, 0, 0}, {100, 0, 0}, {0, 0, 35}});
        if (isRounded) street.drawnStreet.RoundCustomPath();
        // Drawing and rounding may have written to the log, and just the lines of WarnOfTraps
        // count here.
        log.Clear();
        street.drawnStreet.WarnOfTraps();
        EXPECT_EQ(log.Contains("too sharply"), !isRounded);
        const std::vector<Vec3> line = street.drawnStreet.CustomPath()->WaypointPositions();
        for (const Ref<PedestrianNode>& node : street.crosswalks.cornerPedestrianNodes)
            EXPECT_TRUE(!node || DistanceTo(line, node->Owner().Position()) > 5) << isRounded;
    }
}

TEST_F(DrawnStreets, KeepTheirHeightsWhenTheirBendsAreRoundedAnew) {
    for (const Vec3& moved : {Vec3(0, 8, 0), Vec3(3, 8, 3)}) {
        Draw({{0, 0, 0}, {120, 0, 0}, {120, 0, 45}, {0, 0, 45}});
        street.drawnStreet.RoundCustomPath();
        // Held while the line is rounded anew and drawn again, so both have to refill this Path
        // rather than replace it. Its nodes change in number, which is why the loop asks for their
        // count each time.
        const Path& line = *street.drawnStreet.CustomPath();
        for (size_t node = 1; node + 1 < line.nodes.size(); ++node) {
            const std::vector<Vec3> before = line.WaypointPositions();
            line.nodes[node]->SetPosition(before[node] + moved);
            street.drawnStreet.RecalculateCustomPath(/*recreatePath=*/true, /*attachExternalPaths=*/false);
            street.drawnStreet.RoundCustomPathAnew();
            float highest = 0;
            for (const Vec3& point : line.WaypointPositions()) {
                // Rounding must neither dig below the ground nor rise above the 8 m of the moved
                // node, and has to keep more than half of that height.
                EXPECT_GE(point.y, -0.01f) << node;
                highest = std::max(highest, point.y);
            }
            EXPECT_GT(highest, 4) << node;
            EXPECT_LT(highest, 8.01f) << node;
            // Puts the rounded line back, so that each node is moved on its own.
            street.drawnStreet.SetCustomPath(before);
        }
    }
}

TEST_F(DrawnStreets, AStreetThatRunsIntoItselfIsNamed) {
    // In the first street, the last stretch runs down x = 50 and meets the first one at z = 0. The
    // third ends 1 m beside its own beginning, whereas the fourth stops 15 m short and is fine.
    // The last overlaps itself for so long that just the first digit of the place is checked.
    const struct {
        std::vector<Vec3> Points;
        const char* Place;  // null: it does not
    } streets[] = {
        {{{0, 0, 0}, {100, 0, 0}, {100, 0, 80}, {50, 0, 80}, {50, 0, -60}}, "50, 0"},
        {{{0, 0, 0}, {100, 0, 0}, {100, 8, 80}, {50, 8, 80}, {50, 8, -60}}, nullptr},  // over a bridge
        {{{0, 0, 0}, {100, 0, 0}, {130, 0, 30}, {100, 0, 60}, {70, 0, 30}, {99, 0, 1}}, "99, 1"},
        {{{0, 0, 0}, {100, 0, 0}, {100, 0, 100}, {0, 0, 100}, {0, 0, 15}}, nullptr},
        {{{0, 0, 0}, {100, 0, 0}, {0, 0, 2}}, "7"},  // back over itself
    };
    for (const auto& [points, place] : streets) {
        Draw(points);
        street.drawnStreet.RoundCustomPath();
        const size_t before = log.Lines().size();
        street.drawnStreet.WarnOfTraps();
        // One line per street, even if it lies on itself along a whole stretch.
        ASSERT_EQ(log.Lines().size() - before, place ? 1u : 0u) << points.size();
        if (place) {
            EXPECT_THAT(log.Lines().back().Text, testing::HasSubstr(std::string("runs into itself at ") + place));
        }
    }
}

TEST_F(DrawnStreets, PassBelowABridgeThatIsHighEnough) {
    RoadSegmentCreator& below = stage.Copy(street, &roads.Owner());
    below.drawnStreet.SetCustomPath(std::vector<Vec3>{{0, 0, -100}, {0, 0, 100}});
    // Height of the bridge's peak, right above the lower street, and part of what is reported. At
    // the peak 5 m are enough and 4.6 m are not; the digits after the point are left open.
    const std::pair<float, const char*> bridges[] = {{6, nullptr}, {5, nullptr}, {4.6f, "and is 4."}};
    for (const auto& [height, obstacle] : bridges) {
        Draw({{-30, 0, 0}, {0, height, 0}, {160, 0, 0}});
        const std::vector<StreetWithoutRoom> found = FindPlacesWithoutRoom(below);
        ASSERT_EQ(found.empty(), obstacle == nullptr) << height << " m";
        if (obstacle) {
            EXPECT_THAT(found.front().Obstacle, testing::HasSubstr(obstacle));
        }
    }
}

TEST_F(DrawnStreets, EachBendThatIsTooSharpForItsLanesIsNamed) {
    std::vector<Vec3> line{{0, 0, -60}};
    // Adds 11 points, 9 degrees apart. An angle of 0 points along z, so the first call begins in
    // {0, 0, 0} and ends in {16, 0, 16}.
    const auto turn = [&](const Vec3& middle, float from, float to) {  // with a radius of 16 m
        for (int i = 0; i <= 10; ++i)
            line.push_back(middle + AngleAxis(Lerp(from, to, static_cast<float>(i) / 10), Up) * Vec3(0, 0, 16));
    };
    // A bend to the right and then one to the left, so the inner side changes from one direction
    // of travel to the other. With lanes of 4 m, the innermost path has a radius of 16 - 2 = 14 m
    // with one lane, but 16 - 10 = 6 m with three.
    turn({16, 0, 0}, -90, 0);
    turn({60, 0, 32}, 180, 90);
    line.push_back({76, 0, 90});
    for (const auto& [lanes, bends] : {std::pair(1, 0u), {3, 2u}}) {
        Draw(line);
        street.laneCount = lanes;
        street.Recalculate();
        EXPECT_EQ(street.drawnStreet.FindSharpBends().size(), bends) << lanes << " lanes";
    }
}

TEST_F(DrawnStreets, AStreetTooSteepForCarsIsNamedOnce) {
    // Over 40 m, these are slopes of 12.5 % and 37.5 %. The lower hill has to come first, because
    // Contains searches the whole log, which is not cleared in between.
    for (const float height : {5.0f, 15.0f}) {
        Draw({{0, 0, 0}, {0, height, 40}, {0, 0, 80}});
        const size_t before = log.Lines().size();
        roads.WarnOfTraps();
        ASSERT_EQ(log.Lines().size() - before, height > 10 ? 2u : 0u) << "one for each side of the hill";
        EXPECT_EQ(log.Contains("too steep at "), height > 10);
    }
}

TEST_F(DrawnStreets, OfBendsToTheNextStreetOnlyThoseAreNamedInWhichBusesTouch) {
    Draw({{0, 0, -60}, {0, 0, 0}});
    RoadSegmentCreator& next = stage.Copy(street, &roads.Owner());
    // The tight case has to stay last, as the log is not cleared. It shifts sideways by 6 m like
    // the one before it, but within 12 m instead of 30.
    for (const auto& [start, end, lanes, isTight] : {std::tuple(Vec3(4, 0, 25), Vec3(14, 0, 85), 1, false),
                                                     {{6, 0, 30}, {6, 0, 90}, 2, false},  // two lanes become one
                                                     {{6, 0, 12}, {6, 0, 72}, 1, true}}) {
        street.laneCount = lanes;
        street.Recalculate();
        next.drawnStreet.SetCustomPath(std::array{start, end});
        roads.Join(End(1), *next.TryToGetNode(0));
        roads.WarnOfTraps();
        EXPECT_EQ(log.Contains("no room for its bends"), isTight);
    }
}

TEST_F(DrawnStreets, LanesTooNarrowAndParkingOnTheRoadAreNamed) {
    auto& placer = stage.Create("Placer").Add<RoadSegmentPlacer>();
    placer.AddRoadSegment("StraightRoad1", {0, 0, 0});
    TrafficNode& node = *Ref(placer.AddRoadSegment("StraightRoad1", {0, 0, 100}))->Owner().GetAllInChildren<TrafficNode>()[0];
    placer.Connect();
    roads.WarnOfTraps();
    // Shows that the untouched road raises neither warning, so both come from the two changes
    // below.
    EXPECT_FALSE(log.Contains("in which cars touch") || log.Contains("Cars park in the middle"));
    node.laneWidth = 1;
    node.trafficNodeType = TrafficNodeType::Parking;
    roads.WarnOfTraps();
    EXPECT_TRUE(log.Contains("in which cars touch") && log.Contains("Cars park in the middle"));
}

TEST_F(DrawnStreets, ALaneThatLeadsCarsNowhereAndAFootpathOnTheLanesAreNamed) {
    const struct {
        const char* Fault;
        std::function<void(DrawnStreet&, Path&)> Set;
    } cases[] = {
        {"joins no other one", [](DrawnStreet&, Path& lane) { lane.pathConnectionType = PathConnectionType::PathPoint; }},
        {"leads to no traffic node", [](DrawnStreet&, Path& lane) { lane.connectedTrafficNode = nullptr; }},
        {"leads to lane 1 of", [](DrawnStreet&, Path& lane) { lane.connectedLaneIndex = 1; }},
        {"leads into an oncoming lane", [](DrawnStreet&, Path& lane) { lane.reversedConnectionSide = true; }},
        {"has cars reverse", [](DrawnStreet&, Path& lane) { lane.wayPoints[1]->backwardDirection = true; }},
        {"People walk on the lanes", [](DrawnStreet& all, Path&) { all.lineNodeOffset = -4; }},
        {"ends on the lanes",
         [](DrawnStreet&, Path& lane) { lane.sourceTrafficNode->trafficNodeCrosswalk->crossWalkOffset.x = -1; }},
    };
    street.drawnStreet.addAlongLine = true;
    for (const auto& [fault, set] : cases) {
        // This setting belongs to the street and outlasts a new drawing, so the case that changes
        // it would spoil the next one.
        street.drawnStreet.lineNodeOffset = 0;
        Draw({{0, 0, 0}, {0, 0, 100}});
        const size_t before = log.Lines().size();
        roads.WarnOfTraps();
        // The freshly drawn street has to be free of warnings; otherwise the one line expected
        // below could be about something else.
        ASSERT_EQ(log.Lines().size(), before) << log.Lines().back().Text;
        set(street.drawnStreet, Lane(0, 0));
        roads.WarnOfTraps();
        ASSERT_EQ(log.Lines().size(), before + 1) << fault;
        EXPECT_THAT(log.Lines().back().Text, testing::HasSubstr(fault));
    }
}

TEST_F(DrawnStreets, WhatStandsInLanesOrLeadsPeopleAlongThemIsNamed) {
    Draw({{0, 0, 0}, {0, 0, 100}});
    const auto bench = [&](const Vec3& at) {
        SceneObject& object = stage.Copy(*Assets::LoadTemplate("Props/Bench"));
        object.SetPosition(at);
        return std::vector{&object};
    };
    const auto box = [&](const Vec3& at, bool hasWeight) {
        SceneObject& object = stage.Create("Box");
        object.SetPosition(at);
        object.Add<PhysicsShapeAuthoring>();
        if (hasWeight) object.Add<PhysicsBodyAuthoring>();
        return std::vector{&object};
    };
    const auto walkway = [&](const Vec3& from, const Vec3& to) {
        SceneObject &first = stage.Create("First"), &last = stage.Create("Last");
        first.SetPosition(from);
        last.SetPosition(to);
        first.Add<PedestrianNode>().AddConnection(&last.Add<PedestrianNode>());
        return std::vector{&first, &last};
    };
    // The things are created while this list is filled and belong to the stage; the vectors just
    // point to them. Cases come in near pairs: the boxes at 0.5 and -0.5, for example, differ in
    // their height alone, and the pushed one in having a body.
    const struct {
        const char* What;
        std::vector<SceneObject*> Things;
        bool IsNamed;
    } cases[] = {
        {"a bench in the lane", bench({2, 0, 50}), true},
        {"one on the pavement", bench({6, 0, 50}), false},
        {"one below a bridge", bench({2, -6, 50}), false},
        {"a box", box({2, 0.5f, 50}, /*hasWeight=*/false), true},
        {"one that cars push over", box({2, 0.5f, 50}, /*hasWeight=*/true), false},
        {"the ground", box({2, -0.5f, 50}, /*hasWeight=*/false), false},
        {"a walkway along the lane", walkway({3, 0, 20}, {2, 0, 60}), true},
        {"one across the street", walkway({7, 0, 50}, {-7, 0, 50}), false},
    };
    const auto show = [&](const auto& one, bool isThere) {
        for (SceneObject* thing : one.Things) thing->SetActive(isThere);
    };
    // Hides everything first, so that each thing is judged on its own.
    for (const auto& one : cases) show(one, false);
    for (const auto& one : cases) {
        show(one, true);
        const size_t before = log.Lines().size();
        roads.WarnOfThingsOnLanes();
        EXPECT_EQ(log.Lines().size() - before, one.IsNamed ? 1u : 0u) << one.What;
        show(one, false);
    }
}

TEST_F(DrawnStreets, ASpeedLimitSetByHandOutlastsAMovedNode) {
    Draw({{0, 0, 0}, {0, 0, 80}, {0, 0, 160}, {60, 0, 160}});
    // References, so the waypoints have to stay the same objects while the lanes are moved.
    PathNode &zone = *Lane(0, 0).wayPoints[1], &bend = *Lane(0, 0).wayPoints[2];
    zone.speedLimit = 30;
    const float sharp = bend.speedLimit;
    // Turns the corner of 90 degrees into one of about 69, so its computed limit has to rise,
    // while the limit set by hand one node earlier stays.
    street.drawnStreet.CustomPath()->nodes[2]->SetPosition({30, 0, 160});
    street.drawnStreet.SetOffsetLanes(2);
    EXPECT_EQ(zone.speedLimit, 30);
    EXPECT_GT(bend.speedLimit, sharp);
}

TEST_F(DrawnStreets, ALaneShapedByHandStaysSoWhenANodeFarAwayMoves) {
    Draw({{0, 0, 0}, {0, 0, 40}, {0, 0, 80}, {0, 0, 120}, {0, 0, 160}, {60, 0, 160}});
    // One metre off the lane's middle, which is at x = 2. Moving node 4 must not reach back as far
    // as node 1.
    Lane(0, 0).nodes[1]->SetPosition({3, 0, 40});
    street.drawnStreet.CustomPath()->nodes[4]->SetPosition({10, 0, 150});
    street.drawnStreet.SetOffsetLanes(4);
    EXPECT_THAT(Lane(0, 0).nodes[1]->Position(), IsNear(Vec3(3, 0, 40)));
}

TEST_F(DrawnStreets, ACutBehindACornerLeavesTheOthersAlone) {
    Draw({{-60, 0, 0}, {0, 0, 0}, {0, 0, 60}, {60, 0, 60}});
    End(1).trafficNodeType = TrafficNodeType::TrafficPublicStop;
    // Cuts 3 m behind the corner at {0, 0, 60}. The street keeps its part up to the cut and the
    // returned one gets the rest, including the old end with its public stop.
    RoadSegmentCreator* rest = street.drawnStreet.CutCustomPath({3, 0, 60});
    ASSERT_TRUE(rest);
    EXPECT_THAT(street.drawnStreet.CustomPath()->nodes.at(1)->Position(), IsNear(Zero));
    EXPECT_EQ(End(1).trafficNodeType, TrafficNodeType::Default);
    EXPECT_EQ(rest->TryToGetNode(1)->trafficNodeType, TrafficNodeType::TrafficPublicStop) << "the far end stays what it was";
}

TEST_F(DrawnStreets, ALockedEndStaysAsItIsWhenItsStreetIsCut) {
    for (const bool leadsOn : {false, true}) {
        Draw({{0, 0, 0}, {0, 0, 120}});
        RoadSegmentCreator& next = stage.Copy(street, &roads.Owner());
        // Begins 5 m behind the street's end, near enough to tempt ConnectSegments. If the two
        // were not joined before, the lock has to keep them apart; if they were, the connection
        // has to survive the cut.
        next.drawnStreet.SetCustomPath(std::array<Vec3, 2>{{{0, 0, 125}, {0, 0, 200}}});
        if (leadsOn) roads.Join(End(1), *next.TryToGetNode(0));
        End(1).lockPathAutoCreation = true;
        const RoadSegmentCreator* rest = street.drawnStreet.CutCustomPath({0, 0, 60});
        ASSERT_TRUE(rest);
        roads.ConnectSegments();
        // The end made by the cut must not inherit the lock, or the two halves would stay apart.
        EXPECT_TRUE(End(1).GetAnyPath(/*external=*/true)) << "where it was cut";
        EXPECT_TRUE(rest->TryToGetNode(1)->lockPathAutoCreation);
        EXPECT_EQ(rest->TryToGetNode(1)->GetAnyPath(/*external=*/true) != nullptr, leadsOn);
        for (const RoadSegmentCreator* other : {rest, static_cast<const RoadSegmentCreator*>(&next)})
            DestroyNow(&other->Owner());
    }
}

TEST_F(DrawnStreets, CarsVanishOnlyAtAnEndThatLeadsNowhere) {
    auto& placer = stage.Create("Placer").Add<RoadSegmentPlacer>();
    placer.roadSnapPosition = false;
    placer.AddRoadSegment("Crossroad1", {0, 0, -60});
    Draw({{0, 0, -20}, {0, 0, 60}});
    End(0).trafficNodeType = TrafficNodeType::DestroyVehicle;  // it was a dead end before
    placer.Connect();
    EXPECT_EQ(End(0).trafficNodeType, TrafficNodeType::Default);
    EXPECT_EQ(End(1).trafficNodeType, TrafficNodeType::DestroyVehicle);

    // Parking places add nodes and paths of their own to the street. The end must still turn back
    // to the default type once a crossroad lies behind it.
    street.Parking().DraftBeside(Lane(0, 0), {0, 0, 10}, ParkingStyle::Parallel);
    street.Parking().CreateParkingLine();
    placer.AddRoadSegment("Crossroad1", {0, 0, 100});
    placer.Connect();
    EXPECT_EQ(End(1).trafficNodeType, TrafficNodeType::Default) << "its places don't keep it from leading on";
}

TEST_F(DrawnStreets, CarsTurnIntoPlacesFromAStraightPieceOfTheirLane) {
    for (const float click : {-6.0f, -3.0f, 0.0f, 3.0f}) {
        Draw({{0, 0, -60}, {0, 0, 0}, {27, 0, 54}, {75, 0, 90}});
        street.drawnStreet.RoundCustomPath();
        const std::vector<Vec3> lane = Lane(0, 0).WaypointPositions();
        street.Parking().DraftBeside(Lane(0, 0), {0, 0, click}, ParkingStyle::Parallel);
        street.Parking().CreateParkingLine();
        const auto& place = street.Parking().lineDatas.at(0).LineData.at(0);
        for (const Path* path : stage.FindAll<Path>()) {
            if (path->connectedTrafficNode != place) continue;
            for (const Vec3& point : path->WaypointPositions()) {
                const int stretch = PathHelper::NearestStretch(lane, point);
                // The cross product of up and the direction of travel points to the right, so a
                // negative value lies left of the lane. Ten centimetres are allowed for rounding.
                const Vec3 along = Normalized(lane[stretch + 1] - lane[stretch]);
                EXPECT_GT(Dot(point - lane[stretch], Cross(Up, along)), -0.1f) << "to the left of the lane";
            }
        }
        // Takes the row away and resumes the drawn street, so that the next click starts from a
        // plain one.
        street.Parking().ClearParkingLine(-1);
        street.drawnStreet.TakeUpAgain();
    }
}

TEST_F(DrawnStreets, CarsKeepToTheirLaneInABendUpToEveryPlaceOfTheRowBehindIt) {
    constexpr float SwingsIn = 10;  // metres before the place
    street.laneCount = 3;
    Draw({{0, 0, -120}, {0, 0, -30}, {-60, 0, -30}, {-160, 0, -30}});
    street.drawnStreet.RoundCustomPath();
    const std::vector<Vec3> lane = Lane(0, 2).WaypointPositions();
    street.Parking().tempParkingLineSettings.placeCount = 4;
    street.Parking().DraftBeside(Lane(0, 2), {-30, 0, -20}, ParkingStyle::Parallel);
    street.Parking().CreateParkingLine();
    for (const Path* way : stage.FindAll<Path>()) {
        // Ways into the places that start at the beginning of the street, and so lead through the
        // whole bend.
        if (way->sourceTrafficNode != &End(0) || !way->Name().starts_with("Enter")) continue;
        // Up to 10 m before its end, a way may not leave the lane. Checking metre by metre along
        // the lane, rather than at the way's own points, also finds corners that it cuts.
        const float swingsIn = PathHelper::MetresAlong(lane, way->EndPosition()) - SwingsIn;
        for (float metre = 0; metre < swingsIn; ++metre) {
            EXPECT_LT(PathHelper::DistanceTo(way->WaypointPositions(), PathHelper::PointAlong(lane, metre)), 0.1f)
                << way->Name();
        }
    }
}

TEST_F(DrawnStreets, StrippingKeepsBendsAndANodeNowAndThen) {
    // The four nodes between 0 and 20 lie on a straight stretch, so without a distance all of them
    // go. If gaps may be 10 m at most, two have to stay: 4 and 12 can go, while 8 and 16 remain.
    // The node at 20 is a bend and stays in both cases.
    for (const auto& [distance, removed] : {std::pair(0.0f, 4), {10.0f, 2}}) {
        Draw({{0, 0, 0}, {0, 0, 4}, {0, 0, 8}, {0, 0, 12}, {0, 0, 16}, {0, 0, 20}, {10, 0, 30}});
        EXPECT_EQ(street.drawnStreet.StripNodes(5, distance), removed);
        EXPECT_EQ(std::ssize(Lane(0, 0).wayPoints), 7 - removed);
    }
}

TEST_F(DrawnStreets, FootpathsLeadFromEndToEndAndFollowTheLine) {
    street.drawnStreet.addAlongLine = true;
    street.drawnStreet.lineNodeOffset = 1;
    Draw({{0, 0, 0}, {0, 0, 4}, {0, 0, 30}, {0, 0, 60}});
    // One pair for the line's node at z = 30. The node at z = 4 gets none, as it is so close to
    // the end.
    ASSERT_EQ(street.crosswalks.cornerPedestrianNodes.size(), 2u);
    const PedestrianNode& left = *street.crosswalks.cornerPedestrianNodes[0];
    EXPECT_THAT(left.Owner().Position(), IsNear(Vec3(-7.6f, 0, 30)));
    // The ends face opposite ways, so the same side of the street has node 2 of the crosswalk at
    // one end and node 1 at the other.
    EXPECT_TRUE(left.HasDoubleConnection(*End(0).trafficNodeCrosswalk->pedestrianNode2));
    EXPECT_TRUE(left.HasDoubleConnection(*End(1).trafficNodeCrosswalk->pedestrianNode1));

    street.drawnStreet.CustomPath()->nodes[2]->SetPosition({0, 0, 40});
    street.drawnStreet.SetOffsetLanes(2);
    EXPECT_THAT(street.crosswalks.cornerPedestrianNodes[1]->Owner().Position(), IsNear(Vec3(7.6f, 0, 40)));

    street.ConvertToCustom();  // to shape its lanes by hand
    street.MoveTrafficNode(End(1), {0, 0, 62}, End(1).Owner().Rotation());
    street.Recalculate();
    ASSERT_EQ(street.crosswalks.cornerPedestrianNodes.size(), 2u);
    // Still the node from the beginning: it has to survive the conversion and be linked to the
    // crosswalk of the moved end.
    EXPECT_TRUE(left.HasDoubleConnection(*End(1).trafficNodeCrosswalk->pedestrianNode1));
}

TEST_F(DrawnStreets, PathsStayOnTheirLanesWhenANodeMoves) {
    auto& placer = stage.Create("Placer").Add<RoadSegmentPlacer>();
    placer.roadSnapPosition = false;
    auto& crossing = *placer.AddRoadSegment("Crossroad2", {0, 0, -100})->Owner().Get<RoadSegmentCreator>();
    Draw({{0, 0, 0}, {0, 0, 30}, {20, 0, 60}});
    placer.Connect();
    // Unturned, this end would face 180 degrees, so it is moved and turned by 10 degrees; the same
    // is done to the crossing's arm below.
    street.MoveTrafficNode(End(0), {6, 0, 2}, AngleAxis(190, Up));
    TrafficNode& arm = *crossing.TryToGetNode(2);
    crossing.MoveTrafficNode(arm, arm.Owner().Position() + Vec3(2, 0, 5), AngleAxis(10, Up));
    ExpectAllPathsOnTheirLanes();

    EXPECT_THAT(street.drawnStreet.CustomPath()->nodes[1]->Position(), IsNear(Vec3(0, 0, 30)));
    const Path& between = *arm.GetAnyPath(/*external=*/true);
    // A path as long as the distance between its ends is straight, without leftovers from where
    // the ends were before.
    EXPECT_NEAR(between.GetPathLength(), Distance(between.StartPosition(), between.EndPosition()), 0.01f);

    placer.DestroySegment(*crossing.Owner().Get<RoadSegment>());
    // The two lanes of the street remain. Paths between it and the crossing have to go as well, or
    // they would lead to nodes that are gone.
    EXPECT_EQ(stage.FindAll<Path>().size(), 2u);
}

TEST_F(DrawnStreets, PostsThatWereMovedAndTurnedAreMadeThereAgain) {
    street.Owner().SetRotation(AngleAxis(30, Up));
    street.Create(RoadSegmentType::DefaultCrossRoad);
    // The braces copy both references, so the loop does not depend on the list of lights while
    // posts are changed.
    for (const auto& post : {street.lights.createdLights[1], street.lights.createdLights.back()}) {
        ASSERT_TRUE(street.lights.MoveLight(*post, post->Owner().Position() + Vec3(1, 0, 2)));
        ASSERT_TRUE(street.lights.TurnLight(*post, -20));
    }
    std::vector<Vec3> noses;
    // A point one metre in front of a post shows in one comparison whether both place and
    // direction are right. Posts that were not touched are checked too.
    for (const auto& post : street.lights.createdLights) noses.push_back(post->Owner().ToWorld(Forward));
    street.Recalculate();
    for (size_t i = 0; i < noses.size(); ++i)
        EXPECT_THAT(street.lights.createdLights[i]->Owner().ToWorld(Forward), IsNear(noses[i])) << i;
}

}  // namespace
}  // namespace city
