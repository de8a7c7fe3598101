/*
 * Times one system at a time instead of a whole frame, by asking the default world to update just
 * that system. For the spawner, each iteration first returns to the starting density with the
 * clock stopped and then asks for 500 cars more; the other benchmark updates an unprepared city
 * again and again.
 */
#include "city/run/CityRun.h"
#include "city/traffic/TrafficSettings.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

// Cars that appear in a large city: 30 x 30 crossings, 200 m apart, two lanes each way.
namespace city {

// Declared outside the unnamed namespace, since a declaration in there would name another type
// than the system's.
struct CarHashMapSystem;
struct TrafficSpawnerSystem;

namespace {

// The argument: how many cars there are already.
void FiveHundredCarsAppear(benchmark::State& state) {
    const int before = static_cast<int>(state.range(0));
    CityRun city({.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200},
                  .Cars = before,
                  .LivingDistance = 10000,
                  .VisibleDistance = 1});
    city.Start();
    World& world = World::Default();
    auto& settings = *city.Root().GetInChildren<TrafficSettings>();
    // With room for 500 at once and no delay between spawns, a single update can do the whole job.
    settings.trafficCarSpawnerConfig->MaxSpawnCountByIteration = 500;
    settings.trafficCarSpawnerConfig->MinSpawnDelay = settings.trafficCarSpawnerConfig->MaxSpawnDelay = 0;
    const Query<On<TrafficTag>> cars(city.Entities());
    for (auto _ : state) {
        state.PauseTiming();
        // The two frames let the city act on the lower density before it is raised again.
        settings.ChangeDensity(before, true);
        city.Frame(0.02f);
        city.Frame(0.02f);
        settings.ChangeDensity(before + 500, false);
        state.ResumeTiming();
        world.Update<TrafficSpawnerSystem>();
    }
    state.counters["cars"] = cars.Count();
}
BENCHMARK(FiveHundredCarsAppear)->Arg(1000)->Arg(19500)->Unit(benchmark::kMillisecond);

void CarsAreFiledByPlace(benchmark::State& state) {
    CityRun city({.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200},
                  .Cars = static_cast<int>(state.range(0)),
                  .LivingDistance = 10000});
    city.Start();
    for (auto _ : state) World::Default().Update<CarHashMapSystem>();
}
BENCHMARK(CarsAreFiledByPlace)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
