#include "city/run/CityRun.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

// A frame of a large city in full traffic: 30 x 30 crossings, 200 m apart, two lanes each way, everything switched on.
// Arguments: cars, threads. Prints the time of each system, too.
namespace city {
namespace {

void TrafficFrame(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(1)));
    const int cars = static_cast<int>(state.range(0));
    CityRun city({.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200},
                  .ParkingStreets = 0.15f,
                  .Cars = cars,
                  .LivingDistance = 10000});
    city.Start();
    city.Run(60);
    World::Default().Times();
    for (auto _ : state) city.Frame();
    fmt::print("{} cars, {} threads:\n{}\n", cars, state.range(1), World::Default().Times());
    state.counters["car updates a second"] =
        benchmark::Counter(static_cast<double>(cars * state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(TrafficFrame)
    ->Args({2000, 8})
    ->Args({20000, 8})
    ->Args({20000, 1})
    ->Iterations(300)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
