#include "city/graph/Components.h"
#include "city/run/CityRun.h"
#include "engine/baking/Sections.h"
#include "engine/entities/Query.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>

namespace city {
namespace {

double Percentile(std::vector<double>& values, double share) {
    const auto place = values.begin() + static_cast<long>(share * static_cast<double>(values.size() - 1));
    std::nth_element(values.begin(), place, values.end());
    return *place;
}

// A drive at 50 m/s through a city that lives within 400 m, and whose roads are loaded a little further. Tells what frames cost
// in which sections come or go, and what the others do.
void DriveThroughStreamedCity(benchmark::State& state) {
    CityRun city({.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2}});
    if (!city.Start()) return state.SkipWithError("the city does not start");

    const Query<On<RoadSectionData>, On<SectionLoaded>> loaded(city.Entities());
    std::vector<double> quiet, changing;  // microseconds
    int sections = loaded.Count();
    float x = 0, step = 50 / 60.0f;
    for (auto _ : state) {
        if (std::abs(x) > 1000) step = -step;
        city.SetCullPoint({x += step, 0, 20});
        const auto begin = std::chrono::steady_clock::now();
        city.Frame();
        const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - begin;
        const bool isQuiet = std::exchange(sections, loaded.Count()) == sections;
        (isQuiet ? quiet : changing).push_back(time.count());
    }
    state.counters["quiet"] = Percentile(quiet, 0.5);
    state.counters["changing"] = Percentile(changing, 0.5);
    state.counters["changing_p99"] = Percentile(changing, 0.99);
    state.SetLabel(fmt::format("{} sections loaded, {} frames with changes", sections, changing.size()));
}
BENCHMARK(DriveThroughStreamedCity)->Unit(benchmark::kMicrosecond)->Iterations(20000);

}  // namespace
}  // namespace city
