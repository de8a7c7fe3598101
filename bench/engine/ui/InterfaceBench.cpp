// What the interface costs the main thread in a frame, up to the list that the graphics card gets. The mouse rests on it.
#include "engine/input/Input.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"

#include <benchmark/benchmark.h>

namespace engine::ui {
namespace {

// Measures whole frames of an inventory page under three loads: a grid that stays as it is, slots
// that get new contents in each frame, and slots that are destroyed and copied again in each
// frame. Each benchmark builds its own Inventory, fills the page and hands Run a change. Run calls
// that change inside the timed loop with a rising number, so its cost is part of the result. The
// counters are read once after the loop and describe the last frame.
int CountBelow(const SceneObject& object) {
    int count = 0;
    for (const SceneObject* child : object.Children()) count += child->IsActive() ? 1 + CountBelow(*child) : 0;
    return count;
}

struct Inventory {
    Stage Objects;
    // Members are initialised in the order of their declaration: the root needs the stage, the
    // builder needs the root, and the page needs the builder.
    SceneObject& Root = Objects.Create("Screen");
    ScreenBuilder Screen{Root};
    Box Page = Screen.Page("Inventory", {.ShowsScene = true, .IsFull = true});

    template <typename Change>
    void Run(benchmark::State& state, const Change& change) {
        Input::Current().PlaceMouse(Vec2(640, 360));
        // These frames pass untimed, so that the work of the first ones stays out of the result.
        for (int frame = 0; frame < 20; ++frame) Objects.Frame();
        int frame = 0;
        for (auto _ : state) {
            change(++frame);
            Objects.Frame();
            benchmark::DoNotOptimize(Painted().Version());
        }
        state.counters["elements"] = CountBelow(Root);
        state.counters["quads"] = static_cast<double>(Painted().Quads().size());
        state.counters["draw calls"] = static_cast<double>(Painted().Runs().size());
    }
};

void Fill(Slot& slot, int number) {
    // The remainders keep each value in range. Number 75 gives the first icon, the text x75, a
    // fill of 15 / 60 = 0.25 and tone 3.
    constexpr const char* Icons[] = {"local_pizza", "build", "healing", "vpn_key", "local_gas_station"};
    slot.picture->icon = Icons[number % std::ssize(Icons)];
    slot.amount->text = fmt::format("x{}", number % 997);
    slot.cooldown->fill = static_cast<float>(number % 60) / 60;
    slot.badge->color = Theme::Current().Of(static_cast<Tone>(number % 6));
}

void ThousandElementsAtRest(benchmark::State& state) {
    Inventory screen;
    const Box grid = screen.Page.Grid(10);
    for (int i = 0; i < 100; ++i) {
        const Box cell = grid.Row();
        cell.Button(std::to_string(i), "star");
        cell.Counter("paid", "1");
        cell.Bar().fill = 0.5f;
        cell.Text("Ann");
    }
    screen.Run(state, [](int) {});
}
BENCHMARK(ThousandElementsAtRest)->Unit(benchmark::kMillisecond);

void SlotsThatAllChange(benchmark::State& state) {
    Inventory screen;
    const Box grid = screen.Page.Grid(9);
    std::vector<Slot*> slots;
    for (int i = 0; i < 63; ++i) slots.push_back(&grid.Slot());
    screen.Run(state, [&](int number) {
        // The number is a copy that rises only within this frame. Frame 1 fills the slots with 1
        // to 63 and frame 2 with 2 to 64, so each slot differs from its last state.
        for (Slot* slot : slots) Fill(*slot, number++);
    });
}
BENCHMARK(SlotsThatAllChange)->Unit(benchmark::kMillisecond);

void SlotsThatAreAllMadeAnew(benchmark::State& state) {
    Inventory screen;
    SceneObject& grid = screen.Page.Grid(9).Object();
    const Slot& original = screen.Screen.Templates().Slot();
    screen.Run(state, [&](int number) {
        while (grid.ChildCount() > 0) DestroyNow(grid.Children().back());
        for (int i = 0; i < 63; ++i) Fill(screen.Objects.Copy(original, &grid), number++);
    });
}
BENCHMARK(SlotsThatAreAllMadeAnew)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine::ui
