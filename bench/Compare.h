#pragma once

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <limits>
#include <string>

// For figures that hold on a busy machine, too: work is done several times, and the fastest run counts. Where it stands
// beside other work, both are done in turn. Register these benchmarks with ->UseManualTime(); the figures are their labels.

inline double Seconds(auto&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    benchmark::ClobberMemory();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

struct Fastest {
    double Work = std::numeric_limits<double>::max(), Other = Work;  // seconds
};

inline Fastest MeasureInTurn(benchmark::State& state, auto&& work, auto&& other) {
    Fastest fastest;
    for (auto _ : state) {
        // Twice each: the second finds in the caches what the first needed.
        double time = 0;
        for (int i = 0; i < 2; ++i) fastest.Work = std::min(fastest.Work, time = Seconds(work));
        for (int i = 0; i < 2; ++i) fastest.Other = std::min(fastest.Other, Seconds(other));
        state.SetIterationTime(time);
    }
    return fastest;
}

// Prints "1.25 ns each, plain arrays 1.22 ns: 1.02 times".
inline void Compare(benchmark::State& state, int64_t count, auto&& work, const char* otherName, auto&& other) {
    const Fastest fastest = MeasureInTurn(state, work, other);
    const double nanoseconds = 1e9 / static_cast<double>(count);
    state.SetLabel(fmt::format("{:.3g} ns each, {} {:.3g} ns: {:.2f} times", fastest.Work * nanoseconds, otherName,
                               fastest.Other * nanoseconds, fastest.Work / fastest.Other));
}
