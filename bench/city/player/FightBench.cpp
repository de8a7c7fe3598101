#include "city/core/EntityPools.h"
#include "city/core/Health.h"
#include "city/npc/BulletEntities.h"
#include "city/npc/NpcEntityFactories.h"
#include "city/pedestrians/Configs.h"
#include "city/player/PlayerActor.h"
#include "city/run/CityRun.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

#include <chrono>

namespace city {

struct BulletHashMapSystem;
struct BulletLifeTimeSystem;
struct BulletMovementSystem;
struct NpcBulletCollisionSystem;
struct NpcHashMapSystem;
struct TrafficBulletCollisionSystem;

namespace {

double Milliseconds(const std::function<void()>& run) {
    const auto before = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - before).count();
}
double MedianOf(std::vector<double>& times) {
    std::ranges::sort(times);
    return times.empty() ? 0 : times[times.size() / 2];
}

// 20,000 cars and as many people at rest on 4 km². Whatever a bullet strikes, another one takes its place.
struct Crowd {
    static constexpr float Side = 2000;

    explicit Crowd(int bullets) : Bullets(bullets) {
        World.CreateSystem<NpcHashMapSystem>();
        if (bullets > 0) {
            World.CreateSystem<BulletHashMapSystem>();
            World.CreateSystem<BulletMovementSystem>();
            World.CreateSystem<BulletLifeTimeSystem>();
            World.CreateSystem<TrafficBulletCollisionSystem>();
            World.CreateSystem<NpcBulletCollisionSystem>();
        }
        Entities.Create(NpcCommonConfigReference{MakeRecord(NpcCommonConfig())});
        for (int i = 0; i < 20000; ++i) {
            const LocalTransform car = Somewhere(), person = Somewhere();
            Entities.Create(CarTag(), CarModelComponent(), BoundsComponent{.Size{1.8f, 1.5f, 4.5f}}, HealthComponent(1 << 30),
                            FactionTypeComponent{FactionType::City}, car, LocalToWorld{car.Position, car.Rotation},
                            VelocityComponent());
            Entities.Create(NpcTypeComponent(), CircleColliderComponent{0.3f}, HealthComponent(1 << 30), AliveTag(),
                            FactionTypeComponent{FactionType::City}, person, LocalToWorld{person.Position, person.Rotation});
        }
    }
    LocalTransform Somewhere() {
        return {{random_.NextFloat(0, Side), 0, random_.NextFloat(0, Side)}, AngleAxis(random_.NextFloat(0, 360), Up)};
    }
    void Refill() {
        for (int missing = Bullets - Flying.Count(); missing > 0; --missing) {
            LocalTransform at = Somewhere();
            at.Position.y = 1.4f;
            const Entity bullet = Entities.Create(BulletComponent{FactionType::Player},
                                                  BulletStatsComponent{.FlySpeed = 60, .LifeTime = 0.6f, .Damage = 1},
                                                  BulletWayComponent{at.Position, at.Position}, at, LocalToWorld{at.Position});
            PoolEntityUtils::AddPoolComponents(Entities, bullet);
        }
    }

    engine::World World;
    EntityManager& Entities = World.Entities();
    int Bullets;
    Query<On<BulletComponent>, Off<PooledEventTag>> Flying{Entities};

private:
    RandomGenerator random_{1};
};

// What 1,000 bullets add to a frame. The two worlds take turns. Argument: threads.
void AThousandBullets(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    Crowd calm(0), shot(1000);
    std::vector<double> without, with;
    for (auto _ : state) {
        shot.Refill();
        without.push_back(Milliseconds([&] { calm.World.Frame(1 / 60.0f); }));
        with.push_back(Milliseconds([&] { shot.World.Frame(1 / 60.0f); }));
    }
    state.counters["added ms"] = MedianOf(with) - MedianOf(without);
}
BENCHMARK(AThousandBullets)->Arg(8)->Arg(1)->Iterations(500)->Unit(benchmark::kMillisecond);

void AddOfficers(Stage& stage) {
    const Vec3 player = stage.FindFirst<PlayerActorTracker>()->Actor()->Position();
    for (int i = 0; i < 200; ++i) {
        const Vec3 place = player + AngleAxis(static_cast<float>(i) * 40, Up) * Forward * (2 + static_cast<float>(i) * 0.02f);
        SceneObject& object = *stage.FindFirst<PoliceNpcFactory>()->Get("PoliceMan", place, Identity);
        auto& officer = *object.Get<EnemyNpcBehaviourEntity>();
        officer.Initialize(place, /*localSpawnIndex=*/-1);
        officer.SetInCombat(true);
    }
}

// What 200 officers who shoot at a player that does not die add to a frame, beside the same city without them. They stand
// around the player, so all of them fire.
void TwoHundredFighters(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    std::array<Peer, 2> peers{Peer("calm"), Peer("fight")};
    std::array<std::optional<CityRun>, 2> cities;
    std::array<std::vector<double>, 2> frames;
    for (const bool fights : {false, true}) {
        const Peer::Scope as(peers[fights]);
        CityRun& city = cities[fights].emplace("Scenes/CityOnFoot", [](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0};
        });
        city.Start();
        if (fights) AddOfficers(city.Stage());
        for (auto* one : city.Stage().FindAll<NpcBehaviourEntity>()) one->EntityHealth()->Initialize(1 << 30);
        city.Run(15);
    }
    for (auto _ : state)
        for (const bool fights : {false, true}) {
            const Peer::Scope as(peers[fights]);
            frames[fights].push_back(Milliseconds([&] { cities[fights]->Frame(); }));
        }
    state.counters["added ms"] = MedianOf(frames[true]) - MedianOf(frames[false]);
    for (const bool fights : {false, true}) {
        const Peer::Scope as(peers[fights]);
        if (fights) state.counters["bullets"] = Query<On<BulletComponent>>(cities[fights]->Entities()).Count();
        cities[fights].reset();
    }
}
BENCHMARK(TwoHundredFighters)->Arg(8)->Arg(1)->Iterations(500)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
