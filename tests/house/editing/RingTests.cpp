/*
 * Plays out ring-drawing sessions in the road editor and checks what they leave on the stage and
 * in the log. A test opens a stage, draws with Click, Draw and Do commands, sometimes drags or
 * picks a part, and then searches the stage again for streets, nodes and paths, because a step can
 * change what is there. A ring is closed by ending the street on the point where it began. The
 * tests share stage, view and log through the Editing fixture, and one helper checks the finished
 * roundabout for two of them.
 */
#include "city/editor/roads/RoadTools.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadSegment.h"
#include "engine/entities/Query.h"
#include "tests/house/editing/Editing.h"

namespace city {
namespace {

TEST_F(Editing, ARingBecomesARoundaboutByOneSwitch) {
    // One ring has four far corners, 100 by 70, and the other eight points about 25 from the
    // middle, so both sharp corners and a tight curve are tried.
    const std::vector<Vec2> wide{{-50, -30}, {-50, 40}, {50, 40}, {50, -30}};
    const std::vector<Vec2> round{{0, 25}, {18, 18}, {25, 0}, {18, -18}, {0, -25}, {-18, -18}, {-25, 0}, {-18, 18}};
    for (const std::vector<Vec2>& corners : {wide, round}) {
        Open("Mine/New");
        Do("click \"Draw a street\"");
        for (const Vec2 corner : corners) Click({corner.x, 0, corner.y});
        // The last click repeats the first corner, which closes the ring. The checks below then
        // expect two creators, both of them one-way although the switch is clicked once.
        Click({corners.front().x, 0, corners.front().y});
        Do("click \"One way\"\nwait 0.1\nclick \"Connect and bake\"\nsee \"Baking complete\"");
        for (const LogLine& line : log.Lines()) EXPECT_NE(line.Level, LogLevel::Warning) << line.Text;
        EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), 2u);
        for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) EXPECT_TRUE(street->drawnStreet.oneWay);
    }
}

TEST_F(Editing, ALargeRingIsClosedFromFarAway) {
    for (const char* kind : {"", "click \"One way\""}) {
        Open("Mine/New", 1500);
        Do("click \"Draw a street\"");
        Do(kind);
        for (const Vec3& corner : {Vec3(-400, 0, -300), {-400, 0, 300}, {400, 0, 300}, {400, 0, -300}, {-400, 0, -300}})
            Click(corner);
        EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), 2u) << kind;
    }
}

TEST_F(Editing, ARingStaysWhenThePieceThatClosesItIsDragged) {
    Open("Mine/New", 520);
    Do("click \"Draw a street\"");
    for (const Vec3& corner : {Vec3(-100, 0, -60), Vec3(100, 0, -60), Vec3(100, 0, 60), Vec3(-100, 0, 60), Vec3(-100, 0, -60)})
        Click(corner);
    const std::vector<RoadSegmentCreator*> streets = stage->FindAll<RoadSegmentCreator>();
    // An ASSERT, because std::ranges::min below needs a list that is not empty.
    ASSERT_EQ(streets.size(), 2);
    const auto lengthOf = [](const RoadSegmentCreator* street) { return street->drawnStreet.CustomPath()->GetPathLength(); };
    // The shorter of the two streets is taken as the piece that closes the ring, and it is gripped
    // at its own place.
    const Vec3 piece = PlaceOf(*std::ranges::min(streets, {}, lengthOf));
    Drag(piece, piece + Vec3(0, 0, -40));
    // The streets are searched for again after the drag. The ring measures about 2 * (200 + 120) =
    // 640 as clicked, so a longest street above 400 shows that the long way round is still one
    // piece.
    EXPECT_GT(lengthOf(std::ranges::max(stage->FindAll<RoadSegmentCreator>(), {}, lengthOf)), 400);
}

TEST_F(Editing, ARingStaysClosedWhenAnEndIsDraggedPastTheNextStreet) {
    // The stage is opened and drawn anew for each node, so one drag can't influence the next. The
    // two pieces of the ring have two ends each, which gives the four nodes.
    for (int node = 0; node < 4; ++node) {
        Open("Mine/New", 400);
        Do("click \"Draw a street\"");
        for (const Vec3& corner : {Vec3(-90, 0, -60), Vec3(90, 0, -60), Vec3(90, 0, 60), Vec3(-90, 0, 60), Vec3(-90, 0, -60)})
            Click(corner);
        Do("press Escape\npress Escape");
        TrafficNode& end = *stage->FindAll<TrafficNode>()[node];
        // Place and direction are copied before the drag changes them. The target lies 12 along
        // the node's own direction and 6 to its side, so the end is moved past its neighbour and
        // askew as well.
        const Vec3 place = PlaceOf(end), along = end.Owner().Forward();
        Drag(place, place + along * 12.0f + Cross(Up, along) * 6.0f);
        Do("click \"Connect and bake\"\nsee \"Baking complete\"");
        EXPECT_EQ(OpenEnds(), 0) << node;
    }
}

TEST_F(Editing, ARingBendsEvenlyWhereverItIsDraggedAside) {
    // Rounds 0 to 3 drag one of the nodes, and round 4 drags the shorter street itself.
    for (int node = 0; node < 5; ++node) {
        SCOPED_TRACE(node);
        Open("Mine/New", 450);
        Draw({{-90, 0, -90}, {90, 0, -90}, {90, 0, 90}, {-90, 0, 90}, {-90, 0, -90}});
        Do("press Escape");
        const auto lengthOf = [](const RoadSegmentCreator* street) {
            return street->drawnStreet.CustomPath()->GetPathLength();
        };
        Object& piece = *std::ranges::min(stage->FindAll<RoadSegmentCreator>(), {}, lengthOf);
        const Vec3 place = PlaceOf(node < 4 ? *stage->FindAll<TrafficNode>()[node] : piece);
        // The ring is centred on the origin, so subtracting the unit vector moves the place 35
        // straight inwards: (0, 0, -90) would become (0, 0, -55).
        const Vec3 inwards = place - Normalized(place) * 35.0f;
        // Counted just before the drag, so that an equal count afterwards means the drag itself
        // logged nothing.
        const size_t lines = log.Lines().size();
        Drag(place, inwards);
        EXPECT_EQ(log.Lines().size(), lines) << "no bend is left to be named";
        EXPECT_LT(Distance(PlaceOf(*Ref(view->Picked())), inwards), 3);
        EXPECT_EQ(OpenEnds(), 0);
        for (const Path* path : stage->FindAll<Path>()) ExpectNoKink(path->WaypointPositions());
    }
}

TEST_F(Editing, ARingIsAsItWasDrawnOnceItIsDraggedBack) {
    for (const Vec3 aside : {Vec3(-25, 0, 25), {-25, 0, 20}, {0, 0, 25}}) {
        SCOPED_TRACE(fmt::format("{}, {}", aside.x, aside.z));
        Open("Mine/New", 450);
        Draw({{-105, 0, -80}, {105, 0, -80}, {105, 0, 80}, {-105, 0, 80}, {-105, 0, -80}});
        Do("press Escape");
        std::vector<Vec3> line = stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line();
        // The first point is added again at the end, so that the distances below are also measured
        // to the stretch between the last point and the first.
        line.push_back(line.front());
        const Vec3 place = PlaceOf(*stage->FindFirst<TrafficNode>());
        Drag(place, place + aside);
        // The second drag starts from where the picked object really came to lie, which need not
        // be exactly place + aside, and leads to the place noted before the first drag.
        Drag(PlaceOf(*Ref(view->Picked())), place);
        for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
            for (const Vec3& point : street->drawnStreet.Line())
                EXPECT_LT(PathHelper::DistanceTo(line, point), 1) << point.x << ", " << point.z;
        }
    }
}

TEST_F(Editing, ARingIsRaisedAsAWhole) {
    const std::vector<Vec3> round{{-105, 0, -80}, {105, 0, -80}, {105, 0, 80}, {-105, 0, 80}, {-105, 0, -80}};
    // The halves share round[2] and round[0], so together they cover the same rectangle as the
    // single street. The ring must rise as one whether it was drawn in one go or in two.
    const std::vector<Vec3> half{round[0], round[1], round[2]}, otherHalf{round[2], round[3], round[0]};
    using Streets = std::vector<std::vector<Vec3>>;
    for (const Streets& ring : {Streets{round}, Streets{half, otherHalf}}) {
        SCOPED_TRACE(ring.size());
        Open("Mine/New", 450);
        for (const std::vector<Vec3>& street : ring) Draw(street);
        Do("press Escape");
        Click({60, 0, -80});
        Do("click \"Add a stop here\"\npress Escape");
        Click({-40, 0, 82});  // a lane
        Do("click \"Park along here\"\nclick \"Create the line\"\npress Escape\npress Escape");
        ASSERT_FALSE(FromLane().empty());
        // A failing ASSERT in here leaves just the lambda, not the test. Lanes are checked at each
        // waypoint, so a bend or a joint that stayed behind on the old height is found too.
        const auto expectHeight = [&](float height) {
            for (const Path* path : stage->FindAll<Path>()) {
                for (const Vec3& point : path->WaypointPositions())
                    ASSERT_NEAR(point.y, height, 0.01f) << point.x << " " << point.z;
            }
            for (PedestrianNode* node : stage->FindAll<PedestrianNode>()) ASSERT_NEAR(PlaceOf(*node).y, height, 0.01f);
        };
        RoadSegmentCreator& street = *stage->FindFirst<RoadSegmentCreator>();
        view->Pick(&street);
        Do("wait 0.05");
        const Vec3 place = PlaceOf(street);
        // Keeps x and z and changes the height to 8. One street is edited, yet the paths and
        // pedestrian nodes of the whole stage are expected to follow, and a single undo must bring
        // them all back to 0.
        Set("Position", fmt::format("{} 8 {}", place.x, place.z));
        expectHeight(8);
        Do("press Control Z");
        expectHeight(0);
    }
}

TEST_F(Editing, AStreetCrossesASmallRingWhereItWasClosed) {
    Open("Mine/New", 300);
    Draw({{-60, 0, -40}, {60, 0, -40}, {60, 0, 40}, {-60, 0, 40}, {-60, 0, -40}});
    // Crosses the side at z = -40 in (-8, 0, -40), well away from the clicked corners, and ends
    // inside the ring before reaching its far side.
    Draw({{-8, 0, -90}, {-8, 0, 0}});
    EXPECT_FALSE(view->Pen().IsDrawing());
}

TEST_F(Editing, ARingWithAStopTakesSideStreetsWhereItWasClosed) {
    Open("Mine/New", 450);
    Draw({{-105, 0, -80}, {105, 0, -80}, {105, 0, 80}, {-105, 0, 80}, {-105, 0, -80}});
    // Noted while the ring is alone on the stage, since later streets add nodes and the first one
    // found could then be another.
    const Vec3 seam = PlaceOf(*stage->FindAll<TrafficNode>().front());
    Do("press Escape");
    LayLineFrom({0, 0, 82});
    Do("press Escape");
    Click({-40, 0, 82});
    Do("click \"Add a stop here\"\nsee \"1 stop\"");
    // This street would cross the ring right at the stop, so it has to be refused. The two Escapes
    // clear the attempt away before the next streets are drawn.
    Draw({{-40, 0, 130}, {-40, 0, 20}});
    Do("see \"a stop is too near\"\npress Escape\npress Escape");
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    // The mask is set on all lanes before the ring is cut by new streets. Finding it again at the
    // stop in the end shows that it outlived the rebuilding.
    for (Path* lane : stage->FindAll<Path>()) lane->trafficGroupMask = buses;
    Draw({seam, {seam.x, 0, 0}});
    Draw({{-150, 0, 40}, {150, 0, 40}});
    // The street from the seam ends inside the ring and leaves one open end. The one at z = 40
    // runs from x = -150 to 150 across both sides and leaves two, which makes three.
    EXPECT_EQ(OpenEnds(), 3) << "the far ends of both streets";
    EXPECT_TRUE(log.Lines().back().Text.ends_with(" 1 stop")) << "the line still serves it";
    const auto nodes = stage->FindAll<TrafficNode>();
    EXPECT_EQ((*std::ranges::find_if(nodes, IsStop))->GetAnyPath(/*external=*/true)->trafficGroupMask, buses);
}

TEST_F(Editing, ARoundaboutStaysClosedWhenAStreetJoinsItAndItsJunctionIsTurned) {
    Open("Mine/New", 300);
    Do("click \"Draw a street\"");
    // Ten corners, 36 degrees apart. The modulo makes the eleventh click land on exactly the same
    // point as the first, without rounding from a full turn.
    for (int i = 0; i <= 10; ++i) Click(AngleAxis(36.0f * static_cast<float>(i % 10), Up) * Vec3(0, 0, 45));
    Do("click \"One way\"\npress Escape\nclick \"Draw a street\"");
    for (const float z : {45.0f, 110.0f}) Click({0, 0, z});
    Do("press Return\npress Escape");
    Click({0, 0, 45});
    Do("press T");
    int open = 0;
    // A node without a neighbour adds one, so open counts the loose ends.
    for (const TrafficNode* node : stage->FindAll<TrafficNode>()) open += !NeighbourOf(*node);
    EXPECT_EQ(open, 1) << "the end of the side street";
    EXPECT_TRUE(log.Contains("can't be turned"));
    EXPECT_FALSE(log.Contains("no room for its bends"));
}

TEST_F(Editing, ARoundaboutTakesItsStreetsOnAllSidesInAnyOrder) {
    constexpr std::array Ends{Vec3(0, 0, 1), Vec3(1, 0, 0), Vec3(0, 0, -1), Vec3(-1, 0, 0)};
    const auto drawRing = [&] {
        Do("click \"Draw a street\"");
        // The 15 degrees put the corners at 15, 45, 75 and so on, so the side streets at 0, 90,
        // 180 and 270 degrees meet the ring in the middle between two corners, about 40 * cos(15)
        // = 38.6 from the centre.
        for (int i = 0; i <= 12; ++i) Click(AngleAxis(30.0f * static_cast<float>(i % 12) + 15, Up) * Vec3(0, 0, 40));
        Do("press Escape");
    };
    const auto drawSides = [&](float from) {
        for (const Vec3& end : Ends) {
            Do("click \"Draw a street\"");
            for (const float distance : {from, 100.0f}) Click(end * distance);
            Do("press Return\npress Escape");
        }
    };
    for (const bool ringFirst : {true, false}) {
        Open("Mine/New", 300);
        if (ringFirst) drawRing();
        // With the ring in place the streets begin at 40, close to its line. Without it they begin
        // at 30, so that the ring drawn later crosses them. The short stubs this leaves inside
        // must not count as open ends, or there would be eight instead of four.
        drawSides(ringFirst ? 40 : 30);
        if (!ringFirst) drawRing();
        int open = 0;
        for (const TrafficNode* node : stage->FindAll<TrafficNode>()) open += !NeighbourOf(*node);
        EXPECT_EQ(open, 4) << "the far ends of the side streets";
        EXPECT_FALSE(log.Contains("no junction fits"));
    }
}

TEST_F(Editing, AWayThatTurnsBackIntoALoopIsKnown) {
    Open("Mine/New", 520);
    Draw({{-20, 0, 0}, {160, 0, 0}});
    // Crosses the first street at (20, 0, 0), goes round by the north and west, and ends at that
    // street's western end. The northern and western arms of the crossing are therefore joined by
    // a loop.
    Draw({{20, 0, -100}, {20, 0, 100}, {-100, 0, 100}, {-100, 0, 0}, {-20, 0, 0}});
    std::vector<std::pair<Vec3, Vec3>> ways;
    for (const Path* path : stage->FindAll<Path>())
        if (LeadsBackIntoLoop(*path)) ways.emplace_back(path->StartPosition(), path->EndPosition());
    ASSERT_EQ(ways.size(), 2);
    for (const auto& [from, to] : ways) {  // between the arms in the west and in the north
        // The crossing lies at x = 20 and z = 0. Taking the minimum and the maximum of both ends
        // accepts the way in either direction.
        EXPECT_LT(std::min(from.x, to.x), 10);
        EXPECT_GT(std::max(from.z, to.z), 10);
    }
}

TEST_F(Editing, ARingThatBeginsOnAStreetIsClosedToo) {
    Open("Mine/New", 300);
    Do("click \"Draw a street\"");
    for (const float x : {-100.0f, 100.0f}) Click({x, 0, 0});
    Do("press Return\npress Escape\nclick \"Draw a street\"");
    // With an even number a corner would lie at 180 degrees, on the street at (-45, 0, 0). With 11
    // the nearest are at about 164 and 196 degrees, some 13 to either side of it.
    constexpr int Corners = 11;  // so that no second one lies on the street
    for (int i = 0; i <= Corners; ++i)
        Click(AngleAxis(360.0f / Corners * static_cast<float>(i % Corners), Up) * Vec3(45, 0, 0));
    EXPECT_FALSE(view->IsDrawing());
    const auto segments = stage->FindAll<RoadSegmentCreator>();
    // The ring meets the street at its first corner and again on the opposite side, and both
    // places must become junctions with four arms.
    EXPECT_EQ(std::ranges::count(segments, 4u, [](const RoadSegmentCreator* segment) { return segment->Arms().size(); }), 2);
}

// The street joins it from the south, and cars drive round it against the clock.
void ExpectRoundaboutWithOneStreet(const Stage& stage) {
    const auto segments = stage.FindAll<RoadSegmentCreator>();
    const auto junction = std::ranges::find_if(segments, [](auto* segment) { return segment->Arms().size() == 3; });
    ASSERT_NE(junction, segments.end());
    EXPECT_TRUE((*junction)->isOnRoundabout);
    for (const TrafficNode* arm : (*junction)->Arms()) {
        EXPECT_TRUE(NeighbourOf(*arm));
        // Against the clock, cars pass the southern side from west to east, so the one-way arm
        // with x above 0 has to be the end and the other one not. The two-way arm of the side
        // street is exempt.
        EXPECT_TRUE(!arm->isOneWay || arm->isEndOfOneWay == (arm->Owner().Position().x > 0));
    }
}

// It begins at the end of a street, is drawn with the clock, and is long or has many points.
TEST_F(Editing, AnyRingAtTheEndOfAStreetBecomesARoundaboutAgainstTheClock) {
    const struct {
        int Corners;
        Vec3 HalfSize;
    } cases[] = {{8, {28, 0, 28}}, {12, {60, 0, 30}}, {40, {45, 0, 45}}};
    for (const auto& [corners, half] : cases) {
        SCOPED_TRACE(corners);
        Open("Mine/New", 300);
        Do("click \"Draw a street\"");
        // Drawn towards the ring: for the first case from z = -108 to z = -28, which is where the
        // ring's first corner will lie.
        for (const float way : {80.0f, 0.0f}) Click({0, 0, -half.z - way});
        Do("press Return\npress Escape\nclick \"Draw a street\"");
        for (int i = 0; i <= corners; ++i) {
            // The switch is clicked before the closing click, so the ring is already one-way when
            // it is closed.
            if (i == corners) Do("click \"One way\"");
            Click(AngleAxis(360.0f / static_cast<float>(corners) * static_cast<float>(i % corners), Up) * -Forward * half);
        }
        EXPECT_FALSE(view->IsDrawing());
        ASSERT_NO_FATAL_FAILURE(ExpectRoundaboutWithOneStreet(*stage));
    }
}

// Each street is led on from the end of the one before, and is one-way as that is.
TEST_F(Editing, StreetsThatAreLedOnToARingMakeARoundaboutToo) {
    const struct {
        int Streets;
        float Step;  // degrees from one point to the next
    } cases[] = {{2, 30}, {2, -30}, {3, -30}};
    for (const auto& [streets, step] : cases) {
        SCOPED_TRACE(fmt::format("{} {}", streets, step));
        Open("Mine/New", 300);
        const auto click = [&](int point) { Click(AngleAxis(step * static_cast<float>(point), Up) * Vec3(0, 0, 45)); };
        for (int i = 0; i < streets; ++i) {
            Do("click \"Draw a street\"");
            // Twelve steps are shared out among the streets, and each begins on the last point of
            // the one before. Three streets take the points 0 to 4, 4 to 8 and 8 to 12, where 12
            // is a full turn and closes the ring.
            for (int point = 0; point <= 12 / streets; ++point) click(i * 12 / streets + point);
            Do(i == 0 ? "press Return\nclick \"One way\"\npress Escape" : "press Return\npress Escape");
        }
        Do("click \"Draw a street\"");
        // Starts at point 6 of the ring, which is the joint between the streets when there are two
        // and the middle of the second when there are three.
        for (const float z : {-45.0f, -110.0f}) Click({0, 0, z});
        Do("press Return\npress Escape");
        ASSERT_NO_FATAL_FAILURE(ExpectRoundaboutWithOneStreet(*stage));
        for (const RoadSegmentCreator* segment : stage->FindAll<RoadSegmentCreator>()) {
            const Path* line = segment->drawnStreet.CustomPath();
            // Streets without a custom path contribute no points. Points beyond z = -50 belong to
            // the side street. The rest must keep to the ring, whose chords lie between 45 *
            // cos(15) = 43.5 and 45 from the centre, so a bulge or a dent at a joint shows.
            for (const Vec3& point : line ? PathHelper::ControlPoints(*line) : std::vector<Vec3>())
                EXPECT_TRUE(point.z < -50 || std::abs(Length(point) - 43.5f) < 2) << point.x << " " << point.z;
        }
    }
}

TEST_F(Editing, ARingThatTouchesAnotherOneIsNotClosed) {
    Open("Mine/New", 360);
    // The circles have radius 40 and centres at x = -40 and x = 40, so they touch at the origin,
    // where both are begun and ended. The second must stay with the pen, unclosed.
    for (const float side : {-1.0f, 1.0f}) {
        Do("press Escape\nclick \"Draw a street\"");
        for (int i = 0; i <= 12; ++i)
            Click(Vec3(side * 40, 0, 0) + AngleAxis(30.0f * static_cast<float>(i % 12), Up) * Vec3(-side * 40, 0, 0));
    }
    EXPECT_TRUE(view->IsDrawing());
    EXPECT_TRUE(log.Contains("would lie too close"));
}

TEST_F(Editing, AStreetThatLeadsBackOverItselfIsNoRing) {
    Open("Mine/New", 400);
    // The line returns to its start but runs to and fro on the x axis and encloses nothing, so
    // meeting the first point again is not enough to make a ring.
    Draw({{0, 0, 0}, {80, 0, 0}, {-80, 0, 0}, {80, 0, 0}, {0, 0, 0}});
    EXPECT_TRUE(view->Pen().HasStreet());
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
}

TEST_F(Editing, OnARoundaboutNobodyWaitsForLightsOrPeople) {
    Open("Mine/New", 300);
    Do("click \"Draw a street\"");
    for (int i = 0; i <= 12; ++i) Click(AngleAxis(30.0f * static_cast<float>(i % 12), Up) * Vec3(0, 0, 40));
    Do("click \"One way\"\npress Escape");
    for (const float side : {1.0f, -1.0f}) {
        Do("click \"Draw a street\"");
        for (const float z : {40.0f, 110.0f}) Click({0, 0, side * z});
        Do("press Return\npress Escape");
    }
    // Used for both states of the ring. Without lights, the crosswalk ends are connected just on
    // arms that are not one-way, the side streets; with lights, they are connected on all arms.
    const auto expectLights = [&](bool are) {
        int junctions = 0;
        for (const auto* junction : stage->FindAll<RoadSegmentCreator>()) {
            if (junction->Arms().size() < 3) continue;
            ++junctions;
            EXPECT_EQ(junction->trafficLightCrossroad->HasLights(), are);
            EXPECT_EQ(junction->lights.createdLights.empty(), !are);
            for (const TrafficNode* arm : junction->Arms()) {
                const PedestrianNode* end = SegmentCrosswalks::CrosswalkEnd(arm, 1);
                EXPECT_EQ(end->ConnectedTo(*SegmentCrosswalks::CrosswalkEnd(arm, 2)), are || !arm->isOneWay);
            }
        }
        // Guards the loop above, which would pass without checking anything if no street had three
        // arms.
        EXPECT_EQ(junctions, 2);
    };
    expectLights(false);
    const auto streets = stage->FindAll<RoadSegmentCreator>();
    view->Pick(*std::ranges::find_if(streets, [](auto* street) { return street->drawnStreet.oneWay; }));
    // Clicked for one piece of the ring, this turns one-way off, and both junctions must get their
    // lights and crosswalks back.
    Do("click \"One way\"");
    expectLights(true);
}

}  // namespace
}  // namespace city
