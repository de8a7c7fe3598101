#include "city/pedestrians/Components.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"

#include <benchmark/benchmark.h>

#include <set>

// Long runs of cities with people, on one thread. They are read for their counters, which should be 0 but for km and people,
// and say when and where each mishap took place. The argument is the seed.
namespace city {

struct PedestrianFiguresSystem;
struct TrafficFiguresSystem;

namespace {

class CrowdedCity : public CityRun {
public:
    CrowdedCity(const benchmark::State& state, const std::function<void(CityValues&)>& edit)
        : CityRun(DefaultScene, [&](CityValues& plan) {
              plan.Seed = plan.Roads.Seed = static_cast<int>(state.range(0));
              edit(plan);
          }) {
        Start();
        World::Default().CreateSystem<TrafficFiguresSystem>();
        World::Default().CreateSystem<PedestrianFiguresSystem>();
    }

    // `way` says where the cull point is at each time.
    void Watch(benchmark::State& state, int seconds, const std::function<Vec3(float)>& way = {}) {
        const Query<On<PedestrianMovementSettings>> everybody(Entities());
        int fewest = everybody.Count();
        for (int frame = 0; frame < 60 * seconds; ++frame) {
            if (way) SetCullPoint(way(static_cast<float>(frame) / 60));
            Frame();
            fewest = std::min(fewest, everybody.Count());
            TellMishaps(frame / 60);
        }
        state.counters.insert({{"overlaps", cars_.Overlaps},
                               {"red", cars_.RedLightRuns},
                               {"stuck", cars_.Stuck + cars_.RemovedStuck},
                               {"off road", cars_.OffRoad + cars_.NotANumber},
                               {"km", cars_.DistanceKm},
                               {"fewest people", fewest},
                               {"people stuck", people_.Stuck},
                               {"run over", people_.RunOver},
                               {"in houses", people_.InHouses}});
    }

private:
    void TellMishaps(int second) {
        const TrafficFigures cars = std::exchange(cars_, Entities().Single<TrafficFigures>());
        const PedestrianFigures people = std::exchange(people_, Entities().Single<PedestrianFigures>());
        const auto tell = [&](std::string_view what, bool happened, Entity who) {
            const auto* at = Entities().TryGet<LocalTransform>(who);
            if (happened && at) fmt::print("{} s: {} at {:.1f}, {:.1f}\n", second, what, at->Position.x, at->Position.z);
        };
        tell("an overlap", cars_.Overlaps > cars.Overlaps, cars_.LastCar);
        tell("a car runs a red light", cars_.RedLightRuns > cars.RedLightRuns, cars_.LastCar);
        tell("a car is stuck", cars_.Stuck > cars.Stuck, cars_.LastCar);
        tell("somebody is stuck", people_.Stuck > people.Stuck, people_.LastPerson);
        tell("somebody is run over", people_.RunOver > people.RunOver, people_.LastPerson);
        tell("somebody is in a house", people_.InHouses > people.InHouses, people_.LastPerson);
    }

    TrafficFigures cars_;
    PedestrianFigures people_;
};

void AnHourWithPeople(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    for (auto _ : state) CrowdedCity(state, [](CityValues&) {}).Watch(state, 3600);
}

// The cull point circles through a city that is far larger than what lives of it.
void TenMinutesOfPeopleComingAndGoing(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    for (auto _ : state) {
        CrowdedCity city(state, [](CityValues& plan) {
            plan.Roads.Columns = plan.Roads.Rows = 14;
            plan.LivingDistance = 300;
        });
        constexpr float Radius = 280, DegreesPerSecond = 3;  // 15 m/s
        city.Watch(state, 600, [](float time) { return (AngleAxis(time * DegreesPerSecond, Up) * Right - Right) * Radius; });
    }
}

void TenMinutesOfPeopleOnAvenues(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    for (auto _ : state) {
        CrowdedCity city(state, [](CityValues& plan) {
            plan.Roads.Columns = plan.Roads.Rows = 7;
            plan.Roads.Lanes = 3;
            plan.Roads.SideLanes = 1;
            plan.Roads.MissingStreets = 0.2f;
            plan.Cars = 300;
        });
        city.Watch(state, 600);
    }
}

void TenMinutesOfPeopleWithAnyThreads(benchmark::State& state) {
    for (auto _ : state) {
        std::set<uint64_t> hashes;
        for (const int count : {1, 3, 8}) {
            Workers::Shared().SetCount(count);
            CityRun city(CityRun::DefaultScene, {});
            city.Start();
            city.Run(600);
            hashes.insert(WorldHash::Of(city.Entities()).Total);
        }
        state.counters["other hashes"] = static_cast<double>(hashes.size() - 1);
    }
}

BENCHMARK(AnHourWithPeople)->DenseRange(1, 2)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(TenMinutesOfPeopleComingAndGoing)->DenseRange(1, 3)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(TenMinutesOfPeopleOnAvenues)->DenseRange(1, 3)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(TenMinutesOfPeopleWithAnyThreads)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
