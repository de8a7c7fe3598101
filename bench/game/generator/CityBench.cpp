// What generated cities cost: to open one, to draw it, and to keep those of a full server.
#include "engine/base/Workers.h"
#include "engine/render/SceneView.h"
#include "tests/game/generator/OpenCity.h"

#include <benchmark/benchmark.h>
#include <chrono>
#include <fstream>

namespace game {
namespace {

ManageGenerate& AddLargeCity(Stage& stage, float z = 0) {
    const OpenCity city(stage, {0, 0, z});
    city.Gen.gridX = 7, city.Gen.gridZ = 6;
    return city.Manager;
}

double ResidentMegabytes() {
    long pages = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> pages >> resident;
    return static_cast<double>(resident) * 4096 / 1e6;
}

double MillisecondsOf(Stage& stage) {
    const auto before = std::chrono::steady_clock::now();
    stage.Frame();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - before).count();
}

// The first frame makes the city, and the others its navigation mesh.
void OpenACity(benchmark::State& state) {
    double first = 0, worst = 0;
    for (auto _ : state) {
        Stage stage;
        const ManageGenerate& city = AddLargeCity(stage);
        first = std::max(first, MillisecondsOf(stage));
        while (!city.navMeshCreated()) worst = std::max(worst, MillisecondsOf(stage));
    }
    state.counters = {{"first_frame_ms", first}, {"worst_later_ms", worst}};
}
BENCHMARK(OpenACity)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);

// From above the square, with all of it in view. The argument is the number of threads.
void DrawACity(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    Stage stage;
    AddLargeCity(stage);
    stage.Frame();
    stage.Frame();
    SceneView view;
    MeshList list;
    const Camera camera{.Position = {80, 300, -300}, .Rotation = LookRotation({0, -1, 1}), .Far = 1500};
    for (auto _ : state) view.Fill(list, {.Eyes = camera}, {stage});
    state.counters["seen"] = static_cast<double>(list.Count(MeshList::Eye));
    state.counters["calls"] = static_cast<double>(list.Calls(MeshList::Eye).size());
}
BENCHMARK(DrawACity)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

void KeepManyCities(benchmark::State& state) {
    for (auto _ : state) {
        Stage stage;
        const double before = ResidentMegabytes();
        for (int i = 0; i < 32; ++i) {
            const ManageGenerate& city = AddLargeCity(stage, 1500 * static_cast<float>(i));
            while (!city.navMeshCreated()) stage.Frame();
        }
        state.counters["MB"] = ResidentMegabytes() - before;
    }
}
BENCHMARK(KeepManyCities)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
