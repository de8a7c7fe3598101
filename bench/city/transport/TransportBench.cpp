/*
 * Runs cities with public transport, for two purposes. The first benchmark is a long check more
 * than a timing: it simulates minutes in steps of a second, looks at the vehicles after each, and
 * reports counts of mishaps and a hash of the final state. The second compares frame times of two
 * cities with the same planned number of vehicles, one of which has part of them on lines; both
 * stay alive under their own Peer and take turns. Lines are laid before a city starts.
 */
#include "city/road/TrafficNode.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "city/transport/TrafficPublicAuthorings.h"
#include "city/transport/TrafficRoute.h"
#include "city/transport/layout/CityGrid.h"
#include "engine/base/Peer.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"
#include "tests/city/transport/TransportWatch.h"

#include <benchmark/benchmark.h>

#include <chrono>

namespace city {

// Declared in the namespace of the city itself, because within the unnamed one it would be a
// different type.
struct TrafficFiguresSystem;

namespace {

// The default city with all its transport, and all of it alive. Arguments: cars, minutes, threads, lanes.
void MinutesOfTransport(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(2)));
    CityRun city(CityRun::DefaultScene, [&](CityValues& plan) {
        plan.Cars = static_cast<int>(state.range(0));
        plan.Roads.Lanes = static_cast<int>(state.range(3));
        plan.People = 0;
        plan.LivingDistance = 2000;
    });
    city.Start();
    // Created after Start; the figures read at the end are the single TrafficFigures among the
    // city's entities.
    World::Default().CreateSystem<TrafficFiguresSystem>();
    TransportWatch watch;
    int releasedEarlier = 0;  // than in the last three minutes
    for (auto _ : state) {
        for (int64_t left = state.range(1) * 60; left > 0; --left) {
            city.Run(1);
            watch.Look(city.Entities());
            // Last set when 181 seconds are left, so what is released in the final 180 shows up as
            // released_lately. A run of 2 minutes starts at 120 and never gets here: the value
            // stays 0 and both counters agree.
            if (left > 180) releasedEarlier = watch.Released;
        }
    }
    const TrafficFigures& is = city.Entities().Single<TrafficFigures>();
    state.counters = {{"overlaps", is.Overlaps},
                      {"red_light_runs", is.RedLightRuns},
                      {"stuck", is.Stuck},
                      {"removed_stuck", is.RemovedStuck},
                      {"not_a_number", is.NotANumber},
                      {"off_road", is.OffRoad},
                      {"astray", watch.Astray},
                      {"missing", watch.Missing},
                      {"stops", watch.Stops},
                      {"train_stops", watch.TrainStops},
                      {"lane_changes", watch.LaneChanges},
                      {"parked", watch.Parked},
                      {"released", watch.Released},
                      {"released_lately", watch.Released - releasedEarlier}};
    // The runs with 1, 3 and 8 threads differ in nothing else, so their labels show whether the
    // number of threads changes the outcome.
    state.SetLabel(fmt::format("hash {:016x}", WorldHash::Of(city.Entities()).Total));
}
BENCHMARK(MinutesOfTransport)
    ->Args({200, 30, 1, 1})
    ->Args({2000, 10, 1, 1})
    ->Args({600, 10, 1, 2})
    ->ArgsProduct({{200}, {2}, {1, 3, 8}, {1}})
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

// Each goes round two by two blocks.
void AddHundredLines(CityRun& city, const CityRoadsPlan& roads) {
    // The new lines borrow the vehicles of a route that is there already, so the city needs at
    // least one before this is called. It is looked up before the loop adds more routes.
    const TrafficPublicRoute& model = *city.Stage().FindFirst<TrafficPublicRoute>();
    const CityGrid grid(city.Builder()->Roads(), roads);
    for (int i = 0; i < 100; ++i) {
        const Int2 low = Int2(i % 10, i / 10) * 3;
        std::vector<Path*> streets;
        for (const GridStreet& street : grid.StreetsAround(low, low + 2))
            streets.push_back(street.From->externalLanes.back().paths[0].Get());
        auto& line = city.Stage().Create("Line", &city.SubScene()).Add<TrafficPublicRoute>();
        line.vehicleDataCollection = model.vehicleDataCollection;
        line.vehicle = model.vehicle;
        // Ten on each of 100 lines make the 1,000 buses that the other city has as cars.
        line.maxVehicleCount = 10;
        line.ignoreCamera = true;
        LayLine(line, streets);
    }
    city.Stage().FindFirst<TrafficPublicSpawnerSettingsAuthoring>()->SpawnFrequency = 0;
}

// 21,000 cars against 20,000 cars and 1,000 buses on 100 lines. The two cities take turns, so that both meet the same machine.
// Argument: threads.
void LinesAgainstCars(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    const CityRoadsPlan roads{.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200};
    std::array<Peer, 2> peers{Peer("cars"), Peer("lines")};
    std::array<std::optional<CityRun>, 2> cities;
    for (const bool hasLines : {false, true}) {
        const Peer::Scope as(peers[hasLines]);
        // The one bus route asked for here gives AddHundredLines its model; the city of cars has
        // it too, so that it does not count as a difference.
        CityRun& city = cities[hasLines].emplace(
            CityValues{.Roads = roads, .Cars = hasLines ? 20000 : 21000, .Transport = {.Buses = 1}, .LivingDistance = 10000});
        if (hasLines) AddHundredLines(city, roads);
        city.Start();
        city.Run(30);
        // Counts what is really there after the 30 seconds, which may differ from the plan. The
        // query needs the scope of this peer, so it stands inside the loop.
        if (hasLines) state.counters["vehicles"] = Query<On<TrafficPublicTag>>(city.Entities()).Count();
    }
    std::array<std::vector<double>, 2> frames;
    for (auto _ : state) {
        for (const bool hasLines : {false, true}) {
            const Peer::Scope as(peers[hasLines]);
            for (int i = 0; i < 5; ++i) {
                const auto start = std::chrono::steady_clock::now();
                cities[hasLines]->Frame();
                frames[hasLines].push_back(
                    std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
            }
        }
    }
    for (const bool hasLines : {false, true}) {
        std::ranges::sort(frames[hasLines]);
        state.counters[hasLines ? "median ms, lines" : "median ms, cars"] = frames[hasLines][frames[hasLines].size() / 2];
        // Each city is destroyed under the peer it was built under.
        const Peer::Scope as(peers[hasLines]);
        cities[hasLines].reset();
    }
}
BENCHMARK(LinesAgainstCars)->Arg(8)->Arg(1)->Iterations(60)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
