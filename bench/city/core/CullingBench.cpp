/*
 * Times the update of CullSimulationGroup while one cull point moves among entities scattered by a
 * seeded generator. The configuration, the point and the props are made before the cull systems
 * are launched; one full frame follows, and from then on the loop updates that group alone.
 */
#include "city/core/CullConfig.h"
#include "city/core/Groups.h"
#include "city/core/culling/CullSystems.h"
#include "engine/base/Random.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Stage.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

// 100,000 entities spread over a square kilometre, while the cull point crosses it at 30 m/s.
void CullCity(benchmark::State& state) {
    Stage stage(StageMode::Editing);
    World world;
    EntityManager& entities = world.Entities();
    CullConfig config;
    CullConfigAuthoring authoring;
    authoring.cullConfig = config;
    entities.Create(CullSystemConfigReference{MakeRecord(authoring.CreateConfigBlob())});
    const Entity point = entities.Create(CullPointTag{}, LocalTransform{});
    ComponentSet set = CullComponentsExtension::GetComponentSet();
    std::vector<Entity> props(100'000);
    entities.CreateMany(set.Add(TypeOf<LocalTransform>()), props);
    RandomGenerator random(1);
    for (const Entity prop : props)
        entities.Edit<LocalTransform>(prop).Position = {random.NextFloat(0, 1000), 0, random.NextFloat(0, 1000)};
    CullInitializerSystem::Launch(world);
    world.Frame();

    Vec3 at{0, 0, 500};
    for (auto _ : state) {
        // Half a metre per update is 30 m/s at 60 updates a second. From 999.5 the point goes back
        // to 0, so it stays inside the square however long the run.
        at.x = std::fmod(at.x + 0.5f, 1000.0f);
        entities.Edit<LocalTransform>(point).Position = at;
        world.Update<CullSimulationGroup>();
    }
    // The library multiplies this by the iterations and divides by the time, so it is the count
    // for a single update.
    state.counters["entities/s"] = benchmark::Counter(100'000, benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(CullCity)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
}  // namespace city
