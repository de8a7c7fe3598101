/*
 * These tests work the street editor as a designer would, by clicks, drags and keys, and then look
 * at the stage, the log or the saved scene. The fixture lays a temporary content folder over the
 * game's own, opens a scene into an editing stage and turns world points into pixels for short
 * scripts. A test brings a place into sight with Show, draws or drags, and reads the result
 * through Picked, through the objects on the stage or through messages. Several go on to save the
 * scene, drop the stage and start a CityRun on the file, so that the drawn streets are proved by
 * traffic. A line logged as an error fails a test even if its own checks pass.
 */
#include "city/demos/lanes/TrafficRoadDebugger.h"
#include "city/editor/EditingView.h"
#include "city/editor/roads/RoadTools.h"
#include "city/graph/Components.h"
#include "city/graph/PathGraph.h"
#include "city/pedestrians/Components.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "city/transport/Components.h"
#include "city/transport/TrafficAreaAuthoring.h"
#include "city/transport/TrafficRoute.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "engine/base/Log.h"
#include "engine/base/Screen.h"
#include "engine/entities/Query.h"
#include "engine/render/MeshComponents.h"
#include "engine/scene/Application.h"
#include "engine/scene/Scenes.h"
#include "engine/script/Script.h"
#include "engine/ui/OnScreen.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>

namespace city {
namespace {

namespace fs = std::filesystem;

// A person at the editing view. The content is the game's, with a folder "Mine" that goes afterwards.
struct Editing : testing::Test {
    // Members are destroyed from the last to the first, so the log still listens while the stage
    // and the peer go.
    LogCapture log;
    Peer peer{"Editor"};
    Peer::Scope scope{peer};
    // Empty until Open, and emptied by a test before it starts a CityRun from the saved file.
    std::optional<Stage> stage;
    // Set anew by each Open. It belongs to the stage of that moment, so it is not to be used after
    // stage.reset().
    EditingView* view = nullptr;

    Editing() {
        std::string folder = fs::temp_directory_path() / "editing-XXXXXX";
        // mkdtemp writes the real name over the X's in place, so folder holds the right path in
        // the lines below.
        Assets::SetRoot(::mkdtemp(folder.data()));
        // Each entry of the content is linked, not copied. Reading goes through to the game's
        // files, while something new at the top level, such as "Mine", lands in the temporary
        // folder.
        for (const auto& entry : fs::directory_iterator("content"))
            fs::create_symlink(fs::absolute(entry), folder / entry.path().filename());
        fs::remove(folder + "/Mine");  // somebody's own
        Screen::SetSize({1280, 720});
    }
    ~Editing() override {
        // The stage goes first, so that what it logs on its way out is still checked and nothing
        // of it needs the folder any more.
        stage.reset();
        // remove_all deletes symbolic links themselves and does not follow them, so the game's
        // content stays.
        fs::remove_all(Assets::Root());
        for (const LogLine& line : log.Lines()) EXPECT_NE(line.Level, LogLevel::Error) << line.Text;
    }

    // emplace destroys the stage of an earlier Open before it makes the new one, which lets a test
    // open several scenes in a loop. References into the former stage are void from here on. One
    // frame is played so that the view is there for the first script.
    void Open(const std::string& path) {
        view = &EditingView::Open(stage.emplace(StageMode::Editing), path);
        stage->Frame();
    }
    // The short wait at the end plays some frames, so that the effects of the last command are
    // there when the test looks. A command that fails, such as a "see" for text that does not
    // appear, throws with the script as its message and so ends the test.
    void Do(const std::string& lines) {
        if (!Script("editing", lines + "\nwait 0.05").Run([&] { stage->Frame(); })) throw std::runtime_error(lines);
    }
    // The pixel depends on where the camera is at this moment, so a point has to be converted
    // after Show and must lie on the free part of the screen.
    std::string At(const Vec3& point) const {
        const Vec3 pixel = view->Eyes().Lens().ToScreen(point);
        return fmt::format("{:.1f} {:.1f}", pixel.x, pixel.y);
    }
    void Click(const Vec3& point) { Do("click " + At(point)); }
    void Drag(const Vec3& from, const Vec3& to) { Do(fmt::format("drag {} {}", At(from), At(to))); }
    // The field is found by its label in the panel of what is picked, so something that has this
    // field must be picked first.
    void Set(std::string_view field, std::string_view text) {
        Do(fmt::format("type \"{}\" \"{}\"\npress Return", field, text));
    }
    void Press(std::string_view key, const Vec3& point) { Do(fmt::format("mouse {}\npress {}", At(point), key)); }

    // By the wheel and the middle button, into the part of the screen that the panels leave free.
    void Show(const Vec3& point, float height) {
        // One notch of the wheel multiplies the height by 0.85, so the number of notches is a
        // quotient of logarithms. From 1000 m to 480 m it is log(0.48) / log(0.85) = 4.52. Going
        // up gives a negative number.
        const auto zoomTo = [&](float wanted) {
            const float notches = std::log(wanted / view->Eyes().Lens().Owner().Position().y) / std::log(0.85f);
            Do(fmt::format("mouse 580 380\nmouse wheel {:.2f}", notches));
        };
        // From 1000 m up a point that lay outside the screen comes into sight, so that the mouse
        // can take hold of it.
        zoomTo(1000);
        // The middle button takes hold of the ground at the point and drags it to pixel (580,
        // 380). The wheel is turned at the same pixel, so the point stays there while the camera
        // comes down.
        Do(fmt::format("mouse {}\nmouse down Middle\nmouse 580 380\nmouse up Middle", At(point)));
        zoomTo(height);
    }

    // Escape first leaves what was picked or being drawn. The points must be in sight; Return
    // finishes the street, which is then picked unless the editor refuses it.
    void Draw(const std::vector<Vec3>& street) {
        Do("press Escape\nclick \"Draw a street\"");
        for (const Vec3& point : street) Click(point);
        Do("press Return");
    }
    // How far the parking places of the only row lie from their lane.
    std::vector<float> FromLane() const {
        // The distances are listed row by row in the order of the places, so two calls can be
        // compared entry by entry as long as no place was added or removed.
        std::vector<float> metres;
        for (const ParkingLineBuilder* parking : stage->FindAll<ParkingLineBuilder>()) {
            for (const ParkingLineData& row : parking->lineDatas) {
                const std::vector<Vec3> lane = row.SourcePath->WaypointPositions();
                for (const Ref<TrafficNode>& place : row.LineData)
                    metres.push_back(PathHelper::DistanceTo(lane, place->Owner().Position()));
            }
        }
        return metres;
    }
    // Sizes are asserted first because the loop indexes both lists.
    static void ExpectEqual(const std::vector<float>& metres, const std::vector<float>& others) {
        ASSERT_EQ(metres.size(), others.size());
        for (size_t i = 0; i < metres.size(); ++i) EXPECT_NEAR(metres[i], others[i], 0.1f);
    }
    // Around a corner of the small city, between two new arms of its junctions.
    RoadSegmentCreator& DrawStreet() {
        Open("Scenes/SmallCity");
        Show({100, 0, 100}, 480);
        // The two junctions lie 124 m from the middle, and each gets an arm on its outer side.
        for (const Vec3& junction : {Vec3(0, 0, 124), Vec3(124, 0, 0)}) {
            Click(junction);
            Do("click \"Add an arm\"");
        }
        Do("click \"Draw a street\"");
        // The first and last points lie at 136 m, 12 m beyond the middles of the junctions, which
        // is where the new arms end.
        for (const Vec2 point : {Vec2(0, 136), {40, 215}, {170, 215}, {215, 170}, {215, 40}, {136, 0}})
            Click({point.x, 0, point.y});
        Do("click \"Round the bends\"");
        return Picked<RoadSegmentCreator>();
    }

    // What is picked, as a T. It is looked up at each call, so a reference kept from an earlier
    // call goes on meaning the earlier object after another click.
    template <typename T>
    T& Picked() const {
        return *Ref(dynamic_cast<T*>(view->Picked()));
    }
    // Counts the nodes at which a street or junction has no neighbour. A single street has two, a
    // closed ring none, and each gap in the middle of a street adds two.
    auto OpenEnds() const {
        const auto isOpen = [](const TrafficNode* node) { return !NeighbourOf(*node); };
        return std::ranges::count_if(stage->FindAll<TrafficNode>(), isOpen);
    }
    // The points of those paths whose name begins with "E", one path after the other. Comparing
    // two such lists tells whether a line of places was made again just as it was.
    std::vector<Vec3> ParkingPaths(const RoadSegmentCreator& street) const {
        std::vector<Vec3> points;
        for (const Path* path : street.Owner().GetAllInChildren<Path>()) {
            if (path->Name().starts_with("E")) std::ranges::copy(path->WaypointPositions(), std::back_inserter(points));
        }
        return points;
    }
};

// Ends early once there are two.
size_t ServedStops(CityRun& city, int seconds) {
    // A set, because a bus waits at one node for many steps and comes round again; only different
    // stops count.
    std::set<Entity> served;
    Query<const TrafficDestinationComponent, On<TrafficPublicIdleComponent>> waiting(city.Entities());
    // The loop plays one second per turn and looks after each, so a stop is noticed if the vehicle
    // still waits there at the end of a second.
    for (int second = 0; second < seconds && served.size() < 2; ++second) {
        city.Run(1, 0.05f);
        waiting.Each([&](const TrafficDestinationComponent& way) { served.insert(way.CurrentNode); });
    }
    return served.size();
}

// The sizes are asserted first, since the loop reads both lists by the same index. The tolerance
// is in metres, and a failure names the index of the point.
void ExpectAlike(const std::vector<Vec3>& points, const std::vector<Vec3>& others, float tolerance = 0.001f) {
    ASSERT_EQ(points.size(), others.size());
    for (size_t i = 0; i < points.size(); ++i) EXPECT_LT(Distance(points[i], others[i]), tolerance) << i;
}

// Compares the directions of each two pieces in a row. A dot product of 0.8 allows a turn of about
// 37 degrees at one point; a lane of fewer than three points has nothing to compare and passes.
void ExpectNoKink(const std::vector<Vec3>& lane) {
    for (size_t i = 2; i < lane.size(); ++i)
        EXPECT_GT(Dot(Normalized(lane[i] - lane[i - 1]), Normalized(lane[i - 1] - lane[i - 2])), 0.8f) << "a kink at " << i;
}

// Walks the graph from path 0 and expects to meet as many paths as it has. Path 0 itself is not
// counted at the start, so some path must also lead back to it. A path without a way on is
// reported by its index.
void ExpectEveryPathToBeReachedAndLeft(const PathGraph& graph) {
    const auto nextOf = [&](int path) {
        std::vector<int> next(graph.GetConnectedPaths(path).begin(), graph.GetConnectedPaths(path).end());
        // A path can also run into the middle of another one. That one is kept apart from the
        // connected paths, and a negative index means that there is none.
        if (const int joined = graph.GetPathData(path).ConnectedPathIndex; joined >= 0) next.push_back(joined);
        return next;
    };
    std::set<int> reached;
    for (std::vector<int> open = nextOf(0); !open.empty();) {
        const int path = open.back();
        open.pop_back();
        EXPECT_FALSE(nextOf(path).empty()) << path;
        // A path may wait in the list several times, but it is expanded only when it first enters
        // the set, which ends the walk in a graph full of circles.
        if (reached.insert(path).second) std::ranges::copy(nextOf(path), std::back_inserter(open));
    }
    EXPECT_EQ(std::ssize(reached), graph.Count());
}

TEST_F(Editing, ABentStreetWithParkingPlacesJoinsTheCity) {
    Open("Scenes/SmallCity");
    Show({100, 0, 100}, 480);
    for (const Vec3& junction : {Vec3(0, 0, 124), Vec3(124, 0, 0)}) {
        Click(junction);
        // Four directions instead of three give each junction the outer arm to which the street is
        // drawn.
        Set("Direction count", "4");
    }
    Do("click \"Draw a street\"");
    for (const Vec2 point : {Vec2(0, 136), {40, 215}, {170, 215}, {215, 170}, {215, 40}, {136, 0}})
        Click({point.x, 0, point.y});
    RoadSegmentCreator& street = Picked<RoadSegmentCreator>();
    Do("click \"Round the bends\"");
    Set("Lane count", "2");

    Show({105, 0, 205}, 70);
    Click({100, 0, 209});
    Do("click \"Park across here\"");
    Set("Place count", "4");
    Set("Parking place spacing offset (m)", "0.5");
    Do("click \"Create the line\"");
    const std::vector<Vec3> created = ParkingPaths(street);
    // Opening the line again and creating it unchanged must give the same ways into the places,
    // point for point.
    Do("click \"Edit the line\"\nwait 0.05\nclick \"Create the line\"");
    ExpectAlike(ParkingPaths(street), created);
    const auto& places = street.Parking().lineDatas.at(0).LineData;
    ASSERT_EQ(places.size(), 4u);
    // Half a metre of extra spacing was set above, and the places then stand 3 m apart.
    EXPECT_NEAR(Distance(places[0]->Owner().Position(), places[1]->Owner().Position()), 3, 0.001f);
    EXPECT_EQ(street.Owner().GetAllInChildren<Path>().size(), 8u + 4u + 4u);

    // A footpath of one node, from the pavement behind the places.
    const PedestrianNode& pavement = *places[3]->Owner().FindChild("EnterParkingPedestrianNode")->Get<PedestrianNode>();
    Press("Tab", {110, 0, 185});
    Press("E", {110, 0, 185});
    Press("E", pavement.Owner().Position());
    EXPECT_TRUE(Picked<PedestrianNode>().HasDoubleConnection(pavement));

    Show({0, 0, 160}, 80);
    const Vec3 end = street.TryToGetNode(0)->Owner().Position();
    // The end of the street is drawn 8 m back towards the junction. It has to land where it was
    // let go, and the lane behind it must adapt without a kink.
    Drag(end, end + Vec3(0, 0, -8));
    EXPECT_LT(Distance(street.TryToGetNode(0)->Owner().Position(), end + Vec3(0, 0, -8)), 0.001f);
    ExpectNoKink(street.TryToGetNode(0)->lanes[1].paths[0]->WaypointPositions());

    // The ways in still follow the lane when the line is made again.
    const std::vector<Vec3> dragged = ParkingPaths(street);
    // The row is opened and made again by calls this time. The tolerance is wider than above
    // because the lane beside it has been bent meanwhile.
    street.Parking().EditParkingLine(0);
    street.Parking().CreateParkingLine();
    ExpectAlike(ParkingPaths(street), dragged, /*tolerance=*/0.02f);
    Set("Scene", "Mine/Town");
    Do("press F5\nsee \"Saved Mine/Town\"");
    stage.reset();

    CityRun city({.RoadsFile = "Mine/Town", .Cars = 0});
    ASSERT_TRUE(city.Start());
    // The saved streets are judged by the graph that the game builds from them, not by the objects
    // of the editor.
    ExpectEveryPathToBeReachedAndLeft(city.Entities().Single<PathGraph>());
}

TEST_F(Editing, ABusComesToTheStopsOfAStreetThatWasDrawn) {
    DrawStreet();
    Show({150, 0, 150}, 300);
    Click({80, 0, 213});
    // The middle of the street carries a dot that can be clicked as well. It is clicked below as
    // the second waymark of the line.
    const Vec3 dot = Picked<Path>().Owner().GetInParents<RoadSegment>()->Owner().Position();
    Do("click \"Line from here\"");
    Click(dot);  // the lane counts, not the dot that lies on it
    Do("press Return");
    // Looked up at each use, because undo and redo may put another object in the place of the
    // line.
    const auto line = [&] { return stage->FindFirst<TrafficPublicRoute>(); };
    ASSERT_TRUE(line() && !line()->routes.empty());
    EXPECT_EQ(line()->waymarks.size(), 2u);
    const size_t paths = line()->routes.size();
    for (const Vec3& place : {Vec3(110, 0, 213), Vec3(213, 0, 100)}) {
        Click(place);
        Do("click \"Add a stop here\"");
        EXPECT_EQ(Picked<TrafficNode>().trafficNodeType, TrafficNodeType::TrafficPublicStop);
    }
    // Each stop cuts the street and so adds paths to the way of the line, two for each of the two
    // stops.
    EXPECT_EQ(line()->routes.size(), paths + 4) << "it has found its way through the parts of the street";

    // One undo for each stop leads back to the number of paths before the first.
    Do("click \"Undo\"\nwait 0.05\nclick \"Undo\"");
    EXPECT_EQ(line()->routes.size(), paths);
    // Once by the keys and once by the button, which have to do the same.
    Do("press Control Shift Z\nwait 0.05\nclick \"Redo\"");
    EXPECT_EQ(line()->routes.size(), paths + 4);
    Do("type \"Scene\" \"Mine/Town\"\npress F5\nsee \"Saved Mine/Town\"");
    stage.reset();

    CityRun city({.RoadsFile = "Mine/Town", .Cars = 0});
    ASSERT_TRUE(city.Start());
    // The bus must have waited at both stops within 300 seconds of the game.
    EXPECT_EQ(ServedStops(city, /*seconds=*/300), 2u);
}

TEST_F(Editing, ALineKeepsItsStreetsWhenOthersAreLaid) {
    for (const char* lanes : {"1", "2"}) {
        Open(std::string("Mine/Ring") + lanes);
        // The ring has its long sides at z = 60 and z = -60, and the lane clicked at z = 62 runs
        // beside the middle of the upper one.
        Show({0, 0, 0}, 420);
        Draw({{-100, 0, -60}, {-100, 0, 60}, {100, 0, 60}, {100, 0, -60}, {-100, 0, -60}});
        Click({20, 0, 62});
        Do("click \"Line from here\"\nwait 0.05\nclick \"Done\"");
        const auto& line = *stage->FindFirst<TrafficPublicRoute>();
        // The length of the way round, before the new street offers another.
        const float metres = line.Length();
        // Through the place at which the line was begun. It gives a shorter way round, too.
        Do("press Escape\nclick \"Draw a street\"");
        for (const float z : {110, -110}) Click({28, 0, z});
        Set("Lane count", lanes);
        Do("press Return");
        // The line must still take its old way; the junctions alone may change its length by up to
        // 3 m.
        EXPECT_NEAR(line.Length(), metres, 3);
        // The new junction at (28, 60) is pulled 20 m outwards. A line that stayed on its street
        // becomes longer by this, while one that had left it would not.
        Drag({28, 0, 60}, {20, 0, 80});
        EXPECT_GT(line.Length(), metres) << "it runs through the street that was dragged aside";
        stage.reset();
    }
}

TEST_F(Editing, TramsRunOnRailsInAStreetThatWasDrawnAndAStopLeavesItsRulesAlone) {
    DrawStreet();
    Show({150, 0, 150}, 300);
    Click({80, 0, 213});
    // A priority that differs from the ordinary one marks the lane, so that its pieces can be
    // recognised after the stops have cut it.
    Picked<Path>().priority = 3;
    Do("click \"Line from here\"\nwait 0.05\nclick \"Done\"\nwait 0.05\nclick \"Run trams\"");
    for (const Vec3& place : {Vec3(110, 0, 213), Vec3(213, 0, 100)}) {
        Click(place);
        Do("click \"Add a stop here\"");
    }
    const auto& line = *stage->FindFirst<TrafficPublicRoute>();
    EXPECT_TRUE(std::ranges::all_of(line.routes, [](const Ref<Path>& path) { return path->rail; }));
    // Two stops cut the marked lane into three pieces, and each must have kept the priority.
    EXPECT_GE(std::ranges::count(line.routes, 3, [](const Ref<Path>& path) { return path->priority; }), 3);
    // Saved before the line is deleted: the file keeps the trams for the city below, while the
    // stage is used to see what the deletion does.
    ASSERT_TRUE(view->Save("Mine/Town"));
    view->Pick(&line.Owner());
    Do("press Delete");
    const std::vector<Path*> paths = stage->FindAll<Path>();
    EXPECT_TRUE(std::ranges::none_of(paths, &Path::rail)) << "the rails go with their line";
    stage.reset();

    {
        // The block ends this city before the next one is started.
        CityRun city({.RoadsFile = "Mine/Town", .Cars = 20});
        ASSERT_TRUE(city.Start());
        EXPECT_EQ(ServedStops(city, /*seconds=*/300), 2u);
        EXPECT_FALSE((Query<On<TrafficPublicTag, TrafficRailMovementTag>>(city.Entities()).IsEmpty()));
    }
    // The same streets are laid into another scene by a change of its plan. There the trams are
    // not expected to run, but the log has to say so.
    CityRun hybrid("Scenes/HybridCity", [](CityPlan& plan) { plan.RoadsFile = "Mine/Town"; });
    ASSERT_TRUE(hybrid.Start());
    hybrid.Run(5);
    EXPECT_TRUE(
        std::ranges::any_of(log.Lines(), [](const LogLine& line) { return line.Text.find("no trams") != line.Text.npos; }));
}

TEST_F(Editing, ABusGoesRoundOnTheFirstStreetOfAnEmptyScene) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    // The fifth point repeats the first, which closes the ring and finishes the street without
    // Return.
    for (const Vec2 corner : {Vec2(-50, -30), {-50, 40}, {50, 40}, {50, -30}, {-50, -30}}) Click({corner.x, 0, corner.y});
    EXPECT_FALSE(view->IsDrawing()) << "a click on its first node closes the ring";
    Click({-12, 0, 42});
    Do("click \"Line from here\"\nwait 0.05\nclick \"Done\"");
    // The second stop cuts the piece of street that ends at the first one.
    for (const Vec3& place : {Vec3(12, 0, 42), Vec3(-52, 0, -2)}) {
        Click(place);
        Do("click \"Add a stop here\"");
    }
    Do("see \"2 stops\"\nclick \"Save\"\nsee \"Saved Mine/New\"");
    stage.reset();

    CityRun city({.RoadsFile = "Mine/New", .Cars = 0});
    ASSERT_TRUE(city.Start());
    // The stops must be visible as well: one shelter is drawn for each, recognised by its mesh.
    int shelters = 0;
    Query<const MeshReference>(city.Entities()).Each([&](const MeshReference& drawn) {
        shelters += drawn.Mesh == MeshNamed("Shelter");
    });
    EXPECT_EQ(shelters, 2);
    EXPECT_EQ(ServedStops(city, /*seconds=*/120), 2u);
}

TEST_F(Editing, AStopMovesAlongItsStreetAndLeavesItWhole) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Do("click \"Draw a street\"");
    // A ring of 240 by 160 m, so the stop can be dragged along a side and round a corner.
    for (const Vec2 corner : {Vec2(-120, -80), {120, -80}, {120, 80}, {-120, 80}, {-120, -80}}) Click({corner.x, 0, corner.y});
    Click({60, 0, -82});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    Click({30, 0, -82});
    Do("click \"Line from here\"\nwait 0.05\nclick \"Done\"");
    // Counted before the stop cuts the street, to be compared once the stop is gone.
    const size_t streets = stage->FindAll<RoadSegment>().size();
    Click({0, 0, -82});
    Do("click \"Add a stop here\"");
    TrafficNode& stop = Picked<TrafficNode>();
    // The drag starts where the stop really is, since it does not lie exactly where the mouse let
    // go before. The log is cleared first, so that what is checked belongs to this drag alone.
    const auto dragTo = [&](const Vec3& place) {
        log.Clear();
        Drag(stop.Owner().Position(), place);
        EXPECT_TRUE(stage->FindFirst<TrafficPublicRoute>()->IsWhole());
        EXPECT_TRUE(std::ranges::none_of(log.Lines(), [](const LogLine& line) { return line.Level >= LogLevel::Warning; }));
    };
    // The mouse ends 4 m beside the street, and the stop has to come down on its middle at z =
    // -80.
    dragTo({-35, 0, -76});
    EXPECT_LT(Distance(stop.Owner().Position(), {-35, 0, -80}), 1.0f);
    // On the parking places the stop is refused. This is told by a line below the level of a
    // warning, since dragTo accepts no warning, and the stop stays on the street.
    dragTo({60, 0, -80});
    EXPECT_TRUE(log.Contains("too near the parking places"));
    EXPECT_NEAR(stop.Owner().Position().z, -80, 0.1f);
    dragTo({120, 0, 0});  // round the bend
    EXPECT_LT(Distance(stop.Owner().Position(), {120, 0, 0}), 1.0f);
    EXPECT_EQ(stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).LineData.size(), 4u);

    // A stop lies where two parts of the street meet, so there are two nodes at one place. The
    // other one is deleted here, and the two parts must become one again.
    view->Pick(NeighbourOf(stop));  // beside it
    Do("press Delete");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), streets);
    EXPECT_TRUE(stage->FindFirst<TrafficPublicRoute>()->IsWhole());
}

TEST_F(Editing, ABendStaysAsItIsWhenAStopIsDraggedThroughIt) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-160, 0, 60}, {-60, 0, 60}, {-130, 0, -40}, {60, 0, -40}});
    Do("press Escape");
    // The line of whichever street is found first. It is asked again after the deletion, when the
    // parts have been joined.
    const auto line = [&] { return stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line(); };
    const std::vector<Vec3> before = line();
    const std::vector<Vec3> lane =
        stage->FindFirst<RoadSegmentCreator>()->TryToGetNode(0)->lanes[0].paths[0]->WaypointPositions();
    // The middle between two neighbouring points of the lane lies in the bend, where a stop is
    // refused.
    Click((lane[6] + lane[7]) * 0.5f);
    Do("click \"Add a stop here\"\nsee \"The street bends there\"");
    // On the straight part the same button works, and from there the stop is dragged on.
    Click({-110, 0, 58});
    Do("click \"Add a stop here\"");
    TrafficNode& stop = Picked<TrafficNode>();
    // The places lead along the street in small steps, through the first bend and then through the
    // second. None of them lies exactly on the street.
    for (const Vec2 place :
         {Vec2(-80, 58), {-74, 56}, {-70, 52}, {-72, 44}, {-78, 35}, {-110, -10}, {-118, -24}, {-122, -34}, {-90, -40}}) {
        Drag(stop.Owner().Position(), {place.x, 0, place.y});
        // The street is compared with its line from before the stop, so neither bend may be
        // flattened or moved.
        EXPECT_LT(PathHelper::DistanceTo(before, stop.Owner().Position()), 0.1f);
    }
    EXPECT_LT(Distance(stop.Owner().Position(), {-90, 0, -40}), 5) << "it goes on behind both bends";
    // Once the stop is deleted, the points of the old line must all lie on the new one.
    Do("press Delete");
    for (const Vec3& point : before) EXPECT_LT(PathHelper::DistanceTo(line(), point), 0.1f);
}

TEST_F(Editing, OtherStopsStayWhenOneOrASideStreetIsRemoved) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-110, 0, 0}, {110, 0, 0}});
    // The side street puts a junction at x = 0, between the stops at -40 and 40.
    Draw({{0, 0, 0}, {0, 0, 80}});
    for (const float x : {-80.0f, -40.0f, 40.0f}) {
        Click({x, 0, -2});
        Do("click \"Add a stop here\"\npress Escape");
    }
    // Sorted from west to east, so that an index means the same stop in each call.
    const auto stops = [&] {
        std::vector<TrafficNode*> nodes = stage->FindAll<TrafficNode>();
        std::erase_if(nodes,
                      [](const TrafficNode* node) { return node->trafficNodeType != TrafficNodeType::TrafficPublicStop; });
        std::ranges::sort(nodes, {}, [](const TrafficNode* node) { return node->Owner().Position().x; });
        return nodes;
    };
    // Without the side street its junction goes too, and the two halves are joined. The stops on
    // both sides have to survive this.
    Click({2, 0, 50});
    Do("press Delete");
    ASSERT_EQ(stops().size(), 3u);
    // The second stop from the west is deleted each time: first the one at -40, then the one at
    // 40, so the one at -80 is left.
    for (const size_t left : {2, 1}) {
        view->Pick(stops()[1]);
        Do("press Delete");
        ASSERT_EQ(stops().size(), left);
    }
    EXPECT_NEAR(stops()[0]->Owner().Position().x, -80, 4);
}

TEST_F(Editing, ACarParkStaysWhenAStopBesideItIsRemoved) {
    for (const bool picksOther : {false, true}) {  // the two ends at a stop belong to different parts of the street
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-150, 0, 0}, {180, 0, 0}});
        Click({60, 0, -2});
        Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\nwait 0.05\nclick \"Make a car park\"\npress Escape");
        Click({0, 0, -2});
        Do("click \"Add a stop here\"");
        // Picks the node on the other side of the cut, so that the deletion starts from the other
        // part of the street.
        if (picksOther) view->Pick(NeighbourOf(Picked<TrafficNode>()));
        Do("press Delete");
        // Both halves are one street again, and the car park beside it must still know its four
        // places.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
        const auto* carPark = stage->FindFirst<TrafficAreaAuthoring>();
        ASSERT_TRUE(carPark);
        EXPECT_EQ(carPark->TryToGetNodes(TrafficAreaNodeType::Default).size(), 4u);
    }
}

TEST_F(Editing, AStopMovesAlongAStraightStreetBetweenJunctions) {
    Open("Scenes/SmallCity");
    Show({62, 0, 0}, 200);
    const size_t segments = stage->FindAll<RoadSegment>().size();
    Click({62, 0, -2});
    Do("click \"Add a stop here\"");
    TrafficNode& stop = Picked<TrafficNode>();
    const Vec3 place = stop.Owner().Position();
    // Dragged 15 m along the street and 4 m sideways. Only the part along the street counts.
    Drag(place, place + Vec3(-15, 0, 4));
    EXPECT_LT(Distance(stop.Owner().Position(), place - Vec3(15, 0, 0)), 1.0f);
    // The mouse goes on to the junction itself, but the stop has to halt at a distance from it and
    // leave the street joined at both ends.
    Drag(stop.Owner().Position(), {124, 0, 0});
    EXPECT_LT(stop.Owner().Position().x, 105) << "before the junction";
    for (const TrafficNode* end : Ref(stop.Owner().GetInParents<RoadSegmentCreator>())->Arms()) EXPECT_TRUE(NeighbourOf(*end));
    Do("press Delete");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments);
    EXPECT_TRUE(std::ranges::none_of(log.Lines(), [](const LogLine& line) { return line.Level >= LogLevel::Warning; }));
}

TEST_F(Editing, ARingBecomesARoundaboutByOneSwitch) {
    // One ring with long straight sides and one nearly round with short ones, because the switch
    // has to make a proper roundabout of either.
    const std::vector<Vec2> wide{{-50, -30}, {-50, 40}, {50, 40}, {50, -30}};
    const std::vector<Vec2> round{{0, 25}, {18, 18}, {25, 0}, {18, -18}, {0, -25}, {-18, -18}, {-25, 0}, {-18, 18}};
    for (const std::vector<Vec2>& corners : {wide, round}) {
        Open("Mine/New");
        Do("click \"Draw a street\"");
        for (const Vec2 corner : corners) Click({corner.x, 0, corner.y});
        Click({corners.front().x, 0, corners.front().y});
        Do("click \"One way\"\nwait 0.1\nclick \"Connect and bake\"\nsee \"Baking complete\"");
        for (const LogLine& line : log.Lines()) EXPECT_NE(line.Level, LogLevel::Warning) << line.Text;
        // A ring consists of two street objects, since one street cannot begin and end at the same
        // node. The switch has to reach both of them.
        EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), 2u);
        for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) EXPECT_TRUE(street->drawnStreet.oneWay);
    }
}

TEST_F(Editing, ALargeRingIsClosedFromFarAway) {
    Open("Mine/New");
    // At a height of 1500 m one pixel covers much more ground, and the click on the first corner
    // still has to close the ring.
    Show({}, 1500);
    Do("click \"Draw a street\"");
    for (const Vec3& corner : {Vec3(-400, 0, -300), {-400, 0, 300}, {400, 0, 300}, {400, 0, -300}, {-400, 0, -300}})
        Click(corner);
    EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), 2u);
}

TEST_F(Editing, CarsParkAndLeaveInTurnWhereACarParkWasMade) {
    DrawStreet();
    Show({105, 0, 205}, 70);
    Click({75, 0, 213});
    // A stop that lies on the way to the places. It cuts the street, but it may not become the
    // entrance of the car park.
    Do("click \"Add a stop here\"");
    Click({95, 0, 213});
    Do("click \"Park across here\"");
    const auto& parking = Picked<ParkingLineBuilder>();
    Set("Place count", "6");
    Do("click \"Create the line\"\nwait 0.05\nclick \"Make a car park\"");
    const auto& area = Picked<TrafficAreaAuthoring>();
    const auto entrances = area.TryToGetNodes(TrafficAreaNodeType::Enter);
    ASSERT_EQ(entrances.size(), 1u);
    EXPECT_LT(Distance(entrances[0]->Owner().Position(), {0, 0, 136}), 1) << "cars choose another way at the crossing";
    // Picking one of the places offers the line for editing again.
    Click(parking.lineDatas[0].LineData[2]->Owner().Position());
    Do("click \"Edit the line\"\nwait 0.05\nclick \"Create the line\"");
    // Creating the line again makes new places, which the car park has to take over without being
    // made again itself.
    for (const Ref<TrafficNode>& place : parking.lineDatas[0].LineData) EXPECT_TRUE(area.HasNode(*place));
    // Leaves the car park and enters it again by its buttons; all six places must be inside
    // afterwards.
    Do("click \"Car park: leave\"\nwait 0.05\nclick \"Car park: inside\"");
    EXPECT_EQ(area.TryToGetNodes(TrafficAreaNodeType::Default).size(), 6u);
    ASSERT_TRUE(view->Save("Mine/Town"));
    stage.reset();

    CityRun city({.RoadsFile = "Mine/Town", .Cars = 40});
    ASSERT_TRUE(city.Start());
    Query<On<TrafficMovingToExitTag>> leaving(city.Entities());
    // Ends as soon as one car is on its way out, which it can only be after it has parked.
    for (int seconds = 0; seconds < 600 && leaving.Snapshot().empty(); ++seconds) city.Run(1, 0.05f);
    EXPECT_FALSE(leaving.Snapshot().empty());
}

TEST_F(Editing, CarsLearnOfAFullCarParkAtTheLastFork) {
    DrawStreet();
    Show({105, 0, 205}, 70);
    Click({95, 0, 213});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"");
    // Paths inside a junction that end at (0, 136), the arm from which the street with the places
    // begins.
    const auto leadsThere = [](const Path* path) {
        return path->connectedTrafficNode && !path->IsExternal() &&
               Distance(path->connectedTrafficNode->Owner().Position(), {0, 0, 136}) < 1;
    };
    std::vector<Path*> ways = stage->FindAll<Path>();
    // What is left are the ways by which cars get into this street from the several sides of the
    // crossing.
    std::erase_if(ways, [&](const Path* path) { return !leadsThere(path); });
    ASSERT_GT(ways.size(), 1u);
    // All but the first are destroyed, so cars can reach the street from one side only. The
    // entrance must still lie at the arm itself.
    for (Path* way : std::span(ways).subspan(1)) PathHelper::DestroyPath(way);  // one arm leads there, and elsewhere too
    Do("click \"Make a car park\"");
    const auto entrances = Picked<TrafficAreaAuthoring>().TryToGetNodes(TrafficAreaNodeType::Enter);
    ASSERT_EQ(entrances.size(), 1u);
    EXPECT_LT(Distance(entrances[0]->Owner().Position(), {0, 0, 136}), 1);
}

TEST_F(Editing, ACarParkFindsItsEntranceAgainAndGoesWithItsLastPlace) {
    DrawStreet();
    Show({105, 0, 205}, 120);
    // A row at x = 70 and one at x = 110 beside the same street, with a car park made at each.
    for (const float x : {70.0f, 110.0f}) {
        Click({x, 0, 213});
        Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\nwait 0.05\nclick \"Make a car park\"");
    }
    // A Ref, because the car park is to disappear during the test and the loop at the end has to
    // notice this.
    const Ref area = Picked<TrafficAreaAuthoring>();
    RoadSegmentCreator& street = *Ref(area->Owner().GetInParents<RoadSegmentCreator>());
    // The list keeps its place for an entrance when the node is deleted, so front() may be asked,
    // and the reference in it is empty.
    const auto entrance = [&] { return area->TryToGetNodes(TrafficAreaNodeType::Enter).front(); };
    view->Pick(entrance().Get());
    Do("press Delete");
    EXPECT_FALSE(entrance());
    Show({100, 0, 100}, 480);
    Click({0, 0, 124});
    // Connecting the streets again must find an entrance anew, though the junction has been
    // rebuilt with one more arm.
    Do("click \"Add an arm\"\nwait 0.05\nclick \"Connect and bake\"");
    EXPECT_TRUE(entrance());

    view->Pick(street.Arms().front());
    // A second lane would move the lane from which the cars turn into the places, so the number
    // has to stay at 1.
    Set("Lane count", "2");
    EXPECT_EQ(street.Arms().front()->laneCount, 1) << "the ways into the places are kept";
    // Removes one row after the other through its first place. The car park has to go together
    // with the last row, neither earlier nor later, which the line below checks.
    while (area && !street.Parking().lineDatas.empty()) {
        view->Pick(street.Parking().lineDatas.front().LineData.front().Get());
        Do("click \"Remove the line\"");
    }
    EXPECT_TRUE(!area && street.Parking().lineDatas.empty());
}

TEST_F(Editing, ARowOfPlacesSaysWhyItIsShorterThanWanted) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    // The first side is 80 m long, with a bend at x = 30. Fifty places find no room there, so the
    // row is cut short and the log gives the reason.
    for (const Vec2 point : {Vec2(-50, 0), {30, 0}, {30, 70}}) Click({point.x, 0, point.y});
    RoadSegmentCreator& street = Picked<RoadSegmentCreator>();
    Do("press Return");
    Click({-30, 0, -2});
    Do("click \"Park across here\"");
    Set("Place count", "50");
    Do("click \"Create the line\"\nsee \"too short for 50\"");
    // No place may lie beyond the bend.
    for (const Ref<TrafficNode>& place : street.Parking().lineDatas.at(0).LineData) EXPECT_LT(place->Owner().Position().x, 32);
}

TEST_F(Editing, SegmentsArePlacedTurnedJoinedAndRemoved) {
    Open("Mine/New");
    Do("click \"Place\"");
    Click({0, 0, 0});
    RoadSegmentCreator& first = Picked<RoadSegmentCreator>();
    Do("press Return");
    // Let go at (1, 41), the segment lands at (2.5, 42.5), so it snaps and does not follow the
    // mouse exactly.
    Drag(first.Owner().Position(), {1, 0, 41});
    EXPECT_EQ(first.Owner().Position(), Vec3(2.5f, 0, 42.5f));
    Do("click \"Place\"");
    Click({0, 0, 0});
    // Two presses of T turn the segment by 180 degrees, so that one of its arms faces the first
    // one.
    Do("press T\npress T\npress Return\nclick \"Connect and bake\"");
    EXPECT_NEAR(Picked<RoadSegmentCreator>().Owner().EulerAngles().y, 180, 0.01f);
    // The arm of the first segment that has been joined. An external path is one that leads out of
    // its segment to a neighbour.
    const TrafficNode& arm = *first.TryToGetNode(0);
    ASSERT_TRUE(arm.GetAnyPath(/*external=*/true));

    Do("press Delete");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
    // The neighbour is gone, and with it the path that led to it; otherwise cars would drive into
    // nothing.
    EXPECT_FALSE(arm.GetAnyPath(/*external=*/true));

    // The warning names the node by its place in the scene, and "Show it" picks just this node.
    Do("click \"Connect and bake\"\nsee \"No street leads on from New/Roads/CrossRoadT1/TrafficNodes/TrafficNode3\"");
    Do("click \"Show it\"");
    EXPECT_EQ(&Picked<TrafficNode>(), first.TryToGetNode(2));
}

TEST_F(Editing, ChangesAreGivenUpOnlyByWhoClosesTheWindowTwice) {
    Application& application = Application::Current();
    // Asks once and tells whether the program is really going to end.
    const auto closes = [&] {
        application.AskToQuit();
        return application.IsQuitting();
    };
    Open("Mine/Town");
    Draw({{-100, 0, 0}, {100, 0, 0}});
    EXPECT_FALSE(closes());
    // Another change after the first question counts as unsaved again, so the question is put once
    // more.
    Draw({{-100, 0, 60}, {100, 0, 60}});
    EXPECT_FALSE(closes()) << "nobody has asked about these changes";
    EXPECT_TRUE(closes());
    // Somebody who closes the window twice has decided to give the changes up, so no copy of them
    // may be written.
    EXPECT_FALSE(Scenes::HasFile("Mine/Town-unsaved"));
}

TEST_F(Editing, ChangesAreKeptWhenASignalEndsTheProgram) {
    Open("Mine/Town");
    Draw({{-100, 0, 0}, {100, 0, 0}});
    // Quit ends the program without a question, unlike AskToQuit. The changes are therefore
    // written beside the scene, under a name of their own.
    Application::Current().Quit();
    EXPECT_TRUE(Application::Current().IsQuitting());
    EXPECT_TRUE(Scenes::HasFile("Mine/Town-unsaved"));
    // Nothing has changed since the first copy, so a second call may write nothing.
    view->KeepUnsavedChanges();
    EXPECT_FALSE(Scenes::HasFile("Mine/Town-unsaved2")) << "they are kept already";
    Draw({{-100, 0, 60}, {100, 0, 60}});
    // With new changes a second copy is written, and the first one is not overwritten.
    view->KeepUnsavedChanges();
    EXPECT_TRUE(Scenes::HasFile("Mine/Town-unsaved2")) << "the other ones are still there";
}

// Each is named by the junctions that it joins, or would be if one were not gone.
TEST_F(Editing, AStreetGetsAJunctionWhereItCrossesAnotherOne) {
    Open("Scenes/SmallCity");
    Show({0, 0, 0}, 300);
    Do("click \"Draw a street\"");
    // The new street runs across the one along z = 0 at x = 60, between two of the city's
    // junctions.
    for (const Vec3& point : {Vec3(60, 0, 60), Vec3(60, 0, -60)}) Click(point);
    Do("press Return");
    const auto segments = stage->FindAll<RoadSegmentCreator>();
    const auto isThere = [](const auto* segment) { return Distance(segment->Owner().Position(), {60, 0, 0}) < 1; };
    const auto junction = std::ranges::find_if(segments, isThere);
    ASSERT_NE(junction, segments.end());
    EXPECT_EQ((*junction)->Arms().size(), 4u);
    for (const TrafficNode* arm : (*junction)->Arms()) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();

    // A segment that is put down half on a street belongs into its line.
    view->Edit([&] { view->Pick(view->Tools().Place("Crossroad1", {8, 0, -62})); });
    // Put down at x = 8, the segment moves to x = 0, onto the line of the street there.
    EXPECT_NEAR(PlaceOf(*view->Picked()).x, 0, 0.001f);
}

TEST_F(Editing, NoPanelOpensWhereAStreetIsDrawn) {
    Open("Mine/New");
    // The second point is clicked at (980, 450), on a part of the screen that a panel covers once
    // the street is finished.
    Do("click \"Draw a street\"\nclick 980 300\nclick 980 450\nsee \"Road segment creator\"");
    EXPECT_FALSE(ui::ElementAt({980, 450}));
    Do("press Return\nwait 0.1");
    EXPECT_TRUE(ui::ElementAt({980, 450}));
}

// The hill is made by raising the end at x = 60 to 10 m while the end at x = -60 stays at 0. At x
// = 30 the street is therefore 10 * 90 / 120 = 7.5 m high.
TEST_F(Editing, AStreetThatIsDrawnOnAHillBeginsAtTheHeightOfTheGround) {
    Open("Mine/Hill");
    Show({0, 0, 0}, 300);
    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-60, 0, 0), Vec3(60, 0, 0)}) Click(point);
    Do("press Return\npress Escape");
    Click({60, 0, 0});
    Set("Position", "60 10 0");
    Do("press Escape\nclick \"Draw a street\"");
    // The first click lies some metres beside the street and has to be taken at the height of the
    // street, not at zero.
    for (const Vec3& point : {Vec3(30, 7.5f, 25), Vec3(30, 7.5f, 70)}) Click(point);
    Do("press Return");
    const Vec3 start = Picked<RoadSegmentCreator>().TryToGetNode(0)->Owner().Position();
    EXPECT_LT(Distance(start, {30, 7.5f, 25}), 2);
}

TEST_F(Editing, AStreetPassesBelowAHighOneAndRisesToALowerOne) {
    for (const float height : {6.0f, 4.0f}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Do("click \"Draw a street\"");
        for (const float x : {-120.0f, 0.0f, 120.0f}) Click({x, 0, 0});
        Do("press Return\npress Escape");
        // The first click picks the street; the second gets at the node in its middle, whose
        // position is then raised.
        Click({0, 0, 0});
        Click({0, 0, 0});  // its control node
        Set("Position", fmt::format("0 {} 0", height));
        Do("press Escape\nclick \"Draw a street\"");
        // The new street crosses at x = 10, close to the highest point, from z = -70 to z = 70.
        for (const float z : {-70.0f, 70.0f}) Click({10, 0, z});
        Do("press Return");
        const auto segments = stage->FindAll<RoadSegmentCreator>();
        const auto junction =
            std::ranges::find_if(segments, [](const RoadSegmentCreator* segment) { return segment->Arms().size() == 4; });
        // At 6 m there is room to pass below, so no junction is made and the log speaks of a
        // bridge. At 4 m the new street has to rise to a junction.
        ASSERT_EQ(junction == segments.end(), height == 6);
        EXPECT_EQ(log.Contains("as a bridge"), height == 6);
        log.Clear();
        if (junction == segments.end()) continue;
        // The arms of the new junction have to lie at about the height of the raised street, not
        // on the ground.
        for (const TrafficNode* arm : (*junction)->Arms()) EXPECT_NEAR(arm->Owner().Position().y, height, 1);
    }
}

// A lasso: it leads on from a street's end, and returns to that street.
TEST_F(Editing, ALoopGetsAJunctionWhereItReturnsAndItsHillRisesEvenly) {
    Open("Mine/New");
    Show({0, 0, 60}, 400);
    Draw({{-60, 0, -60}, {60, 0, -60}, {60, 0, 0}, {-60, 0, 0}, {-60, 0, 60}, {60, 0, 60}});
    // Begins at the last point of the first street and comes back to its upper side at (10, 60),
    // where it needs a junction with three arms.
    Draw({{60, 0, 60}, {120, 0, 60}, {120, 0, 130}, {10, 0, 130}, {10, 0, 60}});
    const auto segments = stage->FindAll<RoadSegmentCreator>();
    const auto junction =
        std::ranges::find_if(segments, [](const RoadSegmentCreator* segment) { return segment->Arms().size() == 3; });
    ASSERT_NE(junction, segments.end());
    for (const TrafficNode* arm : (*junction)->Arms()) ASSERT_TRUE(NeighbourOf(*arm));

    const Vec3 place = (*junction)->Owner().Position();
    Click(place);
    // The junction is lifted to 30 m, and the streets at it have to spread the height over their
    // length.
    Set("Position", fmt::format("{} 30 {}", place.x, place.z));
    for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
        const Path* line = street->drawnStreet.CustomPath();
        if (!line) continue;
        const std::vector<Vec3> points = PathHelper::ControlPoints(*line);
        // The loop begins and ends near the lifted junction, so both ends of its line lie high. It
        // has no reason to dip in between and must stay at 30 m.
        const bool isOfLoop = points.front().y > 29 && points.back().y > 29;
        for (size_t i = 1; i < points.size(); ++i) {
            // Between neighbouring points the height may change by at most 12 percent of their
            // distance.
            EXPECT_LT(std::abs(points[i].y - points[i - 1].y), 0.12f * Distance(points[i], points[i - 1]));
            EXPECT_TRUE(!isOfLoop || std::abs(points[i].y - 30) < 0.01f) << points[i].y;
        }
    }
    EXPECT_FALSE(log.Contains("too steep"));
}

TEST_F(Editing, AStreetIsNotFinishedWhileItCrossesAnotherOneWithoutRoomForAJunction) {
    Open("Scenes/SmallCity");
    Show({0, 0, 0}, 300);
    const size_t before = stage->FindAll<RoadSegment>().size();
    Do("click \"Draw a street\"");
    // The last piece crosses the street along z = 0 at about x = 24, too near to the junction in
    // the middle of the city for another one.
    for (const Vec3& point : {Vec3(40, 0, 60), Vec3(30, 0, 40), Vec3(20, 0, -30)}) Click(point);
    Do("press Return\nsee \"another junction is too near\"");
    // Return does not finish such a street. It stays in the pen with its points, so that they can
    // be corrected.
    EXPECT_TRUE(view->Pen().IsDrawing());
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);
    EXPECT_FALSE(view->Save("Mine/Crossed")) << "cars would drive through each other there";

    // Takes back the last point only. The street then ends in the free block and can be finished.
    Do("press Control Z");
    Click({60, 0, 30});
    Do("press Return");
    EXPECT_FALSE(view->Pen().IsDrawing());
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);

    // The finished street is led on by a point beyond the crossing, which is refused. Without this
    // point Return accepts it again, and nothing of it may reach across.
    Do("click \"Continue\"");
    const RoadSegmentCreator& street = Picked<RoadSegmentCreator>();
    Click({15, 0, -40});
    Do("press Return\nsee \"no junction fits\"\npress Control Z\npress Return");
    EXPECT_FALSE(view->Pen().IsDrawing());
    for (const Vec3& point : PathHelper::ControlPoints(*street.drawnStreet.CustomPath())) EXPECT_GT(point.z, 20);

    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-30, 0, 40), Vec3(-20, 0, -30)}) Click(point);
    Do("press Return\nsee \"no junction fits\"");
    // Hides the log of the fixture, so that only lines from here on are counted.
    const LogCapture log;
    Do("press Control Z");
    EXPECT_TRUE(log.Lines().empty()) << "what is wrong with it has been said";
    // With its last point taken back, this street is a single point and leaves no segment.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);

    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-50, 0, 60), Vec3(-30, 0, 40), Vec3(-20, 0, -30)}) Click(point);
    // The first Escape tries to finish the street and fails like Return, and the second gives it
    // up.
    Do("press Escape\nsee \"no junction fits\"\npress Escape");
    EXPECT_FALSE(view->Pen().IsDrawing());
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1);

    // A street that failed can be left in two ways: by beginning another one or by Escape. Either
    // way nothing of it may stay on the stage.
    for (const char* leave : {"click \"Draw a street\"", "press Escape"}) {
        // After the first round the pen is already out, because that round was left by beginning a
        // new street.
        if (!view->Pen().IsDrawing()) Do("click \"Draw a street\"");
        for (const Vec3& point : {Vec3(-50, 0, 60), Vec3(-30, 0, 40), Vec3(-20, 0, -30)}) Click(point);
        Do("press Return\nsee \"no junction fits\"");
        Click({-30, 0, -40});
        Do(leave);
        EXPECT_FALSE(view->Pen().HasStreet()) << leave;
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before + 1) << leave;
    }
}

TEST_F(Editing, ACrossingOfAOneWayStreetThatWasRemovedCanBeDrawnAgain) {
    // The gap is closed once in each direction, so one of the two goes against the one-way street.
    for (const float from : {18.0f, -18.0f}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Do("press Escape\nclick \"Draw a street\"");
        for (const float z : {80.0f, -80.0f}) Click({0, 0, z});
        Do("click \"One way\"\npress Return\npress Escape");
        Click({0, 0, 0});
        Do("press Delete");
        // Without its junction each of the two streets is left in two pieces.
        ASSERT_EQ(stage->FindAll<RoadSegment>().size(), 4u);
        Draw({{0, 0, from}, {0, 0, -from}});
        // The gap is bridged by the junction alone, without further pieces of street.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 5u);
        for (const auto* node : stage->FindAll<TrafficNode>()) {
            // The far ends lie 80 or 100 m from the middle and may stay open. Any nearer node has
            // to be joined.
            const bool isOpen = Length(node->Owner().Position()) > 75;
            EXPECT_TRUE(isOpen || NeighbourOf(*node)) << node->Name();
        }
    }
}

TEST_F(Editing, AWarningLeadsToThePlaceThatItNames) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    // Two corners follow each other at distances of 20 and 6 m, which leaves no room to round
    // them.
    Draw({{-100, 0, 0}, {0, 0, 0}, {20, 0, 0}, {20, 0, 6}, {-60, 0, 60}});
    Do("see \"bends too sharply\"\nclick \"Show it\"");
    const Vec3 bend = Picked<RoadSegmentCreator>().drawnStreet.FindSharpBends().front();
    // "Show it" must bring the bend into the middle of the view, measured where the line of sight
    // meets the ground.
    EXPECT_LT(Distance(*view->Eyes().Middle().AtHeight(0), bend), 2);
}

TEST_F(Editing, AStreetNeedsRoomBesideAnother) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    // The second street lies only 10 m beside the first over its whole length, so it is refused
    // and remains in the pen.
    for (const float z : {0.0f, 10.0f}) Draw({{-100, 0, z}, {100, 0, z}});
    Do("see \"too close to another one\"");
    EXPECT_TRUE(view->Pen().IsDrawing());
}

TEST_F(Editing, ASlantedStreetIsDrawnBackToTheStreetFromWhichItsJunctionWasRemoved) {
    Open("Mine/New");
    Show({0, 0, 0}, 520);
    Draw({{-160, 0, 0}, {160, 0, 0}});
    Draw({{-60, 0, 0}, {0, 0, 80}});
    Click({-60, 0, 0});
    Do("press Delete");
    std::vector<Vec3> ends;
    for (const TrafficNode* end : stage->FindAll<TrafficNode>()) {
        const Vec3 place = end->Owner().Position();
        // Finds the end of the slanted street that the removed junction left behind: above the
        // straight street, but not the far end at z = 80.
        if (place.z > 1 && place.z < 40) ends.push_back(place);
    }
    ASSERT_EQ(ends.size(), 1);
    Draw({ends[0], {-60, 0, 0}});
    Click({-60, 0, 0});
    const std::vector<TrafficNode*> arms = Picked<RoadSegmentCreator>().Arms();
    // The junction is back with three arms: the two halves of the straight street and the slanted
    // one.
    EXPECT_EQ(arms.size(), 3);
    for (const TrafficNode* arm : arms) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();
}

TEST_F(Editing, AStreetThatIsDeletedBetweenTwoStopsLeavesAGap) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-120, 0, 0}, {120, 0, 0}});
    // The stops lie on different sides and cut the street into three parts, of which the middle
    // one is deleted.
    for (const Vec3& place : {Vec3(-50, 0, 2), Vec3(50, 0, -2)}) {
        Click(place);
        Do("click \"Add a stop here\"\npress Escape");
    }
    Click({20, 0, 2});
    Do("press Delete");
    const auto namesBoth = [](const LogLine& line) { return line.Text.find("The 2 stops") != line.Text.npos; };
    // One message speaks of both stops; one for each would say the same twice.
    EXPECT_EQ(std::ranges::count_if(log.Lines(), namesBoth), 1);
    view->Edit([&] { view->Tools().ConnectAndBake(); });
    // Two far ends and the two at the gap. Connecting the streets may not bridge what was deleted
    // on purpose.
    EXPECT_EQ(OpenEnds(), 4);
    // Two steps back, the connecting and the deletion, lead to a whole street with its two far
    // ends.
    Do("press Control Z\nwait 0.05\npress Control Z");
    EXPECT_EQ(OpenEnds(), 2);
}

TEST_F(Editing, AStreetThatIsDeletedBetweenTwoJunctionsCanBeDrawnBack) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-140, 0, 0}, {140, 0, 0}});
    for (const float x : {-60.0f, 60.0f}) Draw({{x, 0, 0}, {x, 0, 90}});
    // Clicks on both junctions and checks the number of their arms; each arm that is left has to
    // lead somewhere.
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
    // The arms towards the deleted street are gone with it, which leaves the junctions with two
    // each.
    expectJunctionsOf(2);
    Draw({{-60, 0, 0}, {60, 0, 0}});
    expectJunctionsOf(3);
    Click({20, 0, 2});
    // The lane runs 2 m beside the middle line. Points elsewhere would mean that the street bows
    // between its junctions.
    for (const Vec3& point : Picked<Path>().WaypointPositions()) EXPECT_NEAR(point.z, 2, 0.1) << "it is no straight street";
}

TEST_F(Editing, ARingStaysWhenThePieceThatClosesItIsDragged) {
    Open("Mine/New");
    Show({0, 0, 0}, 520);
    Do("click \"Draw a street\"");
    for (const Vec3& corner : {Vec3(-100, 0, -60), Vec3(100, 0, -60), Vec3(100, 0, 60), Vec3(-100, 0, 60), Vec3(-100, 0, -60)})
        Click(corner);
    // The ring is one long street and a short piece between its ends.
    const std::vector<RoadSegmentCreator*> streets = stage->FindAll<RoadSegmentCreator>();
    ASSERT_EQ(streets.size(), 2);
    const auto lengthOf = [](const RoadSegmentCreator* street) { return street->drawnStreet.CustomPath()->GetPathLength(); };
    const Vec3 piece = PlaceOf(*std::ranges::min(streets, {}, lengthOf));
    Drag(piece, piece + Vec3(0, 0, -40));
    // Measured again after the drag. The whole way round is 640 m, so a longest street of over 400
    // m shows that the ring has not been taken apart.
    EXPECT_GT(lengthOf(std::ranges::max(stage->FindAll<RoadSegmentCreator>(), {}, lengthOf)), 400);
}

TEST_F(Editing, ARingStaysClosedWhenAnEndIsDraggedPastTheNextStreet) {
    // The two streets of the ring have four ends together, and each is tried in a fresh scene.
    for (int node = 0; node < 4; ++node) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Do("click \"Draw a street\"");
        for (const Vec3& corner : {Vec3(-90, 0, -60), Vec3(90, 0, -60), Vec3(90, 0, 60), Vec3(-90, 0, 60), Vec3(-90, 0, -60)})
            Click(corner);
        Do("press Escape\npress Escape");
        TrafficNode& end = *stage->FindAll<TrafficNode>()[node];
        const Vec3 place = PlaceOf(end), along = end.Owner().Forward();
        // Pulled 12 m ahead, past the node that it is joined to, and 6 m to the side. The pair
        // must still be recognised as neighbours when the streets are connected.
        Drag(place, place + along * 12.0f + Cross(Up, along) * 6.0f);
        Do("click \"Connect and bake\"\nsee \"Baking complete\"");
        EXPECT_EQ(OpenEnds(), 0) << node;
    }
}

TEST_F(Editing, StreetsThatMeetAtAFlatAngleAreNamed) {
    // The angle at the crossing is atan(75 / 150) = 27 degrees in the first round, which is named,
    // and about 41 degrees in the second, which is not.
    for (const float z : {75.0f, 130.0f}) {
        Open("Mine/New");
        Show({0, 0, 0}, 520);
        log.Clear();
        Draw({{-160, 0, 0}, {160, 0, 0}});
        Draw({{-150, 0, -z}, {150, 0, z}});
        EXPECT_EQ(log.Contains("at only 27 degrees"), z < 100) << z;
    }
}

TEST_F(Editing, ASlantedStreetIsDrawnBackFromOneOfItsEndsToTheOther) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-160, 0, 0}, {160, 0, 0}});
    Draw({{-67, 0, -80}, {67, 0, 80}});
    Click({0, 0, 0});
    Do("press Delete");
    std::vector<Vec3> ends;
    // Near the middle only the slanted street has open ends, since the straight one has been made
    // whole across the gap.
    for (const TrafficNode* end : stage->FindAll<TrafficNode>())
        if (!NeighbourOf(*end) && Length(end->Owner().Position()) < 60) ends.push_back(end->Owner().Position());
    ASSERT_EQ(ends.size(), 2);
    Draw(ends);
    // The far ends of both streets; the two in the middle are used up.
    EXPECT_EQ(OpenEnds(), 4);
    Click({0, 0, 0});
    EXPECT_EQ(Picked<RoadSegmentCreator>().Arms().size(), 4);
}

TEST_F(Editing, ASideStreetIsStraightAgainWhenItsJunctionIsDraggedBack) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    for (const float z : {-60.0f, 50.0f}) Draw({{-150, 0, z}, {150, 0, z}});
    Draw({{0, 0, -60}, {0, 0, 50}});
    Vec3 place(0, 0, -60);
    // exchange returns the place where the junction lies and stores the next one, so each drag
    // begins where the last one ended.
    for (const float x : {30.0f, 60.0f, 30.0f, 0.0f, 10.0f, 0.0f}) Drag(std::exchange(place, {x, 0, -60}), {x, 0, -60});
    for (const Path* path : stage->FindAll<Path>()) {
        if (path->IsExternal()) {
            // A path as long as the distance of its ends is straight.
            EXPECT_LT(PathHelper::LengthOf(path->WaypointPositions()),
                      Distance(path->StartPosition(), path->EndPosition()) + 0.01f);
        }
        // Between the two cross streets the points have to lie on one of the two lanes, 1.9 m to
        // either side of x = 0, as if nothing had been dragged.
        for (const Vec3& point : path->WaypointPositions())
            EXPECT_TRUE(std::abs(point.z) > 20 || std::abs(std::abs(point.x) - 1.9f) < 0.1f) << point.x;
    }
}

// A line of the log tells of those that have none.
TEST_F(Editing, StreetsThatWereDraggedAsideKeepRoomForTheirBends) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-150, 0, -40}, {150, 0, -40}});
    Draw({{40, 0, -40}, {40, 0, 40}});
    const Vec3 street = PlaceOf(Picked<RoadSegmentCreator>());
    Drag(street, street + Vec3(10, 0, 0));
    // Away by 10 m and back again. The bends at the junction have to find room each time, or the
    // log would speak.
    Drag({40, 0, -40}, {50, 0, -40});
    Drag({50, 0, -40}, {40, 0, -40});
    EXPECT_FALSE(log.Contains("no room")) << "when the junction was dragged there and back";

    Draw({{-90, 0, -40}, {-90, 0, 70}});
    // The junction is pushed 12 m aside, so the long street now has bends on both sides of it. The
    // stop below then cuts this street.
    Drag({-90, 0, -40}, {-90, 0, -52});
    Click({0, 0, -45});
    Do("click \"Add a stop here\"");
    // If the stop was refused, something else would be picked, and the check of the log would
    // prove nothing.
    ASSERT_TRUE(dynamic_cast<TrafficNode*>(view->Picked()));
    EXPECT_FALSE(log.Contains("no room")) << "when the street got a stop";
}

TEST_F(Editing, AStreetThatWasDraggedAsideStaysThereWhenItsJunctionMoves) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    for (const float z : {-50.0f, 80.0f}) Draw({{-150, 0, z}, {150, 0, z}});
    Draw({{0, 0, -50}, {0, 0, 80}});
    auto& street = Picked<RoadSegmentCreator>();
    // Dragged by its middle, the street bows 20 m to the side while its junctions stay.
    Drag(PlaceOf(street), PlaceOf(street) + Vec3(20, 0, 0));
    // A small move of the junction may bend the street's end but may not pull the bow straight.
    Drag({0, 0, -50}, {4, 0, -50});
    EXPECT_NEAR(PlaceOf(street).x, 20, 2);
}

TEST_F(Editing, AWideStreetBendsEvenlyBehindAJunctionNearItsCorner) {
    Open("Mine/New");
    Show({0, 0, 0}, 430);
    Draw({{-125, 0, -95}, {125, 0, -95}, {125, 0, 95}, {-125, 0, 95}, {-125, 0, -95}});
    Set("Lane count", "2");
    // The log is cleared after the second lane was set, so that only what the next street causes
    // is judged.
    log.Clear();
    Draw({{56, 0, 95}, {125, 0, -62}});
    EXPECT_FALSE(log.Contains("bends too sharply"));
}

TEST_F(Editing, ASecondSideStreetOfABendHasItsCrosswalkBesideTheLanesOfTheOthers) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-120, 0, 0}, {0, 0, 0}, {60, 0, -104}});
    // Two more streets at the corner of the bend give it four directions at unequal angles.
    for (const Vec3& end : {Vec3(-60, 0, -104), Vec3(120, 0, 0)}) Draw({{0, 0, 0}, end});
    for (const PedestrianNode* corner : stage->FindAll<PedestrianNode>()) {
        // The corners of the crosswalks have to keep more than 1.9 m from the middle of each lane,
        // so that nobody waits in the way of cars.
        for (const Path* lane : stage->FindAll<Path>())
            EXPECT_GT(PathHelper::DistanceTo(lane->WaypointPositions(), corner->Owner().Position()), 1.9f) << lane->Name();
    }
}

TEST_F(Editing, AStopFitsAnywhereOnTheStraightSideOfARing) {
    // The places come closer and closer to the corner of the ring at x = -130, where the rounding
    // begins.
    for (const float x : {-100.0f, -88.0f, -78.0f, -70.0f, -60.0f}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-130, 0, -75}, {130, 0, -75}, {130, 0, 75}, {-130, 0, 75}, {-130, 0, -75}});
        // From a lower height the click hits the lane exactly.
        Show({x, 0, -75}, 100);
        Click({x, 0, -77});
        Do("click \"Add a stop here\"");
        ASSERT_TRUE(dynamic_cast<TrafficNode*>(view->Picked())) << x;
        // The stop may slide a little along the street to where it fits, but not far, and the ring
        // stays closed.
        EXPECT_LT(Distance(Picked<TrafficNode>().Owner().Position(), {x, 0, -75}), 8) << x;
        EXPECT_EQ(OpenEnds(), 0) << x;
    }
}

TEST_F(Editing, DeadEndsThatFaceEachOtherStaySoInTheGameUnlessTheyNearlyTouch) {
    for (const float gap : {60.0f, 20.0f}) {
        SCOPED_TRACE(gap);
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-150, 0, 0}, {-gap / 2, 0, 0}});
        Draw({{gap / 2, 0, 0}, {150, 0, 0}});
        // Ends 20 m apart count as joined, which leaves the two far ones open. At 60 m all four
        // stay open.
        const int wanted = gap > 24 ? 4 : 2;
        EXPECT_EQ(OpenEnds(), wanted) << "as the designer sees it";
        // The game connects the segments once more when it loads a scene. It must come to the same
        // result as the editor, or cars would take ways that the designer never saw.
        stage->FindFirst<RoadParent>()->ConnectSegments();  // as the game does
        EXPECT_EQ(OpenEnds(), wanted);
    }
}

TEST_F(Editing, AStreetIsWholeAgainWithoutTheJunctionInItsBend) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-140, 0, -30}, {0, 0, -30}, {104, 0, 30}});
    Draw({{0, 0, -30}, {0, 0, -110}});
    // The junction is picked a little beside the bend and deleted, which must leave two streets:
    // the bent one and the side street, with two open ends each.
    Click({-2, 0, -30});
    Do("press Delete");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 2);
    EXPECT_EQ(OpenEnds(), 4);
}

TEST_F(Editing, ACornerIsWholeAgainWithoutItsSideStreet) {
    // The side street begins at the corner or some metres before it, leads outwards or across the
    // inside, and the main street has one to three lanes and sometimes parking places.
    const struct {
        std::string Lanes;
        Vec3 Start, End;  // of the side street
        bool HasPlaces = false;
    } cases[] = {{"1", {20, 0, -50}, {90, 0, -100}},
                 {"2", {20, 0, -50}, {-70, 0, 60}},
                 {"2", {0, 0, -50}, {90, 0, -100}},
                 {"1", {20, 0, -50}, {90, 0, -100}, /*HasPlaces=*/true},
                 {"3", {-5, 0, -50}, {60, 0, -100}, /*HasPlaces=*/true}};
    for (const auto& [lanes, start, end, hasPlaces] : cases) {
        SCOPED_TRACE(fmt::format("{} lanes, from {}, {}", lanes, start.x, hasPlaces));
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-140, 0, -50}, {20, 0, -50}, {20, 0, 110}});
        if (lanes != "1") Set("Lane count", lanes);
        // Taken before the places and the side street exist, as the line that has to come back.
        const std::vector<Vec3> line = stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line();
        if (hasPlaces) {
            Do("press Escape");
            Click({-90, 0, -52});
            Do("click \"Park along here\"\nwait 0.05\nclick \"Create the line\"");
        }
        Draw({start, end});
        // The side street is still picked after it was drawn, so the key deletes it and with it
        // the junction.
        Do("press Delete");
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1);
        // Each point of the new line must lie on the old one; a corner that was cut or bulged
        // would be more than half a metre off.
        for (const Vec3& point : stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line())
            EXPECT_LT(PathHelper::DistanceTo(line, point), 0.5f) << point.x << ", " << point.z;
    }
}

TEST_F(Editing, ACornerOfARingIsWholeAgainWithoutItsSideStreet) {
    for (const Vec3& end : {Vec3(50, 0, -22), Vec3(165, 0, -75)}) {
        SCOPED_TRACE(end.x);
        Open("Mine/New");
        Show({0, 0, 0}, 430);
        Draw({{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}});
        Set("Lane count", "2");
        const std::vector<Vec3> line = stage->FindFirst<RoadSegmentCreator>()->drawnStreet.Line();
        Draw({{120, 0, -55}, end});
        Do("press Delete");
        for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
            for (const Vec3& point : street->drawnStreet.Line())
                EXPECT_TRUE(point.x < 0 || PathHelper::DistanceTo(line, point) < 1) << point.x << ", " << point.z;
        }
    }
}

TEST_F(Editing, ABlockIsWholeAgainWithoutTheJunctionsAtItsCorners) {
    using SideStreets = std::vector<std::pair<Vec3, Vec3>>;
    // Each pair is a corner of the block and the far end of a street that leads away from it.
    const SideStreets all{{{60, 0, 60}, {110, 0, 100}},
                          {{-100, 0, 60}, {-150, 0, 100}},
                          {{60, 0, -60}, {110, 0, -100}},
                          {{-100, 0, -60}, {-150, 0, -100}}};
    // First one corner with a slanted side street, then one that goes straight on, then all four
    // corners at once.
    for (const SideStreets& sides : {SideStreets{{{60, 0, 60}, {120, 0, 110}}}, {{{60, 0, 60}, {150, 0, 60}}}, all}) {
        SCOPED_TRACE(sides.front().second.x);
        Open("Mine/New");
        Show({0, 0, 0}, 450);
        Draw({{-100, 0, -60}, {60, 0, -60}, {60, 0, 60}, {-100, 0, 60}, {-100, 0, -60}});
        for (const auto& [corner, end] : sides) Draw({corner, end});
        for (const auto& [corner, end] : sides) {
            const auto toCorner = [&](const RoadSegmentCreator* road) {
                // Segments with two arms are streets and get an infinite distance, so min finds
                // the junction that is nearest to the corner.
                return road->Arms().size() > 2 ? Distance(road->Owner().Position(), corner) : INFINITY;
            };
            view->Pick(std::ranges::min(stage->FindAll<RoadSegmentCreator>(), {}, toCorner));
            Do("press Delete");
        }
        // Each side street is loose at both ends once its junction is gone. An open end beyond
        // these would be a gap in the block.
        EXPECT_EQ(OpenEnds(), 2 * sides.size()) << "those of the side streets";
        for (const auto* street : stage->FindAll<RoadSegmentCreator>()) {
            EXPECT_TRUE(street->drawnStreet.FindSharpBends().empty());
            // Where two pieces of the block meet, their ends have to look along one line, or the
            // lanes would jump.
            for (const TrafficNode* node : street->Arms())
                EXPECT_TRUE(!NeighbourOf(*node) || AreInLine(*node, *NeighbourOf(*node)));
        }
    }
}

TEST_F(Editing, ABlockStaysWholeWhenAStreetLeadsFromItsJunctionAcrossIt) {
    Open("Mine/New");
    Show({0, 0, 0}, 450);
    Draw({{-120, 0, -75}, {100, 0, -75}, {100, 0, 75}, {-120, 0, 75}, {-120, 0, -75}});
    // The first street makes a junction of the corner at (100, 75). The second leads from there to
    // the middle of the opposite side.
    for (const Vec3& end : {Vec3(140, 0, 110), Vec3(0, 0, -75)}) Draw({{100, 0, 75}, end});
    // Only the far end at (140, 110) is open, so neither the block nor the street across it has a
    // gap.
    EXPECT_EQ(OpenEnds(), 1);
}

TEST_F(Editing, AStreetIsContinuedFromItsOpenEnd) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, 0}, {0, 0, 60}});
    Do("click \"Continue\"");
    // The click is nearer to where the street begins at the junction than to its open end, but
    // only the open end can be led on.
    Click({70, 0, 30});  // nearer to the junction
    Do("press Return");
    // Two ends of the main street and the new end of the side street. Another number would mean
    // that a separate street was begun.
    EXPECT_EQ(OpenEnds(), 3);
}

TEST_F(Editing, ALooseStreetGoesOnFromTheEndThatWasChosenFirst) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-40, 0, 40}, {40, 0, 40}});
    const auto& street = Picked<RoadSegmentCreator>();
    Do("click \"Continue\"");
    // The first click lies nearer to the end at (40, 40) and settles where the street goes on. The
    // later ones lead round below, so the choice must not be made again for each.
    for (const Vec3& point : {Vec3(110, 0, 0), Vec3(40, 0, -60), Vec3(-70, 0, -30)}) Click(point);
    Do("press Return");
    // The other end has stayed where it was drawn.
    EXPECT_LT(Distance(street.TryToGetNode(0)->Owner().Position(), {-40, 0, 40}), 1);
}

TEST_F(Editing, AnOpenEndThatIsDraggedIntoAnotherStreetIsNamed) {
    // The end of the side street is let go beside the main street, on it, just beyond it, or near
    // the end of the other side street.
    for (const Vec3& place : {Vec3(90, 0, 2), Vec3(90, 0, 0), Vec3(90, 0, -4), Vec3(-60, 0, 60)}) {
        Open("Mine/New");
        Show({0, 0, 0}, 520);
        Draw({{-160, 0, 0}, {160, 0, 0}});
        for (const float x : {-60.0f, 20.0f}) Draw({{x, 0, 0}, {x, 0, 60}});
        // The wording differs from place to place, so it is only checked that something has been
        // said.
        const size_t lines = log.Lines().size();
        Drag({20, 0, 60}, place);
        EXPECT_GT(log.Lines().size(), lines) << place.x << ", " << place.z;
    }
}

TEST_F(Editing, StreetsCrossNearTheirEndsOrMakeACorner) {
    // Metres by which both streets reach past their crossing, from none to enough for an arm.
    for (const float beyond : {0.0f, 12.0f, 22.0f, 25.0f, 28.0f, 31.0f}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        for (const auto& [from, to] : {std::pair(Vec3(-70, 0, 0), Vec3(beyond, 0, 0)), {{0, 0, 70}, {0, 0, -beyond}}}) {
            Draw({from, to});
        }
        EXPECT_FALSE(view->Pen().IsDrawing()) << beyond << " m beyond the crossing";
        const auto isJoined = [](const TrafficNode* node) { return NeighbourOf(*node) != nullptr; };
        // Below 24 m the bits beyond the crossing are too short for streets, and the two meet as a
        // corner with one pair of joined nodes. From 25 m on there is a junction with four arms,
        // each with a partner, which makes eight.
        EXPECT_EQ(std::ranges::count_if(stage->FindAll<TrafficNode>(), isJoined), beyond < 24 ? 2 : 8);
    }
}

TEST_F(Editing, AStreetJoinsAnotherOneAtTheCornerThatItsBendRounds) {
    for (const Vec3& corner : {Vec3(60, 0, 0), Vec3(62, 0, 3)}) {  // a click may miss it by some metres
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-60, 0, 0}, {60, 0, 0}, {60, 0, -100}});
        Draw({corner, {corner.x, 0, 90}});
        const auto streets = stage->FindAll<RoadSegmentCreator>();
        // Projects each segment to its number of arms and finds the first with three.
        const auto junction = std::ranges::find(streets, 3u, [](const auto* one) { return one->Arms().size(); });
        ASSERT_NE(junction, streets.end());
        // Even for the click that missed, the junction has to lie at the corner itself, although
        // the bend passes inside it.
        EXPECT_LT(Distance((*junction)->Owner().Position(), {60, 0, 0}), 2);
        for (const TrafficNode* arm : (*junction)->Arms()) EXPECT_TRUE(NeighbourOf(*arm));
    }
}

TEST_F(Editing, AStreetGoesOnSmoothlyFromAnEndThatWasTurned) {
    for (const Vec3& start : {Vec3(0), Vec3(-6, 0, 0)}) {  // on the node, and on the straight before it
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-90, 0, 0}, {0, 0, 0}});
        Click({0, 0, 0});
        // The end now looks 120 degrees round, away from the direction in which the street will go
        // on.
        Set("Yaw", "120");
        Draw({start, {90, 0, 0}});
        // The two are joined as one street after the other, without a junction between them.
        EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), 2u);
        for (const TrafficNode* node : stage->FindAll<TrafficNode>())
            EXPECT_GT(std::abs(node->Owner().Forward().x), 0.99f) << "looks along the street";
    }
}

TEST_F(Editing, AStreetCanCrossWhereAnotherOneWasLedOn) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    // Two streets end to end, then one across them, 10 m beside the place where they are joined.
    // This joint may not count as a junction that is too near.
    for (const auto& [from, to] : {std::pair(Vec3(-100, 0, 0), Vec3(0)), {Vec3(0), {100, 0, 0}}, {{10, 0, -80}, {10, 0, 80}}}) {
        Draw({from, to});
    }
    EXPECT_FALSE(view->Pen().IsDrawing());
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 5u);  // the junction and its streets
}

TEST_F(Editing, AOneWayStreetGetsAJunctionThatKeepsItsDirection) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    // Text and not bool, so that the same value can be shown when a check fails.
    for (const char* runsBack : {"false", "true"}) {
        Draw({{-100, 0, 0}, {100, 0, 0}});
        auto& street = Picked<RoadSegmentCreator>();
        street.shouldRevertDirection = runsBack == std::string("true");
        street.drawnStreet.oneWay = true;
        // The fields were set directly, so the lanes have to be built again by a call. Within Edit
        // this is one change that can be undone.
        view->Edit([&] { view->Tools().Rebuild(street); });
        Draw({{0, 0, -100}, {0, 0, 100}});
        int in = 0, out = 0;
        for (const RoadSegmentCreator* junction : stage->FindAll<RoadSegmentCreator>()) {
            if (junction->Arms().size() != 4) continue;
            for (const TrafficNode* arm : junction->Arms()) {
                EXPECT_TRUE(NeighbourOf(*arm));
                // The arm on the side towards which the cars drive. There the one-way way through
                // the junction ends, and on the opposite side it begins. Driving back swaps the
                // two.
                const bool isBehind = (arm->Owner().Position().x > 1) != street.shouldRevertDirection;
                EXPECT_TRUE(!arm->isOneWay || arm->isEndOfOneWay == isBehind);
                in += arm->isOneWay && !arm->isEndOfOneWay;
                out += arm->isOneWay && arm->isEndOfOneWay;
            }
        }
        // Of the four arms one takes the one-way traffic in and one lets it out; the arms of the
        // street across are open to both directions.
        EXPECT_EQ(std::pair(in, out), std::pair(1, 1)) << runsBack;
        // Three changes were made: the first street, its direction and the street across. Taking
        // them back empties the scene for the second round.
        Do("press Escape\npress Control Z\npress Control Z\npress Control Z");
    }
}

TEST_F(Editing, ASlipRoadLeavesAndJoinsADualCarriagewayOneWay) {
    Open("Mine/Town");
    Show({0, 0, 0}, 400);
    Draw({{-120, 0, 0}, {120, 0, 10}});
    Set("Lane count", "2");
    // A divider of 4 m keeps the directions apart, so the slip road meets only the near side.
    Set("Divider width (m)", "4");
    // Begins and ends beside the middle line of the first street and swings out 30 m below it.
    Draw({{-80, 0, 3}, {-40, 0, -30}, {30, 0, -30}, {80, 0, 7}});
    Do("click \"One way\"");
    const RoadSegmentCreator& slip = Picked<RoadSegmentCreator>();
    for (const int end : {0, 1}) {
        const TrafficNode* arm = NeighbourOf(*slip.TryToGetNode(end));
        ASSERT_TRUE(arm);
        EXPECT_TRUE(arm->isOneWay) << "cars would turn into it from its end";
        // At the start of the slip road cars leave the junction, so the one-way ends at its arm
        // there. At the other end they enter, and it begins.
        EXPECT_EQ(arm->isEndOfOneWay, end == 0);
    }
    for (const LogLine& line : log.Lines()) EXPECT_NE(line.Level, LogLevel::Warning) << line.Text;
}

TEST_F(Editing, AFaultIsToldWhenItIsMadeAndAgainWhenTheSceneIsSaved) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    // The first street leads to x = 0 from the left and the second from the right, so they meet
    // end to end. One way on the second alone stands against the cars of the first.
    for (const float x : {-60.0f, 0.0f}) Click({x, 0, 0});
    Do("press Return\nclick \"Draw a street\"");
    for (const float x : {60.0f, 0.0f}) Click({x, 0, 0});
    const char* fault = "see \"find a one-way street against them\"";
    Do("gone \"one-way street\"\nclick \"One way\"");
    Do(fault);
    // A change that has nothing to do with the fault may not bring the message back. Saving the
    // scene repeats it, and "Next" turns to it among the messages.
    Set("Custom lane width (m)", "3.5");
    Do("gone \"one-way street\"\npress F5\nclick \"Next\"");
    Do(fault);
}

TEST_F(Editing, WhatCarsCannotReachOrLeaveIsNamed) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-50, 0, -100}, {-50, 0, 100}});
    Draw({{-50, 0, 0}, {100, 0, 0}});
    // The side street leads away from the junction and is its only way in.
    Do("click \"One way\"");
    Click({55, 0, 0});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\nwait 0.05\nclick \"Make a car park\"\npress Escape");
    EXPECT_FALSE(log.Contains("No cars come"));
    // With the junction gone nothing feeds the one-way street any more. The log has to name both
    // the car park's entrance and the street itself.
    Click({-50, 0, 0});
    Do("press Delete");
    EXPECT_TRUE(log.Contains("has lost the street before it"));
    EXPECT_TRUE(log.Contains("No cars come to New/Roads/Street"));

    // Found through its parking places, since the deletion has picked something else.
    RoadSegmentCreator& street = *stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>();
    view->Pick(&street);
    Do("click \"Should revert direction\"");
    EXPECT_TRUE(log.Contains("has parking places, so its lanes stay as they are"));
    // The switch was refused, so the field has to show its old value again.
    EXPECT_FALSE(street.shouldRevertDirection);

    const auto place = [&] { return stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).LineData.at(0).Get(); };
    // The way that leads from a place back to the lane. Without it a parked car could not leave.
    view->Pick(place()->GetAnyPath(/*external=*/false));
    Do("press Delete");
    EXPECT_TRUE(log.Contains("have no way on. \"Edit the line\""));
    view->Pick(place());
    // The message names this cure, so it has to work.
    Do("click \"Edit the line\"\nwait 0.05\nclick \"Create the line\"");
    EXPECT_TRUE(place()->GetAnyPath(/*external=*/false));
}

TEST_F(Editing, AStreetThatIsTooShortForItsLanesSaysWhatMendsIt) {
    Open("Mine/New");
    Show({0, 0, 0}, 300);
    // The second street crosses the first at the origin. What is left of them beyond the crossing
    // is 28 m or 45 m long, minus the junction.
    for (const auto& [from, to, lanes] : {std::tuple(Vec3(-50, 0, 0), Vec3(28, 0, 0), "3"), {{0, 0, 45}, {0, 0, -28}, "2"}}) {
        Do("press Escape\nclick \"Draw a street\"");
        Click(from);
        Click(to);
        Do("press Return");
        Set("Lane count", lanes);
    }
    const char* fault = "\"too short for its lanes to merge\"";
    Do(fmt::format("see {}", fault));
    // Drawn out by 30 m, the upper piece has room for its lanes to merge.
    Drag({0, 0, 45}, {0, 0, 75});
    Do(fmt::format("click \"Connect and bake\"\ngone {}", fault));
}

TEST_F(Editing, AJunctionFromWhichNoStreetLeadsOnIsNamed) {
    Open("Mine/New");
    Show({0, 0, 0}, 300);
    for (const Vec3& end : {Vec3(100, 0, 0), Vec3(0, 0, 100)}) {
        Do("click \"Draw a street\"");
        // The street along x runs through the origin from -100 to 100 and is made one-way; the
        // other one only begins there.
        Click(end.x > 0 ? -end : Vec3(0));
        Click(end);
        Do(end.x > 0 ? "press Return\nclick \"One way\"\npress Escape" : "press Return\npress Escape");
    }
    // Picks the part of the one-way street behind the junction. Turned round, it brings cars to
    // the junction instead of taking them away.
    Click({58, 0, 0});
    const char* fault = "\"find no street that leads on\"";
    // The message must be absent before the switch, otherwise seeing it afterwards would prove
    // nothing.
    Do(fmt::format("gone {0}\nclick \"Should revert direction\"\nsee {0}", fault));
}

TEST_F(Editing, ARoundaboutStaysClosedWhenAStreetJoinsIt) {
    Open("Mine/New");
    Show({0, 0, 0}, 300);
    Do("click \"Draw a street\"");
    // Ten points, 36 degrees apart, on a circle of 45 m. The modulo makes the eleventh click hit
    // the first point again and so close the ring.
    for (int i = 0; i <= 10; ++i) Click(AngleAxis(36.0f * static_cast<float>(i % 10), Up) * Vec3(0, 0, 45));
    Do("click \"One way\"\npress Escape\nclick \"Draw a street\"");
    for (const float z : {45.0f, 110.0f}) Click({0, 0, z});
    Do("press Return");
    int open = 0;
    for (const TrafficNode* node : stage->FindAll<TrafficNode>()) open += !NeighbourOf(*node);
    EXPECT_EQ(open, 1) << "the end of the side street";
    EXPECT_FALSE(log.Contains("no room for its bends"));
}

TEST_F(Editing, ARoundaboutTakesItsStreetsOnAllSidesInAnyOrder) {
    constexpr std::array Ends{Vec3(0, 0, 1), Vec3(1, 0, 0), Vec3(0, 0, -1), Vec3(-1, 0, 0)};
    const auto drawRing = [&] {
        Do("click \"Draw a street\"");
        // The points are shifted by 15 degrees, so that the side streets meet the ring between two
        // points and not on one.
        for (int i = 0; i <= 12; ++i) Click(AngleAxis(30.0f * static_cast<float>(i % 12) + 15, Up) * Vec3(0, 0, 40));
        Do("press Escape");
    };
    // The start is given because a side street either begins on the ring or lies there before it.
    const auto drawSides = [&](float from) {
        for (const Vec3& end : Ends) {
            Do("click \"Draw a street\"");
            for (const float distance : {from, 100.0f}) Click(end * distance);
            Do("press Return\npress Escape");
        }
    };
    for (const bool ringFirst : {true, false}) {
        Open("Mine/New");
        Show({0, 0, 0}, 300);
        if (ringFirst) drawRing();
        // With the ring there, the sides begin on it at 40 m. Without it they begin at 30 m, and
        // the ring is drawn across them later, which leaves stubs of some 10 m inside.
        drawSides(ringFirst ? 40 : 30);
        if (!ringFirst) drawRing();
        int open = 0;
        for (const TrafficNode* node : stage->FindAll<TrafficNode>()) open += !NeighbourOf(*node);
        // The stubs inside the ring are too short to stay, so they do not count as open ends.
        EXPECT_EQ(open, 4) << "the far ends of the side streets";
        EXPECT_FALSE(log.Contains("no junction fits"));
    }
}

TEST_F(Editing, ARingThatBeginsOnAStreetIsClosedToo) {
    Open("Mine/New");
    Show({0, 0, 0}, 300);
    Do("click \"Draw a street\"");
    for (const float x : {-100.0f, 100.0f}) Click({x, 0, 0});
    Do("press Return\npress Escape\nclick \"Draw a street\"");
    constexpr int Corners = 11;  // so that no second one lies on the street
    for (int i = 0; i <= Corners; ++i)
        Click(AngleAxis(360.0f / Corners * static_cast<float>(i % Corners), Up) * Vec3(45, 0, 0));
    EXPECT_FALSE(view->IsDrawing());
    const auto segments = stage->FindAll<RoadSegmentCreator>();
    // The ring meets the street at its first point and again on the opposite side, where the
    // street goes on in both directions too.
    EXPECT_EQ(std::ranges::count(segments, 4u, [](const RoadSegmentCreator* segment) { return segment->Arms().size(); }), 2);
}

// It begins at the end of a street, is drawn with the clock, and is long or has many points.
TEST_F(Editing, AnyRingAtTheEndOfAStreetBecomesARoundaboutAgainstTheClock) {
    const struct {
        int Corners;
        Vec3 HalfSize;
    } cases[] = {{8, {28, 0, 28}}, {12, {60, 0, 30}}, {40, {45, 0, 45}}};
    for (const auto& [corners, half] : cases) {
        SCOPED_TRACE(corners);
        Open("Mine/New");
        Show({0, 0, 0}, 300);
        Do("click \"Draw a street\"");
        // The street comes up from below and ends at the lowest point of the ring, where the ring
        // is begun.
        for (const float way : {80.0f, 0.0f}) Click({0, 0, -half.z - way});
        Do("press Return\npress Escape\nclick \"Draw a street\"");
        for (int i = 0; i <= corners; ++i) {
            // One way is switched on before the last click, so the closing itself has to deal with
            // the direction.
            if (i == corners) Do("click \"One way\"");
            // The unit vector is turned round the circle and then stretched by the half size in x
            // and z, which makes the second ring an ellipse.
            Click(AngleAxis(360.0f / static_cast<float>(corners) * static_cast<float>(i % corners), Up) * -Forward * half);
        }
        EXPECT_FALSE(view->IsDrawing());
        const auto segments = stage->FindAll<RoadSegmentCreator>();
        const auto junction = std::ranges::find_if(segments, [](auto* segment) { return segment->Arms().size() == 3; });
        ASSERT_NE(junction, segments.end());
        EXPECT_TRUE((*junction)->isOnRoundabout);
        for (const TrafficNode* arm : (*junction)->Arms()) {
            EXPECT_TRUE(NeighbourOf(*arm));
            // At the lowest point of the ring cars must leave the junction towards positive x,
            // which leads round against the clock when seen from above, although the points were
            // clicked the other way round.
            EXPECT_TRUE(!arm->isOneWay || arm->isEndOfOneWay == (arm->Owner().Position().x > 0));
        }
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
        Open("Mine/New");
        Show({0, 0, 0}, 300);
        // Point 0 and point 12 are the same place on the circle, so the last street ends where the
        // first one began.
        const auto click = [&](int point) { Click(AngleAxis(step * static_cast<float>(point), Up) * Vec3(0, 0, 45)); };
        for (int i = 0; i < streets; ++i) {
            Do("click \"Draw a street\"");
            // Each street covers its share of the twelve steps and begins at the last point of the
            // one before: with three streets they run from 0 to 4, 4 to 8 and 8 to 12.
            for (int point = 0; point <= 12 / streets; ++point) click(i * 12 / streets + point);
            Do(i == 0 ? "press Return\nclick \"One way\"\npress Escape" : "press Return\npress Escape");
        }
        Do("click \"Draw a street\"");
        // The side street leaves from the lowest point, the joint of the first two streets or a
        // place within one of them.
        for (const float z : {-45.0f, -110.0f}) Click({0, 0, z});
        Do("press Return\npress Escape");
        const auto segments = stage->FindAll<RoadSegmentCreator>();
        const auto junction = std::ranges::find_if(segments, [](auto* segment) { return segment->Arms().size() == 3; });
        ASSERT_NE(junction, segments.end());
        EXPECT_TRUE((*junction)->isOnRoundabout);
        for (const TrafficNode* arm : (*junction)->Arms()) {
            EXPECT_TRUE(NeighbourOf(*arm));
            EXPECT_TRUE(!arm->isOneWay || arm->isEndOfOneWay == (arm->Owner().Position().x > 0));
        }
        for (const RoadSegmentCreator* segment : segments) {
            const Path* line = segment->drawnStreet.CustomPath();
            for (const Vec3& point : line ? PathHelper::ControlPoints(*line) : std::vector<Vec3>())
                EXPECT_TRUE(point.z < -50 || std::abs(Length(point) - 43.5f) < 2) << point.x << " " << point.z;
        }
    }
}

TEST_F(Editing, OpenEndsThatFaceEachOtherAcrossAStreetStayOpen) {
    Open("Mine/New");
    Show({0, 0, 0}, 300);
    // Two dead ends look at each other from x = -40 and x = 40, with a whole street running
    // between them.
    for (const auto& [from, to] :
         {std::pair(Vec3(0, 0, -60), Vec3(0, 0, 60)), {{-100, 0, 0}, {-40, 0, 0}}, {{40, 0, 0}, {100, 0, 0}}}) {
        Draw({from, to});
    }
    Do("press Escape\nclick \"Connect and bake\"");
    // Neither may a lane be laid across the street in the middle, nor may the ends be joined to
    // it.
    for (const TrafficNode* node : stage->FindAll<TrafficNode>()) EXPECT_FALSE(NeighbourOf(*node));
    EXPECT_FALSE(log.Contains("without a junction"));
}

TEST_F(Editing, OpenEndsStayOpenAcrossAJunctionThatIsLaidBetweenThem) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    Click({0, 0, 0});
    Do("press Delete");
    // The new street begins in the middle of the gap that the deleted crossing has left, so a
    // junction comes to lie between the open ends of the others.
    Draw({{0, 0, 0}, {60, 0, 40}});
    Do("press F5");
    EXPECT_FALSE(log.Contains("without a junction"));
}

TEST_F(Editing, ARingThatTouchesAnotherOneIsNotClosed) {
    Open("Mine/New");
    Show({0, 0, 0}, 360);
    for (const float side : {-1.0f, 1.0f}) {
        Do("press Escape\nclick \"Draw a street\"");
        // The circles have radii of 40 m around x = -40 and x = 40, and both begin at the origin,
        // where they touch.
        for (int i = 0; i <= 12; ++i)
            Click(Vec3(side * 40, 0, 0) + AngleAxis(30.0f * static_cast<float>(i % 12), Up) * Vec3(-side * 40, 0, 0));
    }
    // The second ring stays in the pen, because its first and last pieces run beside those of the
    // first ring.
    EXPECT_TRUE(view->IsDrawing());
    EXPECT_TRUE(log.Contains("would lie too close"));
}

TEST_F(Editing, OnARoundaboutNobodyWaitsForLightsOrPeople) {
    Open("Mine/New");
    Show({0, 0, 0}, 300);
    Do("click \"Draw a street\"");
    for (int i = 0; i <= 12; ++i) Click(AngleAxis(30.0f * static_cast<float>(i % 12), Up) * Vec3(0, 0, 40));
    Do("click \"One way\"\npress Escape");
    for (const float side : {1.0f, -1.0f}) {
        Do("click \"Draw a street\"");
        for (const float z : {40.0f, 110.0f}) Click({0, 0, side * z});
        Do("press Return\npress Escape");
    }
    // Checks both junctions of the ring, first as a roundabout and then as ordinary crossings.
    const auto expectLights = [&](bool are) {
        int junctions = 0;
        for (const auto* junction : stage->FindAll<RoadSegmentCreator>()) {
            // Streets have two arms and are passed over.
            if (junction->Arms().size() < 3) continue;
            ++junctions;
            EXPECT_EQ(junction->trafficLightCrossroad->HasLights(), are);
            EXPECT_EQ(junction->lights.createdLights.empty(), !are);
            for (const TrafficNode* arm : junction->Arms()) {
                const PedestrianNode* end = SegmentCrosswalks::CrosswalkEnd(arm, 1);
                // Without lights the arms that belong to the ring have no crosswalk, so nobody
                // stops the cars going round. The arm of the side street, which is not one-way,
                // keeps its own.
                EXPECT_EQ(end->ConnectedTo(*SegmentCrosswalks::CrosswalkEnd(arm, 2)), are || !arm->isOneWay);
            }
        }
        EXPECT_EQ(junctions, 2);
    };
    expectLights(false);
    const auto streets = stage->FindAll<RoadSegmentCreator>();
    // Any piece of the ring will do, for the switch applies to the ring as a whole.
    view->Pick(*std::ranges::find_if(streets, [](auto* street) { return street->drawnStreet.oneWay; }));
    Do("click \"One way\"");
    expectLights(true);
}

TEST_F(Editing, AStreetThatCannotBeLaidIsNamedOnceAndNotAfterEachChange) {
    Open("Mine/New");
    Show({10, 0, -10}, 240);
    // Three ends come near the origin from different sides but do not meet, at distances of some
    // 13 to 22 m.
    for (const auto& [from, to] :
         {std::pair(Vec3(-60, 0, 0), Vec3(0)), {{85, 0, 0}, {22, 0, 0}}, {{-50, 0, -54}, {6, 0, -12}}}) {
        Draw({from, to});
    }
    Do("click \"Connect and bake\"");
    EXPECT_TRUE(log.Contains("No street joins"));
    // Changes that leave the fault as it is may not repeat the message, or it would come with each
    // click.
    for (const char* lanes : {"2", "1"}) {
        log.Clear();
        Set("Lane count", lanes);
        EXPECT_FALSE(log.Contains("No street joins"));
    }
    Do("press F5");
    EXPECT_TRUE(log.Contains("No street joins"));
    log.Clear();
    // A freshly opened scene knows nothing of what was said before, so saving it has to tell the
    // fault again.
    Open("Mine/New");
    Do("press F5");
    EXPECT_TRUE(log.Contains("No street joins")) << "also after the scene was opened again";
}

TEST_F(Editing, StreetsThatMeetAtAnAngleJoinBothWays) {
    Open("Mine/New");
    // The second street ends 22 m beside the first one and comes in at a slant, so the lanes that
    // join them have to swing.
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
                const Vec3 start = node->Owner().Position(), end = next.Owner().Position(), middle = (start + end) * 0.5f;
                if (Distance(start, end) < 20) return;  // a crosswalk
                for (const Path* lane : lanes) {
                    const std::vector<Vec3> points = lane->WaypointPositions();
                    // The middle of each pavement is held against each straight piece of each lane
                    // and has to keep 1.5 m from it. The crosswalks had to be left out, since they
                    // lie on the lanes.
                    for (size_t i = 1; i < points.size(); ++i)
                        EXPECT_GT(Distance(PathHelper::NearestPoint(points[i - 1], points[i], middle), middle), 1.5f);
                }
            });
        }
    }
}

TEST_F(Editing, StreetsStayJoinedWhenAJunctionIsTurnedOrGone) {
    Open("Scenes/SmallCity");
    const auto segmentOf = [](const TrafficNode* node) {
        return node ? &node->Owner().GetInParents<RoadSegment>(/*includeInactive=*/true)->Owner() : nullptr;
    };
    const auto streets = [&] {
        // Holds one pair of segments for each external path, so two lanes between the same two
        // count twice. Pairs of objects stay comparable when the paths themselves are made anew.
        std::multiset<std::pair<const SceneObject*, const SceneObject*>> found;
        for (const Path* path : stage->FindAll<Path>()) {
            if (!path->IsExternal()) continue;
            found.emplace(segmentOf(path->sourceTrafficNode.Get()), segmentOf(path->connectedTrafficNode.Get()));
            const TrafficNode* end = path->connectedTrafficNode.Get();
            // A path that has a node at its end must also come near it; a stale one would end
            // where the junction lay before.
            EXPECT_LT(end ? Distance(path->WaypointPositions().back(), end->Owner().Position()) : 0, 10);
        }
        return found;
    };
    auto expected = streets();
    Show({0, 0, 0}, 200);
    Click({0, 0, 0});
    // Kept only as an address to compare with after the junction is deleted; it is not read again.
    const SceneObject* junction = &ObjectOf(*view->Picked());
    Do("press T");
    EXPECT_EQ(streets(), expected);

    Do("press Delete");
    // The pairs of the deleted junction are taken out of what is expected. More than four of them
    // prove that it was really joined to its neighbours.
    EXPECT_GT(std::erase_if(expected, [&](const auto& each) { return each.first == junction || each.second == junction; }), 4u);
    const auto left = streets();
    // Multisets are sorted, as includes demands. The other connections must all still be there.
    EXPECT_TRUE(std::ranges::includes(left, expected));
    EXPECT_EQ(left.size(), expected.size() + 2) << "two of its neighbours join across the gap, in both directions";

    Show({0, 0, 0}, 480);
    // The neighbours of the gap get a second lane, which makes their streets anew. None of these
    // may be led across the place of the missing junction.
    for (const Vec3& neighbour : {Vec3(0, 0, -124), Vec3(124, 0, 0)}) {
        Click(neighbour);
        Set("Lane count", "2");
        Do("gone \"without a junction\"");
    }
}

TEST_F(Editing, AJunctionTakesTheStreetsThatWereDrawnToItAlong) {
    RoadSegmentCreator& street = DrawStreet();
    const TrafficNode& end = *street.TryToGetNode(0);
    const Vec3 before = end.Owner().Position(), junction{0, 0, 124};
    Show(junction, 200);
    // Off the line of the street in both directions, so its end has to be moved and its first bend
    // made again.
    Drag(junction, junction + Vec3(-15, 0, -10));
    EXPECT_LT(Distance(end.Owner().Position(), before + Vec3(-15, 0, -10)), 4);  // the junction snaps
    ExpectNoKink(street.TryToGetNode(0)->lanes[0].paths[0]->WaypointPositions());
    // The lanes from the junction into the street belong to the junction's arm and must be smooth
    // as well.
    ExpectNoKink(NeighbourOf(end)->externalLanes[0].paths[0]->WaypointPositions());
}

TEST_F(Editing, StreetsFollowAJunctionThatIsDraggedFarOrTurnedOrGetsAnArm) {
    Open("Mine/New");
    Show({0, 0, 0}, 500);
    for (const float x : {-60.0f, 60.0f}) Draw({{x, 0, -130}, {x, 0, 130}});
    for (const float z : {-40.0f, 40.0f}) Draw({{-140, 0, z}, {140, 0, z}});
    // Two streets along z and two along x make four junctions. The count tells later whether a
    // drag has lost or added a piece.
    const size_t segments = stage->FindAll<RoadSegment>().size();
    const auto expectStreetsToBeFollowed = [&] {
        for (const Path* path : stage->FindAll<Path>()) {
            EXPECT_FALSE(path->IsExternal() && HasKink(*path)) << path->StartPosition().x << " " << path->StartPosition().z;
            // The drawn ends lie within 146 m of the middle, so a point beyond 220 m can only come
            // from a lane that shoots out and back.
            for (const Vec3& point : path->WaypointPositions()) EXPECT_LT(Length(point), 220) << "a needle";
        }
        for (const auto* segment : stage->FindAll<RoadSegmentCreator>())
            EXPECT_TRUE(segment->drawnStreet.FindSharpBends().empty());
    };
    Drag({60, 0, 40}, {80, 0, 65});
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments);
    expectStreetsToBeFollowed();
    Do("press Control Z");

    // The junction is pushed to within 30 m and then 27 m of the one at (60, -40), so the piece
    // between them goes and the two are joined directly.
    for (const float z : {-10.0f, -13.0f}) {
        Drag({60, 0, 40}, {60, 0, z});
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments - 1) << "the street between the two has no room left";
        expectStreetsToBeFollowed();
        Do("press Control Z");
    }

    Click({60, 0, 40});
    // At 30 degrees the arms no longer look along their streets, which therefore have to bend to
    // meet them.
    Set("Yaw", "30");
    expectStreetsToBeFollowed();
    for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();
    Do("press Control Z");

    Click({-60, 0, 40});
    Do("click \"Add an arm\"");
    expectStreetsToBeFollowed();
    for (TrafficNode* node : stage->FindAll<TrafficNode>()) {
        TrafficNode* next = EndOfStreet(*node);
        // The next node has to lie ahead of this one, not behind it, or the lanes would turn back
        // on themselves. A node without a next one passes by the infinite value.
        EXPECT_GT(next ? Dot(PlaceOf(*next) - PlaceOf(*node), node->Owner().Forward()) : INFINITY, 1);
    }
}

TEST_F(Editing, AJunctionIsNotTurnedAwayFromItsStreets) {
    Open("Mine/New");
    Show({0, 0, 0}, 520);
    // With two lanes the street needs more room to bend, and the junction at (-120, -80) lies only
    // 40 m from the ends of its streets.
    const std::vector<std::pair<Vec3, Vec3>> streets = {
        {{-160, 0, -80}, {160, 0, -80}}, {{-160, 0, 80}, {160, 0, 80}}, {{-120, 0, -120}, {-120, 0, 120}}};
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
    // Whatever angle the junction ends up with, its streets may not be torn off.
    for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();

    // The open end of a street this time. Turned by itself it would put its lanes on the wrong
    // sides, so it stays as it was.
    Click({160, 0, 80});
    const Vec3 before = Picked<TrafficNode>().Owner().Forward();
    Set("Yaw", "-30");
    EXPECT_LT(Distance(Picked<TrafficNode>().Owner().Forward(), before), 0.01f) << "its lanes would change sides";
}

TEST_F(Editing, AJunctionKeepsItsStreetsWhenItIsDraggedPastAStopOrFromParkingPlaces) {
    Open("Mine/New");
    Show({0, 0, 0}, 520);
    Draw({{-200, 0, 0}, {200, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    Click({38, 0, 2});
    Do("click \"Add a stop here\"\npress Escape");
    Click({-150, 0, -2});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    log.Clear();
    // The stop lies at x = 38, and the junction is dragged to x = 48, beyond it and 16 m to the
    // side.
    Drag({0, 0, 0}, {48, 0, 16});
    for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_TRUE(NeighbourOf(*arm));
    // One line is expected, that about the stop. A second would mean that a street was left with a
    // bend that has to be named.
    ASSERT_EQ(log.Lines().size(), 1u) << "no kinks";
    EXPECT_TRUE(log.Contains("The stop at"));
}

TEST_F(Editing, AJunctionPushesItsShortDeadEndsAlong) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    // Only 28 m lie between the crossing and the left and lower ends, and the drag goes 20 m
    // towards both, which leaves too little for a bend.
    Draw({{-28, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, -28}, {0, 0, 100}});
    Drag({0, 0, 0}, {-20, 0, -20});
    for (const auto* segment : stage->FindAll<RoadSegmentCreator>()) EXPECT_TRUE(segment->drawnStreet.FindSharpBends().empty());
}

TEST_F(Editing, AStreetBendsToTheNextOneThatWasDraggedAside) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-100, 0, 0}, {0, 0, 0}});
    Draw({{0, 0, 0}, {100, 0, 0}});
    Drag({60, 0, 0}, {60, 0, 70});
    for (const auto* street : stage->FindAll<RoadSegmentCreator>()) {
        const std::vector<Vec3> line = PathHelper::ControlPoints(*street->drawnStreet.CustomPath());
        // The direction in which the line leaves the street has to agree with the one in which its
        // node looks; 0.85 allows about 32 degrees.
        EXPECT_GT(Dot(Normalized(line[0] - line[1]), street->TryToGetNode(0)->Owner().Forward()), 0.85f);
        EXPECT_GT(Dot(Normalized(line.back() - line[line.size() - 2]), street->TryToGetNode(1)->Owner().Forward()), 0.85f);
    }
}

TEST_F(Editing, AStreetLeavesItsJunctionStraightWhenItsOpenEndIsDraggedAside) {
    // A short end and a longer one, each dragged to a place far to the side and near the junction.
    for (const float x : {-30.0f, -60.0f}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{x, 0, 0}, {100, 0, 0}});
        Draw({{0, 0, -100}, {0, 0, 100}});
        const size_t lines = log.Lines().size();
        Drag({x, 0, 0}, {-23, 0, 50});
        // The street has to find its way round to the new end by itself, since each message about
        // a bend would add a line.
        EXPECT_EQ(log.Lines().size(), lines) << "no corner is left to be named";
        const auto& end = Picked<TrafficNode>();
        EXPECT_LT(Distance(PlaceOf(*view->Picked()), {-23, 0, 50}), 5);
        const auto& street = *end.Owner().GetInParents<RoadSegmentCreator>();
        // Both lanes are looked at, the one from the junction and the one from the open end.
        for (const TrafficNode* node : street.Arms()) ExpectNoKink(node->lanes[0].paths[0]->WaypointPositions());
    }
}

TEST_F(Editing, AStreetFollowsItsOpenEndHoweverOftenThatIsDragged) {
    for (const float length : {40.0f, 60.0f}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Draw({{0, 0, 0}, {0, 0, length}});
        Vec3 end(0, 0, length);
        // The end goes to one side, back, to the other side and back again. The two places at x =
        // 0 are where the street must have forgotten its bends.
        for (const Vec3& next : {Vec3(30, 0, length - 10), Vec3(0, 0, length), Vec3(40, 0, length), Vec3(-40, 0, length - 5),
                                 Vec3(-30, 0, length + 20), Vec3(0, 0, length)}) {
            Drag(end, next);
            // The end may snap, so the next drag starts from where it really lies.
            end = PlaceOf(*view->Picked());
            EXPECT_LT(Distance(end, next), 3);
            const auto& street = *Picked<TrafficNode>().Owner().GetInParents<RoadSegmentCreator>();
            const std::vector<Vec3> line = street.drawnStreet.Line();
            ExpectNoKink(line);
            // A line up to 1.3 times as long as the direct way is a gentle bow, while a street
            // that kept old points would run further.
            EXPECT_LT(PathHelper::LengthOf(line), 1.3f * Distance(line.front(), line.back())) << "no detour";
            // Two points make a straight line, and only a place straight ahead of the junction
            // allows it.
            EXPECT_EQ(line.size() == 2, next.x == 0) << "straight again";
        }
    }
}

TEST_F(Editing, ADeadEndIsNotDraggedToWhereItsStreetCannotBend) {
    // Each place lies within 20 m of the main street, too near for the dead end to bend there from
    // its junction.
    for (const Vec3& place : {Vec3(0, 0, 14), Vec3(4, 0, 18), Vec3(14, 0, 14)}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Draw({{0, 0, 0}, {0, 0, 34}});
        Drag({0, 0, 34}, place);
        Do("see \"so its end was not moved\"");
        const std::vector<TrafficNode*> nodes = stage->FindAll<TrafficNode>();
        // The end is still at z = 34, where it was drawn.
        EXPECT_TRUE(std::ranges::any_of(nodes, [](const TrafficNode* node) { return node->Owner().Position().z > 33; }));
    }
}

TEST_F(Editing, AStreetKeepsThePointsThatWereSetWhenItsOpenEndIsDragged) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, 0}, {0, 0, 50}, {80, 0, 50}});
    Drag({80, 0, 50}, {80, 0, 70});
    const auto& street = *Picked<TrafficNode>().Owner().GetInParents<RoadSegmentCreator>();
    // The piece from the junction to the corner at (0, 50) was drawn by hand, so only what lies
    // behind this corner may follow the end.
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
    // Typing the position moves the junction 11 m at once, past the place where the lane of the
    // next street began before.
    Set("Position", "11 0 0");
    for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) EXPECT_TRUE(NeighbourOf(*arm)) << arm->Name();
}

TEST_F(Editing, AStreetHasNoCornersAfterAJunctionNearTheNextOneWasDraggedAside) {
    // Both places bring the junction towards the street at z = 80 and off its own line.
    for (const Vec3& place : {Vec3(24, 0, 20), Vec3(15, 0, 15)}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-110, 0, 0}, {110, 0, 0}});
        Draw({{-110, 0, 80}, {110, 0, 80}});
        Draw({{0, 0, -100}, {0, 0, 120}});
        Drag({0, 0, 0}, place);
        for (const auto* street : stage->FindAll<RoadSegmentCreator>()) {
            // Junctions have no drawn line.
            if (!street->drawnStreet.CustomPath()) continue;
            const std::vector<Vec3> line = PathHelper::ControlPoints(*street->drawnStreet.CustomPath());
            for (size_t i = 1; i + 1 < line.size(); ++i)
                EXPECT_GT(Dot(Normalized(line[i] - line[i - 1]), Normalized(line[i + 1] - line[i])), 0.89f) << place.x;
        }
    }
}

TEST_F(Editing, AStreetBendsToBothJunctionsBetweenWhichItIsDrawn) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-110, 0, 0}, {110, 0, 0}});
    for (const float x : {-45.0f, 45.0f}) Draw({{x, 0, -100}, {x, 0, 100}});
    // One junction is pulled to (10, 12), so the street between the two is slanted and neither arm
    // looks along it.
    Drag({45, 0, 0}, {10, 0, 12});
    // The middle of the slanted street, which is deleted and drawn anew from junction to junction.
    Click({-17, 0, 6});
    Do("press Delete");
    Draw({{-45, 0, 0}, {10, 0, 12}});
    for (const auto* street : stage->FindAll<RoadSegmentCreator>()) {
        for (const TrafficNode* end : street->Arms()) {
            const TrafficNode* next = EndOfStreet(*end);
            // Ends that are joined must look along the same line. Open ones have no next node and
            // pass.
            EXPECT_TRUE(!next || AreInLine(*end, *next)) << end->Name();
        }
    }
}

TEST_F(Editing, ALaneThatIsClosedToSomeStaysSoWhenItsStreetBends) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    for (const float x : {-60.0f, 60.0f}) Click({x, 0, 0});
    Do("press Return");
    const TrafficGroupMask buses{TrafficGroupMask::MaskType::Allowed, TrafficGroupType::PublicTransport};
    // One direction of the street is kept for public transport; the other stays open to everybody.
    Click({-30, 0, -2});
    Picked<Path>().trafficGroupMask = buses;
    Do("click \"Add a node here\"");
    // The new node is dragged 10 m aside, which bends the lane. Its neighbour must still carry the
    // mask when it is picked.
    Drag({-30, 0, 0}, {-30, 0, 10});
    Click({0, 0, 3});
    EXPECT_EQ(Picked<Path>().trafficGroupMask, buses);
    // Rounding the bends makes the lanes of the street again from its line.
    Do("click \"Go to its street\"\nwait 0.05\nclick \"Round the bends\"");
    const auto isForBuses = [&](const Path* path) { return path->trafficGroupMask == buses; };
    // Exactly one lane: the mask was neither lost nor passed on to the opposite direction.
    EXPECT_EQ(std::ranges::count_if(Picked<RoadSegmentCreator>().Owner().GetAllInChildren<Path>(), isForBuses), 1);
}

TEST_F(Editing, AStreetGetsAJunctionWhereItBeginsOrEndsOnAnother) {
    Open("Mine/New");
    // Junctions are the segments with three or more arms; the streets between them have two.
    const auto junctions = [&] {
        std::vector<RoadSegmentCreator*> found = stage->FindAll<RoadSegmentCreator>();
        std::erase_if(found, [](const RoadSegmentCreator* segment) { return segment->Arms().size() < 3; });
        return found;
    };
    Show({0, 0, 0}, 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{-100, 0, 80}, {100, 0, 80}, {100, 0, 20}});
    // The refused or finished street goes in one step, however many points it had.
    Do("press Control Z");  // the street as a whole
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
    Draw({{-100, 0, 80}, {100, 0, 80}});
    // Starts and ends a metre or more beside the two streets, and both ends have to be drawn onto
    // them.
    Draw({{3, 0, 1}, {0, 0, 79}});
    Draw({{52, 0, 80}, {66, 0, 0}});  // askew
    Draw({{-60, 0, 0}, {-50, 0, 80}});
    // Three streets between the two long ones make a junction at each of their ends.
    ASSERT_EQ(junctions().size(), 6u);
    const auto isAt = [&](const Vec3& place) {
        return std::ranges::any_of(junctions(), [&](auto* one) { return Distance(one->Owner().Position(), place) < 2; });
    };
    EXPECT_TRUE(isAt({-60, 0, 0}) && isAt({-50, 0, 80})) << "it leads where its designer clicked";
    for (const RoadSegmentCreator* junction : junctions()) {
        for (const TrafficNode* arm : junction->Arms()) {
            ASSERT_TRUE(NeighbourOf(*arm));
            // The lanes that lead from each arm into its street may not have a kink, not even at
            // the slanted ones.
            ExpectNoKink(arm->externalLanes.at(0).paths.at(0)->WaypointPositions());
        }
    }
    const Vec3 first = junctions().front()->Owner().Position();
    // Leads away from a junction with three arms, on the side where it has none, so it gets a
    // fourth.
    Draw({first, {0, 0, -80}});
    EXPECT_EQ(junctions().front()->Arms().size(), 4u);
    EXPECT_TRUE(NeighbourOf(*junctions().front()->Arms().back()));
    Do("press Delete");  // the street, whose arm stays
    // The arm of the deleted street is still there and has to be used again instead of getting a
    // fifth beside it.
    Draw({first, {0, 0, -80}});
    EXPECT_EQ(junctions().front()->Arms().size(), 4u);
    EXPECT_TRUE(NeighbourOf(*junctions().front()->Arms().back()));
}

TEST_F(Editing, WithoutItsSideStreetAStreetOrARingIsAsItWasBefore) {
    // Named with an underscore because delete is a word of the language. It finds the street by
    // its end, picks it and leaves with the first that fits.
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
        Open("Mine/New");
        Show({0, 0, 0}, 300);
        Do("click \"Draw a street\"");
        if (isRing) {
            for (int i = 0; i <= 12; ++i) Click(AngleAxis(30.0f * static_cast<float>(i % 12), Up) * Vec3(0, 0, 45));
            Do("click \"One way\"");
        } else {
            for (const float x : {-100.0f, 100.0f}) Click({x, 0, 45});
        }
        Do("press Return\npress Escape");
        const size_t before = stage->FindAll<RoadSegment>().size();
        for (const float side : {1.0f, -1.0f}) {
            Do("click \"Draw a street\"");
            // For the ring the sides lead from its top and its bottom outwards. For the street at
            // z = 45 they lead up to 110 and down to 45 - 65 = -20.
            for (const float z : {45.0f, 110.0f}) Click({0, 0, isRing ? side * z : 45 + side * (z - 45)});
            Do("press Return\npress Escape");
        }
        delete_({0, 0, 110});
        delete_({0, 0, isRing ? -110 : -20});
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), before);
        for (const RoadSegmentCreator* street : stage->FindAll<RoadSegmentCreator>()) {
            // Both ends of each street must be joined in a ring, and neither in the single street.
            for (const int end : {0, 1}) EXPECT_EQ(NeighbourOf(*street->TryToGetNode(end)) != nullptr, isRing);
            // The line must be back on its circle, whose points lie between 43.5 and 45 m from the
            // middle, or on the straight at z = 45.
            for (const Vec3& point : PathHelper::ControlPoints(*street->drawnStreet.CustomPath()))
                EXPECT_NEAR(isRing ? Length(point) : point.z, isRing ? 43.5f : 45, 2);
        }
        // One step back brings the side street deleted last and its junction.
        Do("press Control Z");
        EXPECT_GT(stage->FindAll<RoadSegment>().size(), before);
    }
}

TEST_F(Editing, AShortEndGoesWithTheArmOrTheJunctionThatItBeganAt) {
    for (const bool isWholeJunction : {false, true}) {
        SCOPED_TRACE(isWholeJunction);
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-100, 0, 0}, {100, 0, 0}});
        // Reaches only 28 m below the crossing, which leaves a short end there beside the long
        // one. With the junction and the two halves of the first street there are five segments.
        Draw({{0, 0, -28}, {0, 0, 100}});
        ASSERT_EQ(stage->FindAll<RoadSegment>().size(), 5u);
        for (TrafficNode* node : stage->FindAll<TrafficNode>()) {
            const Vec3 place = node->Owner().Position();
            auto* segment = node->Owner().GetInParents<RoadSegmentCreator>();
            // Looks for the arm of the junction that leads down to the short end: at x = 0 and
            // below the middle.
            if (segment->Arms().size() < 4 || std::abs(place.x) > 1 || place.z > 0) continue;
            view->Pick(isWholeJunction ? static_cast<Object*>(segment) : node);
            Do("press Delete");
            break;
        }
        // Deleting the arm takes the short end with it, so four are left. Deleting the junction
        // takes both away, so there are three.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), isWholeJunction ? 3u : 4u);
    }
}

TEST_F(Editing, AStreetStaysWholeWithoutTheJunctionNearItsEnd) {
    using Line = std::vector<Vec3>;
    // In the first case one street ends just beyond the junction; in the second all four ends are
    // short.
    const std::pair<Line, Line> cases[] = {{{{-100, 0, 0}, {30, 0, 0}}, {{0, 0, 0}, {0, 0, 80}}},
                                           {{{-32, 0, 0}, {32, 0, 0}}, {{0, 0, -32}, {0, 0, 32}}}};
    for (const auto& [street, other] : cases) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw(street);
        Draw(other);
        Click({0, 0, 0});
        Do("press Delete");
        const std::vector<TrafficNode*> ends = stage->FindAll<TrafficNode>();
        for (const Vec3& end : street) {
            // The street has to reach as far as it was drawn, at both ends, though the junction
            // that held its short end is gone.
            EXPECT_TRUE(std::ranges::any_of(ends, [&](TrafficNode* node) { return Distance(PlaceOf(*node), end) < 1; }))
                << end.x;
        }
        // One pair of joined nodes: the first street is whole across the gap, and the second is
        // not joined to it.
        EXPECT_EQ(std::ranges::count_if(ends, [](const TrafficNode* node) { return NeighbourOf(*node); }), 2);

        const size_t segments = stage->FindAll<RoadSegment>().size();
        const auto isFirst = [&](TrafficNode* node) { return Distance(PlaceOf(*node), street[0]) < 1; };
        view->Pick((*std::ranges::find_if(ends, isFirst))->Owner().GetInParents<RoadSegmentCreator>());
        Do("press Delete");
        // The short end cannot be left behind as a street of its own.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments - 2) << "its short end goes with it";
    }
}

TEST_F(Editing, AJunctionIsBackWhenItsStreetIsDrawnAcrossAgain) {
    struct Case {
        const char* Divider;
        std::optional<float> Clicked;  // metres from the junction, on the street; none: its two ends
    };
    // Drawn once from open end to open end and once from points on the street 50 m before and
    // behind, each without and with a divider.
    for (const auto& [divider, clicked] : {Case{"0", {}}, {"0", 50}, {"3", {}}, {"3", 50}}) {
        Open("Mine/New");
        Show({0, 0, 0}, 300);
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
        if (clicked) ends = {{0, 0, -*clicked}, {0, 0, *clicked}};
        Draw(ends);
        // As many segments as before the deletion: the clicks at 50 m may not leave a second
        // street on top of the old one.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), segments) << divider << ", " << clicked.value_or(0);
        EXPECT_EQ(
            std::ranges::count_if(stage->FindAll<TrafficNode>(), [](const TrafficNode* node) { return !NeighbourOf(*node); }),
            4);
    }
}

TEST_F(Editing, AStreetWithParkingPlacesIsWholeAgainWithoutItsSideStreetWhichCanBeDrawnAgain) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, 100}, {0, 0, 0}});
    // One row on either side of the junction, so both halves have places when they are made one.
    for (const Vec3& lane : {Vec3(-40, 0, -2), Vec3(45, 0, -2)}) {
        Click(lane);
        Do("click \"Park across here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    }
    const auto countPlaces = [&] {
        // Counts nodes of the type Parking by a projection onto the member.
        return std::ranges::count(stage->FindAll<TrafficNode>(), TrafficNodeType::Parking, &TrafficNode::trafficNodeType);
    };
    const auto places = countPlaces();
    Click({2, 0, 70});  // a lane
    Do("press Delete\npress Escape");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
    EXPECT_EQ(countPlaces(), places);

    // Three metres beside the old side street, so the new junction cannot simply reuse what the
    // old one left.
    Draw({{3, 0, 100}, {3, 0, 0}});
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 4u);
    for (const RoadSegmentCreator* segment : stage->FindAll<RoadSegmentCreator>()) {
        if (segment->Arms().size() < 3) continue;
        for (const TrafficNode* arm : segment->Arms()) EXPECT_TRUE(NeighbourOf(*arm));
    }
}

TEST_F(Editing, AJunctionIsDraggedBesideAStreetWithADraftOfParkingPlaces) {
    // A draft exists before the line has been created and again when it is opened for editing. In
    // both states the street has places that are not final.
    for (const char* draft :
         {"click \"Park across here\"", "click \"Park across here\"\nclick \"Create the line\"\nclick \"Edit the line\""}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        Draw({{-120, 0, 0}, {120, 0, 0}});
        Draw({{0, 0, -100}, {0, 0, 100}});
        Click({2, 0, 50});  // a lane
        Do(draft);
        Do("press Escape");
        // The street has to bend to the junction in spite of the draft, and the ends that meet
        // must look along one line.
        Drag({0, 0, 0}, {12, 0, 9});
        for (const TrafficNode* node : stage->FindAll<TrafficNode>()) {
            const TrafficNode* next = NeighbourOf(*node);
            EXPECT_TRUE(!next || AreInLine(*node, *next)) << draft;
        }
    }
}

TEST_F(Editing, ACornerStaysWhereItIsWhenTheEndOfAStreetWithParkingPlacesIsDraggedToIt) {
    Open("Mine/New");
    Show({0, 0, 60}, 400);
    Draw({{-150, 0, 0}, {60, 0, 0}, {60, 0, 140}});
    Click({-60, 0, -2});  // a lane
    Do("click \"Park across here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    // Distances from the lane, so they can be compared even if the street has moved.
    const std::vector<float> metres = FromLane();
    // The end is dragged along its own piece, past the corner at (60, 0) and 20 m further.
    // Following it would turn the corner over and take the lane from the places.
    Drag({60, 0, 140}, {60, 0, -20});
    ExpectEqual(FromLane(), metres);
    // The end halts before it reaches the corner.
    EXPECT_GT(PlaceOf(*stage->FindFirst<RoadSegmentCreator>()->TryToGetNode(1)).z, 20);
}

TEST_F(Editing, ARingKeepsItsParkingPlacesWhenAStreetLeadsAwayFromWhereItsEndsMeet) {
    Open("Mine/New");
    Show({0, 0, 0}, 520);
    Do("click \"Draw a street\"");
    // A triangle, begun at one of its corners, so that its ends meet on the lower side behind the
    // rounding.
    for (const Vec3& corner : {Vec3(-168, 0, -98), {168, 0, -98}, {0, 0, 154}, {-168, 0, -98}}) Click(corner);
    Do("press Escape\npress Escape");
    Click({74, 0, 39.5f});  // a lane
    Do("click \"Park along here\"\ntype \"Place count\" \"6\"\npress Return\nclick \"Create the line\"\npress Escape\npress Escape");
    const size_t places = FromLane().size();
    ASSERT_GT(places, 0u);
    // The new street begins 67 m from the corner, where the two ends of the ring meet, so its
    // junction has to take the place of this joint.
    Draw({{-101, 0, -98}, {-50, 0, -173}});
    EXPECT_EQ(FromLane().size(), places);
}

TEST_F(Editing, AJunctionInABendGoesBesideParkingPlaces) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-120, 0, -60}, {0, 0, 0}, {120, 0, -60}});
    // Comes from below to the corner of the bent street and makes a junction of it.
    Draw({{0, 0, -100}, {0, 0, 0}});
    Click({-60, 0, -32});  // a lane
    Do("click \"Park along here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    Click({0, 0, 0});
    Do("press Delete");
    // The bent street is one again with its places, and the street from below is the second.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 2u);
}

TEST_F(Editing, ALaneGoesWithItsStreetAlsoBesideParkingPlaces) {
    Open("Mine/New");
    Show({0, 0, 0}, 300);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Click({30, 0, -2});
    Do("click \"Park across here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    ASSERT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
    // Picks a lane beside the row of places, not the street itself. The key still has to take the
    // street away, with its places and nodes.
    Click({-60, 0, 2});
    Do("press Delete");
    EXPECT_TRUE(stage->FindAll<RoadSegment>().empty());
}

TEST_F(Editing, AStreetCanBeCrossedAgainOnceItsParkingPlacesAreGone) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-100, 0, -60}, {-60, 0, 20}, {100, 0, 20}});
    const std::vector<Vec3> line = Picked<RoadSegmentCreator>().drawnStreet.Line();
    // Begins a draft at the same place each time and ends it in the given way.
    const auto park = [&](const char* end) {
        Click({30, 0, 18});
        Do(fmt::format("click \"Park across here\"\nwait 0.05\n{}", end));
    };
    park("click \"Discard the draft\"");
    // A draft that is discarded may leave no trace in the line, such as points that held the
    // street beside the places.
    ExpectAlike(Picked<RoadSegmentCreator>().drawnStreet.Line(), line, /*tolerance=*/0.01f);
    park("click \"Create the line\"\nwait 0.05\nclick \"Remove the line\"");
    Click({30, 0, 18});
    Do("click \"Go to its street\"");
    ExpectAlike(Picked<RoadSegmentCreator>().drawnStreet.Line(), line, /*tolerance=*/0.01f);
    park("click \"Create the line\"");
    for (int place = 0; place < 4; ++place) {
        // The first place is taken each time, since the others move up when it is deleted. After
        // the fourth the row is empty.
        view->Pick(stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).LineData.at(0).Get());
        Do("press Delete");
    }
    Draw({{30, 0, -60}, {30, 0, 80}});
    // The crossing lies where the row was: a junction and four pieces of street show that nothing
    // bars the place any more.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 5u);
}

TEST_F(Editing, AStreetWithParkingPlacesFollowsItsJunctionOrHoldsIt) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-120, 0, 0}, {120, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    Click({-95, 0, -2});
    Do("click \"Park along here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    // How far each place lies from its lane, and that the street can be driven.
    const auto places = [&] {
        const auto& street = *stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>();
        EXPECT_TRUE(street.drawnStreet.FindSharpBends().empty());
        const std::vector<Vec3> lane = stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).SourcePath->WaypointPositions();
        std::vector<Vec3> found;
        for (const Ref<TrafficNode>& node : street.createdTrafficNodes) {
            const Vec3 place = node->Owner().Position();
            // Stores the distance from the lane in place of the height. Thus a place that stayed
            // while its lane moved away is noticed as well.
            if (street.IsParkingPlace(*node)) found.emplace_back(place.x, PathHelper::DistanceTo(lane, place), place.z);
        }
        return found;
    };
    const std::vector<Vec3> before = places();
    ASSERT_EQ(before.size(), 4u);
    struct Case {
        Vec3 To;
        // Whether the junction may go to this place. If not, the street with the places would be
        // bent into them or have no room.
        bool Follows;
    };
    for (const auto& [to, follows] :
         {Case{{0, 0, 8}, true}, Case{{0, 0, 14}, true}, Case{{40, 0, -25}, true}, Case{{-12, 0, 0}, true},
          Case{{-22, 0, 11}, false}, Case{{-45, 0, 0}, false}, Case{{-10, 0, 60}, false}, Case{{-110, 0, 30}, false}}) {
        SCOPED_TRACE(fmt::format("{}, {}", to.x, to.z));
        // The script looks for the refusal or for its absence, so both outcomes are checked with
        // the same words.
        Do(fmt::format("drag {} {}\n{} \"can't lead there\"", At(Zero), At(to), follows ? "gone" : "see"));
        ExpectAlike(places(), before, /*tolerance=*/0.05f);
        const auto junctions = stage->FindAll<RoadSegmentCreator>();
        const auto junction = std::ranges::find(junctions, 4u, [](const auto* one) { return one->Arms().size(); });
        // The junction is at its new place, or exactly where it was before the refused drag.
        EXPECT_LT(Distance((*junction)->Owner().Position(), follows ? to : Zero), 3);
        // A refused drag leaves no change behind, so there is nothing to take back.
        if (follows) Do("press Control Z");
    }
    // Its end alone only moves along the street.
    const Vec3 end =
        stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>()->TryToGetNode(1)->Owner().Position();
    // Pulled 20 m to the side and 6 m back. The side part may not bend the lane beside the places.
    Drag(end, end + Vec3(-6, 0, 20));
    ExpectAlike(places(), before, /*tolerance=*/0.05f);
}

TEST_F(Editing, AStreetThatIsDraggedBendsToItsJunctionsAndIsStraightAgainWhereItWas) {
    for (const bool hasPlaces : {false, true}) {
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        for (const float z : {-95.0f, 95.0f}) Draw({{-80, 0, z}, {80, 0, z}});
        Draw({{0, 0, -95}, {0, 0, 95}});
        // A Ref, so that the street can be followed through all the drags of this round.
        const Ref street = Picked<RoadSegmentCreator>();
        if (hasPlaces) {
            // The same drags with two places beside the street, which leave less of it free to
            // bend.
            Click({2, 0, -8});
            Do("click \"Park along here\"");
            Set("Place count", "2");
            Do("click \"Create the line\"");
        }
        const size_t lines = log.Lines().size();
        for (const float x : {10.0f, 0.0f, -15.0f, 0.0f}) {
            SCOPED_TRACE(fmt::format("{} m{}", x, hasPlaces ? ", with places" : ""));
            Do("press Escape");
            const Vec3 place = PlaceOf(*street);
            // Only x changes, and the street is taken where it lies now, since its middle moves
            // with each drag.
            Drag(place, {x, 0, place.z});
            const std::vector<Vec3> line = street->drawnStreet.Line();
            EXPECT_LT(PathHelper::DistanceTo(line, {x, 0, 0}), 1);
            ExpectNoKink(line);
            // Back at x = 0 the line has to be as short as the distance of its ends, and at any
            // other place it has to be longer.
            EXPECT_EQ(PathHelper::LengthOf(line) < Distance(line.front(), line.back()) + 0.1f, x == 0);
            // The street bends so that its ends still look along the arms of its junctions.
            for (const TrafficNode* end : street->Arms()) EXPECT_TRUE(AreInLine(*end, *Ref(NeighbourOf(*end))));
        }
        EXPECT_EQ(log.Lines().size(), lines) << "nothing to be named";
    }
}

TEST_F(Editing, AShortStreetThatWasDraggedAsideIsStraightAgainWhereItWas) {
    // With one junction and an open end, and then between two junctions that lie 60 m apart.
    for (const bool isOpen : {true, false}) {
        Open("Mine/New");
        Show({0, 0, 0}, 300);
        Draw({{-80, 0, -30}, {80, 0, -30}});
        if (!isOpen) Draw({{-80, 0, 30}, {80, 0, 30}});
        Draw({{0, 0, -30}, {0, 0, 30}});
        const Ref street = Picked<RoadSegmentCreator>();
        const std::vector<Vec3> before = street->drawnStreet.Line();
        for (const float x : {6.0f, 0.0f, -10.0f, 0.0f}) {
            Do("press Escape");
            const Vec3 place = PlaceOf(*street);
            Drag(place, {x, 0, place.z});
            // On the way the shape is free; only back at x = 0 is it compared.
            if (x != 0) continue;
            SCOPED_TRACE(isOpen);
            SCOPED_TRACE(isOpen);
            const std::vector<Vec3> line = street->drawnStreet.Line();
            // Both ends together may be off by less than a metre, so the open end has not been
            // shifted with the street either.
            EXPECT_LT(Distance(line.front(), before.front()) + Distance(line.back(), before.back()), 1);
            EXPECT_LT(PathHelper::LengthOf(line), Distance(line.front(), line.back()) + 0.1f);
        }
    }
}

TEST_F(Editing, ADeadEndStaysWhereItIsWhenItsJunctionComesNearlyBack) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-150, 0, -60}, {150, 0, -60}});
    Draw({{60, 0, -60}, {60, 0, 10}});
    Do("press Escape");
    Drag({60, 0, -60}, {60, 0, -35});
    // Ends 4 m below its first place, not exactly on it. The dead end at z = 10 may not be pulled
    // along by this difference.
    Drag({60, 0, -35}, {60, 0, -64});
    const std::vector<TrafficNode*> ends = stage->FindAll<TrafficNode>();
    EXPECT_TRUE(std::ranges::any_of(ends, [](TrafficNode* end) { return Distance(PlaceOf(*end), {60, 0, 10}) < 1; }));
}

TEST_F(Editing, WhatIsDraggedBackIsAsItWasDrawn) {
    const std::vector<Vec3> ring{{-90, 0, -60}, {90, 0, -60}, {90, 0, 60}, {-90, 0, 60}, {-90, 0, -60}};
    const std::vector<Vec3> road{{-150, 0, -60}, {150, 0, -60}};
    struct Drawn {
        const char* What;
        std::vector<std::vector<Vec3>> Streets;
        // Where the mouse takes hold and how far it drags; both are also used to drag back.
        Vec3 Place, Offset;
        const char* Lanes = "1";  // of the last street
    };
    for (const auto& [what, streets, place, offset, lanes] : {
             Drawn{"a junction off its road", {road, {{-80, 0, -60}, {-80, 0, 70}}}, {-80, 0, -60}, {0, 0, 25}},
             {"a junction towards an open end", {road, {{80, 0, -60}, {80, 0, 70}}}, {80, 0, -60}, {30, 0, 0}},
             {"a short street with a bend", {road, {{-60, 0, -60}, {-60, 0, 0}, {-20, 0, 30}}}, {-55.5f, 0, 1.6f}, {-10, 0, 0}},
             {"the piece that closes a ring", {ring}, {-45, 0, -60}, {-25, 0, 0}},
             {"a junction before which lanes merge",
              {{{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}},
               {{-120, 0, 0}, {120, 0, 0}},
               {{66, 0, 90}, {120, 0, 0}}},
              {120, 0, 0},
              {18, 0, 16},
              "2"},
         }) {
        SCOPED_TRACE(what);
        Open("Mine/New");
        Show({0, 0, 0}, 450);
        for (const std::vector<Vec3>& street : streets) Draw(street);
        // Setting the number only where it differs spares the other cases a rebuilding of their
        // lanes.
        if (Picked<RoadSegmentCreator>().laneCount != std::stoi(lanes)) Set("Lane count", lanes);
        // The points of the lines of all streets in one list. The order of the streets matters, so
        // it must survive the drags and the saving.
        const auto linesOf = [&] {
            std::vector<Vec3> points;
            for (const auto* street : stage->FindAll<RoadSegmentCreator>())
                std::ranges::copy(street->drawnStreet.Line(), std::back_inserter(points));
            return points;
        };
        const std::vector<Vec3> before = linesOf();
        Do("press Escape");
        Drag(place, place + offset);
        // The object may snap or halt early, so the way back starts from its real place.
        const Vec3 now = PlaceOf(*Ref(view->Picked()));
        EXPECT_GT(Distance(now, place), 5);
        const std::string saved = std::string("Mine/") + what;
        // Saved in the dragged state, under the name of the case, for the second half of the
        // round.
        EXPECT_TRUE(view->Save(saved));
        Drag(now, now - offset);
        // In the same session the lines must agree to a millimetre.
        ExpectAlike(linesOf(), before);
        Open(saved);
        Show({0, 0, 0}, 450);
        // Dragged back after the scene was opened from its file, so what is needed for the old
        // shape must be saved with it. Numbers in text explain the wider tolerance.
        Drag(now, now - offset);
        ExpectAlike(linesOf(), before, /*tolerance=*/0.02f);
    }
}

TEST_F(Editing, AStreetWithParkingPlacesIsAsItWasDrawnWhenItsJunctionIsBack) {
    Open("Mine/New");
    Show({0, 0, 0}, 430);
    Draw({{-120, 0, -95}, {120, 0, -95}, {120, 0, 95}, {-120, 0, 95}, {-120, 0, -95}});
    Draw({{-20, 0, -95}, {-20, 0, 95}});
    Do("press Escape");
    // The places lie beside the left side of the ring, in the same street as the junction at (-20,
    // -95).
    Click({-122, 0, -60});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    const auto line = [&] {
        return stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>()->drawnStreet.Line();
    };
    const std::vector<Vec3> before = line();
    Drag({-20, 0, -95}, {-20, 0, -80});
    // A guard: unless the drag has changed the line, its return would prove nothing.
    EXPECT_NE(line().size(), before.size());
    Drag({-20, 0, -80}, {-20, 0, -95});
    ExpectAlike(line(), before, /*tolerance=*/0.02f);
    EXPECT_EQ(stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).LineData.size(), 4u);
}

TEST_F(Editing, ParkingPlacesThatADraggedStreetGotStayBesideIt) {
    Open("Mine/New");
    Show({0, 0, 0}, 430);
    Draw({{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}});
    Draw({{-120, 0, 0}, {120, 0, 0}});
    Do("press Escape");
    // Moves the junction at the right end first, so the street is already bent when it gets its
    // places.
    Drag({120, 0, 0}, {115, 0, 12});
    Click({50, 0, 7.1f});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    const std::vector<float> before = FromLane();
    ASSERT_EQ(before.size(), 4u);
    // Back to where it was drawn. The street would like to be straight again, but the lane beside
    // the places has to keep its distance from them.
    Drag({115, 0, 12}, {120, 0, 0});
    ExpectEqual(FromLane(), before);
}

TEST_F(Editing, LanesKeepAwayFromParkingPlacesWhenASideStreetGoes) {
    Open("Mine/New");
    Show({0, 0, 0}, 430);
    Draw({{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}});
    Set("Lane count", "2");
    Do("press Escape");
    // Two streets across the ring, so the upper and lower sides have two junctions each.
    for (const float x : {0.0f, 60.0f}) Draw({{x, 0, -90}, {x, 0, 90}});
    Do("press Escape");
    // The row lies beside the lower side, near the junction at x = 0 that is going to disappear.
    Click({-35, 0, -84});
    Do("click \"Park along here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    const std::vector<float> before = FromLane();
    Click({0, 0, -40});
    Do("press Delete");
    // Joining the two pieces draws a new lane through the old junction, and it may not come nearer
    // to the places than before.
    ExpectEqual(FromLane(), before);
}

TEST_F(Editing, ARingKeepsItsParkingPlacesWhenItsLastSideStreetGoes) {
    Open("Mine/New");
    Show({0, 0, 0}, 430);
    Draw({{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}});
    Do("press Escape");
    Click({20, 0, 88});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape");
    // The only side street of the ring, 40 m from the places.
    Draw({{60, 0, 90}, {60, 0, 0}});
    Do("press Escape");
    Click({60, 0, 40});
    Do("press Delete");
    // The ring was cut at the junction and is closed again without it, and all four places are
    // still in their row.
    EXPECT_EQ(FromLane().size(), 4u);
}

TEST_F(Editing, AStreetWithParkingPlacesTakesStopsAndStreetsThatKeepClearOfThem) {
    Open("Mine/New");
    Show({0, 0, 0}, 520);
    Draw({{-200, 0, -60}, {-150, 0, 0}, {200, 0, 0}});
    // One row on each side of the street; the second one becomes a car park.
    for (const Vec3& lane : {Vec3(-40, 0, -2), Vec3(40, 0, 2)}) {
        Click(lane);
        Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"");
    }
    Do("click \"Make a car park\"");
    const auto places = [&] {
        std::vector<Vec3> found;
        for (const TrafficNode* node : stage->FindAll<TrafficNode>())
            if (node->trafficNodeType == TrafficNodeType::Parking) found.push_back(node->Owner().Position());
        // The pair sorts by the side of the street first and then from west to east, so the list
        // does not depend on the order of the segments.
        std::ranges::sort(found, {}, [](const Vec3& place) { return std::pair(place.z > 0, place.x); });
        return found;
    };
    const std::vector<Vec3> before = places();
    ASSERT_EQ(before.size(), 8u);

    // Crosses the street in the middle of the second row, so it is refused.
    Draw({{38, 0, -80}, {38, 0, 80}});
    Do("see \"parking places are too near\"\npress Escape");
    Click({100, 0, 2});
    Do("click \"Add a stop here\"");
    EXPECT_EQ(Picked<TrafficNode>().trafficNodeType, TrafficNodeType::TrafficPublicStop);
    // These cross at a distance from both rows, 90 m to the left and 150 m to the right.
    for (const float x : {-90, 150}) Draw({{x, 0, -80}, {x, 0, 80}});
    const auto segments = stage->FindAll<RoadSegmentCreator>();
    EXPECT_EQ(std::ranges::count_if(segments, [](const auto* segment) { return segment->Arms().size() == 4; }), 2);
    // The street has been cut by a stop and two junctions, and no place may have moved.
    ExpectAlike(places(), before);

    const auto& carPark = *stage->FindFirst<TrafficAreaAuthoring>();
    EXPECT_EQ(carPark.TryToGetNodes(TrafficAreaNodeType::Default).size(), 4u);
    const TrafficNode& queue = *carPark.TryToGetNodes(TrafficAreaNodeType::Queue).front();
    // The node at which cars wait for a place has to lie on the piece of street with the places,
    // not on one that was cut off.
    EXPECT_TRUE(queue.Owner().GetInParents<RoadSegmentCreator>()->HasParkingPlaces());
}

TEST_F(Editing, AStreetLeavesAJunctionAndReachesACornerOnTheSideWhereItLies) {
    Open("Scenes/SmallCity");
    Show({0, 0, 0}, 400);
    for (const Vec3& corner : {Vec3(124, 0, 124), Vec3(-124, 0, -124)}) {
        Do("click \"Draw a street\"");
        Click({0, 0, 0});
        Click(corner);
        const Path& line = *Picked<RoadSegmentCreator>().drawnStreet.CustomPath();
        // The line runs from arm to arm, so it is shorter than the way between the two middles.
        // Leaving by an arm on the wrong side would make it longer.
        EXPECT_LT(line.GetPathLength(), Length(corner)) << "straight there";
        for (const int end : {0, 1}) EXPECT_TRUE(NeighbourOf(*Picked<RoadSegmentCreator>().TryToGetNode(end)));
        Do("press Escape");
    }
    for (const float angle : {35.0f, 27.0f, 20.0f}) {  // degrees from the middle of a fork to either side
        SCOPED_TRACE(angle);
        Open("Mine/New");
        Show({0, 0, 0}, 400);
        // A point 110 m from the fork, at the given angle from straight ahead.
        const auto at = [](float degrees) { return AngleAxis(degrees, Up) * Forward * 110.0f; };
        Draw({{0, 0, -110}, {0, 0, 0}, at(angle)});
        // The other side and then the middle of the fork, so neighbouring streets are separated by
        // the angle itself.
        for (const float degrees : {-angle, 0.0f}) Draw({{0, 0, 0}, at(degrees)});
        Do("press Escape");
        const bool fits = angle > 25;
        // A junction and four streets at 35 and 27 degrees. At 20 degrees the one in the middle is
        // refused, which leaves four segments.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), fits ? 5u : 4u);
        // The reason is given once for the refusal, and no warning about a flat crossing comes on
        // top.
        EXPECT_EQ(log.Contains("the angle is too sharp"), !fits);
        EXPECT_FALSE(log.Contains("Two streets meet at only"));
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
        Open("Mine/New");
        Show({0, 0, 0}, 420);
        // The messages of the first round would otherwise count for the second.
        log.Clear();
        for (const std::vector<Vec3>& street : streets) Draw(street);
        EXPECT_EQ(log.Contains("No further street fits"), !fits);
        // The refused street brings no open end, so there is one less.
        EXPECT_EQ(OpenEnds(), fits ? 5 : 4);
        for (const TrafficNode* node : stage->FindAll<TrafficNode>())
            EXPECT_TRUE(!EndOfStreet(*node) || AreInLine(*node, *EndOfStreet(*node))) << "a kink";
    }
}

TEST_F(Editing, AStreetThatEndsBesideTheMiddleOfAGapLeavesItsJunctionStraight) {
    Open("Mine/New");
    Show({0, 0, 0}, 430);
    Draw({{-125, 0, -95}, {125, 0, -95}, {125, 0, 95}, {-125, 0, 95}, {-125, 0, -95}});
    Draw({{0, 0, -95}, {0, 0, 95}});
    Draw({{-125, 0, 0}, {125, 0, 0}});
    // Cleared, so that only the last street is judged: it leaves the crossing in the middle for a
    // point on the upper side.
    log.Clear();
    Draw({{0, 0, 0}, {74, 0, 95}});
    EXPECT_FALSE(log.Contains("no room for its bends"));
}

TEST_F(Editing, AJunctionThatIsPutOntoADrawnStreetBecomesPartOfIt) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Do("click \"Draw a street\"");
    for (const Vec3& point : {Vec3(-100, 0, -20), Vec3(100, 0, 20)}) Click(point);
    Do("press Return\nclick \"Template\"\nclick \"CrossRoadT3x1\"\nclick \"Place\"");
    // Put down some metres beside the middle of a slanted street, so it has to be moved and turned
    // into its line.
    Click({5, 0, 4});
    std::multiset<bool> joined;
    for (const TrafficNode* arm : ObjectOf(*view->Picked()).GetAllInChildren<TrafficNode>()) {
        joined.insert(NeighbourOf(*arm) != nullptr);
        if (NeighbourOf(*arm)) ExpectNoKink(arm->externalLanes.at(0).paths.at(0)->WaypointPositions());
    }
    // Two arms are joined to the halves of the street and the third is free. A multiset compares
    // without regard to the order.
    EXPECT_EQ(joined, (std::multiset{false, true, true}));
    // Placing the junction and cutting the street are one change, so one step back restores the
    // single street.
    Do("press Escape\npress Control Z");
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
}

TEST_F(Editing, PeopleSitOnABenchThatWasPlaced) {
    Open("Scenes/SmallCity");
    Do("click \"Template\"\nclick \"Props/Bench\"\nclick \"Place\"");
    // The bench is still in the hand while the view is moved, and is put down by the click.
    Show({30, 0, 30}, 100);
    Click({20, 0, 40});
    Set("Scene", "Mine/Town");
    Do("press F5\nsee \"Saved Mine/Town\"");
    stage.reset();

    CityRun city({.RoadsFile = "Mine/Town", .Cars = 0, .People = 10});
    ASSERT_TRUE(city.Start());
    int seats = 0;
    Query<const NodeSettingsComponent, const LocalToWorld>(city.Entities()).Each([&](const auto& node, const auto& place) {
        // A seat counts when a node for sitting lies within 2 m of the bench in the finished city.
        seats += node.NodeType == PedestrianNodeType::Sit && Distance(place.Position, {20, 0, 40}) < 2;
    });
    EXPECT_EQ(seats, 1);
}

TEST_F(Editing, ADragIsOneChangeAndANodeInTheHandIsNone) {
    Open("Mine/New");
    Do("click \"Place\"");
    Click({0, 0, 0});
    Do("press Return");
    const Vec3 start = Picked<RoadSegmentCreator>().Owner().Position();
    // The object is looked up each time, since undo may have replaced it.
    const auto place = [&] { return Ref(stage->FindFirst<RoadSegmentCreator>())->Owner().Position(); };
    const auto nodes = [&] { return stage->FindAll<PedestrianNode>(/*includeInactive=*/true).size(); };
    const size_t before = nodes();
    Drag(start, {1, 0, 41});
    // Takes a pedestrian node in the hand without putting it down. It is on the stage meanwhile
    // but may not count as a change.
    Press("Tab", {60, 0, 0});
    // Therefore the first step back concerns the drag, and takes it back as a whole.
    Do("press Control Z");
    EXPECT_EQ(place(), start);
    Do("press Control Shift Z");
    EXPECT_EQ(place(), Vec3(2.5f, 0, 42.5f));
    // The node in the hand has gone and was not brought back by redoing.
    EXPECT_EQ(nodes(), before);
}

TEST_F(Editing, LinesGetNodesAndPathsGetArrows) {
    Open("Scenes/SmallCity");
    Show({0, 0, 10}, 60);
    Click({2, 0, 22});
    Path& street = Picked<Path>();
    const size_t count = street.nodes.size();
    Do("click \"Add a node here\"");
    Drag({2, 0, 22}, {4, 0, 22});
    // The new node is the second of the path, between its two ends, and lies where it was dragged.
    EXPECT_NEAR(street.wayPoints[1]->Owner().Position().x, 4, 0.01f);
    Do("press Delete");
    EXPECT_EQ(street.nodes.size(), count);

    // A path inside the junction, which can have a light of its own.
    Click({2, 0, 0});
    const Path& across = Picked<Path>();
    Do("click \"Give an arrow\"");
    EXPECT_TRUE(across.HasCustomLight());
    Do("click \"Remove the arrow\"");
    EXPECT_FALSE(across.HasCustomLight());

    Set("Path speed limit (km/h)", "fast");
    // Text that is no number is refused with a message.
    Do("see \"float expected\"");
    Set("Path speed limit (km/h)", "9000");
    // A number that is too large is accepted but cut to 500.
    EXPECT_EQ(across.wayPoints[0]->speedLimit, 500);
    Set("Connected lane index", "5");
    Do("see \"has only the lane 0\"");
    // The street has one lane, so index 5 is refused and the old value stays.
    EXPECT_EQ(across.connectedLaneIndex, 0);
}

TEST_F(Editing, ATypeWithWhichATrafficNodeBlocksCarsIsNamedAtOnce) {
    DrawStreet();
    Show({105, 0, 205}, 70);
    Click({95, 0, 213});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"");
    const TrafficNode& place = *stage->FindAll<ParkingLineBuilder>().at(0)->lineDatas.at(0).LineData.at(0);
    // R opens the node under the mouse, here a parking place, whose type is then changed to one
    // that does not fit its row.
    Press("R", place.Owner().Position());
    Do("click \"Traffic node type\"\nclick \"Idle\"\nsee \"a parking place of another type\"");
    Show({0, 0, 124}, 70);
    // The same type at the arm of a junction has another effect and needs another message.
    Press("R", {0, 0, 136});
    Do("click \"Traffic node type\"\nclick \"Idle\"\nsee \"Cars that leave the junction pause\"");
}

TEST_F(Editing, ALightThatIsNeverGreenIsNamedAtOnce) {
    Open("Scenes/SmallCity");
    Show({0, 0, 124}, 70);
    Click({0, 0, 124});
    Do("click \"Traffic light crossroad\"\nclick \"Custom settings\"");
    // The settings have opened something else, so the junction is picked again before its lights
    // are.
    Click({0, 0, 124});
    Do("press R\nclick \"Traffic light handler\"\nclick \"Light states: 3\"\nclick \"Light states 0\"");
    // The state that shows green gets no time, so its cars would wait for ever.
    Set("Duration (s)", "0");
    Do("see \"is never green\"");
}

TEST_F(Editing, LanesThatAJunctionGainsRunOnToWhereTheStreetNarrows) {
    Open("Scenes/SmallCity");
    Show({0, 0, 0}, 480);
    const auto streets = [&] {
        std::vector<int> lanes;
        for (const auto* segment : stage->FindAll<RoadSegmentCreator>())
            if (segment->drawnStreet.CustomPath()) lanes.push_back(segment->laneCount);
        return lanes;
    };
    for (const int lanes : {3, 2, 1}) {
        Click({0, 0, 0});
        Set("Lane count", std::to_string(lanes));
        // With more lanes than the streets of the city, the junction gets a short street at each
        // of its four arms, as wide as itself. With one lane none is needed, and those made before
        // have to go.
        EXPECT_EQ(streets(), std::vector<int>(lanes > 1 ? 4 : 0, lanes));
        for (const TrafficNode* arm : stage->FindAll<TrafficNode>()) {
            const Path* street = arm->GetAnyPath(/*external=*/true);
            ASSERT_TRUE(street);
            const bool narrows = street->connectedTrafficNode->laneCount != arm->laneCount;
            // The piece over which the lanes become fewer is short; the rest keeps its width.
            EXPECT_LT(narrows ? street->GetPathLength() : 0, 25);
        }
    }
}

TEST_F(Editing, TestCarsOfOneLaneStandBehindEachOther) {
    Open("Scenes/SmallCity");
    Show({0, 0, 10}, 60);
    Click({2, 0, 22});
    Do("click \"Add a test car\"\nwait 0.05\nclick \"Add a test car\"");
    const auto& cars = stage->FindFirst<TrafficRoadDebugger>()->TrafficSpawnTestInfos;
    ASSERT_EQ(cars.size(), 2u);
    // The positions are shares of the length of the path, so their difference is multiplied by it.
    // More than 6 m leaves room for a car.
    EXPECT_GT((cars[1].NormalizedPathPosition - cars[0].NormalizedPathPosition) * cars[0].Path->GetPathLength(), 6);
}

TEST_F(Editing, WhatIsUnfoldedAtTheEndOfThePanelComesIntoSight) {
    Open("Mine/New");
    Draw({{-50, 0, 0}, {50, 0, 0}});
    // The button lies at the lower end of the panel and unfolds a list that would begin outside
    // the visible part.
    Do("click \"Objects below it: 6\"");
    const ui::Area last = ui::ScreenArea(*Ref(ui::FindElement("CustomPath")));
    // The area on the screen is only what can be seen, so a height of more than 5 pixels means
    // that the panel has scrolled.
    EXPECT_GT(last.Size().y, 5);
}

TEST_F(Editing, AnObjectGetsComponentsByName) {
    Open("Mine/New");
    Do("click \"New object\"");
    // Small letters and a space still find RoadParent.
    Set("New component", "road parent");
    EXPECT_TRUE(stage->FindFirst<RoadParent>());
    // Fits more than one type, so a list is offered from which one is clicked.
    Set("New component", "traffic light");
    Do("click \"TrafficLightHandler\"");
    EXPECT_EQ(Picked<Component>().Type().Name, "TrafficLightHandler");
    Set("New component", "nonsense");
    Do("see \"No component is called nonsense\"");
}

TEST_F(Editing, ASceneWithABuilderIsSavedAsItWasWritten) {
    Open("Scenes/City");
    // Unfolds the plan in the panel, because merely looking at it may not change what is saved.
    Do("click \"City\"\nclick \"Plan\"\nsee \"Cars\"");
    ASSERT_TRUE(view->Save("Mine/City"));
    const auto read = [](const char* name) {
        return (std::stringstream() << std::ifstream(Assets::Root() + name).rdbuf()).str();
    };
    // Compared as text, character by character, so the editor may neither reorder nor add
    // anything.
    EXPECT_EQ(read("/Mine/City.scene"), read("/Scenes/City.scene"));

    ASSERT_TRUE(view->Save("Mine/Other"));
    // The view now works on "Mine/Other", so writing over the older file is refused once. Asked
    // again, it does so.
    EXPECT_FALSE(view->Save("Mine/City"));
    EXPECT_TRUE(view->Save("Mine/City"));
}

TEST_F(Editing, ASceneIsSavedUnderTheNameThatItsDesignerMeans) {
    Open("Mine/New");
    // A blank, a way out of the folder, an absolute path and a name of 300 letters are each
    // refused.
    for (const std::string& name : {std::string(" "), std::string(".."), std::string("/etc/town"), std::string(300, 'x')}) {
        Do(fmt::format("type \"Scene\" \"{}\"\npress F5\nsee \"no name for a scene\"", name));
    }
    // The blank at the end is cut off, and so is the ending ".scene" in the line below.
    Do("type \"Scene\" \"Mine/A town \"\npress F5\nsee \"Saved Mine/A town.\"");
    Do("type \"Scene\" \"Mine/A town.scene\"\npress F5\nsee \"Saved Mine/A town.\"");
    EXPECT_EQ(EditingView::PathOfTyped("Town"), "Scenes/Town") << "where --edit and --roads look for it";

    const fs::path file = Assets::Root() + "/Mine/A town.scene";
    // Sets the file's time one second ahead, as if another program had written it after the last
    // save.
    fs::last_write_time(file, fs::last_write_time(file) + std::chrono::seconds(1));
    // The first press warns, the second writes over the file, and the third must not warn again,
    // so the new time has been remembered.
    Do("press F5\nsee \"Somebody else has saved\"\npress F5\nsee \"Saved Mine/A town.\"\npress F5\nsee \"Saved Mine/A town.\"");
}

TEST_F(Editing, AGeneratedSceneIsSavedUnderAnotherName) {
    // The first round saves under the plain name. The file then exists, so the second round has to
    // propose the next free one.
    for (const std::string own : {"Mine/SmallCity", "Mine/SmallCity 2"}) {
        stage.reset();
        Open("Scenes/SmallCity");
        Do(fmt::format("see \"saved as {0}.\"\npress F5\nsee \"Saved {0}.\"", own));
    }
    // The generated scene itself may not be overwritten, for it would be lost when it is generated
    // again.
    EXPECT_FALSE(view->Save("Scenes/SmallCity"));
}

TEST_F(Editing, ACopiedStreetOrMapHasIdsOfItsOwn) {
    Open("Scenes/Game2");
    ASSERT_TRUE(view->Save("Mine/Street"));
    stage.reset();
    Open("Scenes/Dock");
    ASSERT_TRUE(view->Save("Mine/Pier"));
    // A multiset, so that an id which occurs twice is seen as such.
    std::multiset<int> ids;
    for (const char* name : {"Scenes/Game2", "Mine/Street", "Scenes/Dock", "Mine/Pier", "Scenes/MatchMenu"}) {
        std::ifstream file(fmt::format("{}/{}.scene", Assets::Root(), name));
        // Searching without the first letter finds "sceneId" and "SceneId" alike. The number
        // begins 7 characters further on, behind the blank.
        for (std::string line; std::getline(file, line);)  // the modes of a match have a "SceneId"
            if (const size_t at = line.find("ceneId "); at != line.npos) ids.insert(std::stoi(line.substr(at + 7)));
    }
    // Makes sure that the search has found ids at all, in the copies, the originals and the match
    // menu.
    EXPECT_GE(ids.size(), 36);  // more with each mode that somebody adds
    for (const int id : ids) EXPECT_EQ(ids.count(id), 1) << id;
}

TEST_F(Editing, ACarTakesTheTuningOfAnotherOne) {
    // What is kept must not land in the game's own folder.
    const fs::path city = Assets::Root() + "/City", original = fs::canonical(city);
    fs::remove(city);
    fs::create_directory(city);
    // The files are linked one by one into a real folder, so a new file is created there and not
    // behind the link.
    for (const auto& entry : fs::directory_iterator(original)) fs::create_symlink(entry, city / entry.path().filename());

    Open("City/Cars/Saloon");
    Do("click \"Saloon\"\nwait 0.05\nclick \"Vehicle authoring\"");
    // An unusual value, by which the tuning can be recognised in the other car.
    Set("Stiffness (N/m)", "31");
    Do("click \"Keep the tuning\"");
    stage.reset();
    // Opened in a new stage, so the tuning can only come from what was kept.
    Open("City/Cars/Van");
    Do("click \"Van\"\nwait 0.05\nclick \"Vehicle authoring\"\nwait 0.05\nclick \"Take a tuning\"\nclick \"Saloon\"");
    EXPECT_EQ(stage->FindFirst<VehicleAuthoring>()->Stiffness, 31);
}

}  // namespace
}  // namespace city
