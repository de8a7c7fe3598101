/*
 * Drives the street editor the way a user would and checks what becomes of streets, lanes,
 * pavements and rules when junctions, ends or streets are dragged, turned, widened or deleted.
 * Streets are drawn in "Mine/New" or found in "Scenes/SmallCity"; the fixture's calls then click,
 * type and drag, and the checks read the objects on the stage and the lines of the log. Draw and
 * Drag leave what they made or moved picked, so a following Set, Do or Picked works on that and
 * the order of calls matters. Places are in metres, with y as the height. Positions are compared
 * with some slack because dragged things can snap.
 */
#include "city/editor/roads/RoadTools.h"
#include "city/road/LaneRules.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadSegment.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "tests/house/editing/Editing.h"

namespace city {
namespace {

// The side street runs from z -60 to 50 between two long streets, and only its southern junction
// moves. The last drag ends at x 0, where the street was drawn, so every lane has to be as
// straight as on the first day.
TEST_F(Editing, ASideStreetIsStraightAgainWhenItsJunctionIsDraggedBack) {
    Open("Mine/New", 400);
    for (const float z : {-60.0f, 50.0f}) Draw({{-150, 0, z}, {150, 0, z}});
    Draw({{0, 0, -60}, {0, 0, 50}});
    Vec3 place(0, 0, -60);
    // std::exchange hands over the place where the junction is now and stores the next one, so
    // each drag starts where the last one ended: 0 to 30, 30 to 60, 60 to 30 and so on. The target
    // is written out a second time, so it doesn't matter which argument is evaluated first.
    for (const float x : {30.0f, 60.0f, 30.0f, 0.0f, 10.0f, 0.0f}) Drag(std::exchange(place, {x, 0, -60}), {x, 0, -60});
    for (const Path* path : stage->FindAll<Path>()) {
        if (path->IsExternal()) {
            // A path can't be shorter than the line between its ends, so a length within 1 cm of
            // that distance means there is no bend left.
            EXPECT_LT(PathHelper::LengthOf(path->WaypointPositions()),
                      Distance(path->StartPosition(), path->EndPosition()) + 0.01f);
        }
        // Points with |z| up to 20 can only belong to the side street, as the long ones lie at -60
        // and 50. There both lanes must run 1.9 m from the axis, one on either side.
        for (const Vec3& point : path->WaypointPositions())
            EXPECT_TRUE(std::abs(point.z) > 20 || std::abs(std::abs(point.x) - 1.9f) < 0.1f) << point.x;
    }
}

TEST_F(Editing, SideStreetsLeaveTheirJunctionStraightHoweverFarThatIsDragged) {
    for (const float x : {10.0f, 14.0f, 16.0f, 20.0f}) {
        Open("Mine/New", 300);
        Draw({{-90, 0, 0}, {90, 0, 0}});
        Draw({{0, 0, -60}, {0, 0, 60}});
        // The side street's ends stay at x 0 while the crossing moves along the other street, so
        // both of its halves have to bend by 10 to 20 m within 60 m.
        Drag({0, 0, 0}, {x, 0, 0});
        EXPECT_TRUE(log.Lines().empty()) << x << ": nobody who waits there stands in the way";
    }
}

TEST_F(Editing, AStreetIsNotSwappedForAShorterOneAcrossItWhenItsJunctionIsDragged) {
    Open("Scenes/SmallCity", 420);
    Click({0, 0, 0});
    Do("press Delete\npress Escape");  // the one from west to east stays
    // Finds the node nearest to a fixed place instead of keeping a pointer, so that it can be
    // asked again after the scene was loaded anew and its objects are new ones.
    const auto west = [&] {
        const auto nodes = stage->FindAll<TrafficNode>();
        return *std::ranges::min_element(nodes, {}, [](const TrafficNode* node) {
            return Distance(node->Owner().Position(), {-112, 0, 0});
        });
    };
    // Kept as a pointer on purpose: after the drag the western node must still lead to this same
    // object, not just to some node further east.
    const TrafficNode* east = NeighbourOf(*west());
    ASSERT_TRUE(east);
    Drag({124, 0, 0}, {134, 0, 0});
    EXPECT_GT(east->Owner().Position().x, 115);
    EXPECT_EQ(NeighbourOf(*west()), east);
    // Saves under another name, which is then opened, to see that the connection is written to the
    // file and not only held in memory.
    Do("type \"Mine/SmallCity\" \"Mine/Town\"\npress F5");
    Open("Mine/Town");
    EXPECT_TRUE(NeighbourOf(*west())) << "also after the scene was opened again";
}

// A line of the log tells of those that have none.
TEST_F(Editing, StreetsThatWereDraggedAsideKeepRoomForTheirBends) {
    Open("Mine/New", 400);
    Draw({{-150, 0, -40}, {150, 0, -40}});
    Draw({{40, 0, -40}, {40, 0, 40}});
    // Taken before the drag, since both the start and the target are reckoned from where the
    // street lies now.
    const Vec3 street = PlaceOf(Picked<RoadSegmentCreator>());
    Drag(street, street + Vec3(10, 0, 0));
    Drag({40, 0, -40}, {50, 0, -40});
    Drag({50, 0, -40}, {40, 0, -40});
    EXPECT_FALSE(log.Contains("no room")) << "when the junction was dragged there and back";

    Draw({{-90, 0, -40}, {-90, 0, 70}});
    Drag({-90, 0, -40}, {-90, 0, -52});
    Click({0, 0, -45});
    Do("click \"Add a stop here\"");
    // Without a picked stop the check of the log below would pass though nothing was added.
    ASSERT_TRUE(dynamic_cast<TrafficNode*>(view->Picked()));
    EXPECT_FALSE(log.Contains("no room")) << "when the street got a stop";
}

TEST_F(Editing, AWideStreetBendsToAJunctionThatIsDraggedAsideAfterItGotItsLanes) {
    Open("Mine/New", 400);
    for (const float x : {-100.0f, 0.0f}) Draw({{x, 0, -80}, {x, 0, 100}});
    Draw({{-100, 0, 0}, {80, 0, 0}});
    Click({-50, 0, 0});
    Set("Lane count", "2");
    // One reference serves both rounds, so the drags have to change this street in place and not
    // put a new one in its stead.
    auto& street = Picked<RoadSegmentCreator>();
    Vec3 place(0, 0, 0);
    // The first drag starts at the crossing at 0, the second at (-17, -21), where the first one
    // left it. The junction thus goes to one side of the street and then to the other.
    for (const Vec3& next : {Vec3(-17, 0, -21), Vec3(-22, 0, 20)}) {
        Drag(std::exchange(place, next), next);
        // Rounding again after the drag must find nothing to complain about either: the bends have
        // to be wide enough for the street's own rule, not only for the lanes as they lie now.
        street.drawnStreet.RoundCustomPathAnew();
        EXPECT_TRUE(street.drawnStreet.FindSharpBends().empty());
        for (const Path* path : stage->FindAll<Path>())
            EXPECT_FALSE(path->IsExternal() && HasKink(*path)) << path->StartPosition().x << " " << path->StartPosition().z;
    }
}

TEST_F(Editing, AWideStreetBendsWithoutKinksBetweenNearJunctions) {
    for (const float aside : {10.0f, 20.0f}) {
        Open("Mine/New", 400);
        for (const float x : {-60.0f, 0.0f}) Draw({{x, 0, -100}, {x, 0, 100}});
        Draw({{-60, 0, 0}, {80, 0, 0}});
        // Picks the piece between the junctions at x -60 and 0, so the second lane is for these 60
        // m only and has to begin and end within them.
        Click({-30, 0, 0});
        Set("Lane count", "2");
        Drag({0, 0, 0}, {0, 0, aside});
        // The lanes are checked after they were connected and baked, as that step lays the paths
        // between the segments again.
        Do("press Escape\nclick \"Connect and bake\"");
        for (const Path* path : stage->FindAll<Path>()) EXPECT_FALSE(path->IsExternal() && HasKink(*path)) << aside;
    }
}

TEST_F(Editing, AStreetWithOtherLanesThanItsJunctionsGetsShorterWhenOneIsDraggedNearer) {
    // Outer is the lane count of the whole street before it is crossed, Inner that of the piece
    // between the two junctions, and Place is where the eastern junction goes. Says is the one
    // message expected, or null if the log has to stay empty.
    struct Case {
        const char *Outer, *Inner;
        Vec3 Place;
        const char* Says = nullptr;
    };
    // The western junction stays at x -40, so a Place of 20 leaves 60 m between the centres, 4
    // leaves 44 m and 1 only 41 m. The last two cases are those in which the editor has to speak
    // up: too short for two lanes, or too far aside to bend.
    const Case cases[] = {{"2", "3", {20, 0, 0}},
                          {"2", "3", {4, 0, 0}},
                          {"2", "1", {17, 0, 2}},
                          {"1", "2", {10, 0, 0}},
                          {"1", "2", {1, 0, 0}, "is too short for its 2 lanes, and has 1 now"},
                          {"2", "3", {13, 0, 10}, "has no room to bend"}};
    for (const auto& [outer, inner, place, says] : cases) {
        SCOPED_TRACE(fmt::format("{} lanes between {}, to {} {}", inner, outer, place.x, place.z));
        Open("Mine/New", 300);
        Draw({{-90, 0, 0}, {90, 0, 0}});
        // Has to come before the crossings are drawn: now the street is still one piece, and both
        // outer parts get this count.
        Set("Lane count", outer);
        for (const float junction : {-40.0f, 27.0f}) Draw({{junction, 0, -60}, {junction, 0, 60}});
        // Halfway between the junctions: (-40 + 27) / 2 = -6.5.
        Click({-6.5f, 0, 0});
        const Ref street = Picked<RoadSegmentCreator>();
        Set("Lane count", inner);
        Do("press Escape\npress Escape");
        // Messages from drawing and widening don't count, only what the drag says.
        log.Clear();
        const auto open = OpenEnds();
        Drag({27, 0, 0}, place);
        // The number of open ends may not change in any of the cases, also not in those with a
        // message.
        EXPECT_EQ(OpenEnds(), open);
        EXPECT_EQ(log.Lines().size(), says ? 1 : 0);
        if (says) EXPECT_TRUE(log.Contains(says));
        else EXPECT_NEAR(PathHelper::LengthOf(street->drawnStreet.Line()), 8, 0.1f);
    }
}

TEST_F(Editing, StreetsKeepTheLanesOfAJunctionThatIsDraggedFar) {
    for (const Vec3& place : {Vec3(40, 0, -40), Vec3(60, 0, -60)}) {
        Open("Scenes/SmallCity", 480);
        Click({0, 0, 0});
        Set("Lane count", "2");
        Drag({0, 0, 0}, place);
        // Looks at the far end of the street that leaves each arm: it must have two lanes like the
        // junction, so the street may not fall back to one on the long way.
        for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_EQ(Ref(EndOfStreet(*arm))->laneCount, 2);
    }
}

TEST_F(Editing, AStreetThatWasDraggedAsideStaysThereWhateverItsJunctionDoes) {
    struct Case {
        const char* Lanes;
        float Aside;
    };
    // Only the first element names Case. The list takes its type from it and the plain braces
    // after it are converted, so that name can't be dropped.
    for (const auto& [lanes, aside] : {Case{"1", 20}, {"1", 90}, {"3", 40}}) {
        // The empty string stands for the third kind of change: the junction is dragged by 4 m
        // instead of getting a key or a click.
        for (const char* change : {"", "press T", "click \"Add an arm\""}) {
            SCOPED_TRACE(fmt::format("{} m, {} lanes, {}", aside, lanes, change));
            Open("Mine/New", 450);
            for (const float z : {-60.0f, 60.0f}) Draw({{-150, 0, z}, {150, 0, z}});
            Draw({{0, 0, -60}, {0, 0, 60}});
            auto& street = Picked<RoadSegmentCreator>();
            if (lanes[0] != '1') Set("Lane count", lanes);
            log.Clear();
            // Both places are worked out before Drag is entered, so the target is the old middle
            // plus the offset.
            Drag(PlaceOf(street), PlaceOf(street) + Vec3(aside, 0, 0));
            EXPECT_TRUE(log.Lines().empty());
            Do("press Escape\npress Escape");
            // Reached with nothing picked, so the click picks the junction at z -60 that the key
            // or button is meant for.
            if (change[0]) Click({0, 0, -60});
            else Drag({0, 0, -60}, {4, 0, -60});
            if (change[0]) Do(change);
            // The line has to pass within 2 m of where its middle was dragged to, x 20, 90 or 40
            // at z 0. A street laid afresh between its junctions would run near x 0 and fail.
            EXPECT_LT(PathHelper::DistanceTo(street.drawnStreet.Line(), {aside, 0, 0}), 2);
        }
    }
}

// The arms have 3 lanes one way and 1 the other, so after each odd quarter every street meets an
// arm of the other width.
TEST_F(Editing, ACrossingOfAWideAndANarrowStreetKeepsBothWhenItIsTurned) {
    Open("Mine/New", 400);
    Draw({{-130, 0, 0}, {130, 0, 0}});
    Set("Lane count", "3");
    Draw({{0, 0, -110}, {0, 0, 110}});
    Do("press Escape");
    Click({0, 0, 0});
    for (int quarter = 1; quarter <= 4; ++quarter) {
        Do("press T");
        // Two streets with two outer ends each make 4. A street that lost its arm would add
        // another open end.
        EXPECT_EQ(OpenEnds(), 4) << quarter;
    }
    EXPECT_TRUE(log.Lines().empty());
}

TEST_F(Editing, StreetsStayJoinedWhenAJunctionIsTurnedOrGone) {
    Open("Scenes/SmallCity");
    // Gives the object of the segment that a node belongs to, or null for a lane that leads
    // nowhere. Inactive parents count as well, so that a switched-off segment is not taken for a
    // missing one.
    const auto segmentOf = [](const TrafficNode* node) {
        return node ? &node->Owner().GetInParents<RoadSegment>(/*includeInactive=*/true)->Owner() : nullptr;
    };
    // Lists which segment leads to which, by address. It is a multiset because several lanes can
    // join the same two segments, and losing one of them has to show. The pairs have a direction,
    // so a street in both directions gives two.
    const auto streets = [&] {
        std::multiset<std::pair<const SceneObject*, const SceneObject*>> found;
        for (const Path* path : stage->FindAll<Path>()) {
            if (!path->IsExternal()) continue;
            found.emplace(segmentOf(path->sourceTrafficNode.Get()), segmentOf(path->connectedTrafficNode.Get()));
            const TrafficNode* end = path->connectedTrafficNode.Get();
            // A path without an end counts as 0 m and passes here; its null shows up in the pair
            // instead. Otherwise the path must really reach its node, not only be linked to it.
            EXPECT_LT(end ? Distance(path->WaypointPositions().back(), end->Owner().Position()) : 0, 10);
        }
        return found;
    };
    auto expected = streets();
    Show({0, 0, 0}, 200);
    Click({0, 0, 0});
    // Remembered for its address alone. After the deletion below it is compared with the pairs but
    // not followed.
    const SceneObject* junction = &ObjectOf(*view->Picked());
    Do("press T");
    EXPECT_EQ(streets(), expected);

    Do("press Delete");
    // Takes out what has to vanish with the junction, and demands that this was more than four
    // lanes, so that the comparison below isn't between nearly the same lists.
    EXPECT_GT(std::erase_if(expected, [&](const auto& each) { return each.first == junction || each.second == junction; }), 4u);
    const auto left = streets();
    // Both sets are sorted by the same order, which std::includes needs. It also counts
    // duplicates: a pair that was there twice has to be there twice again.
    EXPECT_TRUE(std::ranges::includes(left, expected));
    EXPECT_EQ(left.size(), expected.size() + 2) << "two of its neighbours join across the gap, in both directions";

    Show({0, 0, 0}, 480);
    for (const Vec3& neighbour : {Vec3(0, 0, -124), Vec3(124, 0, 0)}) {
        Click(neighbour);
        Set("Lane count", "2");
        Do("gone \"without a junction\"");
    }
}

TEST_F(Editing, AJunctionThatWasDraggedAsideKeepsItsStreetsWhenItIsTurned) {
    // The sum over all streets tells if one was lost, replaced or laid along another way, without
    // knowing which street it was.
    const auto lengthOfStreets = [&] {
        float metres = 0;
        for (const auto* street : stage->FindAll<RoadSegmentCreator>())
            metres += PathHelper::LengthOf(street->drawnStreet.Line());
        return metres;
    };
    // Measures after the drag and then turns four times by a quarter. With keepsAll each turn must
    // leave the open ends and the length (to within 1 m) as they were. Without it the first three
    // turns must differ, not just may, and only the full circle brings everything back.
    const auto turnRound = [&](const Vec3& junction, const Vec3& place, bool keepsAll) {
        Drag(junction, place);
        const auto open = OpenEnds();
        const float length = lengthOfStreets();
        for (int quarter = 1; quarter <= 4; ++quarter) {
            Do("press T");
            const bool isAsBefore = OpenEnds() == open && std::abs(lengthOfStreets() - length) < 1;
            EXPECT_EQ(isAsBefore, keepsAll || quarter == 4) << quarter << " quarters at " << place.x << " " << place.z;
        }
    };
    Open("Scenes/SmallCity", 480);
    turnRound({0, 0, 0}, {32, 0, 22}, /*keepsAll=*/true);
    // Has to be asked before the second junction is turned, as the log isn't cleared in between
    // and that one does cause the message.
    EXPECT_FALSE(log.Contains("has no arm"));
    turnRound({124, 0, 0}, {108, 0, -20}, /*keepsAll=*/false);
    EXPECT_TRUE(log.Contains("has no arm"));

    Open("Mine/New", 480);
    Draw({{-130, 0, 0}, {130, 0, 0}});
    Draw({{0, 0, -110}, {0, 0, 110}});
    turnRound({0, 0, 0}, {20, 0, 15}, /*keepsAll=*/true);
}

TEST_F(Editing, AJunctionTakesTheStreetsThatWereDrawnToItAlong) {
    RoadSegmentCreator& street = DrawStreet();
    // A reference that outlives the drag, so that the same node can be measured before and after
    // it.
    const TrafficNode& end = *street.TryToGetNode(0);
    const Vec3 before = end.Owner().Position(), junction{0, 0, 124};
    Show(junction, 200);
    Drag(junction, junction + Vec3(-15, 0, -10));
    EXPECT_LT(Distance(end.Owner().Position(), before + Vec3(-15, 0, -10)), 4);  // the junction snaps
    // The junction's move is felt on both sides of the joint: in the drawn street's own lane and
    // in the lane that leads from the neighbour into it.
    ExpectNoKink(street.TryToGetNode(0)->lanes[0].paths[0]->WaypointPositions());
    ExpectNoKink(NeighbourOf(end)->externalLanes[0].paths[0]->WaypointPositions());
}

TEST_F(Editing, StreetsFollowAJunctionThatIsDraggedFarOrTurnedOrGetsAnArm) {
    Open("Mine/New", 500);
    for (const float x : {-60.0f, 60.0f}) Draw({{x, 0, -130}, {x, 0, 130}});
    for (const float z : {-40.0f, 40.0f}) Draw({{-140, 0, z}, {140, 0, z}});
    // Counted after drawing, as the streets are cut into pieces where they cross. A drag that
    // loses or adds a piece then shows in the number.
    const size_t segments = stage->FindAll<RoadSegment>().size();
    const auto expectStreetsToBeFollowed = [&] {
        for (const Path* path : stage->FindAll<Path>()) {
            EXPECT_FALSE(path->IsExternal() && HasKink(*path)) << path->StartPosition().x << " " << path->StartPosition().z;
            // The furthest drawn ends are about 146 m from the middle (140 along x, 40 along z),
            // so a point beyond 220 m can only be one that a bad curve has flung out.
            for (const Vec3& point : path->WaypointPositions()) EXPECT_LT(Length(point), 220) << "a needle";
        }
        for (const auto* segment : stage->FindAll<RoadSegmentCreator>())
            EXPECT_TRUE(segment->drawnStreet.FindSharpBends().empty());
    };
    Drag({60, 0, 40}, {80, 0, 65});
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments);
    expectStreetsToBeFollowed();
    // Each experiment is undone, so the next one starts from the same grid and finds its junctions
    // where they were drawn.
    Do("press Control Z");

    // The next junction on this street is at z -40, so these leave 35 and 32 m between the
    // centres, and one segment fewer is expected.
    for (const float z : {-5.0f, -8.0f}) {
        Drag({60, 0, 40}, {60, 0, z});
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments - 1) << "the street between the two has no room left";
        expectStreetsToBeFollowed();
        Do("press Control Z");
    }

    Click({60, 0, 40});
    Set("Yaw", "30");
    expectStreetsToBeFollowed();
    for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();
    Do("press Control Z");

    Click({-60, 0, 40});
    Do("click \"Add an arm\"");
    expectStreetsToBeFollowed();
    for (TrafficNode* node : stage->FindAll<TrafficNode>()) {
        TrafficNode* next = EndOfStreet(*node);
        // Measures how far the next node lies ahead, along the direction this node faces. A value
        // below 1 would mean that the street starts backwards or sideways. Nodes without a street
        // get infinity and pass.
        EXPECT_GT(next ? Dot(PlaceOf(*next) - PlaceOf(*node), node->Owner().Forward()) : INFINITY, 1);
    }
}

TEST_F(Editing, AJunctionThatWasDraggedAsideKeepsItsStreetsWhenItGetsMoreLanes) {
    for (const Vec3& place : {Vec3(0, 0, 0), Vec3(0, 0, 124)}) {  // itself, or the next one
        Open("Scenes/SmallCity");
        Show({0, 0, 60}, 420);
        Drag({0, 0, 0}, {20, 0, 0});
        // When the dragged junction itself is meant, it has to be sought near x 20, where it is
        // now. The next one at z 124 hasn't moved and is clicked where it stands.
        Click(place == Zero ? Vec3(22.5f, 0, 0) : place);
        ASSERT_TRUE(dynamic_cast<RoadSegmentCreator*>(view->Picked()));
        Set("Lane count", "3");
        EXPECT_EQ(OpenEnds(), 0) << place.z;
    }
}

TEST_F(Editing, AJunctionIsNotTurnedAwayFromItsStreets) {
    Open("Mine/New", 520);
    const std::vector<std::pair<Vec3, Vec3>> streets = {
        {{-160, 0, -80}, {160, 0, -80}}, {{-160, 0, 80}, {160, 0, 80}}, {{-120, 0, -120}, {-120, 0, 120}}};
    // The steps of drawing are spelled out here because the lane count is set before Return
    // finishes the street, so the crossings come to be with two lanes each way from the start.
    for (const auto& [from, to] : streets) {
        Do("press Escape\nclick \"Draw a street\"");
        Click(from);
        Click(to);
        Set("Lane count", "2");
        Do("press Return");
    }
    Click({-120, 0, -80});
    Set("Yaw", "45");
    Click({-120, 0, -80});
    for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();

    // An end of a street and not a junction: here the turn has to be refused, which shows in a
    // direction that stays as it was.
    Click({160, 0, 80});
    const Vec3 before = Picked<TrafficNode>().Owner().Forward();
    Set("Yaw", "-30");
    EXPECT_LT(Distance(Picked<TrafficNode>().Owner().Forward(), before), 0.01f) << "its lanes would change sides";
}

// The stop at x 38 lies between the crossing and the drag's target at x 48, so it is in the way,
// and the parking places at x -150 are on the arm that gets longer.
TEST_F(Editing, AJunctionKeepsItsStreetsWhenItIsDraggedPastAStopOrFromParkingPlaces) {
    Open("Mine/New", 520);
    Draw({{-200, 0, 0}, {200, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    Click({38, 0, 2});
    Do("click \"Add a stop here\"\npress Escape");
    Click({-150, 0, -2});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    log.Clear();
    Drag({0, 0, 0}, {48, 0, 16});
    for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_TRUE(NeighbourOf(*arm));
    // The stop's message is to be the only one. Clearing the log before the drag is what makes
    // this count mean something.
    ASSERT_EQ(log.Lines().size(), 1u) << "no kinks";
    EXPECT_TRUE(log.Contains("The stop at"));
}

TEST_F(Editing, AJunctionPushesItsShortDeadEndsAlong) {
    Open("Mine/New", 400);
    Draw({{-28, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, -28}, {0, 0, 100}});
    // The dead ends are only 28 m long. If their ends stayed put, the western one at x -28 would
    // be left with 8 m to the junction's new centre at x -20, too little for a bend, so they have
    // to move along.
    Drag({0, 0, 0}, {-20, 0, -20});
    for (const auto* segment : stage->FindAll<RoadSegmentCreator>()) EXPECT_TRUE(segment->drawnStreet.FindSharpBends().empty());
}

TEST_F(Editing, AStreetBendsToTheNextOneThatWasDraggedAside) {
    Open("Mine/New", 400);
    Draw({{-100, 0, 0}, {0, 0, 0}});
    Draw({{0, 0, 0}, {100, 0, 0}});
    Drag({60, 0, 0}, {60, 0, 70});
    for (const auto* street : stage->FindAll<RoadSegmentCreator>()) {
        // Follows the custom path without a null check, so both streets need to have one after the
        // drag.
        const std::vector<Vec3> line = PathHelper::ControlPoints(*street->drawnStreet.CustomPath());
        // The difference of the first two points looks out of the street, as does the node's
        // forward direction. A cosine above 0.85 lets them differ by about 32 degrees at most. The
        // next line does the same for the far end.
        EXPECT_GT(Dot(Normalized(line[0] - line[1]), street->TryToGetNode(0)->Owner().Forward()), 0.85f);
        EXPECT_GT(Dot(Normalized(line.back() - line[line.size() - 2]), street->TryToGetNode(1)->Owner().Forward()), 0.85f);
    }
}

TEST_F(Editing, AStreetLeavesItsJunctionStraightWhenItsOpenEndIsDraggedAside) {
    for (const float x : {-30.0f, -60.0f}) {
        Open("Mine/New", 400);
        Draw({{x, 0, 0}, {100, 0, 0}});
        Draw({{0, 0, -100}, {0, 0, 100}});
        // A count instead of a cleared log: what drawing said may stay, but the drag may not add
        // to it.
        const size_t lines = log.Lines().size();
        Drag({x, 0, 0}, {-23, 0, 50});
        EXPECT_EQ(log.Lines().size(), lines) << "no corner is left to be named";
        const auto& end = Picked<TrafficNode>();
        EXPECT_LT(Distance(PlaceOf(*view->Picked()), {-23, 0, 50}), 5);
        const auto& street = *end.Owner().GetInParents<RoadSegmentCreator>();
        // Reads the lanes at both ends, so a kink at the junction is found as well as one at the
        // dragged end.
        for (const TrafficNode* node : street.Arms()) ExpectNoKink(node->lanes[0].paths[0]->WaypointPositions());
    }
}

TEST_F(Editing, AStreetFollowsItsOpenEndHoweverOftenThatIsDragged) {
    for (const float length : {40.0f, 60.0f}) {
        Open("Mine/New", 400);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Draw({{0, 0, 0}, {0, 0, length}});
        Vec3 end(0, 0, length);
        for (const Vec3& next : {Vec3(30, 0, length - 10), Vec3(0, 0, length), Vec3(40, 0, length), Vec3(-40, 0, length - 5),
                                 Vec3(-30, 0, length + 20), Vec3(0, 0, length)}) {
            Drag(end, next);
            // The end may land up to 3 m from the target, so the next drag has to grab it where it
            // really is.
            end = PlaceOf(*view->Picked());
            EXPECT_LT(Distance(end, next), 3);
            const auto& street = *Picked<TrafficNode>().Owner().GetInParents<RoadSegmentCreator>();
            const std::vector<Vec3> line = street.drawnStreet.Line();
            ExpectNoKink(line);
            // At most 30 percent longer than the straight way: between ends 60 m apart that is 78
            // m.
            EXPECT_LT(PathHelper::LengthOf(line), 1.3f * Distance(line.front(), line.back())) << "no detour";
            // Works in both directions: with x 0 the line has to be straight to within 10 cm, and
            // with any other x it has to be bent. That is why the list comes back to x 0 in the
            // middle and at the end.
            EXPECT_EQ(PathHelper::LengthOf(line) < Distance(line.front(), line.back()) + 0.1f, next.x == 0) << "straight again";
        }
    }
}

TEST_F(Editing, ADeadEndIsNotDraggedToWhereItsStreetCannotBend) {
    for (const Vec3& place : {Vec3(0, 0, 14), Vec3(4, 0, 18), Vec3(14, 0, 14)}) {
        Open("Mine/New", 400);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Draw({{0, 0, 0}, {0, 0, 34}});
        Drag({0, 0, 34}, place);
        Do("see \"so its end was not moved\"");
        const std::vector<TrafficNode*> nodes = stage->FindAll<TrafficNode>();
        // The street was drawn to z 34, so a node beyond 33 is its end, still where it was.
        // Nothing else in this scene reaches that far.
        EXPECT_TRUE(std::ranges::any_of(nodes, [](const TrafficNode* node) { return node->Owner().Position().z > 33; }));
    }
}

TEST_F(Editing, AStreetKeepsThePointsThatWereSetWhenItsOpenEndIsDragged) {
    Open("Mine/New", 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, 0}, {0, 0, 50}, {80, 0, 50}});
    Drag({80, 0, 50}, {80, 0, 70});
    const auto& street = *Picked<TrafficNode>().Owner().GetInParents<RoadSegmentCreator>();
    // (0, 25) lies on the first leg, before the corner that was set at z 50. Had the street been
    // laid afresh to its new end, it would cut the corner and pass further away.
    EXPECT_LT(PathHelper::DistanceTo(street.drawnStreet.Line(), {0, 0, 25}), 1);
}

TEST_F(Editing, AJunctionThatJumpsAcrossTheGapBeforeItsStreetStaysJoined) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    for (const float x : {-100.0f, 100.0f}) Click({x, 0, 0});
    Set("Lane count", "2");
    Do("press Return");
    Draw({{0, 0, 0}, {0, 0, 60}});
    Click({0, 0, 0});
    // Typed instead of dragged, so the junction gets from 0 to 11 in a single step along the wide
    // street.
    Set("Position", "11 0 0");
    for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();
}

TEST_F(Editing, AStreetHasNoCornersAfterAJunctionNearTheNextOneWasDraggedAside) {
    for (const Vec3& place : {Vec3(24, 0, 20), Vec3(15, 0, 15)}) {
        Open("Mine/New", 400);
        Draw({{-110, 0, 0}, {110, 0, 0}});
        Draw({{-110, 0, 80}, {110, 0, 80}});
        Draw({{0, 0, -100}, {0, 0, 120}});
        Drag({0, 0, 0}, place);
        for (const auto* street : stage->FindAll<RoadSegmentCreator>()) {
            // A street without a custom path has no control points to look at.
            if (!street->drawnStreet.CustomPath()) continue;
            const std::vector<Vec3> line = PathHelper::ControlPoints(*street->drawnStreet.CustomPath());
            // Compares the directions into and out of each inner point; 0.89 allows a turn of
            // about 27 degrees. Writing i + 1 < size keeps the unsigned count from wrapping round
            // on an empty line, and a line of two points is skipped as it has no inner one.
            for (size_t i = 1; i + 1 < line.size(); ++i)
                EXPECT_GT(Dot(Normalized(line[i] - line[i - 1]), Normalized(line[i + 1] - line[i])), 0.89f) << place.x;
        }
    }
}

TEST_F(Editing, ALaneThatIsClosedToSomeStaysSoWhenItsStreetBends) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    for (const float x : {-60.0f, 60.0f}) Click({x, 0, 0});
    Do("press Return");
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    Click({-30, 0, -2});
    // Only this lane is closed. The lane of the other direction stays open and serves as the
    // counterpart in the count at the end.
    Picked<Path>().trafficGroupMask = buses;
    Do("click \"Add a node here\"");
    Drag({-30, 0, 0}, {-30, 0, 10});
    Click({0, 0, 3});
    EXPECT_EQ(Picked<Path>().trafficGroupMask, buses);
    Do("click \"Go to its street\"\nwait 0.05\nclick \"Round the bends\"");
    const auto isForBuses = [&](const Path* path) { return path->trafficGroupMask == buses; };
    // Exactly one: with 0 the rule was lost when the lanes were laid anew, and with 2 it spread to
    // the opposite lane.
    EXPECT_EQ(std::ranges::count_if(Picked<RoadSegmentCreator>().Owner().GetAllInChildren<Path>(), isForBuses), 1);
}

TEST_F(Editing, ABusStreetStaysOneWithMoreLanesAndWhereItIsDrawnOn) {
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    Open("Mine/New", 300);
    Draw({{-60, 0, 0}, {0, 0, 0}});
    for (Path* lane : Picked<RoadSegmentCreator>().Owner().GetAllInChildren<Path>()) {
        view->Pick(lane);
        Do("click \"Traffic group mask\"\nwait 0.05\nclick \"Default\"\nwait 0.05\nclick \"Allowed\"");
        Set("Traffic group allowed", "PublicTransport");
    }
    Draw({{0, 0, 0}, {60, 0, 0}});
    Set("Lane count", "2");
    const auto isForBuses = [&](const Path* path) { return path->trafficGroupMask == buses; };
    // Two lanes each way make 4 in the new street, and the 2 that lead to the other street bring
    // it to 6.
    EXPECT_EQ(std::ranges::count_if(Picked<RoadSegmentCreator>().Owner().GetAllInChildren<Path>(), isForBuses), 6)
        << "two to the other street";
}

TEST_F(Editing, WhereLanesMergeBeforeAJunctionAStreetIsAsClosedAndAsSlow) {
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    // The rules have to arrive whichever comes first: set on single lanes that are doubled later,
    // or set on lanes that are two each way already.
    for (const bool isSetFirst : {true, false}) {
        SCOPED_TRACE(isSetFirst);
        Open("Mine/New", 400);
        Draw({{-110, 0, 0}, {110, 0, 0}});
        Draw({{0, 0, 90}, {0, 0, -90}});
        const auto widen = [&] {
            Click({80, 0, -2});
            Do("click \"Go to its street\"");
            Set("Lane count", "2");
            Do("press Escape\npress Escape");
        };
        if (!isSetFirst) widen();
        Click({80, 0, -2});
        const RoadSegmentCreator& street = *Ref(Picked<Path>().Owner().GetInParents<RoadSegmentCreator>());
        for (Path* lane : street.Owner().GetAllInChildren<Path>()) {
            // The rules are set by hand on the lanes inside the street only. The checks below look
            // at the external ones, so whatever those have must have been handed on by the editor.
            if (lane->IsExternal()) continue;
            view->Pick(lane);
            Do("click \"Traffic group mask\"\nwait 0.05\nclick \"Default\"\nwait 0.05\nclick \"Allowed\"");
            Set("Traffic group allowed", "PublicTransport");
            Set("Path speed limit (km/h)", "30");
        }
        Do("press Escape\npress Escape");
        if (isSetFirst) widen();
        int count = 0;
        for (const Path* path : stage->FindAll<Path>()) {
            // Leaves out the short links; what remains are the long external paths.
            if (!path->IsExternal() || path->GetPathLength() < 10) continue;
            ++count;
            EXPECT_EQ(path->trafficGroupMask, buses);
            EXPECT_EQ(path->pathSpeedLimit, 30);
        }
        // Guards the loop above, which would pass without a single check if no path were long
        // enough.
        EXPECT_EQ(count, 4);
        stage.reset();
    }
}

TEST_F(Editing, LanesKeepTheirRulesOnBothSidesOfANewJunction) {
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    struct Case {
        const char* Scene;
        Vec3 Lane, OtherLane;
        std::vector<Vec3> Across;
    };
    // The first street crosses the lanes from side to side, the second comes from outside and ends
    // on them, and the third starts on them and leads away.
    const Case cases[] = {
        {"Mine/New", {-20, 0, -2}, {-20, 0, 2}, {{0, 0, -60}, {0, 0, 60}}},
        {"Mine/New", {-20, 0, -2}, {-20, 0, 2}, {{0, 0, 60}, {0, 0, 0}}},
        {"Scenes/SmallCity", {40, 0, -2}, {40, 0, 2}, {{62, 0, 0}, {62, 0, 60}}},  // of a street that was not drawn
    };
    for (const auto& [scene, lane, otherLane, across] : cases) {
        Open(scene);
        Show({0, 0, 0}, 300);
        if (scene == cases[0].Scene) Draw({{-80, 0, 0}, {80, 0, 0}});
        for (const Vec3& place : {lane, otherLane}) {
            Click(place);
            Picked<Path>().trafficGroupMask = buses;
            Picked<Path>().pathSpeedLimit = 30;
        }
        const auto hasRules = [&](const Path* path) { return path->trafficGroupMask == buses && path->pathSpeedLimit == 30; };
        // The new junction cuts both lanes in two, so 2 x 2 = 4 paths must have the mask and the
        // speed afterwards.
        Draw(across);
        EXPECT_EQ(std::ranges::count_if(stage->FindAll<Path>(), hasRules), 4) << &across - &cases[0].Across;
    }
}

TEST_F(Editing, AStreetThatWasNotDrawnStaysClosedWithoutTheSideStreetOrStopThatItGot) {
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    Open("Scenes/SmallCity", 300);
    for (const float z : {-2.0f, 2.0f}) {
        Click({40, 0, z});
        Picked<Path>().trafficGroupMask = buses;
    }
    // Compares the mask of each path through a projection, inside junctions as well as between
    // them.
    const auto closedLanes = [&] {
        return std::ranges::count(stage->FindAll<Path>(), buses, [](const Path* path) { return path->trafficGroupMask; });
    };
    Draw({{62, 0, 0}, {62, 0, 60}});
    EXPECT_EQ(closedLanes(), 4);
    // Takes away the side street that Draw has left picked. The two halves of each lane grow
    // together again, so 4 closed lanes become 2, still closed.
    Do("press Delete");
    EXPECT_EQ(closedLanes(), 2);
    Click({62, 0, -2});
    Do("click \"Add a stop here\"");
    EXPECT_GT(closedLanes(), 2);
    Do("press Delete");
    EXPECT_EQ(closedLanes(), 2);
}

TEST_F(Editing, AStreetThatHadNoRoomIsBackWithItsLanesWhenItsJunctionIsDraggedBack) {
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    Open("Mine/New", 300);
    Draw({{-90, 0, 0}, {90, 0, 0}});
    for (const float x : {-50.0f, 30.0f}) Draw({{x, 0, -60}, {x, 0, 60}});
    Click({-10, 0, 0});
    Set("Lane count", "3");
    view->Edit([&] {
        for (Path* lane : Picked<RoadSegmentCreator>().Owner().GetAllInChildren<Path>()) lane->trafficGroupMask = buses;
    });
    const auto closedLanes = [&] {
        return std::ranges::count(stage->FindAll<Path>(), buses, [](const Path* path) { return path->trafficGroupMask; });
    };
    // Read while the street still has its full length; the count, the line and the 3 lanes are
    // what has to come back.
    const auto closed = closedLanes();
    const std::vector<Vec3> line = Picked<RoadSegmentCreator>().drawnStreet.Line();
    Do("press Escape");
    // The other junction is at x -50, so the centres are now 32 m apart instead of 80 and the
    // street between them has no room.
    Drag({30, 0, 0}, {-18, 0, 0});
    EXPECT_EQ(closedLanes(), 2) << "the short way between the junctions";
    Drag({-18, 0, 0}, {30, 0, 0});
    // Undo puts the junction back to x -18, and the next drag does the same once more. The street
    // must also return from a state that came out of the history.
    Do("press Control Z");
    Drag({-18, 0, 0}, {30, 0, 0});
    EXPECT_GE(closedLanes(), closed);
    Click({-10, 0, 0});
    EXPECT_EQ(Picked<RoadSegmentCreator>().laneCount, 3);
    ExpectAlike(Picked<RoadSegmentCreator>().drawnStreet.Line(), line, 0.1f);
}

TEST_F(Editing, LanesKeepWhoMayUseThemAndHowFastWhenTheirJunctionIsRebuiltTurnedOrGone) {
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    Open("Scenes/SmallCity");
    Show({100, 0, 100}, 480);
    Click({0, 0, 0});
    RoadSegmentCreator& junction = Picked<RoadSegmentCreator>();
    for (Path* lane : stage->FindAll<Path>()) {
        lane->trafficGroupMask = buses;
        LimitSpeed(*lane, 20);
    }
    // Deleting has to be the last change, since every round begins by picking the junction again.
    for (const char* change :
         {"press T", "type \"Lane count\" \"3\"\npress Return", "press T", "click \"Add an arm\"", "press Delete"}) {
        view->Pick(&junction);
        Do(change);
        // Null unless a node is picked. After an arm was added it is the new arm, whose lanes
        // didn't exist when the rules were set, so those are left out of the check.
        const auto* newArm = dynamic_cast<TrafficNode*>(view->Picked());
        for (const Path* lane : stage->FindAll<Path>()) {
            if (newArm && (lane->sourceTrafficNode == newArm || lane->connectedTrafficNode == newArm)) continue;
            EXPECT_EQ(lane->trafficGroupMask, buses) << change << ", " << lane->Name();
            EXPECT_EQ(lane->pathSpeedLimit, 20) << change << ", " << lane->Name();
        }
    }
}

TEST_F(Editing, AStreetThatIsDraggedBendsToItsJunctionsAndIsStraightAgainWhereItWas) {
    for (const bool hasPlaces : {false, true}) {
        Open("Mine/New", 400);
        for (const float z : {-95.0f, 95.0f}) Draw({{-80, 0, z}, {80, 0, z}});
        Draw({{0, 0, -95}, {0, 0, 95}});
        Ref street = Picked<RoadSegmentCreator>();
        if (hasPlaces) {
            Click({2, 0, -8});
            Do("click \"Park along here\"");
            Set("Place count", "2");
            Do("click \"Create the line\"");
        }
        // Counted after the parking places were made, so that only messages from the dragging
        // matter.
        const size_t lines = log.Lines().size();
        // Goes to one side and back, then to the other side and back, so a bend that is left over
        // from the first trip would show at either 0.
        for (const float x : {10.0f, 0.0f, -15.0f, 0.0f}) {
            SCOPED_TRACE(fmt::format("{} m{}", x, hasPlaces ? ", with places" : ""));
            Do("press Escape");
            const Vec3 place = PlaceOf(*street);
            Drag(place, {x, 0, place.z});
            street = Picked<RoadSegmentCreator>();
            const std::vector<Vec3> line = street->drawnStreet.Line();
            EXPECT_LT(PathHelper::DistanceTo(line, {x, 0, 0}), 1);
            ExpectNoKink(line);
            // Has to be straight at x 0 and bent everywhere else; a street that ignored the drag
            // would fail as well.
            EXPECT_EQ(PathHelper::LengthOf(line) < Distance(line.front(), line.back()) + 0.1f, x == 0);
            for (const TrafficNode* end : street->Arms()) EXPECT_TRUE(AreInLine(*end, *Ref(NeighbourOf(*end))));
        }
        EXPECT_EQ(log.Lines().size(), lines) << "nothing to be named";
    }
}

TEST_F(Editing, AStreetThatIsDraggedAlongItselfStillEndsBeforeItsJunction) {
    Open("Mine/New", 300);
    Draw({{-120, 0, 0}, {120, 0, 0}});
    Draw({{0, 0, 0}, {0, 0, 100}});
    Click({-45, 0, 2});
    Do("click \"Add a stop here\"\npress Escape\npress Escape");
    // Pushes the street 8 m along its own line, towards the crossing at x 0. Its end may come
    // nearer but must stop short of it, at x -17.
    Drag({-30, 0, 0}, {-22, 0, 0});
    const RoadSegmentCreator& street = Picked<RoadSegmentCreator>();
    EXPECT_NEAR(street.TryToGetNode(1)->Owner().Position().x, -17, 0.1f);
    EXPECT_NEAR(NeighbourOf(*street.TryToGetNode(0))->Owner().Position().x, -39.5f, 0.6f) << "the stop comes along";
    EXPECT_TRUE(log.Lines().empty());
    // The target lies beyond the crossing at x 0, which the street can't be pushed through.
    Drag(PlaceOf(*view->Picked()), {10, 0, 0});
    Do("see \"has no room there before its junction\"");
}

TEST_F(Editing, AShortStreetThatWasDraggedAsideIsStraightAgainWhereItWas) {
    // Once with a free end at z 30 and once with a street there that it joins, as the free end
    // could drift while the joined one is held.
    for (const bool isOpen : {true, false}) {
        Open("Mine/New", 300);
        Draw({{-80, 0, -30}, {80, 0, -30}});
        if (!isOpen) Draw({{-80, 0, 30}, {80, 0, 30}});
        Draw({{0, 0, -30}, {0, 0, 30}});
        Ref street = Picked<RoadSegmentCreator>();
        const std::vector<Vec3> before = street->drawnStreet.Line();
        for (const float x : {6.0f, 0.0f, -10.0f, 0.0f}) {
            Do("press Escape");
            const Vec3 place = PlaceOf(*street);
            Drag(place, {x, 0, place.z});
            street = Picked<RoadSegmentCreator>();
            if (x != 0) continue;
            SCOPED_TRACE(isOpen);
            SCOPED_TRACE(isOpen);
            const std::vector<Vec3> line = street->drawnStreet.Line();
            // The drift of both ends together must stay below 1 m, so neither can hide behind the
            // other.
            EXPECT_LT(Distance(line.front(), before.front()) + Distance(line.back(), before.back()), 1);
            EXPECT_LT(PathHelper::LengthOf(line), Distance(line.front(), line.back()) + 0.1f);
        }
    }
}

TEST_F(Editing, WhatIsDraggedBackIsAsItWasDrawn) {
    const std::vector<Vec3> ring{{-90, 0, -60}, {90, 0, -60}, {90, 0, 60}, {-90, 0, 60}, {-90, 0, -60}};
    const std::vector<Vec3> road{{-150, 0, -60}, {150, 0, -60}};
    struct Drawn {
        const char* What;
        std::vector<std::vector<Vec3>> Streets;
        Vec3 Place, Offset;
        const char* Lanes = "1";  // of the last street
    };
    for (const auto& [what, streets, place, offset, lanes] : {
             // Place is what gets picked and dragged, Offset how far. As before, only the first
             // element names its type, and the rest are converted to it.
             Drawn{"a junction off its road", {road, {{-80, 0, -60}, {-80, 0, 70}}}, {-80, 0, -60}, {0, 0, 25}},
             {"a junction towards an open end", {road, {{80, 0, -60}, {80, 0, 70}}}, {80, 0, -60}, {30, 0, 0}},
             {"a short street with a bend", {road, {{-60, 0, -60}, {-60, 0, 0}, {-20, 0, 30}}}, {-55.5f, 0, 1.6f}, {-10, 0, 0}},
             {"the piece that closes a ring", {ring}, {-45, 0, -60}, {-25, 0, 0}},
             {"an end of a ring", {ring}, {-36, 0, -60}, {-5, 0, 35}},
             {"a junction before which lanes merge",
              {{{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}},
               {{-120, 0, 0}, {120, 0, 0}},
               {{66, 0, 90}, {120, 0, 0}}},
              {120, 0, 0},
              {18, 0, 16},
              "2"},
         }) {
        SCOPED_TRACE(what);
        Open("Mine/New", 450);
        for (const std::vector<Vec3>& street : streets) Draw(street);
        if (Picked<RoadSegmentCreator>().laneCount != std::stoi(lanes)) Set("Lane count", lanes);
        // Strings the points of all streets together in the order in which the stage lists them.
        // The comparison thus also needs the streets to come in the same order after the drags.
        const auto linesOf = [&] {
            std::vector<Vec3> points;
            for (const auto* street : stage->FindAll<RoadSegmentCreator>())
                std::ranges::copy(street->drawnStreet.Line(), std::back_inserter(points));
            return points;
        };
        const std::vector<Vec3> before = linesOf();
        Do("press Escape");
        Drag(place, place + offset);
        // Snapping can make the thing land beside the target, so the way back starts from its real
        // place.
        const Vec3 now = PlaceOf(*Ref(view->Picked()));
        // Without a real move the comparison at the end would hold for nothing.
        EXPECT_GT(Distance(now, place), 5);
        EXPECT_TRUE(view->Save(std::string("Mine/") + what));
        Drag(now, now - offset);
        ExpectAlike(linesOf(), before);
    }
}

TEST_F(Editing, AStreetToARaisedJunctionRisesEvenlyWhateverIsChanged) {
    for (const float aside : {0.0f, 40.0f}) {
        SCOPED_TRACE(aside);
        Open("Mine/New", 400);
        for (const float z : {-60.0f, 60.0f}) Draw({{-150, 0, z}, {150, 0, z}});
        Draw({{0, 0, -60}, {aside, 0, 0}, {0, 0, 60}});
        const Ref<RoadSegmentCreator> street = Picked<RoadSegmentCreator>();
        // Takes the mean slope from the height between the ends and the length, then holds every
        // piece to it with 10 percent and 5 cm to spare. With 10 m over 100 m the slope is 0.1, so
        // a piece of 10 m may rise by 1.1 x 0.1 x 10 + 0.05 = 1.15 m.
        const auto expectEvenRise = [&](const char* change) {
            const std::vector<Vec3> line = street->drawnStreet.Line();
            const float slope = std::abs(line.back().y - line.front().y) / PathHelper::LengthOf(line);
            // A street that stayed flat would pass the loop below, so it has to be shown first
            // that it rises at all.
            EXPECT_GT(slope, 0.05f);
            for (size_t i = 1; i < line.size(); ++i)
                EXPECT_LT(std::abs(line[i].y - line[i - 1].y), 1.1f * slope * Distance(line[i], line[i - 1]) + 0.05f) << change;
        };
        Do("press Escape");
        Click({0, 0, 60});
        Set("Position", "0 10 60");
        expectEvenRise("raised");
        Set("Position", "20 10 50");
        expectEvenRise("moved aside");
        Set("Position", "-10 10 65");
        expectEvenRise("moved back");
        // Until now the junction was picked; rounding and the lane count are meant for the street.
        view->Pick(street.Get());
        Do("click \"Round the bends\"");
        expectEvenRise("rounded");
        Set("Lane count", "2");
        expectEvenRise("widened");
    }
}

TEST_F(Editing, TheOuterLanesBeforeAWideJunctionThatWasDraggedAsideHaveNoKink) {
    // Allows a turn of about 26 degrees from one piece to the next.
    constexpr float LeastCosine = 0.9f;
    Open("Scenes/SmallCity", 300);
    Click({0, 0, 0});
    Set("Lane count", "3");
    Drag({0, 0, 0}, {25, 0, 20});
    int lanes = 0;
    for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
        // Only streets that join lanes are of interest here, those with different lane counts at
        // their ends or in between have nothing to show otherwise.
        if (!street->drawnStreet.joinsLanes) continue;
        for (const Path* lane : street->Owner().GetAllInChildren<Path>()) {
            const std::vector<Vec3> line = lane->WaypointPositions();
            for (size_t i = 2; i < line.size(); ++i)
                EXPECT_GT(Dot(Normalized(line[i] - line[i - 1]), Normalized(line[i - 1] - line[i - 2])), LeastCosine);
            ++lanes;
        }
    }
    // Makes sure that enough lanes were looked at, as a scene without such streets would pass the
    // loops unseen.
    EXPECT_GE(lanes, 24);
}

// Between two junctions, where nobody drew the street.
TEST_F(Editing, PavementsFollowAStreetThatBendsWithItsJunction) {
    Open("Scenes/SmallCity", 480);
    const size_t before = stage->FindAll<PedestrianNode>().size();
    Click({0, 0, -124});
    Set("Position", "60 0 -50");
    size_t along = 0;
    for (const TrafficNode* node : stage->FindAll<TrafficNode>()) {
        const TrafficNode* end = EndOfStreet(*node);
        if (!end || !node->CanConnectCrosswalkTo(end)) continue;
        const PedestrianNode* last = node->trafficNodeCrosswalk->pedestrianNode2.Get();
        // A copy, because the far end's node is added to it below and the crosswalk's own list
        // must stay as it is.
        std::vector<Ref<PedestrianNode>> pavement = node->trafficNodeCrosswalk->pavement;
        along += pavement.size();
        pavement.emplace_back(end->trafficNodeCrosswalk->pedestrianNode1);
        // Walks the pavement as a chain: from the second node of this crosswalk over those in
        // between to the first node of the next. Each link has to lead both ways, and each node
        // has to keep 2.5 m from every lane on the stage.
        for (const Ref<PedestrianNode>& next : pavement) {
            EXPECT_TRUE(last->HasDoubleConnection(*next));
            for (const Path* lane : stage->FindAll<Path>())
                EXPECT_GT(PathHelper::DistanceTo(lane->WaypointPositions(), next->Owner().Position()), 2.5f);
            last = next.Get();
        }
    }
    // Counts only the nodes between the crosswalks; a bent street needs them, so too few would
    // mean that the pavement cuts straight across.
    EXPECT_GT(along, 10u);
    Set("Position", "0 0 -124");
    // Back in its old place the street needs no more nodes than before, and none may be left lying
    // about.
    EXPECT_EQ(stage->FindAll<PedestrianNode>().size(), before);
}

// Cars would wait for each other in both of them.
TEST_F(Editing, AJunctionSpringsBackWhereAnotherOneLeavesItNoRoom) {
    // Clears the log first, so the answer is about this one change and not an earlier refusal.
    const auto isRefused = [&](const char* field, const char* value) {
        log.Clear();
        Set(field, value);
        return log.Contains("so nothing was changed");
    };
    Open("Scenes/SmallCity", 480);
    Click(Zero);
    for (const char* place : {"0 0 96", "0 0 100", "5 0 110", "0 0 124", "118 0 118", "12 0 100", "-30 0 98"}) {
        EXPECT_TRUE(isRefused("Position", place)) << place;
        // The message alone is not enough: the junction must be back at 0 before the next place is
        // tried.
        EXPECT_EQ(PlaceOf(*view->Picked()), Zero) << place;
    }
    EXPECT_EQ(OpenEnds(), 0);
    // The same spot was refused at ground level a moment ago; 10 m higher the two don't meet.
    EXPECT_FALSE(isRefused("Position", "0 10 124")) << "a bridge";
    Do("press Control Z");

    // The limit lies between 28 m from the next junction (z 96, refused) and 34 m (z 90, taken).
    EXPECT_FALSE(isRefused("Position", "0 0 90"));
    EXPECT_TRUE(isRefused("Lane count", "3")) << "it would grow into the next one";
    // A refused change must leave the arms with their one lane, not stop halfway.
    EXPECT_EQ(Picked<RoadSegmentCreator>().Arms()[0]->laneCount, 1);

    log.Clear();
    Do("press Escape\nclick \"Template\"\nclick \"Crossroad1\"\nclick \"Place\"");
    Click({20, 0, 94});
    EXPECT_TRUE(log.Contains("so nothing was changed")) << "when a further one was put there";
    EXPECT_FALSE(log.Contains("without a junction"));

    Do("press Escape\npress Escape");
    Click({0, 0, 124});
    EXPECT_TRUE(isRefused("Position", "100 0 124")) << "right before a corner";
    // Two metres decide here: x 98 is taken where x 100 was not.
    EXPECT_FALSE(isRefused("Position", "98 0 124"));
}

}  // namespace
}  // namespace city
