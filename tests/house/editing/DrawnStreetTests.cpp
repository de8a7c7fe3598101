/*
 * Draws streets in the editor with simulated clicks, key presses, buttons and field entries, then
 * checks the junctions, arms and lanes that result. A test opens a scene, draws, and reads the
 * outcome from the objects on the stage, from the pen, which goes on drawing while a street is
 * refused, and from the log. Order matters throughout: a field is set on what is picked or on the
 * street about to be drawn, and the log is cleared just before the steps whose messages count.
 * Streets lie in the plane of x and z, while y is height, and many expected counts follow from the
 * coordinates by plain geometry.
 */
#include "city/editor/roads/RoadTools.h"
#include "city/ground/CityGround.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficLightObject.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/entities/Query.h"
#include "engine/scene/PathInScene.h"
#include "tests/house/editing/Editing.h"

namespace city {
namespace {

// Each is named by the junctions that it joins, or would be if one were not gone.
TEST_F(Editing, AStreetLeadsOnToAJunctionThatLiesTooNearForAnotherStreet) {
    // How far the open end is moved before the new street starts from it: not at all, 4 towards
    // the junction, or 4 towards it and 8 to the side, which puts the end at (-13, 0, 8).
    for (const Vec3& dragged : {Vec3(0, 0, 0), Vec3(4, 0, 0), Vec3(4, 0, 8)}) {
        Open("Mine/New", 300);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Draw({{0, 0, -80}, {0, 0, 80}});
        Do("press Escape\npress Escape");
        // What is clicked at x = -12 gets deleted, which leaves a street's end open at x = -17.
        // The gap to be closed therefore lies between that end and the junction at the origin.
        const Vec3 arm(-12, 0, 0), end(-17, 0, 0);
        Click(arm);
        Do("press Delete\npress Escape\npress Escape");
        if (dragged != Zero) Drag(end, end + dragged);
        Do("press Escape\nclick \"Draw a street\"");
        Click(end + dragged);
        Click({0, 0, 0});
        // These are the far ends at x = -100 and 100 and at z = -80 and 80. A gap that stayed open
        // beside the junction would raise the count.
        EXPECT_EQ(OpenEnds(), 4) << dragged.x << ", " << dragged.z;
        // Return was not pressed: the click on the junction has to finish the street by itself.
        EXPECT_FALSE(view->Pen().IsDrawing());
    }
}

TEST_F(Editing, AStreetGetsAJunctionWhereItCrossesAnotherOne) {
    Open("Scenes/SmallCity", 300);
    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(60, 0, 60), Vec3(60, 0, -60)}) Click(point);
    Do("press Return");
    const auto segments = stage->FindAll<RoadSegmentCreator>();
    const auto isThere = [](const auto* segment) { return Distance(segment->Owner().Position(), {60, 0, 0}) < 1; };
    const auto junction = std::ranges::find_if(segments, isThere);
    // Has to stop the test on failure, as the iterator is dereferenced right below.
    ASSERT_NE(junction, segments.end());
    EXPECT_EQ((*junction)->Arms().size(), 4u);
    for (const TrafficNode* arm : (*junction)->Arms()) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();

    // A segment that is put down half on a street belongs into its line.
    view->Edit([&] { view->Pick(view->Tools().Place("Crossroad1", {8, 0, -62})); });
    // It was placed at x = 8, so it must have moved by 8 into the line of the street drawn at x =
    // 60 or, as here, of the one along x = 0.
    EXPECT_NEAR(PlaceOf(*view->Picked()).x, 0, 0.001f);
}

TEST_F(Editing, AStreetThatIsDrawnOnAHillBeginsAtTheHeightOfTheGround) {
    Open("Mine/Hill", 300);
    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-60, 0, 0), Vec3(60, 0, 0)}) Click(point);
    Do("press Return\npress Escape");
    Click({60, 0, 0});
    Set("Position", "60 10 0");
    Do("press Escape\nclick \"Draw a street\"");
    // The end at x = 60 was raised to 10 while the one at x = -60 stayed at 0. Three quarters of
    // the way along, at x = 30, an even rise gives 7.5, so both clicks use that height.
    for (const Vec3& point : {Vec3(30, 7.5f, 25), Vec3(30, 7.5f, 70)}) Click(point);
    Do("press Return");
    const Vec3 start = Picked<RoadSegmentCreator>().TryToGetNode(0)->Owner().Position();
    // The tolerance of 2 tells the heights apart: a start that had dropped to y = 0 would miss by
    // 7.5.
    EXPECT_LT(Distance(start, {30, 7.5f, 25}), 2);
}

TEST_F(Editing, AStreetPassesBelowAHighOneAndRisesToALowerOne) {
    // At 6 there is room to pass below, at 4 there is not, so the second round has to end in a
    // junction.
    for (const float height : {6.0f, 4.0f}) {
        Open("Mine/New", 400);
        Do("click \"Draw a street\"");
        for (const float x : {-120.0f, 0.0f, 120.0f}) Click({x, 0, 0});
        Do("press Return\npress Escape");
        Click({0, 0, 0});
        Click({0, 0, 0});  // its control node
        Set("Position", fmt::format("0 {} 0", height));
        Do("press Escape\nclick \"Draw a street\"");
        for (const float z : {-70.0f, 70.0f}) Click({10, 0, z});
        Do("press Return");
        const auto segments = stage->FindAll<RoadSegmentCreator>();
        const auto junction =
            std::ranges::find_if(segments, [](const RoadSegmentCreator* segment) { return segment->Arms().size() == 4; });
        // Covers both rounds in one comparison: at height 6 no segment may have four arms, at
        // height 4 one must.
        ASSERT_EQ(junction == segments.end(), height == 6);
        EXPECT_EQ(log.Contains("as a bridge"), height == 6);
        // The first round logs "as a bridge" and the second expects not to find it, so the message
        // must not outlive its round.
        log.Clear();
        if (junction != segments.end()) {
            // The lower street was clicked at height 0. Arms within 1 of the height of 4 show that
            // it was led up to the other one, rather than the other one down.
            for (const TrafficNode* arm : (*junction)->Arms()) EXPECT_NEAR(arm->Owner().Position().y, height, 1);
            continue;
        }
        Do("press Escape");
        // Two clicks are needed as above to pick the control node, this time at the height to
        // which it was raised.
        for (int i = 0; i < 2; ++i) Click({0, height, 0});
        Set("Position", "0 3 0");
        Do("see \"is too low\"");
    }
}

// A lasso: it leads on from a street's end, and returns to that street.
TEST_F(Editing, ALoopGetsAJunctionWhereItReturnsAndItsHillRisesEvenly) {
    Open("Mine/New");
    Show({0, 0, 60}, 400);
    // An S of three long legs. Its last leg runs along z = 60 from x = -60 to x = 60, and that is
    // where the loop comes back.
    Draw({{-60, 0, -60}, {60, 0, -60}, {60, 0, 0}, {-60, 0, 0}, {-60, 0, 60}, {60, 0, 60}});
    // Starts at the open end (60, 0, 60) and ends at (10, 0, 60), inside the last leg of the first
    // street. One street that meets the side of another gives a junction of three arms.
    Draw({{60, 0, 60}, {120, 0, 60}, {120, 0, 130}, {10, 0, 130}, {10, 0, 60}});
    const auto segments = stage->FindAll<RoadSegmentCreator>();
    const auto junction =
        std::ranges::find_if(segments, [](const RoadSegmentCreator* segment) { return segment->Arms().size() == 3; });
    ASSERT_NE(junction, segments.end());
    for (const TrafficNode* arm : (*junction)->Arms()) ASSERT_TRUE(NeighbourOf(*arm));

    const Vec3 place = (*junction)->Owner().Position();
    Click(place);
    Set("Position", fmt::format("{} 30 {}", place.x, place.z));
    for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
        const Path* line = street->drawnStreet.CustomPath();
        // Segments without a drawn line, such as the junction itself, have no control points to
        // compare.
        if (!line) continue;
        const std::vector<Vec3> points = PathHelper::ControlPoints(*line);
        // Only the junction is lifted to 30, so a street with both ends above 29 begins and ends
        // at it: that is the loop.
        const bool isOfLoop = points.front().y > 29 && points.back().y > 29;
        for (size_t i = 1; i < points.size(); ++i) {
            // Limits the slope between neighbouring control points to 12 percent: over a distance
            // of 10, the height may change by less than 1.2. As the comparison is strict, two
            // points in the same place fail as well.
            EXPECT_LT(std::abs(points[i].y - points[i - 1].y), 0.12f * Distance(points[i], points[i - 1]));
            // With both ends at 30 the loop has no height to gain, so it must stay level instead
            // of sagging between them.
            EXPECT_TRUE(!isOfLoop || std::abs(points[i].y - 30) < 0.01f) << points[i].y;
        }
    }
    EXPECT_FALSE(log.Contains("too steep"));
}

TEST_F(Editing, AStreetLeadsThroughJunctionsThatAreThere) {
    Open("Scenes/SmallCity", 480);
    // Gives the arms of the first segment within 1 of the place, or an empty list if none is
    // there. A missing junction thus shows up as a wrong count in expectArms and not as a crash.
    const auto armsAt = [&](const Vec3& place) {
        for (const RoadSegmentCreator* segment : stage->FindAll<RoadSegmentCreator>())
            if (Distance(segment->Owner().Position(), place) < 1) return segment->Arms();
        return std::vector<TrafficNode*>();
    };
    const auto expectArms = [&](const Vec3& place, size_t count) {
        const std::vector<TrafficNode*> arms = armsAt(place);
        EXPECT_EQ(arms.size(), count) << place.x << ", " << place.z;
        for (const TrafficNode* arm : arms) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();
    };
    Draw({{-190, 0, 0}, {190, 0, 0}});  // upon a street that is there, and beyond both of its ends
    // The street reaches 190 to either side and so runs past the junctions at x = -124 and x = 124
    // as well as through the middle one. All three must end up with four arms.
    for (const auto& [x, arms] : {std::pair(-124.0f, 4), {0, 4}, {124, 4}}) expectArms({x, 0, 0}, arms);
    Draw({{-180, 0, 180}, {60, 0, -60}, {200, 0, -60}});
    // A street that leads through a junction adds two arms: the corner (-124, 124) goes from two
    // to four and the middle from four to six. At (124, -60) there was no junction before, and a
    // crossing gives a new one of four.
    for (const auto& [x, z, arms] : {std::tuple(-124.0f, 124.0f, 4), {0, 0, 6}, {124, -60, 4}}) expectArms({x, 0, z}, arms);
    Do("press Control Z");
    // One undo takes back the whole diagonal with what it added at the junctions, but leaves the
    // street drawn before it, whose junction at (-124, 0) keeps four arms.
    for (const auto& [x, z, arms] : {std::tuple(-124.0f, 124.0f, 2), {0, 0, 4}, {-124, 0, 4}}) expectArms({x, 0, z}, arms);

    Do("click \"Draw a street\"\nclick \"One way\"");
    // Runs from the corner (-124, 124) to the corner (124, -124). Ending at a corner adds one arm,
    // two become three, while leading through the middle adds two, four become six.
    for (const float x : {-124.0f, 124.0f}) Click({x, 0, -x});
    for (const auto& [x, arms] : {std::pair(-124.0f, 3), {0, 6}, {124, 3}}) expectArms({x, 0, -x}, arms);
    EXPECT_FALSE(log.Contains("a one-way street against them"));
    Do("press Control Z");

    // The arm for a street that is led elsewhere goes, and its junction is as large as before.
    const auto placesAt = [&](const Vec3& place) {
        std::vector<Vec3> places;
        for (const TrafficNode* arm : armsAt(place)) places.push_back(arm->Owner().Position());
        return places;
    };
    // Noted before the refused attempt: a junction that moved its arms outwards to take the street
    // has to bring them back when the street goes elsewhere.
    const std::vector<Vec3> before = placesAt(Zero);
    // Each undo takes back the last point. After two of them the street is left with (-110, 200)
    // and (-20, 200), far from the middle, and Return can finish it.
    Draw({{-110, 0, 200}, {-20, 0, 200}, {-30, 0, 80}, Zero});
    Do("see \"no junction fits\"\npress Control Z\npress Control Z\npress Return");
    EXPECT_FALSE(view->Pen().IsDrawing());
    expectArms(Zero, 4);
    ExpectAlike(placesAt(Zero), before);

    // Behind the junction, it crosses another street too near a corner.
    const std::vector<Vec3> street{{-80, 0, 80}, {60, 0, -60}, {136, 0, -170}};
    // Drawn backwards, the street meets the narrow place before the middle junction. Its steep
    // leg, from (60, -60) to (136, -170), passes z = -124 at about x = 104, which is 20 from the
    // corner at (124, -124).
    Draw({street.rbegin(), street.rend()});
    // Pressing Return again must neither let the refused street through nor drop it; it is refused
    // once more with the same message.
    for (int again = 0; again < 2; ++again) Do("press Return\nsee \"no junction fits\"");
    Do("click \"Save\"\nsee \"is not saved\"\npress Escape");
    // Although the street's line leads over the middle, a refused street must leave no arms there.
    expectArms(Zero, 4);
    Draw(street);
    Do("see \"no junction fits\"\npress Escape");
    expectArms(Zero, 4);
    Draw(street);
    // Takes back (136, -170), the point behind the trouble. What remains leads straight through
    // the middle and ends at (60, -60), so the junction grows from four arms to six.
    Do("press Control Z\npress Return");
    EXPECT_FALSE(view->Pen().IsDrawing());
    expectArms(Zero, 6);

    Draw({{-80, 0, -80}, {-50, 0, -50}});
    Do("click \"Continue\"");
    // From (-50, -50) to (80, 80) the line leads through the origin, which brings its six arms to
    // eight.
    Click({80, 0, 80});
    Do("press Return");
    expectArms(Zero, 8);
    // This line passes the origin too, and would need two more arms between the eight that are
    // there.
    Draw({{-30, 0, 80}, {30, 0, -80}});
    Do("see \"has no room for it\"");
    expectArms(Zero, 8);
}

TEST_F(Editing, AStreetThroughAJunctionEndsWhereItWasClicked) {
    const Vec3 corner(110, 0, 130);
    for (const bool endsOnStreets : {false, true}) {
        SCOPED_TRACE(endsOnStreets);
        Open("Mine/New");
        Show(Zero, 480);
        Draw({{-160, 0, 0}, {160, 0, 0}});
        Draw({{0, 0, -130}, {0, 0, 130}});
        for (const float z : {-130.0f, 130.0f})
            if (endsOnStreets) Draw({{-160, 0, z}, {160, 0, z}});
        // Counted rather than written out, because the number differs between the two rounds: the
        // extra streets bring ends of their own.
        const auto ends = OpenEnds();
        Draw({-corner, corner});
        EXPECT_EQ(OpenEnds(), endsOnStreets ? ends : ends + 2);
        for (const Vec3& end : {-corner, corner}) {
            const auto isThere = [&](const RoadSegmentCreator* road) {  // the new junction, or the street's open end
                const std::vector<TrafficNode*> arms = road->Arms();
                const auto isEnd = [&](const TrafficNode* arm) { return Distance(arm->Owner().Position(), end) < 1; };
                // The end of a street that stops on another is the middle of a new junction, so
                // the segment's own position is compared. A free end has no junction, and there
                // one of the arms must lie at the place instead.
                return endsOnStreets ? Distance(road->Owner().Position(), end) < 1 : std::ranges::any_of(arms, isEnd);
            };
            EXPECT_TRUE(std::ranges::any_of(stage->FindAll<RoadSegmentCreator>(), isThere)) << end.x;
        }
    }
}

TEST_F(Editing, AStreetThatEndsRightBehindAJunctionLeavesThatStraight) {
    // The third street passes the crossing of the other two or has an end on it. The first case
    // runs from (-150, -116) to (32, 25), passes the origin at less than 1, and ends about 41
    // behind it, so little length is left to straighten out.
    const struct {
        const char* Lanes;
        Vec3 Start, End;
    } cases[] = {{"2", {-150, 0, -116}, {32, 0, 25}},  // its arm begins farther out
                 {"3", {-75, 0, -130}, {32, 0, 55}},   // and here beside that place
                 {"2", Zero, {16, 0, 28}},
                 {"2", Zero, {16, 0, 19}},  // the arm begins right there
                 {"3", {32, 0, 25}, Zero}};
    for (const auto& [lanes, start, end] : cases) {
        SCOPED_TRACE(fmt::format("{} lanes from {}", lanes, start.x));
        Open("Mine/New");
        Show(Zero, 480);
        // Messages of the previous case must not count, as the last check accepts nothing from
        // Warning upwards.
        log.Clear();
        for (const auto& [from, to] :
             {std::pair(Vec3(-150, 0, 0), Vec3(150, 0, 0)), {{0, 0, -130}, {0, 0, 130}}, {start, end}}) {
            Do("press Escape\nclick \"Draw a street\"");
            Set("Lane count", lanes);
            for (const Vec3& point : {from, from, to}) Click(point);  // a hand may click twice
            Do("press Return");
        }
        // The two crossing streets have four far ends. A third one that starts or ends at the
        // origin adds one, which makes five; one that leads through adds both of its ends, which
        // makes six.
        EXPECT_EQ(OpenEnds(), start == Zero || end == Zero ? 5 : 6);
        for (const LogLine& line : log.Lines()) EXPECT_LT(line.Level, LogLevel::Warning) << line.Text;
    }
}

TEST_F(Editing, AJunctionOfWideStreetsKeepsThemWhenItGrows) {
    Open("Mine/New");
    Show(Zero, 480);
    for (const std::vector<Vec3>& street : {std::vector{Vec3(-180, 0, 0), Vec3(180, 0, 0)}, {{0, 0, -150}, {0, 0, 150}}}) {
        Draw(street);
        // Set after the street is drawn, while it is still picked. For the second street this
        // widens it when it already has its junction with the first.
        Set("Lane count", "3");
    }
    Do("press Escape\nclick \"Draw a street\"");
    Set("Lane count", "3");
    for (const float end : {-120.0f, 120.0f}) Click({end, 0, end});
    Do("press Return");
    // Three streets through one junction have six far ends. If the junction lost hold of a wide
    // street while it grew for the diagonal, more would be open.
    EXPECT_EQ(OpenEnds(), 6);
}

TEST_F(Editing, AWideStreetKeepsItsLanesAtJunctionsThatAreThere) {
    // The first route leads through (-124, 124), the origin and (124, -60); the second one ends at
    // the origin.
    const std::vector<Vec3> through{{-180, 0, 180}, {60, 0, -60}, {200, 0, -60}}, upTo{{-90, 0, 90}, Zero};
    for (const auto& street : {through, upTo}) {
        Open("Scenes/SmallCity", 480);
        Do("click \"Draw a street\"");
        Set("Lane count", "3");
        for (const Vec3& point : street) Click(point);
        Do("press Return");
        // Counted so that the check of the lanes cannot pass merely because no joined end was
        // found.
        size_t ends = 0;
        for (const TrafficNode* node : stage->FindAll<TrafficNode>()) {
            const auto* road = node->Owner().GetInParents<RoadSegmentCreator>();
            // Looks from the drawn street's side: a node of a segment with a drawn line counts if
            // it is joined, and then the arm across from it is examined.
            const TrafficNode* arm = road->drawnStreet.CustomPath() ? NeighbourOf(*node) : nullptr;
            if (!arm) continue;
            ++ends;
            EXPECT_EQ(arm->laneCount, 3) << PathInScene(*arm);
        }
        // Three junctions on the way give an end on either side of each, so six; the street up to
        // the origin has one joined end and one open. The points are compared, as the loop runs
        // over copies of both lists.
        EXPECT_EQ(ends, street == upTo ? 1u : 6u);
    }
}

TEST_F(Editing, ARefusedStreetOfTwoPointsIsTakenBackAsAWhole) {
    Open("Mine/New");
    Show({0, 0, -40}, 400);
    Draw({{-150, 0, 0}, {150, 0, 0}});
    Draw({{0, 0, -40}, {0, 0, 80}});
    Draw({{-150, 0, -120}, {150, 0, -120}});
    const size_t before = stage->FindAll<RoadSegment>().size();
    // The first start lies on free ground, the second on the street along z = -120, where a
    // junction may be made as soon as it is clicked. Either way nothing of it may stay after the
    // undo.
    for (const Vec3& start : {Vec3(30, 0, -70), {-90, 0, -120}}) {
        Do("press Escape\nclick \"Draw a street\"");
        Click(start);
        // The first line meets the street on z = 0 at about x = 22, the second at x = -40.
        Click({start.x < 0 ? -15.0f : 15.0f, 0, 60});
        Do("press Return\nsee \"no junction fits\"\npress Control Z");
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before);
        // A street of two points is taken back with a single undo, not one point at a time. The
        // tool stays active and waits for a new first point.
        EXPECT_TRUE(view->Pen().IsDrawing() && !view->Pen().HasBegun());
    }
}

TEST_F(Editing, AStreetThatIsDrawnAgainButLongerGoesOnFromItsOpenEnds) {
    struct Case {
        std::vector<std::vector<Vec3>> Streets;
        std::vector<Vec3> Longer;
    };
    const std::vector<Vec3> across{{-100, 0, 0}, {100, 0, 0}}, up{{0, 0, -100}, {0, 0, 100}};
    // The first case lies 5 beside the street that it repeats, and the next two start or end on
    // the junction. The last one lengthens a street without a junction, at both ends.
    const Case cases[] = {{{across, up}, {{5, 0, -160}, {5, 0, 160}}},
                          {{across, up}, {{0, 0, -160}, Zero}},
                          {{across, up}, {Zero, {0, 0, 160}}},
                          {{across}, {{-160, 0, 0}, {160, 0, 0}}}};
    for (const auto& [streets, longer] : cases) {
        SCOPED_TRACE(fmt::format("from {}, {}", longer.front().x, longer.front().z));
        Open("Mine/Longer");
        Show(Zero, 480);
        for (const std::vector<Vec3>& street : streets) Draw(street);
        const auto ends = OpenEnds();
        Draw(longer);
        EXPECT_FALSE(view->Pen().IsDrawing());
        // An end that is led on is no longer open, but the lengthened street has a new one farther
        // out, so the number stays the same.
        EXPECT_EQ(OpenEnds(), ends);
        for (const Vec3& point : longer) {
            const auto isThere = [&](const TrafficNode* node) { return Distance(node->Owner().Position(), point) < 6; };
            // The far points must be reached to within 6, which lets the line at x = 5 be pulled
            // over to the old street at x = 0. The origin is left out, as a junction is there and
            // not an end.
            EXPECT_TRUE(point == Zero || std::ranges::any_of(stage->FindAll<TrafficNode>(), isThere))
                << point.x << ", " << point.z;
        }
        for (const Path* path : stage->FindAll<Path>()) {
            // The smaller of the distances to both axes must stay below 8. A lane point at (5, 0,
            // -130) passes with 5, while one at (9, 0, -130) could only come from a second street
            // laid alongside.
            for (const Vec3& point : path->WaypointPositions())
                EXPECT_LT(std::min(std::abs(point.x), std::abs(point.z)), 8) << "a street beside the drawn one";
        }
    }
}

TEST_F(Editing, AStreetThatOnlyLiesUponOthersIsRefusedForThat) {
    Open("Mine/New");
    Show(Zero, 480);
    Draw({{-150, 0, 0}, {150, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    for (const float end : {70.0f, 100.0f}) {  // the latter is a red node, from which it would lead back
        log.Clear();
        Draw({{0, 0, -end}, {0, 0, end}});
        // Escape gives the refused street up, so that the next round starts on the two streets
        // alone.
        Do("see \"only lie upon streets that are there\"\npress Escape");
    }
}

TEST_F(Editing, AStreetHasTheLanesOfTheOneThatItLengthens) {
    struct {
        std::vector<Vec3> Line;
        const char* Chosen;
        int Lanes;
    } cases[] = {{{{180, 0, 60}, {180, 0, 0}, {100, 0, 0}}, nullptr, 3},  // it ends there
                 {{{-180, 0, 0}, {180, 0, 0}}, nullptr, 3},               // it leads over the other one
                 {{{180, 0, 60}, {180, 0, 0}, {100, 0, 0}}, "2", 2}};
    for (const auto& [line, chosen, lanes] : cases) {
        Open("Mine/New", 520);
        Do("click \"Draw a street\"");
        Set("Lane count", "3");
        for (const float x : {-100.0f, 100.0f}) Click({x, 0, 0});
        Do("press Return\nclick \"Draw a street\"");
        // Without a choice by hand, the new street takes the three lanes of the one that it joins.
        // A count that was chosen stays, even if it differs.
        if (chosen) Set("Lane count", chosen);
        for (const Vec3& point : line) Click(point);
        Do("press Return");
        EXPECT_EQ(Picked<RoadSegmentCreator>().laneCount, lanes) << line.size() << ", " << lanes;
    }
}

TEST_F(Editing, AStreetDoesNotLeadThroughAJunctionBesideAnotherOne) {
    Open("Mine/Flat");
    Show(Zero, 480);
    Draw({{-150, 0, 0}, {150, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    // Its slope is 20 over 170, which is about 7 degrees to the street along z = 0 and so well
    // below the 15 that the message names.
    Draw({{-170, 0, -20}, {170, 0, 20}});
    Do("see \"less than 15 degrees beside another one\"");
    EXPECT_TRUE(view->Pen().IsDrawing());
    Do("press Escape");
    EXPECT_EQ(OpenEnds(), 4);
}

TEST_F(Editing, AStreetIsNotFinishedWhileItCrossesAnotherOneWithoutRoomForAJunction) {
    Open("Scenes/SmallCity", 300);
    const size_t before = stage->FindAll<RoadSegment>().size();
    Do("click \"Draw a street\"");
    // Its last leg crosses z = 0 at about x = 24, close to the junction in the middle of the city.
    for (const Vec3& point : {Vec3(40, 0, 60), Vec3(30, 0, 40), Vec3(20, 0, -30)}) Click(point);
    Do("press Return\nsee \"another junction is too near\"");
    EXPECT_TRUE(view->Pen().IsDrawing());
    // A refused street is already a segment on the stage while the pen holds it. No junction was
    // made and no other street was split, hence one more and not several.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);
    EXPECT_FALSE(view->Save("Mine/Crossed")) << "cars would drive through each other there";

    // Replaces the last point by one at z = 30, so that the street stays on one side of z = 0 and
    // has nothing to cross.
    Do("press Control Z");
    Click({60, 0, 30});
    Do("press Return");
    EXPECT_FALSE(view->Pen().IsDrawing());
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);

    Do("click \"Continue\"");
    const RoadSegmentCreator& street = Picked<RoadSegmentCreator>();
    // Leads across z = 0 again, now as the continuation of a finished street. After the refusal,
    // the undo must take back this point alone and leave the street usable.
    Click({15, 0, -40});
    Do("press Return\nsee \"no junction fits\"\npress Control Z\npress Return");
    EXPECT_FALSE(view->Pen().IsDrawing());
    // The finished street has its points at z = 60, 40 and 30. A control point below 20 would be a
    // remnant of the continuation to z = -40.
    for (const Vec3& point : PathHelper::ControlPoints(*street.drawnStreet.CustomPath())) EXPECT_GT(point.z, 20);

    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-30, 0, 40), Vec3(-20, 0, -30)}) Click(point);
    Do("press Return\nsee \"no junction fits\"");
    // A capture of its own, which hides the log used elsewhere. It starts after the refusal, so
    // that it holds just what the undo reports.
    const LogCapture log;
    Do("press Control Z");
    EXPECT_TRUE(log.Lines().empty()) << "what is wrong with it has been said";
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);

    // No button is clicked first, since the pen is still drawing after the undo.
    for (const Vec3& point : {Vec3(-50, 0, 60), Vec3(-30, 0, 40), Vec3(-20, 0, -30)}) Click(point);
    // The first Escape tries to finish the street and tells why it cannot; the second one gives it
    // up. The count of segments then is what it was before these clicks.
    Do("press Escape\nsee \"no junction fits\"\npress Escape");
    EXPECT_FALSE(view->Pen().IsDrawing());
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);

    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-50, 0, 60), Vec3(-30, 0, 40), Vec3(-20, 0, -30)}) Click(point);
    Do("press Return\nsee \"no junction fits\"");
    // The reason was already shown after Return, so a single Escape is enough here, even though a
    // point was added in between.
    Click({-30, 0, -40});
    Do("press Escape");
    EXPECT_FALSE(view->Pen().HasStreet());
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);
}

TEST_F(Editing, OnlyEscapeGivesARefusedStreetUp) {
    Open("Scenes/SmallCity", 300);
    const size_t before = stage->FindAll<RoadSegment>().size();
    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-50, 0, 60), Vec3(-30, 0, 40), Vec3(-20, 0, -30)}) Click(point);
    // Copied before the other commands, to compare with the line that the pen holds after each of
    // them.
    const std::vector<Vec3> drawn = PathHelper::ControlPoints(*view->Pen().Street()->drawnStreet.CustomPath());
    for (const char* other : {"press Return", "press T", "press Delete", "press Control Shift Z", "click \"Place\"",
                              "click \"Draw a street\"", "click \"Connect and bake\"", "click \"Round the bends\""}) {
        Do(other);
        // Must stop the test on failure, because the street is dereferenced in the next step.
        ASSERT_TRUE(view->Pen().HasStreet()) << other;
        ExpectAlike(PathHelper::ControlPoints(*view->Pen().Street()->drawnStreet.CustomPath()), drawn);
        // The buttons also have to say why nothing happens. Of the keys it is only asked that they
        // leave the street as it is.
        if (std::string(other).starts_with("click")) Do("see \"no junction fits\"");
    }
    Do("press Escape\nsee \"The street is given up\"");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before);
}

TEST_F(Editing, AStreetThatIsGivenUpLeavesNoArmWhereItBegan) {
    Open("Scenes/SmallCity");
    Show({40, 0, 20}, 300);
    Click({2, 0, 30});
    // Changes the scene before the street is drawn. Nothing of this may still count as unsaved
    // afterwards, or the checks below would fail for the wrong reason.
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape\npress F5");
    log.Clear();
    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(124, 0, 124), Vec3(0, 0, 0)}) Click(point);
    Do("see \"No further street fits\"");
    EXPECT_EQ(log.Lines().size(), 1u) << "nothing else is wrong";
    EXPECT_FALSE(view->HasUnsavedChanges());

    // With (124, 124) still held as the first point, these two make a street of three points. Its
    // last leg crosses z = 0 at x = 30, where it is refused.
    for (const Vec3& point : {Vec3(40, 0, 30), Vec3(20, 0, -30)}) Click(point);  // its first point has stayed
    Do("press Return\nsee \"no junction fits\"\npress Escape");
    EXPECT_FALSE(view->IsDrawing());
    // An arm left behind at the corner (124, 124), where the street began, would count as an
    // unsaved change.
    EXPECT_FALSE(view->HasUnsavedChanges());
}

TEST_F(Editing, ARefusedStreetIsFinishedOnceItsLanesHaveRoom) {
    Open("Mine/New", 300);
    Draw({{-60, 0, 0}, {60, 0, 0}});
    Do("press Escape\nclick \"Draw a street\"\ntype \"Lane count\" \"4\"\npress Return");
    for (const float x : {-60, 60}) Click({x, 0, 16});
    // The wait lets the first message come through before Return is pressed again, which is to
    // show it without logging a second warning.
    Do("press Return\nwait 0.05\npress Return\nsee \"too close to another one\"");
    EXPECT_EQ(log.Count(LogLevel::Warning), 1) << "the second time is only shown";
    // With four lanes the street had no room at a distance of 16; with one it fits. Escape then
    // finishes it instead of giving it up, which leaves two segments.
    Set("Lane count", "1");
    Do("press Escape");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 2u);
    EXPECT_FALSE(view->Pen().IsDrawing());
}

TEST_F(Editing, OfARefusedStreetOnlyWhatHasRoomIsKept) {
    Open("Mine/Town", 480);
    Draw({{-150, 0, 0}, {150, 0, 0}});
    Draw({{0, 0, -40}, {0, 0, 80}});
    Do("press F5");
    const size_t before = stage->FindAll<RoadSegment>().size();
    // Both end with the same refused leg to (15, 60). The street of two points has nothing else,
    // while the longer one has a first leg from (60, -120) to (30, -70) that disturbs nobody.
    for (const std::vector<Vec3>& street :
         {std::vector{Vec3(30, 0, -70), Vec3(15, 0, 60)}, {Vec3(60, 0, -120), Vec3(30, 0, -70), Vec3(15, 0, 60)}}) {
        Open("Mine/Town", 480);
        Draw(street);
        Do("see \"no junction fits\"");
        // Stores what can be kept while the refused street is still held by the pen. Opening the
        // scene again then shows whether anything was stored.
        view->KeepUnsavedChanges();
        Open("Mine/Town");
        EXPECT_EQ(view->Kept().IsThere(), street.size() > 2);
    }
    // Relies on the longer street being the last of the loop, since only that one left something
    // to open. Its first leg comes back as one more segment.
    Do("click \"Open them\"");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);
}

TEST_F(Editing, AStreetIsRefusedWhereAJunctionThatGrowsForItTakesItsRoom) {
    Open("Mine/New", 480);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, -150}, {0, 0, 30}});
    // The first leg crosses z = 0 at about x = -32. The second cuts past the junction at the
    // origin, over z = 0 at x = -11 and over x = 0 at z = 7, so the junction has to grow towards
    // the first crossing.
    Draw({{-47, 0, 32}, {-27, 0, -10}, {12, 0, 14}});
    Do("see \"another junction is too near\"");
    EXPECT_TRUE(view->Pen().IsDrawing());
}

TEST_F(Editing, AStreetIsNotFinishedWhereItsJunctionWouldHoldMoreThanOneCrossing) {
    using Line = std::vector<Vec3>;
    // In the first case both diagonals of the street pass the origin, on a street that is there,
    // so one junction would hold three lines that cross. In the second, the line crosses x = -140
    // at z = 37 and z = 70 at x = -108, on either side of the corner at (-140, 70).
    const struct {
        const char* Reason;
        Line There, Street;
        const char* LanesThere = "1";
    } cases[] = {
        {"meet again", {{-180, 0, 0}, {180, 0, 0}}, {{-100, 0, 150}, {100, 0, -150}, {-100, 0, -150}, {100, 0, 150}}},
        {"meet again", {{170, 0, 70}, {-140, 0, 70}, {-140, 0, -120}}, {{-175, 0, 0}, {-60, 0, 120}}},  // cuts the corner
        {"bends along", {{150, 0, 6}, {24, 0, -20}, {-154, 0, -22}}, {{30, 0, 119}, {-9, 0, -52}, {-150, 0, -80}}, "3"},
    };
    for (const auto& [reason, there, street, lanesThere] : cases) {
        Open("Mine/New", 480);
        Draw(there);
        // Applies to the street that is there, which is still picked after drawing, and not to the
        // one that follows.
        Set("Lane count", lanesThere);
        Draw(street);
        Do(fmt::format("see \"{}\"", reason));
        EXPECT_TRUE(view->Pen().IsDrawing());
    }

    Open("Scenes/SmallCity", 480);
    Draw({{-60, 0, 60}, {60, 0, -60}, {60, 0, 60}, {-60, 0, -60}});  // crosses itself on a crossroad
    Do("see \"there is a junction\"");
    EXPECT_TRUE(view->Pen().IsDrawing());
}

TEST_F(Editing, AWideStreetCrossesTwoNearOnesInAnyOrderOrIsToldTheRoomThatTheyNeed) {
    const auto junctions = [&] {
        const auto segments = stage->FindAll<RoadSegmentCreator>();
        return std::ranges::count_if(segments, [](const auto* segment) { return segment->Arms().size() == 4; });
    };
    // Rotates the order of drawing. The wide street comes last for turn 0, second for turn 1 and
    // first for turn 2, and the outcome must not depend on it except for what was finished before
    // the refusal.
    for (const size_t turn : {0, 1, 2}) {
        for (const float apart : {20.0f, 40.0f, 46.0f}) {
            SCOPED_TRACE(fmt::format("turn {}, {} m", turn, apart));
            Open("Mine/New", 400);
            using Line = std::array<Vec3, 2>;
            std::array streets{Line{Vec3(-100, 0, 0), Vec3(100, 0, 0)}, Line{Vec3(-100, 0, apart), Vec3(100, 0, apart)},
                               Line{Vec3(0, 0, 110), Vec3(0, 0, -70)}};
            // Remembered before the rotation, as its index changes with the turn and the loop
            // needs to recognise it by its points.
            const Line wide = streets[2];
            std::ranges::rotate(streets, streets.begin() + turn);
            for (const Line& street : streets) {
                Do("press Escape\nclick \"Draw a street\"");
                for (const Vec3& point : street) Click(point);
                // Set between the clicks and Return, so that the lanes count when the crossings
                // are checked.
                if (street == wide) Set("Lane count", "3");
                Do("press Return");
            }
            const bool hasRoom = apart == 46;
            if (!hasRoom) Do(fmt::format("see \"another junction is too near ({} m, and 46 are needed)\"", apart));
            EXPECT_EQ(view->Pen().IsDrawing(), !hasRoom);
            // If the wide street comes last, it is refused with both of its crossings, and there
            // is no junction. Otherwise the second street has already made one when the third is
            // refused.
            EXPECT_EQ(junctions(), hasRoom ? 2 : turn == 0 ? 0 : 1);
        }
    }
}

TEST_F(Editing, AStreetNeedsRoomBesideAnother) {
    Open("Mine/New", 400);
    for (const float z : {0.0f, 10.0f}) Draw({{-100, 0, z}, {100, 0, z}});
    Do("see \"too close to another one\"");
    EXPECT_TRUE(view->Pen().IsDrawing());

    Open("Mine/New", 400);
    Draw({{-200, 0, 0}, {-20, 0, -70}});
    Draw({{-215, 0, -70}, {0, 0, -70}, {0, 0, -110}});  // only their lanes cross, before the bend
    Do("see \"too close to another one\"");
}

TEST_F(Editing, AStreetReturnsToItselfOnlyWhereItGetsAJunction) {
    const std::vector<Vec3> loop{{-100, 0, 0}, {100, 0, 0}, {100, 0, 80}, {0, 0, 80}, {0, 0, -80}};
    // The first street turns round at x = 100 and runs back over itself. The loop crosses itself
    // at the origin; a street at x = -50 cuts it before that point, one at x = 50 cuts it within
    // the loop.
    const struct {
        std::vector<Vec3> Street;
        float Across;  // the x of another street, which cuts it before or in its loop
        bool HasRoom;
    } cases[] = {{{{-100, 0, 0}, {100, 0, 0}, {-50, 0, 0}}, 150, false}, {loop, -50, false}, {loop, 50, true}};
    for (const auto& [street, across, hasRoom] : cases) {
        SCOPED_TRACE(across);
        Open("Mine/New", 400);
        log.Clear();
        Draw({{across, 0, -100}, {across, 0, 120}});
        Draw(street);
        EXPECT_EQ(view->Pen().IsDrawing(), !hasRoom);
        EXPECT_EQ(log.Contains("would run into itself at"), !hasRoom);
        const auto segments = stage->FindAll<RoadSegmentCreator>();
        const auto isJunction = [](const RoadSegmentCreator* segment) { return segment->Arms().size() == 4; };
        // At x = 50 the other street crosses the loop at (50, 0) and (50, 80), and with the
        // crossing at the origin that makes three. The refused streets leave no junction behind.
        EXPECT_EQ(std::ranges::count_if(segments, isJunction), hasRoom ? 3 : 0);
    }
}

// An end that was dragged put it there. It can still be led on, but not into more trouble.
TEST_F(Editing, AStreetThatLiesBesideAnotherOneIsContinuedWhereThereIsRoom) {
    Open("Mine/New");
    Show({40, 0, 0}, 450);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, 40}, {100, 0, 40}});
    Do("press Escape");
    // Drags both ends from z = 40 to z = 6, which puts the street right beside the one on z = 0,
    // nearer than drawing would allow.
    for (const float x : {0.0f, 100.0f}) Drag({x, 0, 40}, {x, 0, 6});
    Click({50, 0, 6});
    Do("click \"Continue\"");
    Click({110, 0, 60});
    Do("press Return");
    EXPECT_FALSE(view->Pen().IsDrawing());
    Do("click \"Continue\"");
    // The first point leads away to x = 200 and the second straight back to x = 130, so this piece
    // would run into itself. That is new trouble, unlike the place beside the other street, and it
    // is refused.
    for (const float x : {200.0f, 130.0f}) Click({x, 0, 60});
    Do("press Return");
    EXPECT_TRUE(view->Pen().IsDrawing());
}

TEST_F(Editing, AJunctionNearABendHasRoomForItsLanesOrIsRefused) {
    // The distance to the bend alone does not decide. In the first case the streets cross about 17
    // from the bend at (-7, -16), which single lanes allow; in the third they cross about 33 from
    // the bend at (-21, -13), but three lanes are refused there.
    const struct {
        std::vector<Vec3> There, Street;
        const char* Lanes;
        bool IsRefused;
    } cases[] = {
        {{{45, 0, 111}, {-7, 0, -16}, {86, 0, -75}}, {{-116, 0, 29}, {116, 0, -29}}, "1", false},
        {{{-61, 0, 79}, {2, 0, -35}, {131, 0, -21}}, {{144, 0, 73}, {20, 0, 9}, {-105, 0, -54}}, "3", true},
        {{{-149, 0, -35}, {-21, 0, -13}, {-74, 0, 105}}, {{-138, 0, 54}, {126, 0, -41}}, "3", true},
    };
    for (const auto& [there, street, lanes, isRefused] : cases) {
        Open("Mine/New", 480);
        Draw(there);
        Do("press Escape\nclick \"Draw a street\"");
        Set("Lane count", lanes);
        for (const Vec3& point : street) Click(point);
        Do("press Return");
        EXPECT_EQ(view->Pen().IsDrawing(), isRefused);
        EXPECT_EQ(log.Contains("bends along"), isRefused);
        EXPECT_FALSE(log.Contains("too small for its lanes"));
    }
}

TEST_F(Editing, AWideStreetBendsEvenlyBehindAJunctionNearItsCorner) {
    Open("Mine/New", 430);
    // Returns to its first point, so the street closes into a ring.
    Draw({{-125, 0, -95}, {125, 0, -95}, {125, 0, 95}, {-125, 0, 95}, {-125, 0, -95}});
    Set("Lane count", "2");
    log.Clear();
    // Ends on the side x = 125, at 33 from the corner (125, -95). The ring has two lanes each way
    // by then, and its short piece between the junction and the corner has to bend without the
    // warning.
    Draw({{56, 0, 95}, {125, 0, -62}});
    EXPECT_FALSE(log.Contains("bends too sharply"));
}

TEST_F(Editing, PeopleWaitBesideTheLanesWhereSideStreetsJoinABend) {
    using Line = std::vector<Vec3>;
    // The side streets start at the bend itself or close to the tip of a triangle: (-96, -61) is
    // about 13 from the tip (-105, -70), and (-4, 112) about 14 from (0, 125).
    const Line bend{{-120, 0, 0}, {0, 0, 0}, {60, 0, -104}};
    const Line small{{-105, 0, -70}, {105, 0, -70}, {0, 0, 105}, {-105, 0, -70}};
    const Line large{{-125, 0, -70}, {125, 0, -70}, {0, 0, 125}, {-125, 0, -70}};
    for (const std::vector<Line>& streets :
         {std::vector<Line>{bend, {{0, 0, 0}, {-60, 0, -104}}, {{0, 0, 0}, {120, 0, 0}}},
          std::vector<Line>{small, {{-96, 0, -61}, {-166, 0, -64}}}, std::vector<Line>{large, {{-4, 0, 112}, {11, 0, 180}}}}) {
        Open("Mine/New", 500);
        for (const Line& street : streets) Draw(street);
        // Compares all pedestrian nodes on the stage with all lanes, not just those of the
        // junction. Less than 2.9 from a lane's line would have people standing in the way of the
        // cars.
        for (const PedestrianNode* corner : stage->FindAll<PedestrianNode>()) {
            for (const Path* lane : stage->FindAll<Path>())
                EXPECT_GT(PathHelper::DistanceTo(lane->WaypointPositions(), corner->Owner().Position()), 2.9f) << lane->Name();
        }
    }
}

TEST_F(Editing, PostsStandBesideTheRoadAndCrosswalksLieOnItWhereStreetsMeetAtAnAngle) {
    // From (20, 0), the side street leaves at about 25, 20 and 45 degrees to the other one. The
    // sharper the angle, the longer the asphalt between the two runs on beside the corner.
    for (const auto& [end, lanes] :
         {std::pair(Vec3(-80, 0, 46), "1"), std::pair(Vec3(-80, 0, 36), "1"), {Vec3(100, 0, 80), "2"}}) {
        Open("Mine/New", 500);
        Draw({{-145, 0, 0}, {125, 0, 0}});
        Do("press Escape\nclick \"Draw a street\"");
        Set("Lane count", lanes);
        for (const Vec3& point : {Vec3(20, 0, 0), end}) Click(point);
        Do("press Return");
        const CityGround ground = CityGround::Of(stage->ActiveScene().Roots());
        const std::vector<Ring> road = ground.Asphalt.Rings();
        const std::vector<TrafficLightObject*> posts = stage->FindAll<TrafficLightObject>();
        // Both lists must have entries, or the loops below would pass without having checked a
        // thing.
        EXPECT_FALSE(posts.empty() || ground.CrosswalkBars.empty());
        for (const TrafficLightObject* post : posts) {
            const Vec3 place = post->Owner().Position();
            EXPECT_FALSE(IsInside(road, FromAbove(place))) << "a post at " << place.x << ", " << place.z;
        }
        for (const Vec2 bar : ground.CrosswalkBars) EXPECT_TRUE(IsInside(road, bar)) << "a bar at " << bar.x << ", " << bar.y;
    }
}

TEST_F(Editing, OnlyStreetsThatFaceEachOtherHaveGreenTogetherAtTheCornerOfARing) {
    Open("Mine/New", 500);
    Draw({{-115, 0, -80}, {115, 0, -80}, {115, 0, 80}, {-115, 0, 80}, {-115, 0, -80}});
    Draw({{109, 0, -74}, {179, 0, -79}});
    // The segment with the largest number of arms is the junction, since a plain street has two.
    // The side street starts 6 beside either leg of the ring's corner (115, -80).
    const std::vector<TrafficNode*> arms = std::ranges::max(stage->FindAll<RoadSegmentCreator>(), {}, [](const auto* road) {
                                               return road->Arms().size();
                                           })->Arms();
    ASSERT_EQ(arms.size(), 3u);
    for (const TrafficNode* arm : arms) {
        for (const TrafficNode* other : arms) {
            // A product below -0.9 means that the arms look in directions more than about 154
            // degrees apart, so that they face each other across the junction.
            const bool isAhead = Dot(arm->Owner().Forward(), other->Owner().Forward()) < -0.9f;
            // Works both ways: arms that face each other must share a handler, and arms that do
            // not must have different ones.
            EXPECT_EQ(arm == other || isAhead, arm->trafficLightHandler == other->trafficLightHandler);
        }
    }
}

TEST_F(Editing, LongVehiclesGetRoundIntoASideStreetNearTheTipOfATriangle) {
    Open("Mine/New");
    Show({0, 0, 40}, 400);
    Draw({{-105, 0, -70}, {105, 0, -70}, {0, 0, 105}, {-105, 0, -70}});
    Draw({{-9, 0, 83}, {-17, 0, 152}});
    RoadSegmentCreator& junction =
        *std::ranges::max(stage->FindAll<RoadSegmentCreator>(), {}, [](const auto* road) { return road->Arms().size(); });
    // Finds the smallest radius among the lanes inside the junction. It reads them anew at each
    // call, so it can be used again after the junction was rebuilt.
    const auto tightestTurn = [&] {
        float tightest = INFINITY;
        for (const TrafficNode* arm : junction.Arms()) {
            TrafficNodeExtension::IteratePaths(*arm, /*external=*/false, [&](const Path& lane) {
                std::vector<Vec3> points = lane.WaypointPositions();
                // Adds 4 of straight road before and behind the lane. An arm's forward points out
                // of the junction, so this follows the way cars come and go, and a kink right at
                // an arm counts as well as the curve between two arms.
                points.insert(points.begin(), points.front() + arm->Owner().Forward() * 4.0f);
                points.push_back(points.back() + lane.connectedTrafficNode->Owner().Forward() * 4.0f);
                tightest = std::min(tightest, TightestRadius(points));
            });
        }
        return tightest;
    };
    EXPECT_GT(tightestTurn(), 6);

    // As earlier versions laid it.
    TrafficNode& arm = *std::ranges::max(junction.Arms(), {}, [](const TrafficNode* one) { return one->Owner().Forward().z; });
    // Pulls the arm that looks farthest towards positive z 5 nearer to the middle, against its
    // forward. The rebuild has to follow the move, so that the lanes measured next start at the
    // new place.
    junction.MoveTrafficNode(arm, arm.Owner().Position() - arm.Owner().Forward() * 5.0f, arm.Owner().Rotation());
    junction.RebuildJunction();
    // Shows that the junction really is too tight now. Without this, the last check could pass
    // even if the button did nothing.
    EXPECT_LT(tightestTurn(), 3);
    Click(junction.Owner().Position());
    Do("click \"Connect and bake\"\nsee \"too small for its lanes\"\nclick \"Make room for lanes\"");
    EXPECT_GT(tightestTurn(), 6);
}

TEST_F(Editing, DeadEndsThatFaceEachOtherStaySoInTheGameUnlessTheyNearlyTouch) {
    for (const float gap : {60.0f, 20.0f}) {
        SCOPED_TRACE(gap);
        Open("Mine/New", 400);
        Draw({{-150, 0, 0}, {-gap / 2, 0, 0}});
        Draw({{gap / 2, 0, 0}, {150, 0, 0}});
        // Two separate streets have four open ends. Across 20 the inner two count as joined, which
        // leaves two, while across 60 they stay apart.
        const int wanted = gap > 24 ? 4 : 2;
        EXPECT_EQ(OpenEnds(), wanted) << "as the designer sees it";
        // Connects once more on top of what the editor did. The number must not change, or the
        // game would join what the designer saw as open.
        stage->FindFirst<RoadParent>()->ConnectSegments();  // as the game does
        EXPECT_EQ(OpenEnds(), wanted);
    }
}

TEST_F(Editing, AStreetIsContinuedFromItsOpenEnd) {
    Open("Mine/New", 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, 0}, {0, 0, 60}});
    Do("click \"Continue\"");
    Click({70, 0, 30});  // nearer to the junction
    Do("press Return");
    // Open are the two ends of the first street and the new one at (70, 30). Had the street been
    // led on from its other end, the one at (0, 60) would still be open too.
    EXPECT_EQ(OpenEnds(), 3);
}

TEST_F(Editing, ALooseStreetGoesOnFromTheEndThatWasChosenFirst) {
    Open("Mine/New", 400);
    Draw({{-40, 0, 40}, {40, 0, 40}});
    const auto& street = Picked<RoadSegmentCreator>();
    Do("click \"Continue\"");
    // The first point is nearer to the end at (40, 40), the last one nearer to the end at (-40,
    // 40). The choice made with the first click must hold for the points after it.
    for (const Vec3& point : {Vec3(110, 0, 0), Vec3(40, 0, -60), Vec3(-70, 0, -30)}) Click(point);
    Do("press Return");
    // The other end must not have moved, so the first node is still where the street began.
    EXPECT_LT(Distance(street.TryToGetNode(0)->Owner().Position(), {-40, 0, 40}), 1);
}

TEST_F(Editing, StreetsCrossNearTheirEndsOrMakeACorner) {
    for (const float beyond : {0.0f, 12.0f, 22.0f, 25.0f, 28.0f, 31.0f}) {
        Open("Mine/New", 400);
        for (const auto& [from, to] : {std::pair(Vec3(-70, 0, 0), Vec3(beyond, 0, 0)), {{0, 0, 70}, {0, 0, -beyond}}}) {
            Draw({from, to});
        }
        EXPECT_FALSE(view->Pen().IsDrawing()) << beyond << " m beyond the crossing";
        const auto isJoined = [](const TrafficNode* node) { return NeighbourOf(*node) != nullptr; };
        // Counts joined nodes from both sides. Up to 22 beyond the crossing, the short stubs are
        // dropped and the two streets make a corner, with two joined ends. From 25 on there is a
        // junction, whose four arms and the four street ends opposite make eight.
        EXPECT_EQ(std::ranges::count_if(stage->FindAll<TrafficNode>(), isJoined), beyond < 24 ? 2 : 8);
    }
}

TEST_F(Editing, AStreetJoinsAnotherOneAtTheCornerThatItsBendRounds) {
    for (const Vec3& corner : {Vec3(60, 0, 0), Vec3(62, 0, 3)}) {  // a click may miss it by some metres
        Open("Mine/New", 400);
        Draw({{-60, 0, 0}, {60, 0, 0}, {60, 0, -100}});
        Draw({corner, {corner.x, 0, 90}});
        const auto streets = stage->FindAll<RoadSegmentCreator>();
        const auto junction = std::ranges::find(streets, 3u, [](const auto* one) { return one->Arms().size(); });
        ASSERT_NE(junction, streets.end());
        // Measured from the corner as it was drawn, and not from the curve that rounds it. In the
        // second round the street is clicked at (62, 3), about 3.6 away, and must still be drawn
        // to it.
        EXPECT_LT(Distance((*junction)->Owner().Position(), {60, 0, 0}), 2);
        for (const TrafficNode* arm : (*junction)->Arms()) EXPECT_TRUE(NeighbourOf(*arm));
    }
}

TEST_F(Editing, AStreetGoesOnSmoothlyFromAnEndThatWasTurned) {
    for (const Vec3& start : {Vec3(0), Vec3(-6, 0, 0)}) {  // on the node, and on the straight before it
        Open("Mine/New", 400);
        Draw({{-90, 0, 0}, {0, 0, 0}});
        Click({0, 0, 0});
        // Turns the end away from the line of the street, which runs along x. Leading on from it
        // has to undo that turn instead of bending the new street to it.
        Set("Yaw", "120");
        Draw({start, {90, 0, 0}});
        EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), 2u);
        // The absolute value is taken because the nodes at either end of a street look in opposite
        // directions. More than 0.99 allows about 8 degrees off the x axis.
        for (const TrafficNode* node : stage->FindAll<TrafficNode>())
            EXPECT_GT(std::abs(node->Owner().Forward().x), 0.99f) << "looks along the street";
    }
}

TEST_F(Editing, AStreetCanCrossWhereAnotherOneWasLedOn) {
    Open("Mine/New", 400);
    for (const auto& [from, to] : {std::pair(Vec3(-100, 0, 0), Vec3(0)), {Vec3(0), {100, 0, 0}}, {{10, 0, -80}, {10, 0, 80}}}) {
        Draw({from, to});
    }
    EXPECT_FALSE(view->Pen().IsDrawing());
    // The joint of the first two streets at x = 0 lies only 10 from the crossing at x = 10. A
    // short piece left between the joint and the junction would be a sixth segment.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 5u);  // the junction and its streets
}

TEST_F(Editing, ALaneStaysSlowInItsBendWithAnotherSpeedLimit) {
    Open("Mine/New", 400);
    Draw({{-100, 0, 0}, {0, 0, 0}, {0, 0, 100}});
    Click({-50, 0, -2});
    Set("Path speed limit (km/h)", "80");
    const auto& points = Picked<Path>().wayPoints;
    // The first waypoint lies on the straight and takes the new limit in full, while the slowest
    // one, in the bend, must stay below 50.
    EXPECT_EQ(points.front()->speedLimit, 80);
    EXPECT_LT(std::ranges::min(points, {}, [](const auto& point) { return point->speedLimit; })->speedLimit, 50);
}

TEST_F(Editing, StreetsInLineKeepTheirSpeedLimitsWhenTheyAreCrossed) {
    // Crosses the first street, the joint between both, the second street, and the second one 10
    // before its end.
    for (const float across : {-60.0f, 0.0f, 60.0f, 110.0f}) {
        Open("Mine/New", 400);
        Draw({{-120, 0, 0}, {0, 0, 0}});
        Draw({{0, 0, 0}, {120, 0, 0}});
        Set("Straight road path speed limit (km/h)", "30");
        Draw({{across, 0, -60}, {across, 0, 60}});
        // Looks for the lane nearest to a point at z = 2 beside the middle line, since the streets
        // are cut into new pieces and cannot be kept by reference.
        const auto limitAt = [&](float x) {
            const auto nearness = [&](const Path* lane) {
                return PathHelper::DistanceTo(lane->WaypointPositions(), {x, 0, 2});
            };
            return std::ranges::min(stage->FindAll<Path>(), {}, nearness)->pathSpeedLimit;
        };
        // The places looked at lie at least 20 from wherever the other street crosses, so they
        // belong to a street and not to the junction. The limit of 30 was set for the second
        // street alone.
        for (const float x : {-110.0f, -35.0f}) EXPECT_EQ(limitAt(x), 60) << x << ", across " << across;
        for (const float x : {35.0f, 90.0f}) EXPECT_EQ(limitAt(x), 30) << x << ", across " << across;
    }
}

TEST_F(Editing, AOneWayStreetGetsAJunctionThatKeepsItsDirection) {
    Open("Mine/New", 400);
    for (const char* runsBack : {"false", "true"}) {
        Draw({{-100, 0, 0}, {100, 0, 0}});
        auto& street = Picked<RoadSegmentCreator>();
        // The fields are set directly, so the street has to be rebuilt before its lanes follow
        // them. This happens inside an edit, which makes it a step of its own for undo.
        street.shouldRevertDirection = runsBack == std::string("true");
        street.drawnStreet.oneWay = true;
        view->Edit([&] { view->Tools().Rebuild(street); });
        Draw({{0, 0, -100}, {0, 0, 100}});
        int in = 0, out = 0;
        for (const RoadSegmentCreator* junction : stage->FindAll<RoadSegmentCreator>()) {
            if (junction->Arms().size() != 4) continue;
            for (const TrafficNode* arm : junction->Arms()) {
                EXPECT_TRUE(NeighbourOf(*arm));
                // Of a street that runs towards positive x, the arm at x > 1 lies behind the
                // junction, where cars leave it; if the direction is reverted, it is the other
                // one. The arms of the crossing street lie near x = 0, but they are not one-way
                // and so are passed over.
                const bool isBehind = (arm->Owner().Position().x > 1) != street.shouldRevertDirection;
                EXPECT_TRUE(!arm->isOneWay || arm->isEndOfOneWay == isBehind);
                in += arm->isOneWay && !arm->isEndOfOneWay;
                out += arm->isOneWay && arm->isEndOfOneWay;
            }
        }
        // Exactly one arm must lead in and one out. Two of a kind would mean that the street
        // changes its direction at the junction.
        EXPECT_EQ(std::pair(in, out), std::pair(1, 1)) << runsBack;
        // The scene is opened once for both rounds, so three undos take back the crossing street,
        // the rebuild and the first street.
        Do("press Escape\npress Control Z\npress Control Z\npress Control Z");
    }
}

TEST_F(Editing, ASlipRoadLeavesAndJoinsADualCarriagewayOneWay) {
    Open("Mine/Town", 400);
    Draw({{-120, 0, 0}, {120, 0, 10}});
    Set("Lane count", "2");
    Set("Divider width (m)", "4");
    Draw({{-80, 0, 3}, {-40, 0, -30}, {30, 0, -30}, {80, 0, 7}});
    // Becomes one-way after both junctions were made, so their arms have to be changed along with
    // it.
    Do("click \"One way\"");
    const RoadSegmentCreator& slip = Picked<RoadSegmentCreator>();
    for (const int end : {0, 1}) {
        const TrafficNode* arm = NeighbourOf(*slip.TryToGetNode(end));
        ASSERT_TRUE(arm);
        EXPECT_TRUE(arm->isOneWay) << "cars would turn into it from its end";
        // Cars enter the slip road at its node 0 and so leave the junction there, which marks that
        // arm as the end. At node 1 they come into the junction.
        EXPECT_EQ(arm->isEndOfOneWay, end == 0);
    }
    for (const LogLine& line : log.Lines()) EXPECT_NE(line.Level, LogLevel::Warning) << line.Text;
}

TEST_F(Editing, OpenEndsThatFaceEachOtherAcrossAStreetStayOpen) {
    Open("Mine/New", 300);
    // The second and third streets end at x = -40 and x = 40 and face each other, with the first
    // one running between them. Joining them would lead cars across it without a junction.
    for (const auto& [from, to] :
         {std::pair(Vec3(0, 0, -60), Vec3(0, 0, 60)), {{-100, 0, 0}, {-40, 0, 0}}, {{40, 0, 0}, {100, 0, 0}}}) {
        Draw({from, to});
    }
    Do("press Escape\nclick \"Connect and bake\"");
    for (const TrafficNode* node : stage->FindAll<TrafficNode>()) EXPECT_FALSE(NeighbourOf(*node));
    EXPECT_FALSE(log.Contains("without a junction"));
}

TEST_F(Editing, OpenEndsStayOpenAcrossAJunctionThatIsLaidBetweenThem) {
    Open("Mine/New", 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    Click({0, 0, 0});
    Do("press Delete");
    // Starts in the gap that the deleted junction has left, where the ends of both streets still
    // face each other in pairs.
    Draw({{0, 0, 0}, {60, 0, 40}});
    Do("press F5");
    EXPECT_FALSE(log.Contains("without a junction"));
}

TEST_F(Editing, StreetsThatMeetAtAnAngleJoinBothWays) {
    Open("Mine/New");
    // Both are drawn towards the place where they meet, so their lines run against each other
    // there. Neither is one-way, and the order of drawing must not make it seem so.
    for (const auto& [from, to] : {std::pair(Vec3(-60, 0, 0), Vec3(0)), {{70, 0, 70}, {22, 0, 2}}}) Draw({from, to});
    Do("click \"Connect and bake\"");
    EXPECT_FALSE(log.Contains("a one-way street against them"));
}

TEST_F(Editing, PeopleWalkBesideAStreetThatBendsToItsNeighbour) {
    Open("Scenes/SmallCity");
    Show({0, 0, 100}, 400);
    // Beside the second one there is no room for pavements that follow it.
    for (const auto& [from, to] : {std::pair(Vec3(-124, 0, 124), Vec3(-92, 0, 110)), {{0, 0, 124}, {65, 0, 94}}}) {
        Drag(from, to);
        const std::vector<Path*> lanes = stage->FindAll<Path>();
        for (const PedestrianNode* node : stage->FindAll<PedestrianNode>()) {
            node->IterateConnectedNodes([&](const PedestrianNode& next) {
                // A link is straight between its two nodes, so where a street bends and the
                // pavement does not follow, the gap to the lanes closes between the nodes. That is
                // why the middle is measured and not the ends.
                const Vec3 start = node->Owner().Position(), end = next.Owner().Position(), middle = (start + end) * 0.5f;
                if (Distance(start, end) < 20) return;  // a crosswalk
                for (const Path* lane : lanes) {
                    const std::vector<Vec3> points = lane->WaypointPositions();
                    for (size_t i = 1; i < points.size(); ++i)
                        EXPECT_GT(Distance(PathHelper::NearestPoint(points[i - 1], points[i], middle), middle), 1.5f);
                }
            });
        }
    }
}

TEST_F(Editing, BothPavementsLeadOnWhereOpenEndsAtAnAngleAreJoined) {
    for (const Vec3& end : {Vec3(100, 0, 60), Vec3(30, 0, 14)}) {
        Open("Mine/New", 400);
        Draw({{-100, 0, 0}, {-10, 0, 0}});
        Draw({{10, 0, 2}, end});
        int pavements = 0;
        for (const PedestrianNode* node : stage->FindAll<PedestrianNode>()) {
            // A link can be met from both of its nodes. Comparing the addresses of the two
            // segments counts it from one side only, and leaves out links within one segment,
            // where both are equal.
            const auto* street = node->Owner().GetInParents<RoadSegment>();
            node->IterateConnectedNodes(
                [&](const PedestrianNode& next) { pavements += next.Owner().GetInParents<RoadSegment>() > street; });
        }
        // One pavement on either side of the street must lead over the joint.
        EXPECT_EQ(pavements, 2) << end.x;
    }
}

TEST_F(Editing, AStreetBendsToBothJunctionsBetweenWhichItIsDrawn) {
    Open("Mine/New", 400);
    Draw({{-110, 0, 0}, {110, 0, 0}});
    for (const float x : {-45.0f, 45.0f}) Draw({{x, 0, -100}, {x, 0, 100}});
    Drag({45, 0, 0}, {10, 0, 12});
    // Lies in the middle between the junctions at (-45, 0) and (10, 12), so it hits the street
    // that joins them. It is deleted and then drawn anew into the arms that are left.
    Click({-17, 0, 6});
    Do("press Delete");
    Draw({{-45, 0, 0}, {10, 0, 12}});
    for (const auto* street : stage->FindAll<RoadSegmentCreator>()) {
        for (const TrafficNode* end : street->Arms()) {
            // Arms without a street's end opposite give null and are passed over; where there is
            // one, the two must be in line.
            const TrafficNode* next = EndOfStreet(*end);
            EXPECT_TRUE(!next || AreInLine(*end, *next)) << end->Name();
        }
    }
}

TEST_F(Editing, AStreetGetsAJunctionWhereItBeginsOrEndsOnAnother) {
    Open("Mine/New");
    // Collects segments with three arms or more anew at each call, because each street that is
    // drawn may add some.
    const auto junctions = [&] {
        std::vector<RoadSegmentCreator*> found = stage->FindAll<RoadSegmentCreator>();
        std::erase_if(found, [](const RoadSegmentCreator* segment) { return segment->Arms().size() < 3; });
        return found;
    };
    Show({0, 0, 0}, 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{-100, 0, 80}, {100, 0, 80}, {100, 0, 20}});
    Do("press Control Z");  // the street as a whole
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
    Draw({{-100, 0, 80}, {100, 0, 80}});
    Draw({{3, 0, 1}, {0, 0, 79}});
    Draw({{52, 0, 80}, {66, 0, 0}});  // askew
    Draw({{-60, 0, 0}, {-50, 0, 80}});
    // Three streets have been drawn between the two long ones, and each makes a junction at both
    // of its ends.
    ASSERT_EQ(junctions().size(), 6u);
    const auto isAt = [&](const Vec3& place) {
        return std::ranges::any_of(junctions(), [&](auto* one) { return Distance(one->Owner().Position(), place) < 2; });
    };
    EXPECT_TRUE(isAt({-60, 0, 0}) && isAt({-50, 0, 80})) << "it leads where its designer clicked";
    for (const RoadSegmentCreator* junction : junctions()) {
        for (const TrafficNode* arm : junction->Arms()) {
            ASSERT_TRUE(NeighbourOf(*arm));
            ExpectNoKink(arm->externalLanes.at(0).paths.at(0)->WaypointPositions());
        }
    }
    const Vec3 first = junctions().front()->Owner().Position();
    Draw({first, {0, 0, -80}});
    EXPECT_EQ(junctions().front()->Arms().size(), 4u);
    EXPECT_TRUE(NeighbourOf(*junctions().front()->Arms().back()));
    // The junction keeps its fourth arm without a street. Drawing the same street again has to
    // take that arm, so the count stays at four instead of going to five.
    Do("press Delete");  // the street, whose arm stays
    Draw({first, {0, 0, -80}});
    EXPECT_EQ(junctions().front()->Arms().size(), 4u);
    EXPECT_TRUE(NeighbourOf(*junctions().front()->Arms().back()));
}

TEST_F(Editing, AStreetThatEndsOnThePavementOfAnotherLeadsIntoIt) {
    Open("Scenes/SmallCity", 480);
    // Ends at z = -116, which is 8 short of the middle line of the street at z = -124. It must be
    // led the rest of the way.
    Draw({{-88, 0, 124}, {-68, 0, -116}});
    EXPECT_EQ(OpenEnds(), 0);
}

TEST_F(Editing, AStreetLeavesAJunctionAndReachesACornerOnTheSideWhereItLies) {
    Open("Scenes/SmallCity", 400);
    for (const Vec3& corner : {Vec3(124, 0, 124), Vec3(-124, 0, -124)}) {
        Do("click \"Draw a street\"");
        Click({0, 0, 0});
        Click(corner);
        const Path& line = *Picked<RoadSegmentCreator>().drawnStreet.CustomPath();
        // The line runs between the arms and not between the middles of the junctions, so a direct
        // one is shorter than the distance to the corner, about 175. Leaving on the wrong side and
        // leading round would make it longer.
        EXPECT_LT(line.GetPathLength(), Length(corner)) << "straight there";
        for (const int end : {0, 1}) EXPECT_TRUE(NeighbourOf(*Picked<RoadSegmentCreator>().TryToGetNode(end)));
        Do("press Escape");
    }
    for (const float angle : {35.0f, 27.0f, 20.0f}) {  // degrees from the middle of a fork to either side
        SCOPED_TRACE(angle);
        Open("Mine/New", 400);
        // Gives the point 110 from the origin in a direction turned by so many degrees from
        // forward.
        const auto at = [](float degrees) { return AngleAxis(degrees, Up) * Forward * 110.0f; };
        Draw({{0, 0, -110}, {0, 0, 0}, at(angle)});
        for (const float degrees : {-angle, 0.0f}) Draw({{0, 0, 0}, at(degrees)});
        Do("press Escape");
        const bool fits = angle > 25;
        // The junction with its four streets makes five segments. If the middle street is refused
        // at an angle of 20 degrees to either neighbour, the junction and three streets remain.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), fits ? 5u : 4u);
        EXPECT_EQ(log.Contains("the angle is too sharp"), !fits);
        EXPECT_FALSE(log.Contains("Two streets meet at only"));
        // Open nodes are allowed at the far ends, 110 out. One nearer to the origin would belong
        // to a street that misses its arm.
        for (const TrafficNode* node : stage->FindAll<TrafficNode>())
            EXPECT_TRUE(NeighbourOf(*node) || Length(node->Owner().Position()) > 100) << "the street leads round";
    }
}

TEST_F(Editing, AStreetIntoAForkLeavesRoomToTheNextJunctionOrIsRefused) {
    const struct {
        std::vector<std::vector<Vec3>> Streets;  // the last one leads into the fork
        bool Fits;
    } cases[] = {{{{{0, 0, -110}, {0, 0, 0}, {55, 0, 95}},
                   {{0, 0, 0}, {-55, 0, 95}},
                   {{26, 0, 45}, {96, 0, 35}},
                   {{0, 0, 0}, {0, 0, 110}}},
                  /*Fits=*/true},
                 // The next junction lies behind a bend.
                 {{{{0, 0, -120}, {0, 0, 0}, {19, 0, 23}, {107, 0, 42}},
                   {{0, 0, 0}, {-62, 0, 91}},
                   {{40, 0, 27}, {57, 0, -51}},
                   {{0, 0, 0}, {6, 0, 120}}},
                  /*Fits=*/false}};
    for (const auto& [streets, fits] : cases) {
        SCOPED_TRACE(fits);
        Open("Mine/New", 420);
        log.Clear();
        for (const std::vector<Vec3>& street : streets) Draw(street);
        EXPECT_EQ(log.Contains("No further street fits"), !fits);
        // The first street has two far ends, and the others add one each, as their other end lies
        // on a street: five in all. Without the refused last one there are four.
        EXPECT_EQ(OpenEnds(), fits ? 5 : 4);
        for (const TrafficNode* node : stage->FindAll<TrafficNode>())
            EXPECT_TRUE(!EndOfStreet(*node) || AreInLine(*node, *EndOfStreet(*node))) << "a kink";
    }
}

TEST_F(Editing, AStreetThatEndsBesideTheMiddleOfAGapLeavesItsJunctionStraight) {
    Open("Mine/New", 430);
    Draw({{-125, 0, -95}, {125, 0, -95}, {125, 0, 95}, {-125, 0, 95}, {-125, 0, -95}});
    Draw({{0, 0, -95}, {0, 0, 95}});
    Draw({{-125, 0, 0}, {125, 0, 0}});
    log.Clear();
    // The upper side runs free from the junction at x = 0 to the corner at x = 125, with its
    // middle at 62.5. Ending at x = 74, the street divides it unevenly and leaves two short pieces
    // for the bends.
    Draw({{0, 0, 0}, {74, 0, 95}});
    EXPECT_FALSE(log.Contains("no room for its bends"));
}

TEST_F(Editing, AJunctionThatIsPutOntoADrawnStreetBecomesPartOfIt) {
    Open("Mine/New", 400);
    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-100, 0, -20), Vec3(100, 0, 20)}) Click(point);
    Do("press Return\nclick \"Template\"\nclick \"CrossRoadT3x1\"\nclick \"Place\"");
    Click({5, 0, 4});
    // Keeps the outcome of each arm without regard to their order: two joined to the halves of the
    // street, and the third one open.
    std::multiset<bool> joined;
    for (const TrafficNode* arm : ObjectOf(*view->Picked()).GetAllInChildren<TrafficNode>()) {
        joined.insert(NeighbourOf(*arm) != nullptr);
        if (NeighbourOf(*arm)) ExpectNoKink(arm->externalLanes.at(0).paths.at(0)->WaypointPositions());
    }
    EXPECT_EQ(joined, (std::multiset{false, true, true}));
    // Undo has to remove the junction and make one street of the two halves again.
    Do("press Escape\npress Control Z");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
}

// Its arms lie exactly across the street, but for rounding.
TEST_F(Editing, AJunctionTurnsIntoTheLineOfAStreetThatLiesAcrossIt) {
    Open("Mine/New", 420);
    Draw({{-150, 0, -90}, {150, 0, -90}, {150, 0, 90}, {-150, 0, 90}, {-150, 0, -90}});
    Click({70, 0, -92});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape\nclick \"Place\"");
    Click({0, 0, -90});
    const std::vector<TrafficNode*> arms = ObjectOf(*view->Picked()).GetAllInChildren<TrafficNode>();
    // Two arms must be joined to the street, which shows that the junction was turned into its
    // line.
    EXPECT_EQ(std::ranges::count_if(arms, [](const TrafficNode* arm) { return NeighbourOf(*arm) != nullptr; }), 2);
}

TEST_F(Editing, AJunctionThatWasPutOntoADrawnStreetStaysInItWithMoreLanes) {
    Open("Mine/New", 400);
    Draw({{-130, 0, 0}, {130, 0, 0}});
    Do("press Escape\nclick \"Place\"");
    Click({0, 0, 0});
    Do("press Return");
    // Goes back to one lane at the end, so that shrinking is covered as well as growing.
    for (const char* lanes : {"2", "3", "1"}) {
        Set("Lane count", lanes);
        EXPECT_EQ(OpenEnds(), 3) << lanes;  // of the street, and its third arm
    }
}

TEST_F(Editing, LanesThatAJunctionGainsRunOnToWhereTheStreetNarrows) {
    Open("Scenes/SmallCity", 480);
    const auto streets = [&] {
        std::vector<int> lanes;
        for (const auto* segment : stage->FindAll<RoadSegmentCreator>())
            if (segment->drawnStreet.CustomPath()) lanes.push_back(segment->laneCount);
        return lanes;
    };
    for (const int lanes : {3, 2, 1}) {
        Click({0, 0, 0});
        Set("Lane count", std::to_string(lanes));
        // With more than one lane, four drawn pieces of that width lead from the junction to where
        // the city's streets narrow. Back at one lane they must be gone, which the constructor
        // gives as a list of no entries.
        EXPECT_EQ(streets(), std::vector<int>(lanes > 1 ? 4 : 0, lanes));
        for (const TrafficNode* arm : stage->FindAll<TrafficNode>()) {
            const Path* street = arm->GetAnyPath(/*external=*/true);
            ASSERT_TRUE(street);
            // Where the number of lanes differs between an arm and the node that its lane leads
            // to, the street changes its width on that stretch, which must be shorter than 25.
            // Other stretches count as 0 and pass.
            const bool narrows = street->connectedTrafficNode->laneCount != arm->laneCount;
            EXPECT_LT(narrows ? street->GetPathLength() : 0, 25);
        }
    }
}

TEST_F(Editing, WhatStandsOnAPavementFollowsItsStreet) {
    Open("Mine/New", 300);
    Draw({{-150, 0, 0}, {150, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    // Finds a pedestrian node by name and skips those that belong to a road segment. It has to
    // exist, since the result is dereferenced.
    const auto place = [&](std::string_view name) {
        Ref<SceneObject> found;
        for (const PedestrianNode* node : stage->FindAll<PedestrianNode>())
            if (node->Owner().Name() == name && !node->Owner().GetInParents<RoadSegment>()) found = node->Owner();
        return found->Position();
    };
    stage->Copy(*Assets::LoadTemplate("Props/Bench")).SetPosition({-60, 0, 6});
    for (const float x : {-100.0f, -40.0f}) {
        Press("Tab", {x, 0, 6.6f});
        Click({x, 0, 6.6f});
        Do("press Escape");
    }
    const Vec3 seats = place("Seats");
    Click({-120, 0, 2});
    Do("click \"Go to its street\"");
    Set("Lane count", "2");
    // The wider street pushes its pavement outwards, and what stands there moves along by 4.
    EXPECT_NEAR(place("Seats").z, seats.z + 4, 0.1f);
    Do("press Control Z");
    // An undo must bring back the very same place, whereas dragging the junction there and back,
    // further below, may differ by up to 0.1.
    EXPECT_EQ(place("Seats"), seats);
    // Moves the junction sideways, so that the street now runs from (-150, 0) to (0, 25). On a
    // straight line, that is 15 at x = -60, where the bench stands, and it must follow by more
    // than 8.
    Drag({0, 0, 0}, {0, 0, 25});
    EXPECT_GT(place("Seats").z, seats.z + 8);
    Drag({0, 0, 25}, {0, 0, 0});
    EXPECT_LT(Distance(place("Seats"), seats), 0.1f);

    // Between the two nodes, the pavement turns into the new street.
    Draw({{-70, 0, 0}, {-70, 0, 90}});
    for (const PedestrianNode* node : stage->FindAll<PedestrianNode>()) {
        // Leaves the two nodes that were put onto the pavement by hand; those of the streets and
        // the seats of the bench are passed over.
        if (node->Owner().GetInParents<RoadSegment>() || node->pedestrianNodeType == PedestrianNodeType::Sit) continue;
        int next = 0;
        node->IterateConnectedNodes([&](const PedestrianNode& other) {
            ++next;
            // The new street runs along x = -70, so the product is positive if both nodes lie on
            // the same side. A link from x = -100 to x = -40 would give -30 times 30 and fail.
            EXPECT_GT((node->Owner().Position().x + 70) * (other.Owner().Position().x + 70), 0) << "across the street";
        });
        // Each of the two must still have a neighbour on either side, so the pavement is led round
        // the corner and not cut off.
        EXPECT_EQ(next, 2);
    }
    EXPECT_FALSE(log.Contains("beside all crosswalks") || log.Contains("where cars drive"));
}

TEST_F(Editing, ANewSideStreetCarriesNothingOffFromPavementsFarAway) {
    Open("Mine/New", 400);
    Draw({{-100, 0, 120}, {-100, 0, -60}, {120, 0, -60}});
    std::vector<std::pair<Ref<SceneObject>, Vec3>> things;
    for (const Vec3& place : {Vec3(50, 0, -54), {-94, 0, 0}}) {  // on either leg
        SceneObject& bench = stage->Copy(*Assets::LoadTemplate("Props/Bench"));
        bench.SetPosition(place);
        // Keeps the object together with the place where it was put, so that later checks compare
        // with the start and small shifts cannot add up unnoticed.
        things.emplace_back(bench, place);
    }
    Press("Tab", {80, 0, -53.4f});
    Click({80, 0, -53.4f});
    things.emplace_back(Picked<PedestrianNode>().Owner(), Picked<PedestrianNode>().Owner().Position());
    const auto expectAllStay = [&] {
        for (const auto& [thing, place] : things) EXPECT_LT(Distance(thing->Position(), place), 0.1f) << place.x;
    };
    Draw({{-100, 0, 50}, {-160, 0, 50}});
    // The junction at (-100, 50) splits the first street into two, which with the side street
    // makes four segments.
    EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), 4u) << "with the junction";
    expectAllStay();
    Click({-135, 0, 50});
    Do("press Delete");
    // Once the side street is gone, the junction goes too and the two halves become one street
    // again. The things beside it have to stay through this as well.
    EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), 1u);
    expectAllStay();
}

}  // namespace
}  // namespace city
