#include "city/player/PlayerSession.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"
#include "tests/city/player/Thief.h"

#include <benchmark/benchmark.h>

namespace city {

struct TrafficFiguresSystem;

namespace {

// Puts the player beside a parked car that it can take, far from those before. False: there is none.
bool GoToNextCar(Thief& thief, std::vector<Vec3>& places) {
    constexpr float Apart = 40;
    EntityManager& entities = thief.Entities();
    for (const Entity car : Query<On<TrafficTag, InPermittedRangeTag>, Absent<HasDriverTag>>(entities).Snapshot()) {
        const Vec3 place = entities.Get<LocalToWorld>(car).Position;
        if (std::ranges::any_of(places, [&](const Vec3& other) { return Distance(other, place) < Apart; })) continue;
        thief.PutBeside(car, 1.8f);
        thief.City.Run(3);  // the band comes along
        if (entities.Get<PlayerNpcComponent>(thief.Character()).AvailableCarEntity != car) continue;
        places.push_back(place);
        return true;
    }
    return false;
}

// With a band of four into a parked car and out again, 20 times at each of 5 places, in traffic. The car should stay, nobody
// should hear a crash, and once the player has gone the traffic should flow as before. Argument: 0, or 1 for the hybrid world.
void InAndOut(benchmark::State& state) {
    constexpr int Places = 5, Times = 20;
    constexpr double SecondsInside = 4, SecondsOutside = 3;
    Workers::Shared().SetCount(1);
    for (auto _ : state) {
        PlayerSession::Forget();
        Thief thief(static_cast<WorldSimulationType>(state.range(0)), [](CityPlan& plan) {
            plan.ParkingStreets = 1;
            plan.Cars = 100;
            plan.People = 200;
            Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->bandSize = 4;
        });
        World::Default().CreateSystem<TrafficFiguresSystem>();
        EntityManager& entities = thief.Entities();
        const Vec3 pavement = thief.Actor()->Position();
        int crashes = 0;
        const auto run = [&](double seconds) {
            for (double time = 0; time < seconds; time += 1 / 60.0) {
                thief.City.Frame();
                crashes += thief.HasHeardACrash();
            }
        };
        const auto kilometresIn = [&](double seconds) {
            const double before = entities.Single<TrafficFigures>().DistanceKm;
            run(seconds);
            return entities.Single<TrafficFigures>().DistanceKm - before;
        };
        run(30);
        const double before = kilometresIn(120);
        crashes = 0;
        float farthest = 0;
        std::vector<Vec3> places;
        while (places.size() < Places) {
            if (!GoToNextCar(thief, places)) return state.SkipWithError("there are too few parked cars");
            for (int i = 0; i < Times; ++i) {
                thief.PressE();
                run(SecondsInside);
                const Entity car = thief.Car();
                if (!car) return state.SkipWithError("the player does not get in");
                farthest = std::max(farthest, Distance(entities.Get<LocalToWorld>(car).Position, places.back()));
                thief.PressE();
                run(SecondsOutside);
                thief.PutBeside(car, 1.8f);  // on the pavement: a car that has stopped in the lane may be nearer to its door
                run(0.1);
            }
        }
        thief.PutAt(pavement);
        run(60);
        state.counters.insert(
            {{"farthest move, m", farthest}, {"crashes", crashes}, {"km before", before}, {"km after", kilometresIn(120)}});
    }
}
BENCHMARK(InAndOut)->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
