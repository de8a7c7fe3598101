#include "engine/base/Random.h"
#include "tests/engine/navigation/TestSquare.h"

#include <benchmark/benchmark.h>

#include <ctime>

namespace engine {
namespace {

// Houses of 14 x 14 m, 20 m apart, with a post at each corner.
NavSource Town() {
    std::vector<Solid> solids;
    for (int i = 0; i < 100; ++i) {
        const Vec3 corner = Vec3(i % 10, 0, i / 10) * 20.0f;
        solids.push_back({.Center = corner + Vec3(10, 6, 10), .Half = {7, 6, 7}});
        solids.push_back({.Center = corner + Vec3(1, 2, 1), .Half = Up * 2.0f, .Radius = 0.1f});
    }
    return {.Shapes = {{PhysicsShape::Plane()}, {PhysicsShape::Solids(solids), {}, NavArea::NotWalkable}}};
}

// A hole comes and goes in a tile of that many metres.
void BuildATile(benchmark::State& state) {
    NavMesh mesh(Town(), {.TileSize = static_cast<float>(state.range(0))});
    if (!mesh.Cover({Vec3(1), Vec3(2)})) return state.SkipWithError("too many tiles");
    NavObstacle box;
    bool carves = false;
    for (auto _ : state) {
        box.Follow({.Carve = carves = !carves}, {{8, 0, 1}}, 1);
        mesh.Build();
    }
}
BENCHMARK(BuildATile)->Arg(16)->Arg(32)->Unit(benchmark::kMillisecond);

// To a point that many metres away.
void PlanAPath(benchmark::State& state) {
    NavMesh mesh(Town());
    if (!mesh.Cover({Zero, Vec3(200)})) return state.SkipWithError("too many tiles");
    mesh.Build();
    RandomGenerator random(1);
    for (auto _ : state) {
        const Vec3 from(100, 0, random.NextFloat(80, 120));
        const Vec3 to = from + AngleAxis(random.NextFloat(0, 360), Up) * Forward * static_cast<float>(state.range(0));
        benchmark::DoNotOptimize(Navigation::Plan(from, to));
    }
}
BENCHMARK(PlanAPath)->Arg(20)->Arg(80)->Unit(benchmark::kMicrosecond);

// The counters are processor time for a frame: over the whole crossing, and in its worst second.
void AgentsCrossASquare(benchmark::State& state) {
    for (auto _ : state) {
        CrowdedSquare square;
        double seconds = 0, sum = 0, worst = 0;
        for (; !square.AllHaveArrived(); ++seconds) {
            if (seconds > 120) return state.SkipWithError("not all have arrived");
            const std::clock_t before = std::clock();
            square.Run(1);
            const double frame = static_cast<double>(std::clock() - before) * 1000 / CLOCKS_PER_SEC / 60;
            sum += frame, worst = std::max(worst, frame);
        }
        state.counters = {{"seconds_to_arrive", seconds}, {"frame_ms", sum / seconds}, {"worst_frame_ms", worst}};
    }
}
BENCHMARK(AgentsCrossASquare)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace engine
