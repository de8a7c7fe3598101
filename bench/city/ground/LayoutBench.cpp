#include "city/ground/Furnisher.h"
#include "city/road/CityRoads.h"
#include "city/road/PedestrianNode.h"
#include "engine/base/Workers.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

constexpr CityRoadsPlan Cities[] = {{.Columns = 6, .Rows = 6}, {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200}};

// Arguments: the city, threads.
void Layout(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(1)));
    Stage stage(StageMode::Editing);
    BuildCityRoads(stage, Cities[state.range(0)]);
    for (auto _ : state) benchmark::DoNotOptimize(CityLayout::Of(stage.ActiveScene().Roots()));
}
BENCHMARK(Layout)->ArgsProduct({{0, 1}, {1, 8}})->UseRealTime()->Unit(benchmark::kMillisecond);

// 10,000 spots at the kerbs of the large city, and a node joined at each.
void Furnish(benchmark::State& state) {
    Stage stage(StageMode::Editing);
    BuildCityRoads(stage, Cities[1]);
    const CityLayout layout = *CityLayout::Of(stage.ActiveScene().Roots());
    SceneObject& furniture = stage.Create("Furniture");
    for (auto _ : state) {
        Furnisher furnisher(&layout, stage.ActiveScene().Roots(), furniture);
        for (int i = 0; i < 10'000; ++i) {
            SceneObject& object = stage.Create("Bench", &furniture);
            object.SetPosition(furnisher.TakeSpot({.Size = {2, 0.6f}})->Position);
            furnisher.JoinToWalkway(object.Add<PedestrianNode>());
        }
    }
}
BENCHMARK(Furnish)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
