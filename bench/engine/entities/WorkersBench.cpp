#include "engine/entities/Workers.h"

#include <benchmark/benchmark.h>

namespace engine {
namespace {

// Splitting a loop over the threads and joining again, with nothing in it.
void SplitAndJoin(benchmark::State& state) {
    Workers workers(static_cast<int>(state.range(0)));
    for (auto _ : state) workers.Run(workers.Count(), [](int part) { benchmark::DoNotOptimize(part); });
}
BENCHMARK(SplitAndJoin)->ArgName("threads")->Arg(2)->Arg(4)->Arg(8)->UseRealTime();

}  // namespace
}  // namespace engine
