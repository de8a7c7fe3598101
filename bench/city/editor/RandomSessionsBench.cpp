/*
 * Plays seeded editing sessions on a small city, saves the result, runs traffic on the saved file
 * and sorts out which mishaps the logged warnings account for. Session() lets a Designer work on a
 * stage, has StreetsThatChange() compare the streets before and after they are connected again,
 * and passes the log of the run through Warnings(), Mishaps() and Unexplained(). The Designer's
 * choices come from one generator, so the order of its draws is part of what a seed means: one
 * more draw anywhere changes what follows.
 */
#include "city/editor/EditingView.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/base/Screen.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/FieldEditing.h"
#include "engine/scene/PathInScene.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <iostream>
#include <optional>
#include <regex>
#include <set>

// Somebody at the editing view who changes a small city at random and saves it, and ten minutes of traffic there. The argument
// is the seed. A mishap is explained only by a line in the log that says what is wrong there.
//
//     build/release/editor_bench --benchmark_filter=RandomSessions/17/
//
// prints what was done, and leaves the scene in the folder that it names.
namespace city {

// Declared outside the unnamed namespace: inside it, these would be new types, unconnected with
// the systems in city.
struct PedestrianFiguresSystem;
struct TrafficFiguresSystem;

namespace {

namespace fs = std::filesystem;

// Acts on the city through the view and writes what it does into a diary. An action that finds
// nothing suitable returns without a change, so a session may do less than the number of changes
// drawn for it.
class Designer {
public:
    Designer(EditingView& view, int seed) : view_(view), random_(RandomGenerator::FromIndex(static_cast<uint32_t>(seed))) {}

    // Any changes, or only streets across those that are there, and what may come before and after them.
    void Work(bool onlyStreets) {
        // NextInt() leaves out its upper bound, as the lookups by size in this class rely on, so
        // this makes three to ten changes.
        for (int changes = random_.NextInt(3, 11); changes > 0; --changes) onlyStreets ? ChangeStreets() : ChangeSomething();
        // Done once, after the last change, so that it is part of what the caller saves.
        view_.Edit([this] { view_.Tools().ConnectAndBake(); });
    }
    const std::string& Diary() const { return diary_; }

private:
    void ChangeSomething() {
        using Change = void (Designer::*)();
        // An action listed more often is drawn more often: DrawStreet has 3 of the 22 places,
        // DeleteNode has one. Adding or moving an entry gives the seeds other sessions.
        constexpr Change All[] = {
            &Designer::ChangeLanes,  &Designer::ChangeLanes,    &Designer::ChangeLanesOfNode, &Designer::AddArm,
            &Designer::AddArm,       &Designer::ChangeArms,     &Designer::DrawStreet,        &Designer::DrawStreet,
            &Designer::DrawStreet,   &Designer::MakeOneWay,     &Designer::AddPlaces,         &Designer::AddPlaces,
            &Designer::MakeCarPark,  &Designer::LayLine,        &Designer::AddStop,           &Designer::DeleteSegment,
            &Designer::DeletePath,   &Designer::DeleteNode,     &Designer::MoveSegment,       &Designer::CloseStreet,
            &Designer::PlaceSegment, &Designer::SetWeightOfNode};
        (this->*All[random_.NextInt(0, static_cast<int>(std::size(All)))])();
    }

    void ChangeStreets() {
        using Change = void (Designer::*)();
        // DrawAcross has 3 of 8 places. UndoAndRedo and ContinueStreet are found in this table
        // alone.
        constexpr Change All[] = {
            &Designer::DrawAcross, &Designer::DrawAcross,  &Designer::DrawAcross,  &Designer::ChangeLanes,
            &Designer::MakeOneWay, &Designer::MoveSegment, &Designer::UndoAndRedo, &Designer::ContinueStreet,
        };
        (this->*All[random_.NextInt(0, static_cast<int>(std::size(All)))])();
    }

    // Null when the stage has no such part, so callers must test the result. In that case no
    // number is drawn either.
    template <typename T>
    T* Any() {
        const std::vector<T*> all = view_.Tools().GetStage().FindAll<T>();
        return all.empty() ? nullptr : all[random_.NextInt(0, static_cast<int>(all.size()))];
    }
    // Called before the edit it tells of: the place is where the part stood until then, and a part
    // about to be deleted can still be named.
    void Note(const std::string& what, const Component& at) {
        const Vec3 place = PlaceOf(const_cast<Component&>(at));
        diary_ += fmt::format("\n    {}: {} at {:.0f}, {:.0f}", what, PathInScene(at), place.x, place.z);
    }

    // A button of the panel. False when it is not there.
    bool Press(Component& part, std::string_view label) {
        // The label alone is not enough, for an action must also be offered for this very part.
        // The first that fits is run and the search ends there. The part is picked beforehand, as
        // when a user has it open in the panel.
        for (const EditAction& action : EditAction::All()) {
            if (action.Label != label || !action.IsOffered(part)) continue;
            Note(std::string(label), part);
            view_.Pick(&part);
            view_.Edit([&] { action.Run(part); });
            return true;
        }
        return false;
    }
    template <typename T>
    bool PressOnAny(std::string_view label) {
        // A button may be offered on few parts, so up to 30 are drawn, and the same one can come
        // up twice. False therefore means that none of the draws fitted, not that no part would.
        constexpr int Attempts = 30;
        for (int i = 0; i < Attempts; ++i) {
            if (T* part = Any<T>(); part && Press(*part, label)) return true;
        }
        return false;
    }
    // A field of the panel.
    void Type(Component& part, std::string_view name, const std::string& text) {
        Note(fmt::format("{} {}", name, text), part);
        // The result is dereferenced at once, so the name must be that of a field in the part's
        // own type.
        const Field& field = *part.Type().FindField(name);
        view_.Edit([&] {
            // The new value has to be in the field before Changed, OnValidate() and AfterChange()
            // are told of it. Changed is optional, hence the test.
            FieldEditing::Parse(*field.Type, field.In(&part), text, std::string(name));
            if (field.Changed) field.Changed(&part);
            part.OnValidate();
            view_.Tools().AfterChange(part, name);
        });
    }
    void Delete(Component& part) {
        Note("Delete", part);
        // Whatever Delete() hands back is picked next, so that the view does not stay with the
        // part that is gone.
        view_.Edit([&] { view_.Pick(view_.Tools().Delete(part)); });
    }

    void ChangeLanes() {
        if (auto* segment = Any<RoadSegmentCreator>()) Type(*segment, "laneCount", std::to_string(random_.NextInt(1, 4)));
    }
    // One to three lanes, as in ChangeLanes(). Parking nodes are left as they are.
    void ChangeLanesOfNode() {
        auto* node = Any<TrafficNode>();
        if (node && node->trafficNodeType != TrafficNodeType::Parking)
            Type(*node, "laneCount", std::to_string(random_.NextInt(1, 4)));
    }
    void SetWeightOfNode() {
        if (auto* node = Any<TrafficNode>()) Type(*node, "weight", "0");
    }
    // Crossroads only, and the new count is three or four.
    void ChangeArms() {
        auto* segment = Any<RoadSegmentCreator>();
        if (segment && segment->IsCrossRoad()) Type(*segment, "directionCount", std::to_string(random_.NextInt(3, 5)));
    }
    void AddArm() { PressOnAny<RoadSegmentCreator>("Add an arm"); }
    // Goes through the drawn streets in order and takes each with a chance of one half, so the
    // first is changed in 1/2 of the cases and the second in 1/4. With two such streets, nothing
    // happens once in four times. Segments without a path of their own use up no random number,
    // since && stops before the draw.
    void MakeOneWay() {
        for (auto* street : view_.Tools().GetStage().FindAll<RoadSegmentCreator>()) {
            if (street->drawnStreet.CustomPath() && random_.NextFloat() < 0.5f) return Type(*street, "oneWay", "true");
        }
    }

    // From an arm without a street to another one, or to nowhere.
    void DrawStreet() {
        std::vector<TrafficNode*> open;
        for (TrafficNode* node : view_.Tools().GetStage().FindAll<TrafficNode>()) {
            // Keeps arms that lead out of the city: the point 80 m ahead must lie more than 150 m
            // from the centre along x or z. An arm at x = 90, z = 0 that faces +x reaches 170 and
            // is kept; one that faces -x reaches 10 and is not.
            constexpr float Border = 150;
            const Vec3 outside = node->Owner().Position() + node->Owner().Forward() * 80.0f;
            if (node->HasLeftLanes() && !NeighbourOf(*node) && std::max(std::abs(outside.x), std::abs(outside.z)) > Border)
                open.push_back(node);
        }
        // With no such arm left, the turn is spent on adding one to a junction instead.
        if (open.empty()) return AddArm();
        TrafficNode& from = *open[random_.NextInt(0, static_cast<int>(open.size()))];
        TrafficNode* to = open[random_.NextInt(0, static_cast<int>(open.size()))];
        // For unit vectors, a product below -0.5 means that the two directions are more than 120
        // degrees apart. Such a pair, two arms of the same parent, or one arm drawn twice all turn
        // into a street to nowhere.
        const bool isOpposite = Dot(to->Owner().Forward(), from.Owner().Forward()) < -0.5f;
        if (to == &from || to->Owner().Parent() == from.Owner().Parent() || isOpposite) to = nullptr;
        Note(to ? "Street to " + PathInScene(*to) : "Street to nowhere", from);
        view_.Pen().Begin();
        // The ray starts 100 m above the point and goes straight down, so it meets the ground at
        // the point itself.
        const auto click = [&](const Vec3& point, TrafficNode* node) {
            const PointerRay pointer{point + Up * 100.0f, -Up};
            view_.Draw(pointer, node);
        };
        // A point 45 to 110 m in front of an arm. Clicked next to the arm itself, it makes the
        // street leave or arrive in the arm's own direction.
        const auto before = [&](const TrafficNode& node) {
            return node.Owner().Position() + node.Owner().Forward() * random_.NextFloat(45, 110);
        };
        // The clicks go in the order of travel: four when there is a target, with the arm itself
        // last, and two when the street ends nowhere.
        click(from.Owner().Position(), &from);
        click(before(from), nullptr);
        if (to) {
            click(before(*to), nullptr);
            click(to->Owner().Position(), to);
        }
        EndStreet();
    }

    Vec3 AnyPlace() { return {random_.NextFloat(-220, 220), 0, random_.NextFloat(-220, 220)}; }
    void ClickAt(const Vec3& point) {
        // As a click falls: on what lies below the pointer.
        Path* lane = nullptr;
        // A lane counts when one of its pieces passes within 2 m of the point. The limit shrinks
        // with each hit, so the closest lane wins, and the first of equals. If none is near, the
        // click goes to the view without a lane. In the diary an asterisk marks a click on a lane.
        float nearest = 2;
        for (Path* path : view_.Tools().GetStage().FindAll<Path>()) {
            const std::vector<Vec3> points = path->WaypointPositions();
            for (size_t i = 1; i < points.size(); ++i) {
                const float distance = Distance(PathHelper::NearestPoint(points[i - 1], points[i], point), point);
                if (distance < nearest) nearest = distance, lane = path;
            }
        }
        const PointerRay pointer{point + Up * 100.0f, -Up};
        diary_ += fmt::format(" {:.0f},{:.0f}{}", point.x, point.z, lane ? "*" : "");
        view_.Draw(pointer, lane);
    }
    // Every way of drawing a street ends here. When EndPens() refuses, the street is taken back
    // step by step until the pen holds none, and then the pens are ended again. The loop counts on
    // Undo() getting there in the end.
    void EndStreet() {
        if (view_.EndPens()) return;
        diary_ += ", given up";  // no junction fits where it would cross another one
        while (view_.Pen().HasStreet()) view_.Undo();
        view_.EndPens();
    }
    void DrawAcross() {
        diary_ += "\n    Street";
        view_.Pen().Begin();
        // Two to four clicks, or fewer if one of them ends the drawing.
        for (int points = random_.NextInt(2, 5); points > 0 && view_.Pen().IsDrawing(); --points) ClickAt(AnyPlace());
        EndStreet();
    }
    void ContinueStreet() {
        for (auto* street : view_.Tools().GetStage().FindAll<RoadSegmentCreator>()) {
            // Taken with a chance of one half, as in MakeOneWay(), and again without a draw for
            // segments that have no path of their own.
            if (!street->drawnStreet.CustomPath() || random_.NextFloat() < 0.5f) continue;
            Note("Continue", *street);
            view_.Pick(street);
            view_.Edit([&] { view_.Pen().Continue(*street); });
            ClickAt(AnyPlace());
            return EndStreet();
        }
    }
    // One to three steps, which may reach back into earlier changes. In half of the cases as many
    // redos follow.
    void UndoAndRedo() {
        const int steps = random_.NextInt(1, 4);
        const bool redoes = random_.NextFloat() < 0.5f;
        diary_ += fmt::format("\n    Undo {}{}", steps, redoes ? " and redo" : "");
        for (int i = 0; i < steps; ++i) view_.Undo();
        for (int i = 0; i < steps && redoes; ++i) view_.Redo();
    }

    void AddPlaces() {
        // The builder is not returned by the button but looked for as the picked part, so a press
        // that leaves something else picked ends the action here.
        if (!PressOnAny<Path>(random_.NextFloat() < 0.5f ? "Park across here" : "Park along here")) return;
        auto* parking = dynamic_cast<ParkingLineBuilder*>(view_.Picked());
        if (!parking) return;
        // One to eight places. The field is set directly and not through Type(), so
        // PlaceCountChanged() has to be called by hand before the line is created.
        parking->tempParkingLineSettings.placeCount = random_.NextInt(1, 9);
        parking->PlaceCountChanged();
        Press(*parking, "Create the line");
    }
    void MakeCarPark() { PressOnAny<TrafficNode>("Make a car park"); }
    // EndPens() follows whether or not the button was found, so that no pen is left at work for
    // the next change.
    void LayLine() {
        PressOnAny<Path>("Line from here");
        view_.EndPens();
    }
    void AddStop() { PressOnAny<Path>("Add a stop here"); }

    void DeleteSegment() {
        if (auto* segment = Any<RoadSegment>()) Delete(*segment);
    }
    void DeletePath() {
        if (auto* path = Any<Path>()) Delete(*path);
    }
    void DeleteNode() {
        if (auto* node = Any<TrafficNode>()) Delete(*node);
    }
    void MoveSegment() {
        auto* segment = Any<RoadSegmentCreator>();
        if (!segment) return;
        // Half of the moves are a nudge of up to 20 m along each axis, the others go up to 80 m.
        const float far = random_.NextFloat() < 0.5f ? 20 : 80;
        const Vec3 way(random_.NextFloat(-far, far), 0, random_.NextFloat(-far, far));
        Note(fmt::format("Move by {:.0f}, {:.0f}", way.x, way.z), *segment);
        view_.Edit([&] {
            // The way is snapped before the move, so the segment may end up elsewhere than the
            // diary says, which notes the way that was asked for.
            view_.Tools().Move(*segment, view_.Tools().Snapped(*segment, PlaceOf(*segment), way));
            view_.Tools().EndMove(*segment);
        });
    }
    void CloseStreet() {
        auto* path = Any<Path>();
        if (!path) return;
        Note("Only buses", *path);
        // The mask is written straight into the path, so none of the calls that Type() makes after
        // a change take place.
        view_.Edit([&] {
            path->trafficGroupMask = {.TrafficMaskGroup = TrafficGroupMask::MaskType::Allowed,
                                      .TrafficGroupAllowed = TrafficGroupType::PublicTransport};
        });
    }
    void PlaceSegment() {
        constexpr const char* Templates[] = {"Crossroad1", "CrossRoadT1", "CrossRoadT2", "StraightRoad1", "TurnRoad1"};
        const std::string name = Templates[random_.NextInt(0, static_cast<int>(std::size(Templates)))];
        const Vec3 place(random_.NextFloat(-250, 250), 0, random_.NextFloat(-250, 250));
        diary_ += fmt::format("\n    Place {} at {:.0f}, {:.0f}", name, place.x, place.z);
        view_.Edit([&] {
            // Place() may give nothing to pick, and then there is no move to end.
            view_.Pick(view_.Tools().Place(name, place));
            if (view_.Picked()) view_.Tools().EndMove(*view_.Picked());
        });
    }

    EditingView& view_;
    RandomGenerator random_;
    std::string diary_;
};

// The game's content, with a folder for this session's scene.
std::string MakeContent(int64_t seed) {
    // The process id and the seed in the name keep sessions that run side by side out of each
    // other's folders. What an earlier one left under the same name is removed first.
    const fs::path folder = fs::temp_directory_path() / fmt::format("session-{}-{}", ::getpid(), seed);
    fs::remove_all(folder);
    fs::create_directories(folder / "Mine");
    // All but Mine is linked, not copied, so a scene saved under Mine lands in the session's
    // folder and not in the content. The links need absolute paths, since a relative one would be
    // looked up from the folder of the link. The path "content" itself depends on the working
    // directory.
    for (const auto& entry : fs::directory_iterator("content")) {
        if (entry.path().filename() != "Mine") fs::create_symlink(fs::absolute(entry), folder / entry.path().filename());
    }
    return folder;
}

std::string Join(const std::vector<std::string>& lines) {
    std::string all;
    for (const std::string& line : lines) all += "\n    " + line;
    return all;
}

// Those that tell a designer what is wrong. Not all components of the game's cars are linked here.
std::vector<std::string> Warnings(const LogCapture& log) {
    std::vector<std::string> lines;
    // Whatever ranks above a warning counts too. Root() must still be the session's folder, so
    // this has to run before Session() sets the root back.
    for (const LogLine& line : log.Lines()) {
        if (line.Level >= LogLevel::Warning && !line.Text.starts_with(Assets::Root()) && !line.Text.starts_with("Settings/"))
            lines.push_back(line.Text);
    }
    return lines;
}

// As the systems tell them that count figures.
std::vector<std::string> Mishaps(const LogCapture& log) {
    std::vector<std::string> lines;
    for (const LogLine& line : log.Lines()) {
        if (line.Text.starts_with("After ")) lines.push_back(line.Text);
    }
    return lines;
}

// Finds each " at x, z" in a line, in order: "stuck at 12.5, -40" gives (12.5, 0, -40). The height
// is 0 throughout, so distances between such places are measured on the ground. A line without a
// place gives an empty list.
std::vector<Vec3> PlacesNamedIn(const std::string& line) {
    static const std::regex Place(R"( at (-?[\d.]+), (-?[\d.]+))");
    std::vector<Vec3> places;
    for (std::sregex_iterator found(line.begin(), line.end(), Place), end; found != end; ++found)
        places.emplace_back(std::stof((*found)[1]), 0, std::stof((*found)[2]));
    return places;
}

// Those that happened where no warning names a place nearby. A jam backs up from such a place, car by car, and over junctions
// that are kept clear.
std::vector<std::string> Unexplained(const std::vector<std::string>& warnings, std::vector<std::string> mishaps) {
    constexpr float Near = 30, ToNextInQueue = 40;  // metres: across a junction, and with half a bus on either side
    std::vector<Vec3> explained;
    for (const std::string& warning : warnings) {
        const std::vector<Vec3> places = PlacesNamedIn(warning);
        std::ranges::copy(places, std::back_inserter(explained));
        if (places.size() != 2) continue;  // a street, by its ends
        // Adds a point every 30 m between the ends: a street of 100 m gets them at 30, 60 and 90.
        for (float way = Near; way < Distance(places[0], places[1]); way += Near)
            explained.push_back(places[0] + Normalized(places[1] - places[0]) * way);
    }
    // Splits the list: entries before this index come from warnings, those from it on are places
    // of stuck mishaps that have been explained.
    const size_t named = explained.size();
    // The list grows while it is walked, so size() must be read anew each time. With a warning at
    // 0 m, a car stuck at 25 m is explained and its place added; one stuck at 60 m is 35 m from
    // that, within the 40 for queues, and is explained too. Another kind of mishap at 60 m is not.
    // A mishap is erased as its place is added, so the walk ends.
    for (size_t i = 0; i < explained.size(); ++i) {
        // The place is captured as a copy, since push_back() below may move the list's storage
        // during the same pass.
        std::erase_if(mishaps, [&, from = explained[i]](const std::string& mishap) {
            // Throws when a mishap names no place, so the lines that Mishaps() picks out must hold
            // one.
            const Vec3 place = PlacesNamedIn(mishap).at(0);
            const bool isStuck = mishap.find("stuck") != std::string::npos;
            if (Distance(place, from) > (isStuck && i >= named ? ToNextInQueue : Near)) return false;
            if (isStuck) explained.push_back(place);
            return true;
        });
    }
    return mishaps;
}

// Streets are held as pairs of scene paths, from start to end, so two sets can be compared without
// relying on pointers. Nodes from which no street leads are left out.
std::set<std::pair<std::string, std::string>> StreetsIn(const Stage& stage) {
    std::set<std::pair<std::string, std::string>> streets;
    for (const TrafficNode* node : stage.FindAll<TrafficNode>())
        if (const TrafficNode* end = EndOfStreet(*node)) streets.emplace(PathInScene(*node), PathInScene(*end));
    return streets;
}

// The game connects a scene's streets once more, and must leave them as its designer saw them.
std::vector<std::string> StreetsThatChange(const Stage& stage) {
    // Connecting changes the stage itself, which is why Session() saves the scene before it calls
    // this.
    const auto before = StreetsIn(stage);
    for (RoadParent* roads : stage.FindAll<RoadParent>()) roads->ConnectSegments();
    const auto after = StreetsIn(stage);
    std::vector<std::string> changes;
    for (const auto& [from, to] : before)
        if (!after.contains({from, to})) changes.push_back(fmt::format("No street leads from {} to {} in the game", from, to));
    for (const auto& [from, to] : after)
        if (!before.contains({from, to})) changes.push_back(fmt::format("A street leads from {} to {} in the game", from, to));
    return changes;
}

// One session for the seed in range(0). The worker count, the screen size and the content root are
// shared by the whole process and are set here before anything is loaded; the root is set back at
// the end. The results are declared outside the loop because the report after it needs them.
void Session(benchmark::State& state, bool onlyStreets) {
    Peer peer{""};
    const Peer::Scope as(peer);
    Workers::Shared().SetCount(1);
    Screen::SetSize({1280, 720});
    Assets::SetRoot(MakeContent(state.range(0)));
    std::string diary;
    std::vector<std::string> warnings, mishaps, unexplained, changes;
    for (auto _ : state) {
        LogCapture log;
        {
            // The block closes the editing stage before the run begins, so the game knows the city
            // from the saved file alone.
            Stage stage(StageMode::Editing);
            EditingView& view = EditingView::Open(stage, "Scenes/SmallCity");
            Designer designer(view, static_cast<int>(state.range(0)));
            designer.Work(onlyStreets);
            diary = designer.Diary();
            view.Save("Mine/Town");
            changes = StreetsThatChange(stage);
        }
        log.Clear();  // the game says again what is still wrong
        CityRun city({.RoadsFile = "Mine/Town", .Cars = 50, .People = 100});
        city.Start();
        // Both are created before Run(), so they are at work for the whole of it and their
        // singletons can be read afterwards.
        World::Default().CreateSystem<TrafficFiguresSystem>();
        World::Default().CreateSystem<PedestrianFiguresSystem>();
        city.Run(600);
        const TrafficFigures& is = city.Entities().Single<TrafficFigures>();
        const PedestrianFigures& people = city.Entities().Single<PedestrianFigures>();
        warnings = Warnings(log);
        mishaps = Mishaps(log);
        unexplained = Unexplained(warnings, mishaps);
        // Added after the sorting, because these lines name no coordinates, which Unexplained()
        // demands of a mishap. No warning can excuse them.
        std::ranges::move(changes, std::back_inserter(unexplained));
        state.counters = {{"km", is.DistanceKm},
                          {"overlaps", is.Overlaps},
                          {"red_light_runs", is.RedLightRuns},
                          {"stuck", is.Stuck},
                          {"removed_stuck", is.RemovedStuck},
                          {"off_road", is.OffRoad},
                          {"people_stuck", people.Stuck},
                          {"people_run_over", people.RunOver},
                          {"people_in_houses", people.InHouses},
                          {"unexplained", unexplained.size()}};
    }
    // Both are tested, for a changed street is unexplained even in a run without mishaps. On a
    // quiet run the folder is deleted; remove_all() takes away the links and leaves what they
    // point to.
    if (!mishaps.empty() || !unexplained.empty()) {
        std::cout << '\n'
                  << fmt::format("{}{}\n  said:{}\n  happened:{}\n  unexplained:{}\n", Assets::Root(), diary, Join(warnings),
                                 Join(mishaps), Join(unexplained))
                  << std::flush;
    } else fs::remove_all(Assets::Root());
    Assets::SetRoot("content");
}
void RandomSessions(benchmark::State& state) { Session(state, /*onlyStreets=*/false); }
// Each seed from 1 to 400 is a benchmark of its own, so a filter can pick one session. It runs
// once, as a repetition would go through the same changes.
BENCHMARK(RandomSessions)->DenseRange(1, 400)->Iterations(1)->Unit(benchmark::kSecond);

// The same seeds as above lead to other sessions here, since the changes are drawn from the other
// table.
void RandomStreets(benchmark::State& state) { Session(state, /*onlyStreets=*/true); }
BENCHMARK(RandomStreets)->DenseRange(1, 400)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
