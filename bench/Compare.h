#pragma once

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <limits>

// For figures that hold on any machine, however busy it is: the same work is done in two ways in turn, and the fastest run
// of each counts. Register with ->UseManualTime().
//
//     Compare(state, count, [&] { ... }, "plain", [&] { ... });   // prints "1.25 ns, plain 1.22 ns: 1.02 times"

inline double Seconds(auto&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    benchmark::ClobberMemory();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline void Compare(benchmark::State& state, int64_t count, auto&& work, const char* otherName, auto&& other) {
    double fastest = std::numeric_limits<double>::max(), fastestOther = fastest;
    for (auto _ : state) {
        // Twice each: the second finds in the caches what the first needed.
        double time = 0;
        for (int i = 0; i < 2; ++i) fastest = std::min(fastest, time = Seconds(work));
        for (int i = 0; i < 2; ++i) fastestOther = std::min(fastestOther, Seconds(other));
        state.SetIterationTime(time);
    }
    const double each = 1e9 * fastest / static_cast<double>(count), otherEach = 1e9 * fastestOther / static_cast<double>(count);
    state.SetLabel(fmt::format("{:.3g} ns, {} {:.3g} ns: {:.2f} times", each, otherName, otherEach, each / otherEach));
}
