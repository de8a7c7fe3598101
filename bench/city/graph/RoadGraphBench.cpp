#include "city/graph/PathGraph.h"
#include "city/run/CityRun.h"
#include "city/vehicles/Components.h"
#include "engine/baking/Baking.h"
#include "engine/base/Random.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <benchmark/benchmark.h>

namespace city {

struct TrafficNodeCalculateOverlapSystem;

namespace {

const CityPlan BigCity{.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200}};

void BakeCity(benchmark::State& state) {
    CityRun city(BigCity);
    for (auto _ : state) benchmark::DoNotOptimize(Bake(city.Stage().ActiveScene().Roots()));
}
BENCHMARK(BakeCity)->Unit(benchmark::kMillisecond);

const PathGraph& GraphOfBigCity() {
    static const PathGraph graph = [] {
        CityRun city(BigCity);
        const auto baked = Bake(city.Stage().ActiveScene().Roots());
        return baked->Entities().Single<PathGraph>();
    }();
    return graph;
}

// What a car asks when it reaches the end of its path, for cars all over the city.
void LookUpPath(benchmark::State& state) {
    const PathGraph& graph = GraphOfBigCity();
    RandomGenerator random(1);
    std::vector<int> paths(1 << 16);
    for (int& path : paths) path = random.NextInt(0, graph.Count());
    size_t i = 0;
    for (auto _ : state) {
        const PathData& path = graph.GetPathData(paths[i++ & (paths.size() - 1)]);
        float sum = path.PathLength;
        for (const int next : graph.GetConnectedPaths(path)) sum += static_cast<float>(next);
        for (const RouteNodeData& node : graph.GetRouteNodes(path)) sum += node.Position.x;
        benchmark::DoNotOptimize(sum);
    }
    state.counters["paths"] = graph.Count();
}
BENCHMARK(LookUpPath);

// Which lanes are free, with 20,000 cars on the roads.
void FindFreeLanes(benchmark::State& state) {
    CityRun city(BigCity);
    World world;
    EntityManager& entities = world.Entities();
    LoadBaked(entities, Bake(city.Stage().ActiveScene().Roots()));
    UpdateSections(entities);
    Query<Touch<CulledEventTag>> lanes(entities);
    lanes.Each([](Touch<CulledEventTag> culled) { culled.Switch(false); });

    const PathGraph& graph = entities.Single<PathGraph>();
    RandomGenerator random(1);
    for (int i = 0; i < 20'000; ++i) {
        const int path = random.NextInt(0, graph.Count());
        const Vec3 place = graph.GetPositionOnRoad(path, random.NextFloat(0, graph.GetPathData(path).PathLength)).Position;
        entities.Create(CarTag(), BoundsComponent{.Size = {2, 1.5f, 4.5f}}, LocalToWorld{.Position = place});
    }
    world.Frame();
    for (auto _ : state) world.Update<TrafficNodeCalculateOverlapSystem>();
    state.counters["lanes"] = lanes.Count();
}
BENCHMARK(FindFreeLanes)->Unit(benchmark::kMicrosecond)->MeasureProcessCPUTime();

}  // namespace
}  // namespace city
