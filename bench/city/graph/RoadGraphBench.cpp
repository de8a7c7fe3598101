/*
 * Measures two costs on a large city: baking its scene into entities, and reading one path
 * together with its connections and route nodes. The look-ups share a graph that is baked once, on
 * first use and outside the timed loop.
 */
#include "city/graph/PathGraph.h"
#include "city/run/CityRun.h"
#include "engine/baking/Baking.h"
#include "engine/base/Random.h"
#include "engine/entities/EntityManager.h"

#include <benchmark/benchmark.h>

namespace city {

namespace {

const CityValues BigCity{.Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200}};

void BakeCity(benchmark::State& state) {
    CityRun city(BigCity);
    for (auto _ : state) benchmark::DoNotOptimize(Bake(city.Stage().ActiveScene().Roots()));
}
BENCHMARK(BakeCity)->Unit(benchmark::kMillisecond);

const PathGraph& GraphOfBigCity() {
    // The lambda returns the graph by value, because the city and the baked world it comes from
    // are gone when it ends.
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
        // The mask wraps `i` round only because the size, 65536, is a power of two: after 65535
        // comes 0 again.
        const PathData& path = graph.GetPathData(paths[i++ & (paths.size() - 1)]);
        float sum = path.PathLength;
        for (const int next : graph.GetConnectedPaths(path)) sum += static_cast<float>(next);
        for (const RouteNodeData& node : graph.GetRouteNodes(path)) sum += node.Position.x;
        benchmark::DoNotOptimize(sum);
    }
    state.counters["paths"] = graph.Count();
}
BENCHMARK(LookUpPath);

}  // namespace
}  // namespace city
