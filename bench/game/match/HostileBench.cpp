// Two minutes of lies and mutations, meant for the build with sanitizers.
#include "bench/engine/net/ServerLoad.h"
#include "tests/game/match/MatchFuzzer.h"

namespace game {
namespace {

void Fuzzing(benchmark::State& state) { Fuzz<MatchFuzzer>(state); }
BENCHMARK(Fuzzing)->Arg(120)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
