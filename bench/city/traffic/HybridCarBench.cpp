/*
 * Measures cars in the hybrid scene, on one worker thread, in two ways. The first benchmark times
 * the same city with and without its cars and divides the difference among them. The second fills
 * and empties a small city again and again and compares memory and entities before and after. Both
 * first run the city until it has settled, as the start would distort the numbers.
 */
#include "city/core/CullConfig.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficSettings.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <ctime>

namespace city {
namespace {

constexpr int Cars = 400;

// What one more car adds to a frame of the hybrid world, on one thread. Argument: 1 if all hulls drive, 0 if all follow.
void OneHybridCar(benchmark::State& state) {
    // std::clock() adds up the processor time of all threads, so other workers would blur the cost
    // of a car.
    Workers::Shared().SetCount(1);
    CityRun city("Scenes/HybridCity", [&](CityValues& plan) {
        plan = {.Roads = {.Columns = 8, .Rows = 8}, .Cars = Cars, .LivingDistance = 9999, .VisibleDistance = 1};
    });
    city.Start();
    city.Run(20);
    // The visible distance decides whether hulls drive: 9000 takes in the whole city, 1
    // practically nothing. UpdateConfig() passes the value on, and the five seconds let the cars
    // change over.
    city.Culling().visibleDistance = state.range(0) ? 9000 : 1;
    city.Stage().FindFirst<CullConfigAuthoring>()->UpdateConfig();
    city.Run(5);
    // Shows whether the change took place: about all cars for argument 1, about none for 0.
    state.counters["driving"] = Query<Off<TrafficSceneMovementDisabled>>(city.Entities()).Count();

    const auto cpuSeconds = [] { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; };
    const double start = cpuSeconds();
    for (auto _ : state) city.Frame();
    const double withCars = cpuSeconds() - start;
    // The same city without cars gives the base cost. It runs for a second first, so that the
    // removal is not measured.
    city.Stage().FindFirst<TrafficSettings>()->ChangeDensity(0, /*destroyOnReduce=*/true);
    city.Run(1);
    const double emptyStart = cpuSeconds();
    for (int frame = 0; frame < state.iterations(); ++frame) city.Frame();
    // 600 frames with 400 cars are 240,000 car frames. If they take 3.0 s, and 0.6 s when empty, a
    // car costs 10 µs a frame.
    state.counters["µs a car"] =
        1e6 * (withCars - (cpuSeconds() - emptyStart)) / static_cast<double>(state.iterations() * Cars);
}
BENCHMARK(OneHybridCar)->Arg(0)->Arg(1)->Iterations(600)->Unit(benchmark::kMillisecond);

// Fifty cars on a ring come and go, and must leave nothing behind.
void HullsComeAndGo(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    CityRun city("Scenes/HybridCity", [](CityValues& plan) {
        plan = {.Roads = {.Columns = 2, .Rows = 2, .StreetLength = 200}, .Cars = 50, .VisibleDistance = 80};
    });
    city.Start();
    TrafficSettings& traffic = *city.Stage().FindFirst<TrafficSettings>();
    const auto hullsInUse = [&] { return city.Stage().FindAll<CarEntityAdapter>().size(); };
    // One round fills the city, waits until all 50 hulls are there, and empties it again. It ends
    // with two frames of 0.1 s in which the hulls can go back.
    const auto round = [&] {
        traffic.ChangeDensity(50, /*destroyOnReduce=*/false);
        while (hullsInUse() < 50) city.Frame(0.1f);
        city.Run(0.5, 0.1f);
        traffic.ChangeDensity(0, /*destroyOnReduce=*/true);
        city.Run(0.2, 0.1f);
    };
    // Rounds that do not count, so that pools and tables have grown before the first reading.
    for (int i = 0; i < 100; ++i) round();
    const auto heap = [] { return static_cast<double>(mallinfo2().uordblks); };
    const double bytes = heap();
    const int entities = city.Entities().Count();
    for (auto _ : state) round();
    // Both readings come at the end of a round, with the city empty, so they can be compared. A
    // loss of 16 bytes per hull would show as 800,000 after 1000 rounds of 50.
    state.counters["more bytes"] = heap() - bytes;
    state.counters["more entities"] = city.Entities().Count() - entities;
    state.counters["hulls not back"] = static_cast<double>(hullsInUse());
}
BENCHMARK(HullsComeAndGo)->Iterations(1000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
