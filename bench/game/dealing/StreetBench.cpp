// Twenty minutes in which four players with bad lines do anything that one can do in the street. The argument is the seed.
#include "tests/game/dealing/StreetLife.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

void TwentyMinutes(benchmark::State& state) {
    for (auto _ : state) {
        StreetLife street(static_cast<uint32_t>(state.range(0)));
        street.Live(20 * 60);
        state.counters = {{"purchases", street.Purchases},
                          {"hired", street.Hired},
                          {"shots", street.Shots},
                          {"visits", street.Visits},
                          {"wrong_accounts", street.WrongAccounts}};
        street.ComeToRest();
        const std::string left = street.First().Do(Leftovers);
        if (!left.empty() || street.WrongAccounts > 0) state.SkipWithError(("It went wrong. " + left).c_str());
    }
}
BENCHMARK(TwentyMinutes)->DenseRange(1, 3)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
