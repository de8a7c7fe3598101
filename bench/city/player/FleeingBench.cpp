#include "city/core/DamageEvents.h"
#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/pedestrians/Components.h"
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"
#include "city/player/GeneralSettingData.h"
#include "city/run/CityRun.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <map>

// How people get away from guns that are fired all over a city: on pavements, in parks, at corners and in dead ends. It is read
// for its counters. `past the gun` is who came within 5 m of it from outside, or lost a third of the distance and over 3 m, in
// a duel to the nearer one; `nearer` is who lost a metre, as on a way across in front of it; `on the spot` is who later ran for
// a second without getting on. To turn round takes half of that.
namespace city {
namespace {

enum class Shooting { Alone, Deadly, Duel };

struct Runner {
    float First = 0, Least = INFINITY;  // metres from the gun
    Vec3 Place{0, 0, 0};
    int LooksOnTheSpot = 0;
    bool RanOnTheSpot = false;
};

struct Gun {
    std::vector<Vec3> Places;  // in a duel there are two
    std::map<Entity, Runner> Runners;

    float DistanceTo(const Vec3& person) const {
        float least = INFINITY;
        for (const Vec3& place : Places) least = std::min(least, Distance(place, person));
        return least;
    }
};

class FrightenedCity : public CityRun {
public:
    FrightenedCity(int seed, WorldSimulationType world, ObstacleAvoidanceType avoidance, NpcNavigationType navigation)
        : CityRun("Scenes/CityOnFoot",
                  [&](CityPlan& plan) {
                      static_cast<CityValues&>(plan) = {.Roads = {.Columns = 5, .Rows = 5, .Seed = seed},
                                                        .Cars = 60,
                                                        .People = 900,
                                                        .Seed = seed,
                                                        .LivingDistance = 1200,
                                                        .VisibleDistance = 1000};
                      dynamic_cast<GeneralSettingData&>(*plan.settings).worldSimulationType = world;
                  }),
          random_(RandomGenerator::FromIndex(static_cast<uint32_t>(seed))) {
        auto& people = *Stage().FindFirst<PedestrianSpawnerConfigHolder>()->pedestrianSettingsConfig;
        people.obstacleAvoidanceType = avoidance;
        people.pedestrianNavigationType = navigation;
        Start();
        Run(15);
    }

    void Shoot(Shooting how) {
        constexpr int Shot = 15, Death = 90, Look = 30;  // frames from one to the next
        PlaceGuns(how == Shooting::Duel);
        for (int frame = 0; frame < 8 * 60; ++frame) {
            if (frame % Shot == 0) Fire();
            if (how == Shooting::Deadly && frame % Death == Death - 1) Kill();
            Frame();
            if (frame % Look == 0) Watch(frame / Look);
        }
        for (const Gun& gun : guns_) {
            for (const auto& [person, runner] : gun.Runners) {
                const float lost = runner.First - runner.Least;
                ++Fled;
                PastTheGun += (runner.First > 5 && runner.Least < 5 && lost > 1) || (lost > 3 && lost > runner.First / 3);
                Nearer += lost > 1;
                OnTheSpot += runner.RanOnTheSpot;
            }
        }
        Run(8);
    }

    int Fled = 0, PastTheGun = 0, Nearer = 0, OnTheSpot = 0;

private:
    void PlaceGuns(bool areTwo) {
        constexpr float Apart = 110, Across = 18;
        guns_.clear();
        const std::vector<Entity> people = Query<On<PedestrianMovementSettings, AliveTag>>(Entities()).Snapshot();
        for (int attempt = 0; attempt < 400 && guns_.size() < 6; ++attempt) {
            const Entity one = people[random_.NextInt(0, static_cast<int>(people.size()))];
            const Vec3 aside = AngleAxis(random_.NextFloat(0, 360), Up) * Forward * random_.NextFloat(1, 6);
            const Vec3 place = Entities().Get<LocalTransform>(one).Position + aside;
            if (std::ranges::all_of(guns_, [&](const Gun& gun) { return gun.DistanceTo(place) > Apart; }))
                guns_.push_back({areTwo ? std::vector{place, place + Right * Across} : std::vector{place}, {}});
        }
    }

    void Fire() const {
        for (const Gun& gun : guns_) {
            for (const Vec3& place : gun.Places)
                AreaTriggerUtils::CreateScaryTrigger(World::Default(), place, {.Distance = AreaTriggerUtils::ShotFrightens});
        }
    }

    // One of those who are within 25 m of each gun.
    void Kill() {
        for (const Gun& gun : guns_) {
            std::vector<Entity> near;
            for (const auto& [person, runner] : gun.Runners) {
                if (Entities().Exists(person) && gun.DistanceTo(Entities().Get<LocalTransform>(person).Position) < 25)
                    near.push_back(person);
            }
            if (near.empty()) continue;
            const Entity victim = near[random_.NextInt(0, static_cast<int>(near.size()))];
            Entities().Single<DamageEvents>().CreateConsumerWriter().Write({.DamagedEntity = victim, .Damage = 9999});
        }
    }

    void Watch(int look) {
        constexpr float Seconds = 0.5f, Slowest = 0.2f;  // of the speed
        Query<const LocalTransform, const PedestrianMovementSettings, On<AliveTag>>(Entities())
            .Each([&](Entity person, const LocalTransform& at, const PedestrianMovementSettings& movement) {
                for (Gun& gun : guns_) {
                    const float away = gun.DistanceTo(at.Position);
                    if (look == 0 && away < AreaTriggerUtils::ShotFrightens) gun.Runners[person] = {.First = away};
                    const auto found = gun.Runners.find(person);
                    if (found == gun.Runners.end()) continue;
                    Runner& runner = found->second;
                    const float way = Distance(std::exchange(runner.Place, at.Position), at.Position);
                    runner.Least = std::min(runner.Least, away);
                    const bool getsUp = Entities().Get<StateComponent>(person).ActionState == ActionState::Sitting;
                    const bool getsOn = way >= movement.CurrentMovementSpeed * Seconds * Slowest;
                    runner.LooksOnTheSpot = look > 2 && !getsOn && !getsUp ? runner.LooksOnTheSpot + 1 : 0;
                    runner.RanOnTheSpot |= runner.LooksOnTheSpot > 1;
                }
            });
    }

    RandomGenerator random_;
    std::vector<Gun> guns_;
};

// The arguments: seed, WorldSimulationType, ObstacleAvoidanceType, NpcNavigationType, Shooting.
void Fleeing(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    for (auto _ : state) {
        FrightenedCity city(static_cast<int>(state.range(0)), static_cast<WorldSimulationType>(state.range(1)),
                            static_cast<ObstacleAvoidanceType>(state.range(2)), static_cast<NpcNavigationType>(state.range(3)));
        for (int round = 0; round < 12; ++round) city.Shoot(static_cast<Shooting>(state.range(4)));
        state.counters.insert(
            {{"fled", city.Fled}, {"past the gun", city.PastTheGun}, {"nearer", city.Nearer}, {"on the spot", city.OnTheSpot}});
    }
}
BENCHMARK(Fleeing)->ArgsProduct({{1, 2}, {0, 1}, {1, 2}, {0, 1}, {0, 1, 2}})->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
