// What it costs to scroll through the equipment.
#include "bench/Compare.h"
#include "engine/base/Peer.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "game/menu/loadout/CircularList.h"

namespace game {

namespace {

// A frame in which the list turns by one entry and is laid out and painted. The boxes in view are the same for any length.
void ScrollingAList(benchmark::State& state) {
    Peer player("Player");
    const Peer::Scope as(player);
    Stage stage;
    int drawn = 0;
    SceneObject& owner = stage.Create("List");
    const ui::Box page = ui::ScreenBuilder(owner).Page("List", {.ShowsScene = true, .IsFull = true});
    auto& list = page.Object().Add<CircularList>();
    for (int i = 0; i < 5; ++i) {
        const ui::Box box = page.CardButton();
        box.Heading("Entry");
        list.boxes.emplace_back(box);
    }
    list.CountEntries = [&] { return static_cast<int>(state.range(0)); };
    list.Draw = [&](SceneObject& box, int entry) {
        box.GetInChildren<ui::Label>()->text = fmt::format("Entry {}", entry);
        ++drawn;
    };
    list.Refresh(0);
    for (auto _ : state) {
        list.TurnBy(1);
        stage.Frame();
        benchmark::DoNotOptimize(&ui::Painted());
    }
    state.counters["boxes drawn a frame"] = static_cast<double>(drawn) / static_cast<double>(state.iterations());
}
BENCHMARK(ScrollingAList)->Arg(10)->Arg(1000)->Arg(100'000)->Unit(benchmark::kMicrosecond);

}  // namespace

}  // namespace game
