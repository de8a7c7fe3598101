// 100,000 calls of somebody who lies, in each team mode.
#include "tests/game/modes/TeamLiar.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

// The loot is noted on Ann's peer before the first lie. Afterwards all three peers must still show
// that same text, so a change that reached only one of them is found too.
void Lies(benchmark::State& state, const char* mode) {
    constexpr int Calls = 100'000;
    TeamGame game(mode);
    const std::string before = Spoils(game.Ann);
    TeamLiar liar(game, mode);
    for (auto _ : state) {
        const LogCapture log;
        // The liar counts its own calls, and the game runs a frame before each of its turns. The
        // log covers only this loop, not the setup.
        while (liar.Calls < Calls) {
            game.Frame();
            liar.Frame();
        }
        if (std::ranges::count(log.Lines(), LogLevel::Error, &LogLine::Level) > 0) state.SkipWithError("errors were logged");
    }
    for (TestPeer* peer : {&game.Ann, &game.Ben, &game.Carl}) {
        if (Spoils(*peer) != before) state.SkipWithError(("they changed " + before + " to " + Spoils(*peer)).c_str());
    }
}
BENCHMARK_CAPTURE(Lies, Flag, "Capture the flag")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Lies, Conquest, "Conquest")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Lies, Rush, "Rush")->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
