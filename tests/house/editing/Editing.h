/*
 * Drives the editing view the way a person would, with scripted mouse and key input, and offers
 * checks on the streets and parking that result. World points are projected to pixels, written
 * into script lines and run while the stage advances frame by frame. Open has to come before the
 * other steps, since they go through the view and stage it sets. Errors logged along the way fail
 * the test when the fixture is destroyed.
 */
#pragma once

#include "city/editor/EditingView.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"
#include "engine/base/Screen.h"
#include "engine/scene/Stage.h"
#include "engine/script/Script.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace city {

namespace fs = std::filesystem;

// A person at the editing view. The content is the game's, with a folder "Mine" that goes afterwards.
struct Editing : testing::Test {
    // Declared first and so destroyed last: the log outlives the stage, and the peer outlives the
    // scope that refers to it.
    LogCapture log;
    Peer peer{"Editor"};
    Peer::Scope scope{peer};
    std::optional<Stage> stage;
    // Not owned. It belongs with the stage, so it is null before Open and dangles once the stage
    // is reset or replaced.
    EditingView* view = nullptr;

    Editing() {
        // mkdtemp fills in the X's in this very buffer, so from the next line on the string holds
        // the real folder name.
        std::string folder = fs::temp_directory_path() / "editing-XXXXXX";
        Assets::SetRoot(::mkdtemp(folder.data()));
        // The targets are absolute because a relative one would be looked up from the temporary
        // folder.
        for (const auto& entry : fs::directory_iterator("content"))
            fs::create_symlink(fs::absolute(entry), folder / entry.path().filename());
        // Takes away the link alone, not what it points to; with no such link nothing happens.
        fs::remove(folder + "/Mine");  // somebody's own
        Screen::SetSize({1280, 720});
    }
    ~Editing() override {
        // The stage goes first, so that errors logged while it is torn down are still among the
        // lines checked below.
        stage.reset();
        fs::remove_all(Assets::Root());
        for (const LogLine& line : log.Lines()) EXPECT_NE(line.Level, LogLevel::Error) << line.Text;
    }

    void Open(const std::string& path, float height = 0) {  // from which its middle is seen
        view = &EditingView::Open(stage.emplace(StageMode::Editing), path);
        stage->Frame();
        if (height > 0) Show(Zero, height);
    }
    // A script that fails throws with its own text as the message, so later steps don't run on a
    // half-done edit.
    void Do(const std::string& lines) {
        if (!Script("editing", lines + "\nwait 0.05").Run([&] { stage->Frame(); })) throw std::runtime_error(lines);
    }
    // Holds only for the current camera: ask again after the view has moved.
    std::string At(const Vec3& point) const {
        const Vec3 pixel = view->Eyes().Lens().ToScreen(point);
        return fmt::format("{:.1f} {:.1f}", pixel.x, pixel.y);
    }
    void Click(const Vec3& point) { Do("click " + At(point)); }
    void Drag(const Vec3& from, const Vec3& to) { Do(fmt::format("drag {} {}", At(from), At(to))); }
    void Set(std::string_view field, std::string_view text) {
        Do(fmt::format("type \"{}\" \"{}\"\npress Return", field, text));
    }
    void Press(std::string_view key, const Vec3& point) { Do(fmt::format("mouse {}\npress {}", At(point), key)); }

    // By the wheel and the middle button, into the part of the screen that the panels leave free.
    void Show(const Vec3& point, float height) {
        // Each notch is taken to multiply the height by 0.85, so going from 1000 to 480 needs ln
        // 0.48 / ln 0.85, about 4.52 notches; climbing gives a negative number.
        const auto zoomTo = [&](float wanted) {
            const float notches = std::log(wanted / view->Eyes().Lens().Owner().Position().y) / std::log(0.85f);
            Do(fmt::format("mouse 580 380\nmouse wheel {:.2f}", notches));
        };
        // From high up the point is more likely to be in sight to be grabbed. Its pixel is worked
        // out only after this zoom, then dragged to 580 380, where the pointer stays for the last
        // zoom.
        zoomTo(1000);
        Do(fmt::format("mouse {}\nmouse down Middle\nmouse 580 380\nmouse up Middle", At(point)));
        zoomTo(height);
    }

    void Draw(const std::vector<Vec3>& street) {
        Do("press Escape\nclick \"Draw a street\"");
        for (const Vec3& point : street) Click(point);
        Do("press Return");
    }
    void LayLineFrom(const Vec3& street) {  // and round back to it
        Click(street);
        Do("click \"Line from here\"\nwait 0.05\nclick \"Done\"");
    }
    // How far the parking places of the only row lie from their lane.
    std::vector<float> FromLane() const {
        // All rows found run together into one list, in the order of the search.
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
    // The size check leaves only this function, so the caller carries on after a mismatch. Values
    // are compared by position, not sorted.
    static void ExpectEqual(const std::vector<float>& metres, const std::vector<float>& others) {
        ASSERT_EQ(metres.size(), others.size());
        for (size_t i = 0; i < metres.size(); ++i) EXPECT_NEAR(metres[i], others[i], 0.1f);
    }
    // Around a corner of the small city, between two new arms of its junctions.
    RoadSegmentCreator& DrawStreet() {
        Open("Scenes/SmallCity");
        Show({100, 0, 100}, 480);
        for (const Vec3& junction : {Vec3(0, 0, 124), Vec3(124, 0, 0)}) {
            Click(junction);
            Do("click \"Add an arm\"");
        }
        Do("click \"Draw a street\"");
        // Ground points as x and z, mirrored about the diagonal; the ends lie 12 beyond the
        // junction points clicked above.
        for (const Vec2 point : {Vec2(0, 136), {40, 215}, {170, 215}, {215, 170}, {215, 40}, {136, 0}})
            Click({point.x, 0, point.y});
        Do("click \"Round the bends\"");
        return Picked<RoadSegmentCreator>();
    }

    // The cast gives null when the picked thing is not a T.
    template <typename T>
    T& Picked() const {
        return *Ref(dynamic_cast<T*>(view->Picked()));
    }
    // Counts over the whole stage, not just one street.
    auto OpenEnds() const {
        const auto isOpen = [](const TrafficNode* node) { return !NeighbourOf(*node); };
        return std::ranges::count_if(stage->FindAll<TrafficNode>(), isOpen);
    }
    // Points of all matching paths are joined without a mark between them.
    std::vector<Vec3> ParkingPaths(const RoadSegmentCreator& street) const {
        std::vector<Vec3> points;
        for (const Path* path : street.Owner().GetAllInChildren<Path>()) {
            if (path->Name().starts_with("E")) std::ranges::copy(path->WaypointPositions(), std::back_inserter(points));
        }
        return points;
    }
};

inline void ExpectAlike(const std::vector<Vec3>& points, const std::vector<Vec3>& others, float tolerance = 0.001f) {
    ASSERT_EQ(points.size(), others.size());
    for (size_t i = 0; i < points.size(); ++i) EXPECT_LT(Distance(points[i], others[i]), tolerance) << i;
}

// The cosine of each turn must exceed 0.8, about 37 degrees: a turn of 30 gives 0.87 and passes,
// one of 45 gives 0.71 and fails. The index reported is the point after the bend, and fewer than
// three points check nothing.
inline void ExpectNoKink(const std::vector<Vec3>& lane) {
    for (size_t i = 2; i < lane.size(); ++i)
        EXPECT_GT(Dot(Normalized(lane[i] - lane[i - 1]), Normalized(lane[i - 1] - lane[i - 2])), 0.8f) << "a kink at " << i;
}

}  // namespace city
