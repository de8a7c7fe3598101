#include "city/pedestrians/PedestrianEntitySpawnerSystem.h"
#include "city/run/CityRun.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <chrono>

// The 30 x 30 city with as many people as cars, all in range. Arguments: people, threads. Counts how long the people take to
// appear, and prints the time of each system in the frames that follow.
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
    PedestrianEntitySpawnerSystem& spawner = *World::Default().FindSystem<PedestrianEntitySpawnerSystem>();
    spawner.ForceDisable = true;
    city.Start();
    spawner.ForceDisable = false;
    const auto begin = std::chrono::steady_clock::now();
    spawner.Launch();
    state.counters["ms to start"] = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();

    city.Run(10);
    World::Default().Times();
    for (auto _ : state) city.Frame();
    fmt::print("{} people, {} threads:\n{}\n", people, state.range(1), World::Default().Times());
    state.counters["people"] = Query<On<PedestrianMovementSettings>>(city.Entities()).Count();
}
BENCHMARK(PeopleFrame)->Args({20000, 8})->Args({20000, 1})->Iterations(300)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
