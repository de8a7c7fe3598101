/*
 * Times physics steps, rays and shape casts, both for entities in a World and for scene objects on
 * a Stage. The entity benchmarks share EntityCity, which builds the ground and the blocks and
 * takes a first step; they then add bodies and time further steps or casts. The number of threads
 * is a setting of the shared Workers, so WithThreads sets it for one benchmark and puts it back.
 * Two benchmarks put a hash or a sum in their label, by which runs with different numbers of
 * threads can be compared.
 */
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Components.h"
#include "engine/physics/Joint.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>
#include <fmt/core.h>
#include <malloc.h>

#include <numeric>

namespace engine {
namespace {

constexpr float StepSeconds = 0.02f;

// Runs a benchmark with as many threads as its argument says.
class WithThreads {
public:
    explicit WithThreads(int64_t count) { Workers::Shared().SetCount(static_cast<int>(count)); }
    ~WithThreads() { Workers::Shared().SetCount(before_); }

private:
    // This initializer runs before the body of the constructor, so it still reads the count from
    // before SetCount.
    int before_ = Workers::Shared().Count();
};

// 2,000 blocks of 85 houses and posts, 100 m apart, with streets between them.
constexpr int Blocks = 2000;
// Rows of 45 blocks: block 50 is the sixth of the second row, at (500, 0, 100). The division has
// to stay one of integers.
Vec3 CornerOfBlock(int block) { return Vec3(block % 45, 0, block / 45) * 100.0f; }

std::vector<Solid> SolidsOfBlock() {
    std::vector<Solid> solids;
    // Rows of eight houses, 8 m wide and 9 m apart, which leaves gaps of 1 m. With the center at 6
    // and a half height of 6 they stand on the ground. The first wall is at x = 16, the last at
    // 87, so the houses stay within their block of 100 m.
    for (int i = 0; i < 60; ++i) solids.push_back({.Center = Vec3(20 + i % 8 * 9, 6, 20 + i / 8 * 9), .Half = {4, 6, 4}});
    // A line of posts at x = 10, between the street and the houses, with z from 0 to 96.
    for (int i = 0; i < 25; ++i) solids.push_back({.Center = {10, 2, 4 * i}, .Half = Up * 2.0f, .Radius = 0.1f});
    return solids;
}

struct EntityCity {
    World world;
    // Has to come after `world`, since members are initialized in the order of their declaration.
    EntityManager& entities = world.Entities();

    explicit EntityCity(int blocks = Blocks) {
        entities.Create(LocalToWorld{}, BodyCollider{PhysicsShape::Plane(), {.BelongsTo = 1}}, PhysicsWorldIndex{});
        for (int i = 0; i < blocks; ++i) {
            entities.Create(LocalToWorld{CornerOfBlock(i)},
                            BodyCollider{PhysicsShape::Solids(SolidsOfBlock()), {.BelongsTo = 2}}, PhysicsWorldIndex{});
        }
        // CastsAtEntities takes no step of its own, so this is the one that comes before its
        // casts.
        Step();
    }
    // Makes a body that moves: unlike the ground and the blocks it gets a velocity and a mass, the
    // latter worked out from its shape.
    Entity Add(const Vec3& position, const BodyCollider& collider, float mass) {
        return entities.Create(LocalTransform{position}, collider, PhysicsWorldIndex{}, BodyVelocity{},
                               MassOf(collider.Shape, mass));
    }
    // In columns along the streets.
    std::vector<Entity> AddCars(int first, int count) {
        const BodyCollider hull{
            PhysicsShape::Box({1.8f, 1.4f, 4.4f}), {.BelongsTo = 1 << 14}, 0, CollisionResponse::RaisesContacts};
        std::vector<Entity> cars;
        // 40 columns, 100 m apart and 8 m from the corners of the blocks, with a car every 8 m.
        // Car 1000 is at x = 8, z = 200, just behind the first 25 rows, so a second thousand does
        // not overlap the first. The height of 0.7 is half that of the hull, which puts it on the
        // ground.
        for (int i = first; i < first + count; ++i) cars.push_back(Add({i % 40 * 100 + 8, 0.7f, i / 40 * 8}, hull, 1500));
        return cars;
    }
    void Step() { world.Frame(StepSeconds); }
};

void StandingEntities(benchmark::State& state) {
    EntityCity city;
    // The argument is the number of extra boxes. They have neither velocity nor mass, so they add
    // to what stands still, in rows of 300.
    for (int i = 0; i < state.range(0); ++i) {
        city.entities.Create(LocalToWorld{Vec3(i % 300, 0, i / 300) * 3.0f}, BodyCollider{PhysicsShape::Box(Vec3(1))},
                             PhysicsWorldIndex{});
    }
    city.AddCars(0, 1);
    // An untimed step after the additions, so that the timed ones don't include the first with the
    // new bodies.
    city.Step();
    for (auto _ : state) city.Step();
}
BENCHMARK(StandingEntities)->Arg(0)->Arg(100'000)->Unit(benchmark::kMicrosecond);

// The same blocks as in EntityCity, but as scene objects with colliders, and a crate as the one
// rigid body. It lies between the posts at x = 10 and the first wall at 16.
void StandingObjects(benchmark::State& state) {
    Stage stage;
    stage.Create("ground").Add<PlaneCollider>();
    for (int i = 0; i < Blocks; ++i) {
        SceneObject& block = stage.Create("block");
        block.SetPosition(CornerOfBlock(i));
        block.Add<SolidsCollider>().SetSolids(SolidsOfBlock());
    }
    SceneObject& crate = stage.Create("crate");
    crate.SetPosition({12, 0.5f, 12});
    crate.Add<BoxCollider>();
    RigidBody& body = crate.Add<RigidBody>();
    stage.Frame(StepSeconds);
    for (auto _ : state) {
        // A crate at rest may fall asleep, and then the steps would no longer include the work for
        // a body that is awake.
        body.WakeUp();
        stage.Frame(StepSeconds);
    }
}
BENCHMARK(StandingObjects)->Unit(benchmark::kMicrosecond);

// 1,000 cars whose speed is set in each step, and four rays for each if the second argument says so.
void DrivingCars(benchmark::State& state) {
    const WithThreads threads(state.range(0));
    EntityCity city;
    const std::vector<Entity> cars = city.AddCars(0, 1000);
    const PhysicsWorld& physics = PhysicsWorld::Of(city.world);
    for (auto _ : state) {
        for (const Entity car : cars) city.entities.Edit<BodyVelocity>(car).Linear.z = 14;
        city.Step();
        // Rays 0 to 3 belong to car 0, rays 4 to 7 to car 1, and so on. The two low bits of i
        // choose the corner: ray 7 starts 1 m to the side and 2 m ahead of car 1. With a second
        // argument of 0 the loop does not run.
        for (int i = 0; i < 4000 * state.range(1); ++i) {
            const Vec3 spring = city.entities.Get<LocalTransform>(cars[i / 4]).Position + Vec3(i & 1, 0, i & 2);
            benchmark::DoNotOptimize(physics.CastRay(spring, spring - Up, {{1, 1}}));
        }
    }
}
// The cars drive on from one iteration to the next, so a fixed count gives each run the same way
// to go: 500 steps of 0.02 s at 14 m/s are about 140 m.
BENCHMARK(DrivingCars)->Args({1, 0})->Args({1, 1})->Args({8, 0})->Iterations(500)->Unit(benchmark::kMillisecond);

// 1,000 bodies are parked and 1,000 others come to life. If the second argument says so, with the step that follows.
void Parking(benchmark::State& state) {
    const WithThreads threads(state.range(0));
    EntityCity city;
    std::vector<Entity> living = city.AddCars(0, 1000), parked = city.AddCars(1000, 1000);
    for (auto _ : state) {
        // The groups change roles in each iteration. Both start in the default world, so the first
        // iteration parks cars 0 to 999, and the second brings them back and parks 1000 to 1999.
        std::swap(living, parked);
        for (const Entity car : parked) city.entities.Set(car, PhysicsWorldIndex{.Value = PhysicsWorldIndex::Parked});
        for (const Entity car : living) city.entities.Set(car, PhysicsWorldIndex{});
        city.world.Update<PhysicsInitializationPhase>();
        // The step is taken in either case, so that the bodies go through the same changes;
        // without the second argument just the clock stands still.
        if (!state.range(1)) state.PauseTiming();
        city.Step();
        if (!state.range(1)) state.ResumeTiming();
    }
}
BENCHMARK(Parking)->Args({1, 0})->Args({1, 1})->Args({8, 1})->Iterations(100)->Unit(benchmark::kMillisecond);

// The first four seconds of 1,000 things that fall into a heap. The label is the same with any number of threads.
void Heap(benchmark::State& state) {
    const WithThreads threads(state.range(0));
    EntityCity city(0);
    RandomGenerator random(4);
    const PhysicsShape shapes[] = {PhysicsShape::Box({0.9f, 0.6f, 0.8f}), PhysicsShape::Sphere(0.4f),
                                   PhysicsShape::Capsule(0.25f, 1)};
    for (int i = 0; i < 1000; ++i) {
        // Ten layers of 10 x 10 bodies. NextInt has to leave out its upper bound, as the last
        // index of `shapes` is 2.
        const Entity body = city.Add(Vec3(i % 10, i / 100 + 0.7f, i / 10 % 10) * 1.4f, {shapes[random.NextInt(0, 3)]}, 1);
        city.entities.Edit<LocalTransform>(body).Rotation = FromEuler(Vec3(random.NextFloat(0, 360)));
    }
    for (auto _ : state) city.Step();
    state.SetLabel(fmt::format("hash {:016x}", WorldHash::Of(city.entities).Total));
}
// The hash is that of the state after the last step, so the runs can be compared only with equal
// counts: 200 steps of 0.02 s are the four seconds.
BENCHMARK(Heap)->Arg(1)->Arg(3)->Arg(8)->Iterations(200)->Unit(benchmark::kMillisecond);

// 100,000 rays and boxes through the blocks. The label is the same with any number of threads.
void CastsAtEntities(benchmark::State& state) {
    const WithThreads threads(state.range(0));
    EntityCity city;
    const PhysicsWorld& physics = PhysicsWorld::Of(city.world);
    std::vector<double> sums(1000);
    for (auto _ : state) {
        // Each part writes to its own element, so the threads need no lock. The elements are added
        // up later in a fixed order, since a floating-point sum depends on the order of its terms.
        Workers::Shared().Run(1000, [&](int part) {
            sums[part] = 0;
            for (int i = 0; i < 100; ++i) {
                // From the street at x = 5 to x = 35, through the line of posts and in among the
                // houses, falling from a height of 1 to 0.5.
                const Vec3 from = CornerOfBlock(part) + Vec3(5, 1, i), to = from + Vec3(30, -0.5f, 5);
                const auto hit =
                    i % 4 ? physics.CastRay(from, to) : physics.CastShape(PhysicsShape::Box(Vec3(0.5f)), Identity, from, to);
                if (hit) sums[part] += hit->Fraction + hit->Normal.x + hit->Body.Index;
            }
        });
    }
    state.SetLabel(fmt::format("sum {}", std::accumulate(sums.begin(), sums.end(), 0.0)));
}
BENCHMARK(CastsAtEntities)->Arg(1)->Arg(8)->Iterations(5)->Unit(benchmark::kMillisecond);

// The first two seconds of 25 chains of eleven capsules that are thrown along the ground.
void Ragdolls(benchmark::State& state) {
    const WithThreads threads(state.range(0));
    Stage stage;
    stage.Create("ground").Add<PlaneCollider>();
    RigidBody* before = nullptr;
    for (int i = 0; i < 25 * 11; ++i) {
        SceneObject& bone = stage.Create("bone");
        bone.SetPosition({i / 11 * 5, 0.2f + i % 11 * 0.2f, 0});
        bone.SetLocalScale({0.15f, 0.25f, 0.15f});
        bone.Add<CapsuleCollider>();
        RigidBody& body = bone.Add<RigidBody>();
        body.SetMass(6);
        // An impulse of 50 on a mass of 6 makes about 8.3 m/s.
        body.AddForce(Forward * 50.0f, ForceMode::Impulse);
        // Bones 0, 11, 22 and so on begin a chain and get no joint; the others are tied to the
        // bone before them. `before` is kept while more bones are created, so a body must stay at
        // its address.
        if (i % 11) bone.Add<Joint>().Connect(before);
        before = &body;
    }
    for (auto _ : state) stage.Frame(StepSeconds);
}
BENCHMARK(Ragdolls)->Arg(1)->Arg(8)->Iterations(100)->Unit(benchmark::kMillisecond);

// Each has ground, 200 walls and 50 crates that sleep.
void RestingWorlds(benchmark::State& state) {
    // The bytes that malloc has handed out, read before the stage exists, so that the difference
    // at the end covers all that was built since.
    const size_t before = mallinfo2().uordblks;
    Stage stage;
    for (int world = 0; world < 32; ++world) {
        const Vec3 origin = Forward * (1500.0f * world);
        stage.SetActiveScene(stage.CreateScene("instance"));
        ScenePhysics::GiveOwnWorld(stage.ActiveScene(), origin);
        stage.Create("ground").Add<PlaneCollider>();
        for (int i = 0; i < 250; ++i) {
            SceneObject& thing = stage.Create("thing");
            thing.SetPosition(origin + Vec3(i % 16 * 3, 0.5f, i / 16 * 3));
            thing.Add<BoxCollider>();
            // Every fifth thing gets a body, which makes 50 crates; the other 200 have just a
            // collider and stand as walls.
            if (i % 5 == 0) thing.Add<RigidBody>();
        }
    }
    // One second for the crates to come to rest before the clock starts.
    for (int step = 0; step < 50; ++step) stage.Frame(StepSeconds);
    for (auto _ : state) stage.Frame(StepSeconds);
    state.SetLabel(fmt::format("{:.1f} MB, with their objects", (mallinfo2().uordblks - before) / 1e6));
}
BENCHMARK(RestingWorlds)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace engine
