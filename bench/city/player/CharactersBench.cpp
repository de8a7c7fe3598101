#include "tests/city/player/TestPavement.h"

#include <benchmark/benchmark.h>

#include <ctime>

namespace city {
namespace {

// That many officers go after a player who runs in circles. The time is that of a frame, with their scene objects and
// animators; `cpu_ms` is that of all cores together.
void OfficersHuntThePlayer(benchmark::State& state) {
    TestPavement pavement;
    pavement.Open();
    NpcBehaviourEntity& player = pavement.AddPlayer(Zero);
    for (int i = 0; i < state.range(0); ++i) {
        const Vec3 place = AngleAxis(static_cast<float>(i) * 40, Up) * Forward * (10 + static_cast<float>(i) * 0.2f);
        static_cast<EnemyNpcBehaviourEntity&>(pavement.AddOfficer(place)).SetInCombat(true);
    }
    pavement.Run(2);
    const std::clock_t before = std::clock();
    float angle = 0;
    for (auto _ : state) {
        const Vec3 way = AngleAxis(angle += 0.5f, Up) * Forward;
        pavement.Walk(player, {way.x, way.z});
        pavement.Run(0.02f);
    }
    state.counters["cpu_ms"] = benchmark::Counter(static_cast<double>(std::clock() - before) * 1000 / CLOCKS_PER_SEC,
                                                  benchmark::Counter::kAvgIterations);
}
BENCHMARK(OfficersHuntThePlayer)->Arg(0)->Arg(13)->Arg(200)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace city
