/*
 * Drives the scene editor as a designer would, by clicks, keys and typed values, and checks what
 * the stage, the log and the saved files hold afterwards. A test opens a scene, acts on it through
 * script lines given to Do or through helpers such as Click, Drag, Draw and Set, and reads the
 * outcome from Picked, stage or view. The steps build on each other: the selection, the tool in
 * hand and the unsaved changes left by one are what the next one acts on. Where a saved town is
 * played, the editor's stage is released before a CityRun loads the file.
 */
#include "city/demos/lanes/TrafficRoadDebugger.h"
#include "city/ground/River.h"
#include "city/pedestrians/Components.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/run/CityRun.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "engine/entities/Query.h"
#include "engine/scene/Application.h"
#include "engine/scene/AssetsIn.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/OnScreen.h"
#include "tests/house/editing/Editing.h"

#include <fstream>

namespace city {
namespace {

TEST_F(Editing, SegmentsArePlacedTurnedJoinedAndRemoved) {
    Open("Mine/New");
    Do("click \"Place\"");
    Click({0, 0, 0});
    // Held as a reference because Picked soon means the second piece, while the checks on nodes
    // further down still concern this one.
    RoadSegmentCreator& first = Picked<RoadSegmentCreator>();
    Do("press Return");
    // The piece doesn't rest at the drop point itself: dropped at 1, 41 it has to lie at exactly
    // 2.5, 42.5.
    Drag(first.Owner().Position(), {1, 0, 41});
    EXPECT_EQ(first.Owner().Position(), Vec3(2.5f, 0, 42.5f));
    Do("click \"Place\"");
    Click({0, 0, 0});
    // Two presses of T have to leave the second piece at 180 degrees, and the bake then gives the
    // facing arm of the first one its external path.
    Do("press T\npress T\npress Return\nclick \"Connect and bake\"");
    EXPECT_NEAR(Picked<RoadSegmentCreator>().Owner().EulerAngles().y, 180, 0.01f);
    const TrafficNode& arm = *first.TryToGetNode(0);
    ASSERT_TRUE(arm.GetAnyPath(/*external=*/true));

    Do("press Delete");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
    // The arm's external path led to the piece that is gone, so it has to go with it.
    EXPECT_FALSE(arm.GetAnyPath(/*external=*/true));

    Do("click \"Connect and bake\"\nsee \"No cars come to New/Roads/CrossRoadT1\"\nclick \"Next\"");
    Do("see \"No street leads on from New/Roads/CrossRoadT1/TrafficNodes/TrafficNode3\"\nclick \"Show it\"");
    // Names count the nodes from 1 and TryToGetNode from 0, so TrafficNode3 is node 2.
    EXPECT_EQ(&Picked<TrafficNode>(), first.TryToGetNode(2));
}

TEST_F(Editing, ChangesAreGivenUpOnlyByWhoClosesTheWindowTwice) {
    Application& application = Application::Current();
    // Asks to quit and tells whether the application went along with it. A refusal leaves it
    // running, so the test can go on and ask again.
    const auto closes = [&] {
        application.AskToQuit();
        return application.IsQuitting();
    };
    Open("Mine/Town");
    Draw({{-100, 0, 0}, {100, 0, 0}});
    // Called by hand, so that a kept copy exists without waiting for a minute to pass. The last
    // check of this test needs one to be there.
    view->KeepEachMinute();
    EXPECT_FALSE(closes());
    // A change between two requests starts the asking afresh: the next request is refused again,
    // and the one right after it goes through.
    Draw({{-100, 0, 60}, {100, 0, 60}});
    EXPECT_FALSE(closes()) << "nobody has asked about these changes";
    EXPECT_TRUE(closes());
    Open("Mine/Town");
    // Changes that were given up on purpose aren't offered again, so the copy kept above has to be
    // gone.
    EXPECT_FALSE(view->Kept().IsThere());
}

// Two sets of changes are left behind here, one street from the first session and two from the
// second. The newer set is offered first and the older one after the newer was saved, so the
// number of streets tells which of them is open.
TEST_F(Editing, ChangesThatASignalLeftUnsavedAreOfferedNextTime) {
    const auto streets = [&] { return stage->FindAll<RoadSegment>().size(); };
    Open("Mine/Town");
    Draw({{-100, 0, 0}, {100, 0, 0}});
    // Quit goes through at once, unlike AskToQuit, which unsaved changes hold up. The scene's own
    // file must not come into being by it.
    Application::Current().Quit();
    EXPECT_TRUE(Application::Current().IsQuitting());
    EXPECT_FALSE(Scenes::HasFile("Mine/Town"));

    Open("Mine/Town");  // and leaves others
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{-100, 0, -40}, {100, 0, -40}});
    view->KeepUnsavedChanges();

    Open("Mine/Town");
    Do("picture offered.png\nclick \"Open them\"");  // beside the keys
    EXPECT_EQ(streets(), 2u);
    // Opening the kept changes is a single change that can be undone: one Control Z takes both
    // streets away, and the offer stands again.
    Do("press Control Z");
    EXPECT_EQ(streets(), 0u);
    Do("click \"Open them\"\nclick \"Save\"\nsee \"Saved Mine/Town\"");
    EXPECT_TRUE(view->Kept().IsThere()) << "the older ones";
    Do("click \"Open them\"\nsee \"What was saved after these changes\"");
    EXPECT_EQ(streets(), 1u);
    // The older set is taken back before it is discarded, so the next opening finds the two
    // streets that were saved and nothing left to offer.
    Do("press Control Z\nclick \"Discard them\"");
    Open("Mine/Town");
    EXPECT_EQ(streets(), 2u);
    EXPECT_FALSE(view->Kept().IsThere());
}

TEST_F(Editing, ACrashLosesOnlyTheLastMinute) {
    Open("Mine/Town");
    Draw({{-100, 0, 0}, {100, 0, 0}});
    view->KeepEachMinute();
    // The stage goes without a request to quit or to save, as in a crash. The street then has to
    // come back from the copy of the last minute.
    stage.reset();
    Open("Mine/Town");
    Do("click \"Open them\"");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
}

TEST_F(Editing, ACarThatWasNeverSavedIsNoModel) {
    fs::create_directories(Assets::Root() + "/Mine");
    fs::copy("content/City/Cars/Saloon.template", Assets::Root() + "/Mine/Saloon.template");
    Open("Mine/Saloon");
    // The new name is given inside Edit so that it counts as an unsaved change and there is
    // something to keep.
    view->Edit([&] { stage->FindFirst<VehicleAuthoring>()->Owner().SetName("Ghost"); });
    view->KeepUnsavedChanges();
    // The kept copy must not be listed as a second car: the folder still shows the one template
    // that was copied into it.
    EXPECT_EQ(TemplatePathsIn("Mine"), std::vector<std::string>{"Mine/Saloon"});
    Open("Mine/Saloon");
    Do("click \"Open them\"\nsee \"Ghost\"");
}

TEST_F(Editing, WhatLeavesTheSceneAsItWasIsNoChange) {
    Open("Mine/Town");
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Do("press Escape\nclick \"Save\"");
    EXPECT_FALSE(view->HasUnsavedChanges());
    // Nothing here catches the exception, so Edit has to deal with ChangeRefused itself, and a
    // refused edit must not mark the scene as changed.
    view->Edit([] { throw ChangeRefused("no room"); });
    EXPECT_FALSE(view->HasUnsavedChanges());
    Draw({{-100, 0, 60}, {100, 0, 60}});
    EXPECT_TRUE(view->HasUnsavedChanges());
    Do("press Control Z");
    // Undoing back to the state that was saved counts as unchanged, although an edit was made
    // since.
    EXPECT_FALSE(view->HasUnsavedChanges());
    Set("Scene", "Mine/Village");
    Do("press F5\nsee \"Saved Mine/Village\"");
    // The top of the path follows the name under which the scene was saved last, so it is Village
    // and no longer Town.
    EXPECT_EQ(PathInScene(*stage->FindFirst<RoadParent>()), "Village/Roads");
}

TEST_F(Editing, ASceneIsTheSameWhenItIsOpenedAgain) {
    Open("Mine/Town", 600);
    const std::array<Vec3, 6> ring{{{130, 0, 0}, {65, 0, 113}, {-65, 0, 113}, {-130, 0, 0}, {-65, 0, -113}, {65, 0, -113}}};
    Do("click \"Draw a street\"");
    // Two of the six points are set before the lane count changes and four after it. The click on
    // the first point then closes the ring.
    for (const Vec3& point : std::span(ring).first(2)) Click(point);
    Set("Lane count", "3");
    for (const Vec3& point : std::span(ring).subspan(2)) Click(point);
    Click(ring.front());
    Draw({{118, 0, 6}, {58, 0, 3}});
    // The ends of its streets give way to each other, and see others only then.
    for (const auto& [from, to] :
         {std::pair(Vec3(94, 0, 6), Vec3(114, 0, 21)), {{120, 0, -17}, {132, 0, -24}}, {{78, 0, -91}, {121, 0, -55}}}) {
        Do("press Escape");
        Drag(from, to);
    }
    Draw({{-60, 0, 160}, {60, 0, 160}});
    Do("click \"One way\"");
    // Saves and returns the file's whole text, so that two savings can be compared to the letter.
    const auto saved = [&] {
        Do("press F5");
        return (std::stringstream() << std::ifstream(Assets::Root() + "/Mine/Town.scene").rdbuf()).str();
    };
    const std::string left = saved();
    Open("Mine/Town");
    // Whatever is worked out differently on loading shows up as a difference in the second saving.
    // Comparing inside EXPECT_TRUE keeps a failure from printing both files in full.
    EXPECT_TRUE(saved() == left);
}

TEST_F(Editing, AColourStandsForTheGroundFromTheFirstPictureOn) {
    Open("Scenes/TestTrack");
    // Read straight after Open, with no step in between, since it is the first picture that
    // matters.
    EXPECT_TRUE(view->Eyes().Lens().background);
    Open("Scenes/SmallCity");
    EXPECT_FALSE(view->Eyes().Lens().background);
}

// A large one is seen as a whole from higher than the wheel leads.
TEST_F(Editing, TheWheelLeadsDownIntoACityOfAnySize) {
    Open("Scenes/SmallCity");
    // Starts from 6000; three steps of the wheel then have to bring the eye below a height of
    // 4000.
    view->Eyes().LookAt(Zero, 6000);
    stage->Frame();
    Do("mouse 580 380\nmouse wheel 3");
    EXPECT_LT(view->Eyes().Lens().Owner().Position().y, 4000);
}

TEST_F(Editing, NoPanelOpensWhereAStreetIsDrawn) {
    Open("Mine/New");
    Do("click \"Draw a street\"\nclick 980 300\nclick 980 450\nsee \"Road segment creator\"");
    // The street's panel already shows its title, yet the point just clicked stays free while the
    // pen is in use. After Return the same point is covered.
    EXPECT_FALSE(ui::ElementAt({980, 450}));
    Do("press Return\nwait 0.1");
    EXPECT_TRUE(ui::ElementAt({980, 450}));
}

TEST_F(Editing, AStreetGetsItsLanesBeforeItIsDrawn) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    Set("Lane count", "3");
    Do("click \"One way\"\nclick 600 300\nclick 600 450\npress Return");
    const auto& street = Picked<RoadSegmentCreator>();
    EXPECT_EQ(street.TryToGetNode(0)->laneCount, 3);
    EXPECT_TRUE(street.TryToGetNode(0)->isOneWay);
    // The second street starts at the end of the first one and has to get 3 lanes as well, though
    // no number is typed for it.
    Do("click \"Draw a street\"\nclick " + At(street.TryToGetNode(1)->Owner().Position()));
    Do("see \"3\"\nclick 750 600\npress Return");
    EXPECT_EQ(Picked<RoadSegmentCreator>().laneCount, 3);
}

TEST_F(Editing, PeopleSitOnABenchThatWasPlaced) {
    Open("Scenes/SmallCity");
    Do("click \"Template\"\nclick \"Props/Bench\"\nclick \"Place\"");
    Show({30, 0, 30}, 100);
    Click({20, 0, 40});
    Set("Scene", "Mine/Town");
    Do("press F5\nsee \"Saved Mine/Town\"");
    // With the editor's stage gone, the bench in the run below can only come from the saved file.
    stage.reset();

    CityRun city({.RoadsFile = "Mine/Town", .Cars = 0, .People = 10});
    ASSERT_TRUE(city.Start());
    int seats = 0;
    Query<const NodeSettingsComponent, const LocalToWorld>(city.Entities()).Each([&](const auto& node, const auto& place) {
        // The condition adds 0 or 1, so this counts the nodes for sitting within 2 m of where the
        // bench was put. Benches elsewhere in the city don't count.
        seats += node.NodeType == PedestrianNodeType::Sit && Distance(place.Position, {20, 0, 40}) < 2;
    });
    EXPECT_EQ(seats, 1);
}

TEST_F(Editing, WhoPlaysATownWithoutHousesIsToldOfNoOpenDoor) {
    Open("Mine/Town");
    Draw({{-60, 0, 0}, {60, 0, 0}});
    Do("press F5\nsee \"Saved Mine/Town\"");
    stage.reset();

    // The scene on foot is played with its plan pointed at the town just saved, which has a street
    // but no house.
    CityRun city("Scenes/CityOnFoot", [](CityPlan& plan) { plan.RoadsFile = "Mine/Town"; });
    ASSERT_TRUE(city.Start());
    city.Run(0.5);
    EXPECT_TRUE(ui::IsOnScreen("Walk up to any car and get in."));
    EXPECT_FALSE(ui::IsOnScreen("door"));
}

TEST_F(Editing, StreetsDrawnWhereTownsArePlayedLieInNoTown) {
    Open("Scenes/City");
    Do("see \"The streets of Scenes/City are laid when it is played\"");
    Draw({{-100, 0, 0}, {100, 0, 0}});
    EXPECT_TRUE(log.Contains("Whoever plays City finds these streets"));
    Click({0, 0, 0});
    Do("press Delete");
    EXPECT_FALSE(stage->FindFirst<RoadParent>()) << "those of the plan are back";
    // The street has to be back in the scene before it is saved, or the comparison at the end
    // would prove nothing.
    Do("press Control Z");
    Set("Scene", "Mine/City");
    Do("press F5\nsee \"Saved Mine/City\"");
    stage.reset();

    // Both scenes are played with the roads of SmallCity, so equal counts mean that the street
    // drawn into Mine/City doesn't get into the town. The count is taken before the run ends with
    // the scope of the lambda.
    const auto segmentsIn = [](const char* scene) {
        const CityRun city(scene, [](CityPlan& plan) { plan.RoadsFile = "Scenes/SmallCity"; });
        return Stage::Current().FindAll<RoadSegment>().size();
    };
    EXPECT_EQ(segmentsIn("Mine/City"), segmentsIn("Scenes/City"));
}

TEST_F(Editing, AButtonWithoutAnEffectToSeeSaysWhatItDid) {
    Open("Scenes/SmallCity");
    Show({0, 0, 124}, 150);
    Click({0, 0, 124});
    // These clicks may leave the scene looking as it did, so the messages are what tells the
    // designer that something happened.
    Do("click \"Mark spawn nodes\"\nsee \"too short for cars\"\nclick \"Recalculate\"\nsee \"is done\"");
    Do("click \"Traffic light crossroad\"\nclick \"Sync the handlers\"\nsee \"finds nothing to change\"");
    Open("Mine/New");
    Draw({{-60, 0, 0}, {60, 0, 0}});
    Do("click \"Mark spawn nodes\"\nsee \"Cars appear anywhere along New/\"");
}

TEST_F(Editing, ADragIsOneChangeAndANodeInTheHandIsNone) {
    Open("Mine/New");
    Do("click \"Place\"");
    Click({0, 0, 0});
    Do("press Return");
    const Vec3 start = Picked<RoadSegmentCreator>().Owner().Position();
    // Looked up anew at each call, since undo and redo may put other objects in the place of those
    // found before.
    const auto place = [&] { return Ref(stage->FindFirst<RoadSegmentCreator>())->Owner().Position(); };
    // Inactive nodes are counted too, so that one which is merely hidden can't slip through the
    // comparison.
    const auto nodes = [&] { return stage->FindAll<PedestrianNode>(/*includeInactive=*/true).size(); };
    const size_t before = nodes();
    Drag(start, {1, 0, 41});
    // Takes a node in hand. If that counted as a change, it would use up the Control Z below and
    // the piece would stay where it was dragged.
    Press("Tab", {60, 0, 0});
    Do("press Control Z");
    EXPECT_EQ(place(), start);
    Do("press Control Shift Z");
    EXPECT_EQ(place(), Vec3(2.5f, 0, 42.5f));
    EXPECT_EQ(nodes(), before);
}

TEST_F(Editing, WhoTakesAChangeBackKeepsHisToolInHand) {
    Open("Mine/New", 420);
    // The undo comes right after the tool was taken. The five clicks that follow draw a street
    // only if the pen is still in hand.
    Do("click \"Draw a street\"\npress Control Z");
    for (const Vec3& point : {Vec3(-100, 0, -60), Vec3(-100, 0, 60), Vec3(100, 0, 60), Vec3(100, 0, -60), Vec3(-100, 0, -60)})
        Click(point);
    EXPECT_FALSE(view->Pen().IsDrawing()) << "it is a ring";
    Click({20, 0, 62});
    Do("click \"Line from here\"");
    const auto waymarks = [&] { return stage->FindFirst<TrafficPublicRoute>()->waymarks.size(); };
    // The second round is the real test: its click adds a waymark only if the undo of the first
    // round left the tool in hand.
    for (int again = 0; again < 2; ++again) {
        Click({-20, 0, 62});
        EXPECT_EQ(waymarks(), 2u);
        Do("press Control Z");
        EXPECT_EQ(waymarks(), 1u);
    }
    Do("click \"Template\"\nclick \"Props/Bench\"\nclick \"Place\"");
    const auto roots = [&] { return view->Edited().Roots().size(); };
    const size_t before = roots();
    // The same for placing a template: the second click places a bench again without another press
    // of the button.
    for (int again = 0; again < 2; ++again) {
        Click({0, 0, 0});
        EXPECT_GT(roots(), before);
        Do("press Control Z");
        EXPECT_EQ(roots(), before);
    }
}

TEST_F(Editing, AChangeCanBeDoneAgainUntilAnotherOneIsMade) {
    Open("Mine/New");
    const auto streets = [&] { return stage->FindAll<RoadSegment>().size(); };
    Draw({{-60, 0, 0}, {60, 0, 0}});
    Draw({{-60, 0, 60}, {60, 0, 60}});
    Do("press Control Z");
    Click({20, 0, 2});
    // Selecting, going to the street and leaving with Escape change nothing in the scene, so the
    // undone street can still be redone.
    Do("click \"Go to its street\"\nwait 0.1\nclick \"Continue\"\npress Escape\npress Control Shift Z");
    EXPECT_EQ(streets(), 2u);
    Do("press Control Z");
    // A new street makes the undone one unreachable: one is left after the undo, this makes two,
    // and the redo must not add a third.
    Draw({{-60, 0, -60}, {60, 0, -60}});
    Do("press Control Shift Z\nsee \"There is nothing to redo\"");
    EXPECT_EQ(streets(), 2u);
}

TEST_F(Editing, LinesGetNodesAndPathsGetArrows) {
    Open("Scenes/SmallCity");
    Show({0, 0, 10}, 60);
    Click({2, 0, 22});
    Path& street = Picked<Path>();
    const size_t count = street.nodes.size();
    Do("click \"Add a node here\"");
    Drag({2, 0, 22}, {4, 0, 22});
    // The added node is number 1 on the path, counted from 0, and the drag has to take it from x 2
    // to x 4.
    EXPECT_NEAR(street.wayPoints[1]->Owner().Position().x, 4, 0.01f);
    Do("press Delete");
    EXPECT_EQ(street.nodes.size(), count);

    Click({2, 0, 0});
    const Path& across = Picked<Path>();
    Do("click \"Give an arrow\"");
    EXPECT_TRUE(across.HasCustomLight());
    Do("click \"Remove the arrow\"");
    EXPECT_FALSE(across.HasCustomLight());

    // Text that is no number is refused with a message, and a number that is too high is brought
    // down: 9000 ends as 500.
    Set("Path speed limit (km/h)", "fast");
    Do("see \"float expected\"");
    Set("Path speed limit (km/h)", "9000");
    EXPECT_EQ(across.wayPoints[0]->speedLimit, 500);
    // The lane it leads to has the index 0 and no other, so 5 is refused and the old value stays.
    Set("Connected lane index", "5");
    Do("see \"has only the lane 0\"");
    EXPECT_EQ(across.connectedLaneIndex, 0);
}

TEST_F(Editing, ARiverIsPickedAndDraggedByItsWater) {
    Open("Mine/New");
    Draw({{-60, 0, 0}, {60, 0, 0}});
    view->Edit([&] { view->Tools().Place("Props/River", {20, 0, 10}); });
    Do("press Escape");
    // Street and water lie on top of each other here, and the street has to win the click.
    Click({25, 0, 2});
    EXPECT_TRUE(dynamic_cast<Path*>(view->Picked())) << "the street that crosses it";
    Drag({25, 0, 60}, {15, 0, 60});
    // The drag takes hold 5 m beside the river's own position and moves it by as much as the mouse
    // went: 10 m to the left, from x 20 to x 10.
    EXPECT_NEAR(Picked<River>().Owner().Position().x, 10, 0.1f);
    Click({-20, 0, 60});
    EXPECT_FALSE(view->Picked());
}

TEST_F(Editing, TestCarsOfOneLaneStandBehindEachOther) {
    Open("Scenes/SmallCity");
    Show({0, 0, 10}, 60);
    Click({2, 0, 22});
    Do("click \"Add a test car\"\nwait 0.05\nclick \"Add a test car\"");
    const auto& cars = stage->FindFirst<TrafficRoadDebugger>()->TrafficSpawnTestInfos;
    ASSERT_EQ(cars.size(), 2u);
    // Positions are shares of the path's length, so their difference times the length is the gap
    // in metres. A difference of 0.05 on a path of 60 m would be 3 m and too little.
    EXPECT_GT((cars[1].NormalizedPathPosition - cars[0].NormalizedPathPosition) * cars[0].Path->GetPathLength(), 6);
}

TEST_F(Editing, WhatIsUnfoldedAtTheEndOfThePanelComesIntoSight) {
    Open("Mine/New");
    Draw({{-50, 0, 0}, {50, 0, 0}});
    Do("click \"Objects below it: 6\"");
    const ui::Area last = ui::ScreenArea(*Ref(ui::FindElement("CustomPath")));
    // More than 5 in height means that the last entry can really be seen and isn't cut off at the
    // edge of the panel.
    EXPECT_GT(last.Size().y, 5);
}

TEST_F(Editing, AnObjectGetsComponentsByName) {
    Open("Mine/New");
    Do("click \"New object\"");
    // Typed as plain words, in lower case and with a space, the name still has to find RoadParent.
    Set("New component", "road parent");
    EXPECT_TRUE(stage->FindFirst<RoadParent>());
    Set("New component", "traffic light");
    Do("click \"TrafficLightHandler\"");
    EXPECT_EQ(Picked<Component>().Type().Name, "TrafficLightHandler");
    Set("New component", "nonsense");
    Do("see \"No component is called nonsense\"");
}

TEST_F(Editing, ASceneWithABuilderIsSavedAsItWasWritten) {
    Open("Scenes/City");
    // Unfolding the builder and its plan is just looking, so the saved text must equal the
    // original to the letter.
    Do("click \"City\"\nclick \"Plan\"\nsee \"Cars\"");
    ASSERT_TRUE(view->Save("Mine/City"));
    const auto read = [](const char* name) {
        return (std::stringstream() << std::ifstream(Assets::Root() + name).rdbuf()).str();
    };
    EXPECT_EQ(read("/Mine/City.scene"), read("/Scenes/City.scene"));

    ASSERT_TRUE(view->Save("Mine/Other"));
    // Since the scene was saved as Mine/Other, Mine/City is another file that already exists. The
    // first attempt to replace it is refused, and repeating it counts as consent.
    EXPECT_FALSE(view->Save("Mine/City"));
    EXPECT_TRUE(view->Save("Mine/City"));
}

TEST_F(Editing, ASceneIsSavedUnderTheNameThatItsDesignerMeans) {
    Open("Mine/New");
    // A blank, a step out of the folder, an absolute path, and a name longer than the 255 bytes
    // that common file systems allow.
    for (const std::string& name : {std::string(" "), std::string(".."), std::string("/etc/town"), std::string(300, 'x')}) {
        Do(fmt::format("type \"Scene\" \"{}\"\npress F5\nsee \"no name for a scene\"", name));
    }
    // The space at the end is dropped, and so is a typed extension in the next step: both lead to
    // the same file.
    Do("type \"Scene\" \"Mine/A town \"\npress F5\nsee \"Saved Mine/A town.\"");
    Do("type \"Scene\" \"Mine/A town.scene\"\npress F5\nsee \"Saved Mine/A town.\"");
    EXPECT_EQ(EditingView::PathOfTyped("Town"), "Scenes/Town") << "where --edit and --roads look for it";

    const fs::path file = Assets::Root() + "/Mine/A town.scene";
    // Moves the file's time on by a second, as if somebody else had written it. The first F5 then
    // warns, the second one replaces the file, and the third has nothing to warn of, since the
    // file is the editor's own again.
    fs::last_write_time(file, fs::last_write_time(file) + std::chrono::seconds(1));
    Do("press F5\nsee \"Somebody else has saved\"\npress F5\nsee \"Saved Mine/A town.\"\npress F5\nsee \"Saved Mine/A town.\"");
}

TEST_F(Editing, AGeneratedSceneIsSavedUnderAnotherName) {
    // In the second round Mine/SmallCity exists from the first one, so the proposed name gets a 2
    // and the earlier copy stays.
    for (const std::string own : {"Mine/SmallCity", "Mine/SmallCity 2"}) {
        stage.reset();
        Open("Scenes/SmallCity");
        Do(fmt::format("see \"saved as {0}.\"\npress F5\nsee \"Saved {0}.\"", own));
        EXPECT_EQ(EditingView::PathToGoOnWith("SmallCity"), own);
    }
    // A path that names its folder is taken as it stands; just the bare name leads to the latest
    // copy.
    EXPECT_EQ(EditingView::PathToGoOnWith("Scenes/SmallCity"), "Scenes/SmallCity") << "for another copy";
    EXPECT_FALSE(view->Save("Scenes/SmallCity"));
}

TEST_F(Editing, ACopiedStreetOrMapHasIdsOfItsOwn) {
    Open("Scenes/Game2");
    ASSERT_TRUE(view->Save("Mine/Street"));
    stage.reset();
    Open("Scenes/Dock");
    ASSERT_TRUE(view->Save("Mine/Pier"));
    // A multiset keeps repeated ids, which a set would swallow, so that count can reveal them.
    std::multiset<int> ids;
    for (const char* name : {"Scenes/Game2", "Mine/Street", "Scenes/Dock", "Mine/Pier", "Scenes/MatchMenu"}) {
        std::ifstream file(fmt::format("{}/{}.scene", Assets::Root(), name));
        // The search leaves out the first letter to match both spellings, and 7 is the length of
        // what it looks for. In "sceneId 42" it is found at 1, and the number is read from 8 on.
        for (std::string line; std::getline(file, line);)  // the modes of a match have a "SceneId"
            if (const size_t at = line.find("ceneId "); at != line.npos) ids.insert(std::stoi(line.substr(at + 7)));
    }
    // Without a lower bound the test would also pass if no id were found at all.
    EXPECT_GE(ids.size(), 36);  // more with each mode that somebody adds
    for (const int id : ids) EXPECT_EQ(ids.count(id), 1) << id;
}

TEST_F(Editing, AButtonAsksBeforeItReplacesATemplate) {
    // What is kept must not land in the game's own folder.
    const fs::path prefabs = Assets::Root() + "/Prefabs", original = fs::canonical(prefabs);
    // Takes away the link and not the folder behind it. Its target had to be looked up before, as
    // there is no way to it afterwards. A full copy takes its place, since the test overwrites a
    // template.
    fs::remove(prefabs);
    fs::copy(original, prefabs, fs::copy_options::recursive);
    const auto lanesOfTemplate = [] {
        const SceneObject* junction = Assets::LoadTemplate("Prefabs/CityEditor/Roads/Crossroad1");
        return junction->Get<RoadSegmentCreator>()->laneCount;
    };

    Open("Mine/Town");
    Do("click \"CrossRoadT1\"\nwait 0.05\nclick \"Crossroad1\"\nclick \"Place\"\nclick 580 380\nclick \"Place\"");
    const int lanes = lanesOfTemplate();
    Set("Lane count", "3");
    Do("click \"Keep as template\"\nsee \"is already there\"");
    // The first click just asks, so the template on disk still has its old number of lanes. The
    // second click replaces it.
    EXPECT_EQ(lanesOfTemplate(), lanes);
    Do("click \"Keep as template\"\nsee \"Saved the template\"");
    EXPECT_EQ(lanesOfTemplate(), 3);
    Set("Lane count", "2");
    Do("click \"Keep as template\"\nsee \"Saved the template\"");  // its own of a moment ago
    EXPECT_EQ(lanesOfTemplate(), 2);
}

TEST_F(Editing, ACarTakesTheTuningOfAnotherOne) {
    // What is kept must not land in the game's own folder.
    const fs::path city = Assets::Root() + "/City", original = fs::canonical(city);
    fs::remove(city);
    fs::create_directory(city);
    // Each entry of the folder is linked one by one into a real folder, so that a file newly made
    // directly in it stays with the test. The links hold because the original's path is absolute.
    for (const auto& entry : fs::directory_iterator(original)) fs::create_symlink(entry, city / entry.path().filename());

    Open("City/Cars/Saloon");
    Do("click \"Saloon\"\nwait 0.05\nclick \"Vehicle authoring\"");
    // The value reaches the van only through the tuning that the saloon's panel keeps, as the
    // stage is released in between.
    Set("Stiffness (N/m)", "31");
    Do("click \"Keep the tuning\"");
    stage.reset();
    Open("City/Cars/Van");
    Do("click \"Van\"\nwait 0.05\nclick \"Vehicle authoring\"\nwait 0.05\nclick \"Take a tuning\"\nclick \"Saloon\"");
    EXPECT_EQ(stage->FindFirst<VehicleAuthoring>()->Stiffness, 31);
}

}  // namespace
}  // namespace city
