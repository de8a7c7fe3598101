#include "city/run/CityRun.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

// A frame of the 30 x 30 city with as many people as cars, all in range. Arguments: people, threads. Prints the time of each
// system in the frames of the start, and in those that follow.
namespace city {
namespace {

void PeopleFrame(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(1)));
    const int people = static_cast<int>(state.range(0));
    CityRun city({.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200},
                  .ParkingStreets = 0.15f,
                  .Cars = people,
                  .People = people,
                  .LivingDistance = 10000});
    city.Start();
    fmt::print("The start:\n{}\n", World::Default().Times());
    city.Run(20);
    World::Default().Times();
    for (auto _ : state) city.Frame();
    fmt::print("{} people, {} threads:\n{}\n", people, state.range(1), World::Default().Times());
    state.counters["people updates a second"] =
        benchmark::Counter(static_cast<double>(people * state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(PeopleFrame)->Args({20000, 8})->Args({20000, 1})->Iterations(300)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
