#include "city/road/CityRoads.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

// A square city, two lanes each way: laid out, connected and baked.
void BuildRoads(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    for (auto _ : state) {
        LogCapture quiet;
        Stage stage(StageMode::Editing);
        BuildCityRoads(stage, {.Columns = side, .Rows = side, .Lanes = 2, .StreetLength = 200});
    }
}
BENCHMARK(BuildRoads)->Arg(3)->Arg(10)->Arg(30)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
