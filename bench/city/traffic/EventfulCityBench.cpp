/*
 * Runs a city for minutes and checks that parking places, traffic and explosions leave nothing
 * wrong behind. WatchedCity builds the city from the three arguments; its Watch advances by whole
 * seconds and examines each parking place after each, and Report turns the totals into counters.
 * Watch may be called many times, as its counts and the last known holders carry on, but Report
 * belongs at the end. The thread test uses only the building and compares hashes of the world.
 */
#include "city/core/DamageEvents.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"

#include <benchmark/benchmark.h>

#include <map>
#include <set>

// Long runs of the city as players get it. They are read for their counters, which should be 0 but for stays, wrecks and km.
namespace city {

// Stands outside the unnamed namespace, so that it names the type of namespace city and not a new
// local one.
struct TrafficFiguresSystem;

namespace {

// Arguments: seed, lanes, CarBodies.
struct WatchedCity : CityRun {
    // LostPlaces grows in each second in which a place is lost: one place lost for ten seconds
    // adds 10.
    int Stays = 0, LostPlaces = 0;

    explicit WatchedCity(const benchmark::State& state)
        : CityRun(DefaultScene, [&](CityValues& plan) {
              plan.Seed = plan.Roads.Seed = static_cast<int>(state.range(0));
              plan.Roads.Lanes = static_cast<int>(state.range(1));
              plan.Bodies = static_cast<CarBodies>(state.range(2));
          }) {
        Start();
        World::Default().CreateSystem<TrafficFiguresSystem>();
    }

    // Places are looked at once a second, so a stay that begins and ends between two looks is
    // missed.
    void Watch(int seconds) {
        EntityManager& entities = Entities();
        for (int second = 0; second < seconds; ++second) {
            Run(1);
            Query<const TrafficNodeCapacityComponent>(entities).Each(
                [&](Entity place, const TrafficNodeCapacityComponent& capacity) {
                    const auto* link = entities.TryGet<TrafficNodeLinkedComponent>(capacity.CarEntity);
                    // A place without free slots must be held by a car that links back to it. A
                    // place with slots left is not tested.
                    LostPlaces += !capacity.HasSlots() && !(link && link->LinkedPlace == place);
                    // The holder is replaced only while there is a car with a link, so an empty
                    // place remembers its last car. The sequence A, empty, A, B counts as two
                    // stays.
                    Stays += link && std::exchange(holders_[place], capacity.CarEntity) != capacity.CarEntity;
                });
        }
    }

    // Call it once per run: insert() does not replace counters that exist.
    void Report(benchmark::State& state) const {
        const TrafficFigures& figures = Entities().Single<TrafficFigures>();
        state.counters.insert({{"overlaps", figures.Overlaps},
                               {"red", figures.RedLightRuns},
                               {"stuck", figures.Stuck + figures.RemovedStuck},
                               {"nan", figures.NotANumber},
                               {"off road", figures.OffRoad},
                               {"lost places", LostPlaces},
                               {"stays", Stays},
                               {"km", figures.DistanceKm}});
    }

private:
    std::map<Entity, Entity> holders_;
};

// In view, so that it is thrown: by turns the nearest car before a line, and the nearest on a crossing.
Entity ChooseVictim(WatchedCity& city, bool onCrossing) {
    EntityManager& entities = city.Entities();
    const TrafficObstacles& traffic = entities.Single<TrafficObstacles>();
    const PathGraph& graph = entities.Single<PathGraph>();
    // The null entity at endless distance is the result if no car fits.
    std::pair<float, Entity> nearest{EndlessRoom, {}};
    for (int path = 0; path < graph.Count(); ++path) {
        // Decided once per path, since it does not depend on the car: either the path enters a
        // crossroad, or it has a gate.
        const bool fits = onCrossing ? graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad)
                                     : traffic.Crossroads->GateOf(path) != nullptr;
        for (const CarHashData& car : traffic.Cars->On(path)) {
            if (fits && car.DistanceToEnd < 15)
                nearest = std::min(nearest, {Distance(car.Position, city.CullPoint()), car.Entity});
        }
    }
    return nearest.second;
}

void TwentyMinutesOfParking(benchmark::State& state) {
    for (auto _ : state) {
        WatchedCity city(state);
        city.Watch(20 * 60);
        city.Report(state);
    }
}

// Here a wreck may land on another car, which counts as overlaps. Nobody must get stuck.
void TenMinutesOfExplosions(benchmark::State& state) {
    for (auto _ : state) {
        WatchedCity city(state);
        // A minute for traffic to get going before the first explosion.
        city.Watch(60);
        // Thirty rounds of 20 s make up the ten minutes.
        for (int round = 0; round < 30; ++round) {
            const Entity victim = ChooseVictim(city, /*onCrossing=*/round % 2 == 0);
            city.Entities().Single<DamageEvents>().CreateConsumerWriter().Write({.DamagedEntity = victim, .Damage = 1000});
            // Rounds without a victim do not count, so the result is at most 30. The counter
            // starts at 0 on first use.
            state.counters["wrecks"] += victim ? 1 : 0;
            city.Watch(20);
        }
        // No more explosions: cars behind the last wrecks get time to move on or to show up as
        // stuck.
        city.Watch(200);
        city.Report(state);
    }
}

// The same arguments build the same city for each thread count, so after two minutes the hashes
// should agree.
void TwoMinutesWithAnyThreads(benchmark::State& state) {
    const int threads = Workers::Shared().Count();
    for (auto _ : state) {
        std::set<uint64_t> hashes;
        for (const int count : {1, 3, 8}) {
            Workers::Shared().SetCount(count);
            WatchedCity city(state);
            city.Run(120);
            hashes.insert(WorldHash::Of(city.Entities()).Total);
        }
        // One hash is expected; the counter gives how many there are beyond it.
        state.counters["other hashes"] = static_cast<double>(hashes.size() - 1);
    }
    // The count is shared by the process, so the benchmarks that run later get back what was set
    // before.
    Workers::Shared().SetCount(threads);
}

// Seed, lanes and bodies for the long runs: one to three lanes with simple bodies, then two lanes
// with sprung ones. One iteration suits Report, which sets its counters only once.
void Cities(benchmark::internal::Benchmark* runs) {
    runs->Args({1, 2, 1})->Args({2, 1, 1})->Args({3, 3, 1})->Args({4, 2, 2})->Iterations(1)->Unit(benchmark::kSecond);
}
BENCHMARK(TwentyMinutesOfParking)->Apply(Cities);
BENCHMARK(TenMinutesOfExplosions)->Apply(Cities);
BENCHMARK(TwoMinutesWithAnyThreads)->Args({1, 2, 1})->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
