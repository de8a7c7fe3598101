#include "city/graph/Components.h"
#include "city/graph/RoadConfigAuthoring.h"
#include "city/run/CityRun.h"
#include "engine/baking/Sections.h"
#include "engine/entities/Query.h"

#include <benchmark/benchmark.h>

#include <chrono>

namespace city {
namespace {

// A drive at 50 m/s through a city whose roads are loaded within 400 m. What a frame costs in which sections come or go,
// beyond one in which none do.
void DriveWithStreaming(benchmark::State& state) {
    CityRun city({.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2}});
    auto& streaming = *city.Root().GetInChildren<RoadStreamingConfigAuthoring>();
    streaming.streamingIsEnabled = true;
    streaming.distanceForStreamingIn = 400;
    streaming.distanceForStreamingOut = 440;
    if (!city.Start()) return state.SkipWithError("The city does not start");

    const Query<On<RoadSectionData>, On<SectionLoaded>> loaded(city.Entities());
    double quiet = 0, changing = 0, worst = 0;
    int quietFrames = 0, changingFrames = 0, sections = loaded.Count();
    float x = 0, step = 50 / 60.0f;
    for (auto _ : state) {
        if (std::abs(x) > 1000) step = -step;
        city.SetCullPoint({x += step, 0, 20});
        const auto begin = std::chrono::steady_clock::now();
        city.Frame();
        const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - begin;
        if (std::exchange(sections, loaded.Count()) == sections) {
            quiet += time.count();
            ++quietFrames;
        } else {
            changing += time.count();
            worst = std::max(worst, time.count());
            ++changingFrames;
        }
    }
    state.counters["quiet_us"] = quiet / quietFrames;
    state.counters["changing_us"] = changing / changingFrames;
    state.counters["worst_us"] = worst;
    state.counters["changes"] = changingFrames;
    state.counters["sections"] = sections;
}
BENCHMARK(DriveWithStreaming)->Unit(benchmark::kMicrosecond)->Iterations(20000);

}  // namespace
}  // namespace city
