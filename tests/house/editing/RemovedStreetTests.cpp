/*
 * Drives the road editor with scripted clicks, key presses and drawn lines, then checks which
 * streets, junctions and lanes are left after something is deleted, turned or drawn back. Each
 * test opens its own scene and works on the fixture's shared stage and view. Many take a measure
 * first, such as the number of segments or the points of a street, and compare it after the
 * change. Delete and T act on what is selected at that moment, so the order of drawing, Escape,
 * clicking and picking is part of each scenario. Streets lie in the x-z plane, with y as height.
 */
#include "city/editor/roads/RoadTools.h"
#include "city/road/RoadSegment.h"
#include "engine/entities/Query.h"
#include "tests/house/editing/Editing.h"

namespace city {
namespace {

// Cuts a crossing out of two streets and draws one short stretch over the hole. The one-way street
// runs from z = 80 to z = -80, so a start at 18 follows its direction and a start at -18 goes
// against it; both have to bring the crossing back.
TEST_F(Editing, ACrossingOfAOneWayStreetOrARailwayThatWasRemovedCanBeDrawnAgain) {
    const TrafficGroupMask trams{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::Tram};
    // The first element names its type because the braced ones after it give the compiler nothing
    // to deduce from.
    for (const auto& [from, isRailway] : {std::pair(18.0f, false), {-18.0f, false}, {18.0f, true}, {-18.0f, true}}) {
        SCOPED_TRACE(fmt::format("from {}, railway {}", from, isRailway));
        Open("Mine/New", 400);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Do("press Escape\nclick \"Draw a street\"");
        for (const float z : {80.0f, -80.0f}) Click({0, 0, z});
        Do("click \"One way\"\npress Return\npress Escape");
        for (RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
            // The one-way flag tells the second street from the first, which stays an ordinary
            // street in the railway cases too.
            if (!isRailway || !street->drawnStreet.oneWay) continue;
            for (Path* track : street->Owner().GetAllInChildren<Path>()) track->trafficGroupMask = trams;
        }
        Click({0, 0, 0});
        Do("press Delete");
        // Four separate arms are left. The stretch drawn next has to add exactly one segment, the
        // crossing, and no extra pieces beside it.
        ASSERT_EQ(stage->FindAll<RoadSegment>().size(), 4u);
        Draw({{0, 0, from}, {0, 0, -from}});
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 5u);
        for (const auto* node : stage->FindAll<TrafficNode>()) {
            // The outer ends lie 100 and 80 from the middle and may stay unconnected. Any node
            // within 75 belongs to the rebuilt crossing or to an arm that meets it, and needs a
            // neighbour.
            const bool isOpen = Length(node->Owner().Position()) > 75;
            EXPECT_TRUE(isOpen || NeighbourOf(*node)) << node->Name();
        }
    }
}

// The side street meets the main one at a slant, so its cut end does not lie straight above x =
// -60. The test therefore looks the end up and draws from there to the old junction, which must
// have three connected arms again.
TEST_F(Editing, ASlantedStreetIsDrawnBackToTheStreetFromWhichItsJunctionWasRemoved) {
    Open("Mine/New", 520);
    Draw({{-160, 0, 0}, {160, 0, 0}});
    Draw({{-60, 0, 0}, {0, 0, 80}});
    Click({-60, 0, 0});
    Do("press Delete");
    std::vector<Vec3> ends;
    for (const TrafficNode* end : stage->FindAll<TrafficNode>()) {
        const Vec3 place = end->Owner().Position();
        // Leaves out the main street, which lies at z = 0, and the far end of the side street at z
        // = 80, so that just the cut end remains.
        if (place.z > 1 && place.z < 40) ends.push_back(place);
    }
    ASSERT_EQ(ends.size(), 1);
    Draw({ends[0], {-60, 0, 0}});
    Click({-60, 0, 0});
    const std::vector<TrafficNode*> arms = Picked<RoadSegmentCreator>().Arms();
    EXPECT_EQ(arms.size(), 3);
    for (const TrafficNode* arm : arms) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();
}

// The stops lie on opposite sides of the street, at z = 2 and z = -2, and the piece between them
// is deleted. The gap must last even when connecting and baking are run again.
TEST_F(Editing, AStreetThatIsDeletedBetweenTwoStopsLeavesAGap) {
    Open("Mine/New", 400);
    Draw({{-120, 0, 0}, {120, 0, 0}});
    for (const Vec3& place : {Vec3(-50, 0, 2), Vec3(50, 0, -2)}) {
        Click(place);
        Do("click \"Add a stop here\"\npress Escape");
    }
    Click({20, 0, 2});
    Do("press Delete");
    const auto namesBoth = [](const LogLine& line) { return line.Text.find("The 2 stops") != line.Text.npos; };
    // Exactly one line may mention the two stops: neither silence nor a repeated message passes.
    EXPECT_EQ(std::ranges::count_if(log.Lines(), namesBoth), 1);
    view->Edit([&] { view->Tools().ConnectAndBake(); });
    // Two outer ends and one on either side of the gap. If the gap had been closed, the count
    // would be 2, as it is after the undo steps below.
    EXPECT_EQ(OpenEnds(), 4);
    Do("press Control Z\nwait 0.05\npress Control Z");
    EXPECT_EQ(OpenEnds(), 2);
}

// Checks the gap after three things that could fill it: a changed speed limit at another junction,
// saving and opening again, and an explicit connect and bake.
TEST_F(Editing, AStreetThatSegmentsGotByThemselvesStaysDeleted) {
    Open("Scenes/SmallCity", 400);
    Click({60, 0, 122});
    Do("press Delete");
    EXPECT_EQ(OpenEnds(), 2);
    Do("press Escape");
    Click({0, 0, 120});
    Set("Turn road path speed limit (km/h)", "25");
    EXPECT_EQ(OpenEnds(), 2);
    Do("press F5");
    Open("Mine/SmallCity");
    view->Edit([&] { view->Tools().ConnectAndBake(); });
    EXPECT_EQ(OpenEnds(), 2);
}

// Removes a junction so that the street along x runs through, then either deletes that street or
// turns a junction by four quarters. The street along x must be there just in the turned case, and
// the one along z must not come back in either, both before and after the scene is opened again.
TEST_F(Editing, WhereAStreetIsDeletedOrTurnedNoOtherOneAppears) {
    const auto hasStreetAt = [&](const Vec3& place) {
        return std::ranges::any_of(stage->FindAll<Path>(), [&](const Path* lane) {
            // A lane counts as being at the place when its line passes within 5 of it, which
            // allows for lanes that lie beside the middle of the street.
            return PathHelper::DistanceTo(lane->WaypointPositions(), place) < 5;
        });
    };
    const Vec3 alongX{60, 0, 0}, alongZ{0, 0, 60};
    for (const bool isTurned : {false, true}) {
        SCOPED_TRACE(isTurned);
        Open("Scenes/SmallCity", 480);
        Click({0, 0, 0});
        Do("press Delete\npress Escape\npress Escape");  // two of its four streets become one
        ASSERT_TRUE(hasStreetAt(alongX));
        if (isTurned) Drag({124, 0, 0}, {132, 0, 0});
        else Click(alongX);
        Do(isTurned ? "press T\npress T\npress T\npress T" : "press Delete");
        Do("press F5");
        for (const bool isOpenedAgain : {false, true}) {
            // The pass without turning comes first and leaves "Mine/SmallCity" behind, so the copy
            // of the second pass is found under the name with a 2. Swapping the passes would open
            // the wrong scene.
            if (isOpenedAgain) Open(isTurned ? "Mine/SmallCity 2" : "Mine/SmallCity");
            EXPECT_EQ(hasStreetAt(alongX), isTurned) << isOpenedAgain;
            EXPECT_FALSE(hasStreetAt(alongZ)) << isOpenedAgain;
        }
    }
}

// One street of the junction is missing before the turn starts. Four quarters must bring back the
// same street ends, including the missing one as a gap.
TEST_F(Editing, AfterAFullTurnAJunctionHasItsStreetsAndItsGapAgain) {
    Open("Scenes/SmallCity", 480);
    Click({60, 0, 2});
    Do("press Delete\npress Escape\npress Escape");
    Drag({124, 0, 0}, {132, 0, 0});
    const auto endsOfStreets = [&] {
        std::vector<Vec3> ends;
        for (const TrafficNode* node : stage->FindAll<TrafficNode>())
            if (const TrafficNode* end = EndOfStreet(*node)) ends.push_back(end->Owner().Position());
        return ends;
    };
    // Taken after the drag, so that the comparison measures the turn alone and not the 8 by which
    // the drag moves things.
    const std::vector<Vec3> before = endsOfStreets();
    Do("press T\npress T\npress T\npress T");
    ExpectAlike(endsOfStreets(), before, 0.1f);
}

// The second street shifts by 6 in x over 140 in z, about 2.5 degrees off a right angle, so a turn
// that snaps the arms to right angles would show. Saving and reopening halfway means that what is
// needed to restore the drawn lines has to survive in the saved scene.
TEST_F(Editing, AfterAFullTurnOfTheirCrossingStreetsAreAsTheyWereDrawn) {
    Open("Mine/New", 480);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{-3, 0, -70}, {3, 0, 70}});
    const auto streets = [&] {
        std::vector<Vec3> points;
        // Gathers the points of every drawn street in one list, so a change in any of them shows
        // in the comparison.
        for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>())
            std::ranges::copy(street->drawnStreet.Line(), std::back_inserter(points));
        return points;
    };
    const std::vector<Vec3> before = streets();
    Do("press Escape\npress Escape");
    Click({0, 0, 0});
    Do("press T\npress T\npress F5");
    Open("Mine/New", 480);
    Click({0, 0, 0});
    Do("press T\npress T");
    ExpectAlike(streets(), before, 0.1f);
}

// Compares the text of the whole scene, which is stricter than comparing positions: one-way
// settings and tram lanes must come back as well. The second street leaves the ring at (0, 60) and
// returns to it at (-70, 0), so the scene has no loose ends at the start.
TEST_F(Editing, AfterAFullTurnAJunctionHasItsOneWayStreetsAndItsTramsAgain) {
    Open("Mine/New", 480);
    Draw({{-70, 0, -60}, {70, 0, -60}, {70, 0, 60}, {-70, 0, 60}, {-70, 0, -60}});
    Do("click \"One way\"");
    Draw({{0, 0, 60}, {0, 0, 120}, {-120, 0, 120}, {-120, 0, 0}, {-70, 0, 0}});
    Do("press Escape\npress Escape");
    LayLineFrom({70, 0, 0});
    Do("click \"Run trams\"\npress Escape\npress Escape");
    Click({0, 0, 60});
    const SceneText before = TextOf(view->Edited());
    const auto isAsBefore = [&] { return TextOf(view->Edited()) == before; };
    // The junction has three arms. After one, two or three quarters, one arm points where no
    // street is and one street has lost its arm, which makes two open ends each time. The fourth
    // quarter follows after the loop.
    for (int quarter = 1; quarter < 4; ++quarter) {
        Do("press T");
        EXPECT_EQ(OpenEnds(), 2) << "of an arm, and of the street that has none now";
    }
    Do("press T");
    EXPECT_TRUE(isAsBefore());
    // Undo goes back to the third quarter, and turning from there must give the same text. This
    // shows that undo also restores what the last quarter relies on.
    Do("press Control Z\nwait 0.05\npress T");
    EXPECT_TRUE(isAsBefore());
}

// Lanes that led to the deleted arm must be given another way out. With three lanes on every
// street, an arm could otherwise keep a lane with no path from it.
TEST_F(Editing, EachLaneLeadsOnWithoutTheArmToWhichItLed) {
    Open("Mine/New", 400);
    for (const Vec3& way : {Vec3(100, 0, 0), Vec3(0, 0, 80)}) {
        Do("press Escape\nclick \"Draw a street\"");
        Click(-way);
        Click(way);
        Set("Lane count", "3");
        Do("press Return");
    }
    Click({0, 0, 0});
    // The reference is used again after the deletion, so removing an arm has to keep the same
    // junction object instead of building a new one.
    auto& junction = Picked<RoadSegmentCreator>();
    view->Pick(junction.Arms().front());
    Do("press Delete");
    ASSERT_EQ(junction.Arms().size(), 3);
    for (const TrafficNode* arm : junction.Arms()) {
        ASSERT_EQ(arm->lanes.size(), 3);
        for (const LaneArray& lane : arm->lanes) EXPECT_FALSE(lane.paths.empty()) << arm->Name();
    }
}

// After the deletion both junctions keep two arms, which must be connected to each other's streets
// without a hole. Drawing from one old junction to the other gives both their third arm back.
TEST_F(Editing, AStreetThatIsDeletedBetweenTwoJunctionsCanBeDrawnBack) {
    Open("Mine/New", 400);
    Draw({{-140, 0, 0}, {140, 0, 0}});
    for (const float x : {-60.0f, 60.0f}) Draw({{x, 0, 0}, {x, 0, 90}});
    const auto expectJunctionsOf = [&](size_t arms) {
        for (const float x : {-60.0f, 60.0f}) {
            Click({x, 0, 0});
            const std::vector<TrafficNode*> found = Picked<RoadSegmentCreator>().Arms();
            EXPECT_EQ(found.size(), arms);
            for (const TrafficNode* arm : found) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();
            Do("press Escape");
        }
    };
    Click({20, 0, 2});
    Do("press Delete");
    expectJunctionsOf(2);
    Draw({{-60, 0, 0}, {60, 0, 0}});
    expectJunctionsOf(3);
    Click({20, 0, 2});
    // The clicked lane lies 2 beside the middle of the street. A new street that bulged or bent on
    // its way between the junctions would take some point of the lane away from z = 2.
    for (const Vec3& point : Picked<Path>().WaypointPositions()) EXPECT_NEAR(point.z, 2, 0.1) << "it is no straight street";
}

// The main street closes by itself when the crossing goes, while the slanted one is left with two
// loose ends. Joining those must restore a crossing with four arms.
TEST_F(Editing, ASlantedStreetIsDrawnBackFromOneOfItsEndsToTheOther) {
    Open("Mine/New", 400);
    Draw({{-160, 0, 0}, {160, 0, 0}});
    Draw({{-67, 0, -80}, {67, 0, 80}});
    Click({0, 0, 0});
    Do("press Delete");
    std::vector<Vec3> ends;
    for (const TrafficNode* end : stage->FindAll<TrafficNode>())
        if (!NeighbourOf(*end) && Length(end->Owner().Position()) < 60) ends.push_back(end->Owner().Position());
    ASSERT_EQ(ends.size(), 2);
    Draw(ends);
    EXPECT_EQ(OpenEnds(), 4);
    Click({0, 0, 0});
    EXPECT_EQ(Picked<RoadSegmentCreator>().Arms().size(), 4);
}

// The street bends by about 30 degrees (60 in z over 104 in x) where the side street begins.
// Without the junction the bent street must be one segment again and the side street another, with
// two open ends each.
TEST_F(Editing, AStreetIsWholeAgainWithoutTheJunctionInItsBend) {
    Open("Mine/New", 400);
    Draw({{-140, 0, -30}, {0, 0, -30}, {104, 0, 30}});
    Draw({{0, 0, -30}, {0, 0, -110}});
    Click({-2, 0, -30});
    Do("press Delete");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 2);
    EXPECT_EQ(OpenEnds(), 4);
}

// Draws a corner, cuts it with a side street and deletes that street, which is still selected
// after drawing. One segment must remain, on the line that the corner had before.
TEST_F(Editing, ACornerIsWholeAgainWithoutItsSideStreet) {
    const struct {
        std::string Lanes;
        // The corner is at (20, -50). A start at x = 0 or -5 lies on the first leg, a little
        // before the corner, so the cut does not fall in its middle.
        Vec3 Start, End;  // of the side street
        bool HasPlaces = false;
    } cases[] = {{"1", {20, 0, -50}, {90, 0, -100}},
                 {"2", {20, 0, -50}, {-70, 0, 60}},
                 {"2", {0, 0, -50}, {90, 0, -100}},
                 {"1", {20, 0, -50}, {90, 0, -100}, /*HasPlaces=*/true},
                 {"3", {-5, 0, -50}, {60, 0, -100}, /*HasPlaces=*/true}};
    for (const auto& [lanes, start, end, hasPlaces] : cases) {
        SCOPED_TRACE(fmt::format("{} lanes, from {}, {}", lanes, start.x, hasPlaces));
        Open("Mine/New", 400);
        Draw({{-140, 0, -50}, {20, 0, -50}, {20, 0, 110}});
        // The setting applies to the street that is still selected, so it has to come before the
        // next Draw. One lane needs no setting.
        if (lanes != "1") Set("Lane count", lanes);
        // Kept before the side street cuts the corner; later every point of the healed street must
        // lie within 0.5 of this line.
        const std::vector<Vec3> line = stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line();
        if (hasPlaces) {
            Do("press Escape");
            Click({-90, 0, -52});
            Do("click \"Park along here\"\nwait 0.05\nclick \"Create the line\"");
        }
        Draw({start, end});
        Do("press Delete");
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1);
        for (const Vec3& point : stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line())
            EXPECT_LT(PathHelper::DistanceTo(line, point), 0.5f) << point.x << ", " << point.z;
    }
}

// After a drag the old line is no longer a fair measure, so the test compares the tightest radius
// instead: the healed corner may be tighter than before, but not half as wide or less.
TEST_F(Editing, ACornerIsAsWideAgainWithoutItsSideStreetWhateverWasDraggedSince) {
    for (const Vec3& grabbed : {Vec3(20, 0, -50), Vec3(20, 0, 40)}) {  // the junction, and a street that ends there
        Open("Mine/New", 400);
        Draw({{-140, 0, -50}, {20, 0, -50}, {20, 0, 110}});
        const auto radius = [&] { return TightestRadius(stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line()); };
        const float before = radius();
        Draw({{20, 0, -50}, {90, 0, -100}});
        Do("press Escape\npress Escape");
        Drag(grabbed, grabbed + Vec3(20, 0, 0));
        Do("press Escape");
        // The drag may have moved the junction away from (20, -50), so it is found by having more
        // than two arms and not by a click.
        for (RoadSegmentCreator* road : stage->FindAll<RoadSegmentCreator>())
            if (road->Arms().size() > 2) view->Pick(road);
        Do("press Delete");
        EXPECT_GT(radius(), before / 2);
    }
}

// Side streets that begin near a corner of a closed ring, such as (120, -55), which is 35 from the
// corner at (120, -90). One of them leads into the block and the others lead outwards. Without
// them the ring must be closed and keep its shape.
TEST_F(Editing, ACornerOfARingIsWholeAgainWithoutItsSideStreet) {
    const std::vector<Vec3> block{{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}};
    const std::vector<Vec3> triangle{{-120, 0, -70}, {120, 0, -70}, {0, 0, 110}, {-120, 0, -70}};
    struct Drawn {
        std::vector<Vec3> Ring, SideStreet;
    };
    for (const auto& [ring, sideStreet] : {Drawn{block, {{120, 0, -55}, {50, 0, -22}}},
                                           {block, {{120, 0, -55}, {165, 0, -75}}},
                                           {triangle, {{84, 0, -70}, {48, 0, -145}}},
                                           {triangle, {{-107, 0, -62}, {-177, 0, -100}}}}) {
        SCOPED_TRACE(sideStreet.back().x);
        Open("Mine/New", 430);
        Draw(ring);
        Set("Lane count", "2");
        std::vector<Vec3> line = stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line();
        // Repeats the first point at the end, so that the stretch which closes the ring also
        // counts when distances to the line are measured.
        line.push_back(line.front());
        Draw(sideStreet);
        Do("press Delete");
        EXPECT_EQ(OpenEnds(), 0);
        for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
            for (const Vec3& point : street->drawnStreet.Line())
                EXPECT_LT(PathHelper::DistanceTo(line, point), 1) << point.x << ", " << point.z;
        }
    }
}

// Here the junctions are deleted and the side streets stay. The second set leads along z = 60,
// straight on from one side of the block, which tempts the healing to follow it instead of the
// corner.
TEST_F(Editing, ABlockIsWholeAgainWithoutTheJunctionsAtItsCorners) {
    using SideStreets = std::vector<std::pair<Vec3, Vec3>>;
    const SideStreets all{{{60, 0, 60}, {110, 0, 100}},
                          {{-100, 0, 60}, {-150, 0, 100}},
                          {{60, 0, -60}, {110, 0, -100}},
                          {{-100, 0, -60}, {-150, 0, -100}}};
    for (const SideStreets& sides : {SideStreets{{{60, 0, 60}, {120, 0, 110}}}, {{{60, 0, 60}, {150, 0, 60}}}, all}) {
        SCOPED_TRACE(sides.front().second.x);
        Open("Mine/New", 450);
        Draw({{-100, 0, -60}, {60, 0, -60}, {60, 0, 60}, {-100, 0, 60}, {-100, 0, -60}});
        for (const auto& [corner, end] : sides) Draw({corner, end});
        for (const auto& [corner, end] : sides) {
            const auto toCorner = [&](const RoadSegmentCreator* road) {
                // Roads with two arms or fewer are infinitely far away, so the minimum is the
                // junction nearest to the corner, even if it does not lie exactly there.
                return road->Arms().size() > 2 ? Distance(road->Owner().Position(), corner) : INFINITY;
            };
            view->Pick(std::ranges::min(stage->FindAll<RoadSegmentCreator>(), {}, toCorner));
            Do("press Delete");
        }
        // Every side street keeps its outer end and gains a loose one where its junction was: 2
        // for one street, 8 for all four. A higher number means that the block itself has a hole.
        EXPECT_EQ(OpenEnds(), 2 * sides.size()) << "those of the side streets";
        for (const auto* street : stage->FindAll<RoadSegmentCreator>()) {
            EXPECT_TRUE(street->drawnStreet.FindSharpBends().empty());
            for (const TrafficNode* node : street->Arms())
                EXPECT_TRUE(!NeighbourOf(*node) || AreInLine(*node, *NeighbourOf(*node)));
        }
    }
}

// The second street starts at the same corner and ends on the opposite side of the block, so both
// its ends are connected. The one open end is that of the first street, at (140, 110).
TEST_F(Editing, ABlockStaysWholeWhenAStreetLeadsFromItsJunctionAcrossIt) {
    Open("Mine/New", 450);
    Draw({{-120, 0, -75}, {100, 0, -75}, {100, 0, 75}, {-120, 0, 75}, {-120, 0, -75}});
    for (const Vec3& end : {Vec3(140, 0, 110), Vec3(0, 0, -75)}) Draw({{100, 0, 75}, end});
    EXPECT_EQ(OpenEnds(), 1);
}

// Adds a side street on either side and deletes both, once on a straight street and once on a
// ring. The number of segments, the ends and the shape must be as they were.
TEST_F(Editing, WithoutItsSideStreetAStreetOrARingIsAsItWasBefore) {
    // Picks the whole street that owns a node within 1 of the place. It returns right after the
    // deletion, because the list may still hold nodes of the street that is gone. The underscore
    // is needed since delete is a keyword.
    const auto delete_ = [&](const Vec3& from) {  // the street whose end lies there
        for (TrafficNode* node : stage->FindAll<TrafficNode>()) {
            if (Distance(node->Owner().Position(), from) > 1) continue;
            view->Pick(node->Owner().GetInParents<RoadSegmentCreator>());
            return Do("press Delete");
        }
        ADD_FAILURE() << "no street ends there";
    };
    for (const bool isRing : {false, true}) {
        SCOPED_TRACE(isRing);
        Open("Mine/New", 300);
        Do("click \"Draw a street\"");
        if (isRing) {
            // Twelve points 30 degrees apart at a radius of 45. The remainder makes the thirteenth
            // click fall exactly on the first, which closes the ring.
            for (int i = 0; i <= 12; ++i) Click(AngleAxis(30.0f * static_cast<float>(i % 12), Up) * Vec3(0, 0, 45));
            Do("click \"One way\"");
        } else {
            for (const float x : {-100.0f, 100.0f}) Click({x, 0, 45});
        }
        Do("press Return\npress Escape");
        const size_t before = stage->FindAll<RoadSegment>().size();
        for (const float side : {1.0f, -1.0f}) {
            Do("click \"Draw a street\"");
            // On the straight street at z = 45 the outer ends come to 45 + 65 = 110 and 45 - 65 =
            // -20; on the ring they are 110 and -110. The two calls of delete_ below rely on these
            // numbers.
            for (const float z : {45.0f, 110.0f}) Click({0, 0, isRing ? side * z : 45 + side * (z - 45)});
            Do("press Return\npress Escape");
        }
        delete_({0, 0, 110});
        delete_({0, 0, isRing ? -110 : -20});
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before);
        for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
            for (const int end : {0, 1}) EXPECT_EQ(NeighbourOf(*street->TryToGetNode(end)) != nullptr, isRing);
            // The sides of a twelve-cornered ring with radius 45 come as near as 45 * cos(15°),
            // about 43.5, to the middle. With a tolerance of 2, both these and the corners at 45
            // pass.
            for (const Vec3& point : PathHelper::ControlPoints(*street->drawnStreet.CustomPath()))
                EXPECT_NEAR(isRing ? Length(point) : point.z, isRing ? 43.5f : 45, 2);
        }
        Do("press Control Z");
        EXPECT_GT(stage->FindAll<RoadSegment>().size(), before);
    }
}

// One half gets a limit of 30 and the other keeps 60. When the stop or side street between them
// goes, neither value may spread over the whole street.
TEST_F(Editing, EachHalfOfAStreetKeepsItsSpeedLimitWithoutWhatCutIt) {
    for (const bool isStop : {false, true}) {
        Open("Mine/New", 400);
        Draw({{-110, 0, 0}, {110, 0, 0}});
        if (!isStop) Draw({{0, 0, 0}, {0, 0, 80}});
        Do("press Escape\npress Escape");
        Click(isStop ? Vec3(15, 0, -2) : Vec3(2, 0, 50));
        if (isStop) Do("click \"Add a stop here\"");
        // Remembered now, because looking up a lane changes the selection and the cut has to be
        // picked again for the deletion.
        Object* cut = view->Picked();
        // Clears the selection before clicking, so that the click picks the lane at this x. The
        // lane stays selected, which is why Set can follow directly.
        const auto laneAt = [&](float x) -> Path& {
            Do("press Escape\npress Escape");
            Click({x, 0, -2});
            return Picked<Path>();
        };
        laneAt(90);
        Set("Path speed limit (km/h)", "30");
        view->Pick(cut);
        Do("press Delete");
        EXPECT_EQ(laneAt(90).pathSpeedLimit, 30) << isStop;
        EXPECT_EQ(laneAt(-90).pathSpeedLimit, 60) << isStop;
        stage.reset();
    }
}

// The lanes that fill the hole of a removed crossing take the stricter rule from each side: closed
// to other traffic if either half is, and with the lower of the two limits.
TEST_F(Editing, WhatJoinsTwoHalvesIsAsClosedAndAsSlowAsEitherOfThem) {
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport}, all;
    for (const TrafficGroupMask& maskOfOther : {buses, all}) {
        Open("Mine/New", 400);
        Draw({{-110, 0, 0}, {110, 0, 0}});
        Draw({{0, 0, 90}, {0, 0, -90}});
        const auto laneAt = [&](const Vec3& place) -> Path& {
            Do("press Escape\npress Escape");
            Click(place);
            return Picked<Path>();
        };
        for (const float z : {-2.0f, 2.0f}) {
            laneAt({-80, 0, z}).trafficGroupMask = buses;
            laneAt({80, 0, z}).trafficGroupMask = maskOfOther;
            // Reaches just the lane at x = 80, the last one selected. The other half keeps its own
            // limit, so the 30 expected in the gap has to come from this side.
            Set("Path speed limit (km/h)", "30");
        }
        Do("press Escape\npress Escape");
        Click({0, 0, 0});
        Do("press Delete");
        for (const float z : {-2.0f, 2.0f}) {
            const Path& gap = laneAt({0, 0, z});
            ASSERT_TRUE(gap.IsExternal());
            EXPECT_EQ(gap.trafficGroupMask, buses);
            EXPECT_EQ(gap.pathSpeedLimit, 30);
        }
        stage.reset();
    }
}

// Restricts one half, removes the crossing and puts it back in two ways: as a placed piece that is
// then connected, or by drawing a short stretch across. The restriction must not stay behind in
// the crossing or spread to the other half.
TEST_F(Editing, EachHalfHasItsOwnRulesAgainOnceTheirCrossingIsBack) {
    for (const bool isPlaced : {false, true}) {
        Open("Mine/New", 400);
        Draw({{-110, 0, 0}, {110, 0, 0}});
        Draw({{0, 0, 90}, {0, 0, -90}});
        Do("press Escape\npress Escape");
        for (const float z : {-2.0f, 2.0f}) {
            Click({-80, 0, z});
            Picked<Path>().trafficGroupMask = {TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
            Set("Path speed limit (km/h)", "20");
            Do("press Escape\npress Escape");
        }
        // Counts lanes with any restriction or a limit of 20. Comparing with an earlier count
        // cancels out lanes that matched from the start. The gap adds 2, one lane per direction.
        const auto countClosed = [&] {
            return std::ranges::count_if(stage->FindAll<Path>(), [](const Path* lane) {
                return lane->trafficGroupMask != TrafficGroupMask() || lane->pathSpeedLimit == 20;
            });
        };
        const auto before = countClosed();
        Click({0, 0, 0});
        Do("press Delete");
        EXPECT_EQ(countClosed(), before + 2) << "the gap is like the closed half";
        if (isPlaced) {
            view->Tools().Place("Crossroad1", {0, 0, 0});
            view->Tools().Connect();
        } else Draw({{0, 0, -25}, {0, 0, 25}});
        EXPECT_EQ(OpenEnds(), 4);
        EXPECT_EQ(countClosed(), before) << isPlaced;
        stage.reset();
    }
}

// The second street reaches just 28 beyond the crossing on one side. That short end must vanish
// with its arm (5 segments become 4) or with the junction (the short end and the crossing go,
// which leaves 3).
TEST_F(Editing, AShortEndGoesWithTheArmOrTheJunctionThatItBeganAt) {
    for (const bool isWholeJunction : {false, true}) {
        SCOPED_TRACE(isWholeJunction);
        Open("Mine/New", 400);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Draw({{0, 0, -28}, {0, 0, 100}});
        ASSERT_EQ(stage->FindAll<RoadSegment>().size(), 5u);
        for (TrafficNode* node : stage->FindAll<TrafficNode>()) {
            const Vec3 place = node->Owner().Position();
            auto* segment = node->Owner().GetInParents<RoadSegmentCreator>();
            // Skips everything but the crossing's own node on the side of the short end, at
            // negative z.
            if (segment->Arms().size() < 4 || std::abs(place.x) > 1 || place.z > 0) continue;
            // The cast gives both branches a common type, as a junction pointer and a node pointer
            // have none that the compiler would find.
            view->Pick(isWholeJunction ? static_cast<Object*>(segment) : node);
            Do("press Delete");
            break;
        }
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), isWholeJunction ? 3u : 4u);
    }
}

// In contrast to the test above, a short end that continues a street on the other side of the
// junction stays. The street must still reach both its drawn ends, with its halves joined across
// the gap.
TEST_F(Editing, AStreetStaysWholeWithoutTheJunctionNearItsEnd) {
    using Line = std::vector<Vec3>;
    const std::pair<Line, Line> cases[] = {{{{-100, 0, 0}, {30, 0, 0}}, {{0, 0, 0}, {0, 0, 80}}},
                                           {{{-32, 0, 0}, {32, 0, 0}}, {{0, 0, -32}, {0, 0, 32}}}};
    for (const auto& [street, other] : cases) {
        Open("Mine/New", 400);
        Draw(street);
        Draw(other);
        Click({0, 0, 0});
        Do("press Delete");
        const std::vector<TrafficNode*> ends = stage->FindAll<TrafficNode>();
        for (const Vec3& end : street) {
            EXPECT_TRUE(std::ranges::any_of(ends, [&](TrafficNode* node) { return Distance(PlaceOf(*node), end) < 1; }))
                << end.x;
        }
        // Just the two nodes that face each other across the gap have neighbours; the halves of
        // the other street stay apart.
        EXPECT_EQ(std::ranges::count_if(ends, [](const TrafficNode* node) { return NeighbourOf(*node); }), 2);

        const size_t segments = stage->FindAll<RoadSegment>().size();
        const auto isFirst = [&](TrafficNode* node) { return Distance(PlaceOf(*node), street[0]) < 1; };
        // Searches the named list, since a search in a temporary one would return no usable
        // iterator.
        view->Pick((*std::ranges::find_if(ends, isFirst))->Owner().GetInParents<RoadSegmentCreator>());
        Do("press Delete");
        // The two halves now count as one street, so deleting the first takes the other along: two
        // segments fewer.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments - 2) << "its short end goes with it";
    }
}

// Restores a crossing by drawing either between the two loose ends or between points 50 out on the
// street itself. In the second case the line partly covers existing road, which must not be
// doubled: the number of segments has to match the one before the deletion.
TEST_F(Editing, AJunctionIsBackWhenItsStreetIsDrawnAcrossAgain) {
    struct Case {
        const char* Divider;
        std::optional<float> Clicked;  // metres from the junction, on the street; none: its two ends
    };
    for (const auto& [divider, clicked] : {Case{"0", {}}, {"0", 50}, {"3", {}}, {"3", 50}}) {
        Open("Mine/New", 300);
        for (const Vec3& way : {Vec3(100, 0, 0), Vec3(0, 0, 80)}) {
            Do("press Escape\nclick \"Draw a street\"");
            Click(-way);
            Click(way);
            Set("Divider width (m)", divider);
            Do("press Return");
        }
        const size_t segments = stage->FindAll<RoadSegment>().size();
        Click({0, 0, 0});
        Do("press Delete");
        std::vector<Vec3> ends;
        for (TrafficNode* node : stage->FindAll<TrafficNode>())
            if (const Vec3 place = PlaceOf(*node); !NeighbourOf(*node) && Length(place) < 30) ends.push_back(place);
        ASSERT_EQ(ends.size(), 2u);
        // Replaces the ends that were found, after the check above has confirmed that there are
        // two of them.
        if (clicked) ends = {{0, 0, -*clicked}, {0, 0, *clicked}};
        Draw(ends);
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments) << divider << ", " << clicked.value_or(0);
        EXPECT_EQ(
            std::ranges::count_if(stage->FindAll<TrafficNode>(), [](const TrafficNode* node) { return !NeighbourOf(*node); }),
            4);
    }
}

}  // namespace
}  // namespace city
