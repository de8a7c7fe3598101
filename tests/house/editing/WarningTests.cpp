/*
 * Drives the street editor with scripted clicks, drags, key presses and field values, and checks
 * which warnings reach its log, when they come and when they stay away. The tests share the
 * fixture's view, stage and log: a step changes the streets through the view, and the log or the
 * stage then shows what came of it. The log keeps earlier lines, so tests clear it before they
 * claim that a warning is absent or has been told again.
 */
#include "city/road/RoadParent.h"
#include "engine/entities/Query.h"
#include "tests/house/editing/Editing.h"

namespace city {
namespace {

TEST_F(Editing, AWarningLeadsToThePlaceThatItNames) {
    Open("Mine/New", 400);
    // After the straight run to x 20 the street turns off for 6 and turns again at once, so its
    // corners have next to no room for a curve.
    Draw({{-100, 0, 0}, {0, 0, 0}, {20, 0, 0}, {20, 0, 6}, {-60, 0, 60}});
    Do("see \"bends too sharply\"\nclick \"Show it\"");
    // front() needs a bend to be there, which is why the warning is awaited first.
    const Vec3 bend = Picked<RoadSegmentCreator>().drawnStreet.FindSharpBends().front();
    // What the middle of the view shows at height 0 may lie up to 2 away from the bend.
    EXPECT_LT(Distance(*view->Eyes().Middle().AtHeight(0), bend), 2);
}

TEST_F(Editing, ASharpBendIsWideOnceItsStreetWasLedOnAndIsRoundedAgain) {
    Open("Mine/New", 300);
    Do("click \"Draw a street\"");
    Set("Lane count", "3");
    // The last leg, from x 60 to x 44, is only 16 long, which is too little for the bend before it
    // with three lanes.
    for (const Vec3& point : {Vec3(-80, 0, 40), {60, 0, 40}, {60, 0, -30}, {44, 0, -30}}) Click(point);
    Do("press Return\nsee \"bends too sharply\"\nclick \"Continue\"");
    // Leading the street on to x 0 makes that leg 60 long, so the same bend now has room when it
    // is rounded.
    Click({0, 0, -30});
    Do("press Return\nclick \"Round the bends\"");
    EXPECT_TRUE(Picked<RoadSegmentCreator>().drawnStreet.FindSharpBends().empty());
}

TEST_F(Editing, AStreetThatTurnsRightBehindItsJunctionLeavesItStraightOnceItIsRounded) {
    for (const float aside : {12.0f, 25.0f}) {
        Open("Mine/New", 300);
        Draw({{-110, 0, 0}, {110, 0, 0}});
        Draw({{0, 0, -100}, {0, 0, 100}});
        Click({40, 0, 2});
        Do("click \"Add a node here\"");
        // The new node stands 40 from the crossing. Pulling it aside makes the street turn there,
        // once by 12 and once by 25.
        Drag({40, 0, 0}, {40, 0, aside});
        Do("see \"right behind its end\"");
        // This is half way between the dragged node at x 40 and the street's end at x 110: with 12
        // aside it is (75, 6), with 25 it is (75, 12.5). A click on the old straight line could
        // miss the street.
        Click({75, 0, aside / 2});
        Do("click \"Go to its street\"\nwait 0.05\nclick \"Round the bends\"");
        // The check is run again on an empty log, so a line from before the rounding cannot count
        // as a fault that is still there.
        log.Clear();
        view->Edit([&] { stage->FindFirst<RoadParent>()->WarnOfTraps(); });
        EXPECT_FALSE(log.Contains("right behind its end"));
        EXPECT_FALSE(log.Contains("bends too sharply"));
        const std::vector<Vec3> line = Picked<RoadSegmentCreator>().drawnStreet.Line();
        // Rounding may shift the line a little, but straightening the street by giving up the
        // dragged place would fail here: with 25 aside, the old line is 25 away.
        EXPECT_LT(PathHelper::DistanceTo(line, {40, 0, aside}), 10) << "it still leads to where it was dragged";
    }
}

TEST_F(Editing, StreetsDoNotMeetAtAFlatAngleAndOneThatIsMadeIsNamed) {
    for (const float z : {35.0f, 75.0f}) {
        Open("Mine/New", 520);
        log.Clear();
        Draw({{-160, 0, 0}, {160, 0, 0}});
        // The second street rises by z over 150. With 35 that is about 13 degrees to the first
        // street and is refused, with 75 it is about 27 degrees and passes.
        Draw({{-150, 0, -z}, {150, 0, z}});
        EXPECT_EQ(log.Contains("the angle is too sharp"), z < 40) << z;
    }
    // The stage still holds the crossing from the last pass, the one at about 27 degrees. One of
    // its arms is turned by 15 degrees by hand, which goes round the check made while drawing.
    for (auto* segment : stage->FindAll<RoadSegmentCreator>()) {
        // Segments with fewer than four arms are not the crossing and are left alone.
        if (segment->Arms().size() < 4) continue;
        TrafficNode& arm = *segment->Arms().front();
        view->Edit([&] { segment->MoveTrafficNode(arm, arm.Owner().Position(), arm.Owner().Rotation() * AngleAxis(15, Up)); });
    }
    EXPECT_TRUE(log.Contains("Two streets meet at only"));
}

TEST_F(Editing, AnOpenEndThatIsDraggedIntoAnotherStreetIsNamed) {
    // The end is dropped just before the long street, on its middle, just past it, and on the open
    // end of the other side street at x -60.
    for (const Vec3& place : {Vec3(90, 0, 2), Vec3(90, 0, 0), Vec3(90, 0, -4), Vec3(-60, 0, 60)}) {
        Open("Mine/New", 520);
        Draw({{-160, 0, 0}, {160, 0, 0}});
        for (const float x : {-60.0f, 20.0f}) Draw({{x, 0, 0}, {x, 0, 60}});
        // Drawing may have logged lines of its own, so the drag has to add at least one to this
        // count. The wording is left open, as it may differ from place to place.
        const size_t lines = log.Lines().size();
        Drag({20, 0, 60}, place);
        EXPECT_GT(log.Lines().size(), lines) << place.x << ", " << place.z;
    }
    Open("Scenes/SmallCity", 480);
    Draw({{-60, 0, 0}, {-60, 0, -80}});
    Drag({-60, 0, -80}, {-60, 0, -117});
    EXPECT_TRUE(log.Contains("lies too close to another street at -60, -122")) << "on its pavement";
}

TEST_F(Editing, AFaultIsToldWhenItIsMadeAndAgainWhenTheSceneIsSaved) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    for (const float x : {-60.0f, 0.0f}) Click({x, 0, 0});
    Do("press Return\nclick \"Draw a street\"");
    // The second street is drawn from x 60 back to x 0, where the first one ends. Once it is
    // one-way, cars that come along the first street meet it head on.
    for (const float x : {60.0f, 0.0f}) Click({x, 0, 0});
    const char* fault = "see \"find a one-way street against them\"";
    Do("gone \"one-way street\"\nclick \"One way\"");
    Do(fault);
    // An unrelated change must not tell the fault again: the line has to go and stay away until F5
    // saves the scene.
    Set("Custom lane width (m)", "3.5");
    Do("gone \"one-way street\"\npress F5");
    Do(fault);
}

TEST_F(Editing, WhatCarsCannotReachOrLeaveIsNamed) {
    Open("Mine/New", 400);
    Draw({{-50, 0, -100}, {-50, 0, 100}});
    // The side street starts at the long one, so once it is one-way it gets its cars from that
    // junction alone. While the junction stands, its car park can be reached.
    Draw({{-50, 0, 0}, {100, 0, 0}});
    Do("click \"One way\"");
    Click({55, 0, 0});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\nwait 0.05\nclick \"Make a car park\"\npress Escape");
    EXPECT_FALSE(log.Contains("No cars come"));
    // Without this junction nothing feeds the one-way street, so both the lost link and the lack
    // of cars have to be named.
    Click({-50, 0, 0});
    Do("press Delete");
    EXPECT_TRUE(log.Contains("has lost the street before it"));
    EXPECT_TRUE(log.Contains("No cars come to New/Roads/Street"));

    RoadSegmentCreator& street = *stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>();
    view->Pick(&street);
    // Turning the lanes round would leave the parking places facing the wrong way, so the click is
    // refused and the field must keep its old value.
    Do("click \"Should revert direction\"");
    EXPECT_TRUE(log.Contains("has parking places, so its lanes stay as they are"));
    EXPECT_FALSE(street.shouldRevertDirection);

    // The place is looked up anew on each call, since creating the line again may put other nodes
    // where the old ones were.
    const auto place = [&] { return stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).LineData.at(0).Get(); };
    // Deleting the path inside the place cuts off its way on. Creating the line again has to bring
    // such a path back.
    view->Pick(place()->GetAnyPath(/*external=*/false));
    Do("press Delete");
    EXPECT_TRUE(log.Contains("have no way on. \"Edit the line\""));
    view->Pick(place());
    Do("click \"Edit the line\"\nwait 0.05\nclick \"Create the line\"");
    EXPECT_TRUE(place()->GetAnyPath(/*external=*/false));
}

TEST_F(Editing, LanesMergeBetweenNearJunctionsOrALineSaysWhatMendsThem) {
    Open("Mine/New", 300);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    for (const float x : {0.0f, -48.0f}) Draw({{x, 0, -60}, {x, 0, 60}});
    // The junctions stand at x 0 and x -48, so this picks the piece between them, half way.
    Click({-24, 0, 0});
    const char* fault = "\"too short for its lanes to merge\"";
    Set("Lane count", "2");
    EXPECT_FALSE(log.Contains("too short"));
    Set("Lane count", "3");
    Do(fmt::format("see {}", fault));
    // Moving one junction from x 0 to x 40 stretches the piece from 48 to 88, which is enough for
    // three lanes to merge.
    Drag({0, 0, 0}, {40, 0, 0});
    Do(fmt::format("click \"Connect and bake\"\ngone {}", fault));
}

TEST_F(Editing, AJunctionFromWhichNoStreetLeadsOnIsNamed) {
    Open("Mine/New", 300);
    for (const Vec3& end : {Vec3(100, 0, 0), Vec3(0, 0, 100)}) {
        Do("click \"Draw a street\"");
        // The first street runs from (-100, 0, 0) to (100, 0, 0) and becomes one-way. The second
        // starts on its middle, at (0, 0, 0), and makes a junction there.
        Click(end.x > 0 ? -end : Vec3(0));
        Click(end);
        Do(end.x > 0 ? "press Return\nclick \"One way\"\npress Escape" : "press Return\npress Escape");
    }
    // This picks the piece east of the junction. Once it is reversed, both one-way pieces run into
    // the junction, and cars from the side street find no way on.
    Click({58, 0, 0});
    const char* fault = "\"find no street that leads on\"";
    Do(fmt::format("gone {0}\nclick \"Should revert direction\"\nsee {0}", fault));
}

TEST_F(Editing, AOneWayStreetBetweenTwoCornersCanOpenBothWays) {
    Open("Mine/New", 400);
    // The last point repeats the first, which closes the ring. The one-way street then crosses it
    // from west to east at z 0.
    Draw({{-100, 0, -100}, {-100, 0, 80}, {100, 0, 80}, {100, 0, -100}, {-100, 0, -100}});
    Do("press Escape\nclick \"Draw a street\"\nclick \"One way\"");
    Click({-100, 0, 0});
    Click({100, 0, 0});
    Do("press Return");
    Click({0, 0, 80});
    Do("press Delete\nsee \"Draw a street that leads on from there\"");
    Click({0, 0, 0});
    // Only what is said from here on counts, that is, while the street opens both ways and the
    // scene is saved.
    log.Clear();
    Do("click \"One way\"\npress F5");
    EXPECT_FALSE(log.Contains("vanish"));
}

TEST_F(Editing, ACornerWithoutAWayOnIsNamedWithWhatMendsIt) {
    // Each remedy belongs to its own damage: a deleted arm is added again, a deleted path is
    // recalculated, and in a corner turned custom the paths are made anew.
    for (const std::string mend : {"Add an arm", "Recalculate", "Make paths anew"}) {
        Open("Scenes/SmallCity");
        Show({100, 0, 100}, 300);
        Click({124, 0, 124});
        auto& corner = Picked<RoadSegmentCreator>();
        if (mend == "Make paths anew") corner.ConvertToCustom();
        TrafficNode& arm = *corner.Arms()[0];
        // The cast gives both branches one type, as an arm and a path are different classes.
        view->Pick(mend == "Add an arm" ? static_cast<Object*>(&arm) : arm.GetAnyPath(/*external=*/false));
        Do(fmt::format("press Delete\nsee \"find no street that leads on\"\nsee \"{}\"", mend));
        view->Pick(&corner);
        log.Clear();
        Do(fmt::format("click \"{}\"\npress F5", mend));
        EXPECT_FALSE(log.Contains("find no street")) << mend;
    }
}

TEST_F(Editing, AnArmWhoseStreetWentWithAnotherJunctionIsNamed) {
    Open("Scenes/SmallCity");
    Show({0, 0, 100}, 300);
    Click({0, 0, 124});
    Do("press Delete\nsee \"No street leads on from SmallCity/Roads/Crossroad1/\"");
    log.Clear();
    Do("press F5");
    EXPECT_TRUE(log.Contains("No street leads on")) << "and again when it is saved";
}

TEST_F(Editing, ACornerThatATurnHasCutOffIsNamedWhenTheSceneIsSaved) {
    Open("Scenes/SmallCity");
    Show({60, 0, 60}, 400);
    Click({124, 0, 0});
    Do("press T\nsee \"Turn it again, or draw that anew\"\npress F5\nsee \"TurnRoad1#3 leads nowhere now\"");
}

TEST_F(Editing, WhatWasBegunAndLeadsNowhereIsNamedWhenTheSceneIsSaved) {
    Open("Mine/Town");
    Do("click \"Place\"");
    Click({0, 0, 0});
    Do("press Escape");
    Press("Tab", {40, 0, 0});
    Click({40, 0, 0});
    // "come" is part of both "No cars come" and "Nobody comes", so this one check covers the
    // junction and the pedestrian node.
    EXPECT_FALSE(log.Contains("come"));
    Do("press F5");
    EXPECT_TRUE(log.Contains("No cars come to Town/Roads/"));
    EXPECT_TRUE(log.Contains("Nobody comes to Town/PedestrianNodes/PedestrianNode."));

    Open("Scenes/SmallCity");
    Click({124, 0, 0});
    // An arm that was just added has no street yet, so it is not complained of until the scene is
    // saved.
    Do("click \"Add an arm\"");
    EXPECT_FALSE(log.Contains("No street leads on"));
    Do("press F5");
    EXPECT_TRUE(log.Contains("No street leads on"));
}

TEST_F(Editing, AJunctionWithoutStreetsIsNamedWithWhatBringsOne) {
    for (const bool isBeside : {false, true}) {
        Open("Mine/New", 400);
        Draw({{-150, 0, 0}, {isBeside ? 150.0f : -20.0f, 0, 0}});
        // Beside the street, the junction stands 40 off its line and can be dragged onto it.
        // Otherwise it stands 50 ahead of the street's open end at x -20, where a connecting
        // street can be laid.
        const Vec3 place = isBeside ? Vec3(0, 0, 40) : Vec3(30, 0, 0);
        Do("press Escape\nclick \"Place\"");
        Click(place);
        // The second text holds quotes itself, so they carry a backslash into the script, where
        // plain ones would end the text early.
        Do(fmt::format("press Escape\npress Escape\npress F5\nsee \"{}\"",
                       isBeside ? "Drag it onto a street" : "\\\"Connect and bake\\\" lays one"));
        if (isBeside) Drag(place, {0, 0, 0});
        else Do("click \"Connect and bake\"");
        log.Clear();
        Do("press F5");
        EXPECT_FALSE(log.Contains("No cars come to"));
        // F5 has written the scene to disk. Its file is removed so that the second pass does not
        // start with the streets of the first.
        fs::remove(Assets::Root() + "/Mine/New.scene");
    }
}

TEST_F(Editing, StreetsThatWereDraggedAcrossEachOtherGetAJunctionAsTheLineSays) {
    Open("Mine/New", 400);
    Draw({{-120, 0, 0}, {120, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, -40}});
    // The drag pulls the end from z -40 to z 60, across the street at z 0. Unlike drawing, it
    // makes no junction there.
    Drag({0, 0, -40}, {0, 0, 60});
    Do("see \"Delete one of them and draw it anew\"");
    Click({0, 0, 30});
    Do("press Delete");
    Draw({{0, 0, -100}, {0, 0, 60}});
    log.Clear();
    Do("press F5");
    EXPECT_FALSE(log.Contains("without a junction"));
}

TEST_F(Editing, ARingThatNobodyCanLeaveIsNamedWithTheOneWayStreetBeforeIt) {
    Open("Scenes/SmallCity");
    Show({120, 0, 0}, 600);
    Draw({{220, 0, -50}, {300, 0, -50}, {300, 0, 50}, {220, 0, 50}, {220, 0, -50}});
    Do("press Escape");
    // This street joins the town to the middle of the ring's west side. One-way, it lets cars in
    // but not out, and the second click on "One way" undoes that.
    Draw({{124, 0, 0}, {220, 0, 0}});
    Do("click \"One way\"\nsee \"Let the one-way street that leads there run both ways\"\nclick \"One way\"");
    log.Clear();
    Do("press F5");
    EXPECT_FALSE(log.Contains("No way leads out"));
}

TEST_F(Editing, AStreetThatCannotBeLaidIsNamedOnceAndNotAfterEachChange) {
    Open("Mine/New");
    Show({50, 0, 0}, 300);
    Do("click \"Template\"\nclick \"Crossroad1\"\nclick \"Place\"");
    for (const float x : {0, 60}) Click({x, 0, 0});
    Do("press Escape\nclick \"Connect and bake\"");
    // Moving the second crossroad off the line leaves the third one without a partner straight
    // ahead.
    Drag({60, 0, 0}, {40, 0, 40});
    Do("press Escape\nclick \"Place\"");
    Click({100, 0, 0});  // it faces the first one, which the second one still has
    Do("press Escape\nclick \"Connect and bake\"");
    EXPECT_TRUE(log.Contains("No street joins"));
    Click({100, 0, 0});
    // Two changes in a row, there and back, must both stay silent about a fault that was already
    // told.
    for (const char* priority : {"1", "0"}) {
        log.Clear();
        Set("Straight road priority", priority);
        EXPECT_FALSE(log.Contains("No street joins"));
    }
    Do("type \"Mine/New\" \"Mine/Town\"");
    // The fault has to be told on saving both in the session that renamed the scene and after it
    // is loaded again.
    for (const bool isOpenedAgain : {false, true}) {
        if (isOpenedAgain) Open("Mine/Town");
        log.Clear();
        Do("press F5");
        EXPECT_TRUE(log.Contains("No street joins Town/Roads/")) << "under the scene's new name, " << isOpenedAgain;
    }
    Show({50, 0, 0}, 300);
    Click({100, 0, 0});
    Set("Straight road priority", "1");
    log.Clear();
    Do("press Control Z\npress F5");
    EXPECT_TRUE(log.Contains("No street joins")) << "also after a change was taken back";
}

TEST_F(Editing, OfWhatIsRefusedOnlyTheReasonIsSaid) {
    Open("Scenes/SmallCity", 420);
    LayLineFrom({-67, 0, -2});
    log.Clear();
    Drag({0, 0, 0}, {0, 0, 100});
    EXPECT_TRUE(log.Contains("There is no room for that beside SmallCity/Roads/"));
    EXPECT_FALSE(log.Contains("Line 1")) << "which has followed the junction until it sprang back";
    // The corner at (-70, 80) is only about 35 degrees wide and would earn a line of its own, but
    // a refused street gets just the reason for its refusal.
    Draw({{-120, 0, -80}, {-70, 0, 80}, {-20, 0, -80}});
    EXPECT_TRUE(log.Contains("no junction fits"));
    EXPECT_FALSE(log.Contains("nearly turns back"));
    Do("press Escape\npress Escape");
    Drag({0, 0, 124}, {-108, 0, 46});
    EXPECT_TRUE(log.Contains("lies in the way at -124, 62"));
    EXPECT_FALSE(log.Contains("has lost its middle")) << "the street in the west is whole";
    log.Clear();
    Drag({124, 0, 0}, {-40, 0, -50});
    EXPECT_TRUE(log.Contains("lies in the way")) << "of the street from the middle";
    EXPECT_FALSE(log.Contains("has lost its middle"));
}

TEST_F(Editing, ADeadEndThatPointsAtACornerIsNoFault) {
    Open("Scenes/SmallCity");
    Show({-60, 0, 60}, 300);
    Draw({{-62, 0, 0}, {-62, 0, 60}, {-86, 0, 91}});
    Do("press F5");
    EXPECT_FALSE(log.Contains("No street joins"));
}

TEST_F(Editing, ATypeWithWhichATrafficNodeBlocksCarsIsNamedAtOnce) {
    DrawStreet();
    Show({105, 0, 205}, 70);
    Click({95, 0, 213});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"");
    const TrafficNode& place = *stage->FindAll<ParkingLineBuilder>().at(0)->lineDatas.at(0).LineData.at(0);
    Press("R", place.Owner().Position());
    Do("click \"Traffic node type\"\nclick \"Idle\"\nsee \"a parking place of another type\"");
    Show({0, 0, 124}, 70);
    Press("R", {0, 0, 136});
    Do("click \"Traffic node type\"\nclick \"Idle\"\nsee \"Cars that leave the junction pause\"");
    Do("click \"Traffic node type\"\nclick \"TriggerLight\"\nsee \"No light changes for cars\"");
    // The component alone does not help: the warning stays until the node takes over the lights of
    // its crossroad.
    Set("New component", "TrafficNodeLightTriggerAuthoring");
    Do("see \"No light changes for cars\"\nclick \"Take the lights of the crossroad\"\ngone \"No light changes for cars\"");
}

TEST_F(Editing, ParkingPlacesBesideALaneThatIsClosedToCarsAreNamedAtOnce) {
    const char* fault = "since the lane beside is closed";
    Open("Mine/New");
    Draw({{-60, 0, 0}, {60, 0, 0}});
    Click({-20, 0, -2});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape");
    // The log is not cleared between the passes, so the lane across the street comes first. It
    // must raise nothing before the lane beside the parking places, at z -2, is closed.
    for (const float lane : {2.0f, -2.0f}) {
        Click({-40, 0, lane});
        Do("click \"Traffic group mask\"\nwait 0.05\nclick \"Default\"\nwait 0.05\nclick \"Allowed\"");
        Set("Traffic group allowed", "PublicTransport");
        EXPECT_EQ(log.Contains(fault), lane < 0) << lane;
    }
}

TEST_F(Editing, ALightThatIsNeverGreenIsNamedAtOnce) {
    Open("Scenes/SmallCity");
    Show({0, 0, 124}, 70);
    Click({0, 0, 124});
    Do("click \"Traffic light crossroad\"\nclick \"Custom settings\"");
    Click({0, 0, 124});
    Do("press R\nclick \"Traffic light handler\"\nclick \"Light states: 3\"\nclick \"Light states 0\"");
    Set("Duration (s)", "0");
    Do("see \"is never green\"");
}

TEST_F(Editing, WhatStandsInALaneAfterAChangeOfStreetsIsNamed) {
    Open("Mine/Town", 300);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Do("press Escape\nclick \"Template\"\nclick \"Props/Bench\"\nclick \"Place\"");
    Click({40, 0, 40});
    Do("press Escape");
    for (const float z : {20.0f, 70.0f}) {
        Press("Tab", {-40, 0, z});
        // The two nodes stand at z 20 and z 70, and the walkway between them runs along x -40.
        Click({-40, 0, z});
        Do("press Escape");
    }
    Press("W", {-40, 0, 20});
    Press("E", {-40, 0, 70});
    Do("press F5");
    EXPECT_FALSE(log.Contains("stuck"));
    // This street runs along the walkway but 80 away from the bench, so the bench must not be
    // named until the next street passes through it at (40, 40).
    Draw({{-40, 0, 0}, {-40, 0, 80}});
    EXPECT_TRUE(log.Contains("The walkway from Town/PedestrianNodes/PedestrianNode"));
    EXPECT_FALSE(log.Contains("Town/Bench"));
    Draw({{40, 0, 0}, {40, 0, 80}});
    EXPECT_TRUE(log.Contains("At Town/Bench at 40, 40, people stay where cars drive"));
}

TEST_F(Editing, ANodeKeepsTheCrossroadWhoseLightsItObeys) {
    Open("Scenes/SmallCity");
    view->Pick(stage->FindAll<RoadSegmentCreator>()[4]->Arms().front());
    // Clearing the crossroad is refused with a reason, and the node must still hold it afterwards.
    Do("wait 0.1\nclick \"Clear\"\nsee \"needs its\"");
    EXPECT_TRUE(Picked<TrafficNode>().trafficLightCrossroad);
}

TEST_F(Editing, AStreetThatNobodyCanDriveIntoIsNamed) {
    Open("Scenes/SmallCity");
    view->Pick(stage->FindAll<RoadSegmentCreator>()[4]);
    Do("wait 0.1");
    Set("Traffic node offset1", "40");
    EXPECT_TRUE(log.Contains("Nobody drives into the street at"));
}

}  // namespace
}  // namespace city
