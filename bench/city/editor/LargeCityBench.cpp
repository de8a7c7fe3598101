/*
 * Times an edit of a generated road network along with the picture that follows it. LargeCity
 * opens a view, builds a square grid of streets and shows it once, so the first picture is not
 * timed. One benchmark then adds an arm in each iteration, while the other undoes and redoes a
 * single such change.
 */
#include "city/editor/EditingView.h"
#include "city/road/CityRoads.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/base/Screen.h"
#include "engine/render/SceneView.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/SceneText.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

// What a designer waits for after a click in a large city: the change, and what the next picture needs.
namespace city {
namespace {

constexpr int ArmsInAll = 4;

class LargeCity {
public:
    explicit LargeCity(int columns) : stage_(StageMode::Editing) {
        Screen::SetSize({1280, 720});
        view_ = &EditingView::Open(stage_, "Mine/LargeCity");
        BuildCityRoads(stage_, {.Columns = columns, .Rows = columns, .StreetLength = 200});
        view_->Edit([] {});
        ShowNext();
    }

    // Takes the first junction with exactly four arms and returns after one edit. A junction that
    // has got its fifth no longer matches, so repeated calls move on through the city; when none
    // is left, nothing changes.
    void AddArm() {
        for (RoadSegmentCreator* junction : stage_.FindAll<RoadSegmentCreator>()) {
            if (junction->Arms().size() != ArmsInAll) continue;
            for (const EditAction& action : EditAction::All())
                if (action.Label == "Add an arm") return view_->Edit([&] { action.Run(*junction); });
        }
    }
    EditingView& View() { return *view_; }

    void ShowNext() {
        // The frame comes first, for the list is filled from the stage as the frame leaves it. The
        // list is new each time, while picture_ stays from call to call.
        stage_.Frame();
        MeshList list;
        list.Begin({.Eyes = view_->Eyes().Lens().View(), .IsMain = true});
        picture_.Fill(list, list.From(), DrawnScene::Of(stage_));
    }

private:
    // Members are built in this order and destroyed in reverse: the peer's scope and the log
    // capture are there before the stage, and outlast it.
    Peer peer_{""};
    Peer::Scope as_{peer_};
    LogCapture log_;
    Stage stage_;
    EditingView* view_;
    SceneView picture_;
};

// The argument is the length of the city's sides in crossings.
void ChangeOfALargeCity(benchmark::State& state) {
    LargeCity city(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        city.AddArm();
        city.ShowNext();
    }
}
BENCHMARK(ChangeOfALargeCity)->Arg(6)->Arg(24)->UseRealTime()->Unit(benchmark::kMillisecond);

void UndoInALargeCity(benchmark::State& state) {
    LargeCity city(static_cast<int>(state.range(0)));
    city.AddArm();
    city.ShowNext();
    // Each round ends where it began, so an iteration covers two changes and two pictures.
    for (auto _ : state) {
        city.View().Undo();
        city.ShowNext();
        city.View().Redo();
        city.ShowNext();
    }
}
BENCHMARK(UndoInALargeCity)->Arg(6)->Arg(24)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
