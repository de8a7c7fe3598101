/*
 * Times whole frames of a generated city that has been started and run for a while before the
 * clock counts. One benchmark drives a single city and prints the times of its systems. The other
 * keeps a bare and a full city alive side by side and steps them by turns, a few frames each.
 * Whatever is done to one of the pair, from building to destroying it, happens under a Peer::Scope
 * for its own peer.
 */
#include "city/run/CityRun.h"
#include "city/traffic/TrafficSettings.h"
#include "engine/base/Peer.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <chrono>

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
    // The text is dropped here: the call closes the tally, so that the minute of running in stays
    // out of the times printed below.
    World::Default().Times();
    for (auto _ : state) city.Frame();
    fmt::print("{} cars, {} threads:\n{}\n", cars, state.range(1), World::Default().Times());
    // Because of UseRealTime the rate is per second of wall time; the main thread's CPU time would
    // leave out what the workers do.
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

// What parking, casts, collisions and damage add to 20,000 cars without bodies. Two cities take turns, so that both meet the
// same machine. Argument: threads.
void StreetLifeCosts(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    std::array<Peer, 2> peers{Peer("bare"), Peer("full")};
    std::array<std::optional<CityRun>, 2> cities;
    for (const bool isFull : {false, true}) {
        const Peer::Scope as(peers[isFull]);
        CityRun& city = cities[isFull].emplace(CityValues{.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200},
                                                          .ParkingStreets = isFull ? 0.15f : 0,
                                                          .Cars = 20000,
                                                          .LivingDistance = 10000,
                                                          .Bodies = CarBodies::None});
        GeneralSettingDataSimulation& on = city.Settings();
        on.trafficParkingSupport = on.carHitCollisionReaction = on.healthSystemSupport = on.carVisualDamageSystemSupport =
            isFull;
        on.hasPedestrian = false;
        // Changed before Start, like the switches above, so that neither city runs a frame with
        // other settings than its own.
        if (!isFull) {
            city.Stage().FindFirst<TrafficSettings>()->trafficCarSettingsConfig->DetectObstacleMode =
                DetectObstacleMode::CalculateOnly;
        }
        city.Start();
        city.Run(20);
    }
    std::array<std::vector<double>, 2> frames;
    for (auto _ : state) {
        for (const bool isFull : {false, true}) {
            const Peer::Scope as(peers[isFull]);
            for (int i = 0; i < 5; ++i) {
                const auto start = std::chrono::steady_clock::now();
                cities[isFull]->Frame();
                frames[isFull].push_back(
                    std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
            }
        }
    }
    for (const bool isFull : {false, true}) {
        std::ranges::sort(frames[isFull]);
        // The upper middle: 60 iterations of 5 frames give 300 samples, so this takes index 150,
        // the 151st in order.
        state.counters[isFull ? "median ms, full" : "median ms, bare"] = frames[isFull][frames[isFull].size() / 2];
        const Peer::Scope as(peers[isFull]);
        cities[isFull].reset();
    }
}
// An iteration covers ten frames, five of each city, so the two medians have to be read for the
// comparison, not the time of the benchmark itself.
BENCHMARK(StreetLifeCosts)->Arg(8)->Arg(1)->Iterations(60)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
