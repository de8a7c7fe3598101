// It runs once for each argument, and stops by itself.
#include "bench/engine/net/ServerLoad.h"
#include "game/bots/BotSpawner.h"
#include "tests/game/bots/MeadowWorld.h"

namespace game {

namespace {

// 32 instances with two players each. The argument is 1 when they have their bots, and 0 without them.
void BotsInEachInstance(benchmark::State& state) {
    constexpr int Players = 2 * Instance::MaxNumOfInstances;
    const LogCapture quiet;
    MeadowWorld world(TestNetwork::Over::Sockets);
    world.Server.Do([&] {
        for (BotSpawner* each : Manager().instancePrefab->GetAllInChildren<BotSpawner>()) each->SetEnabled(state.range(0) != 0);
    });
    MeasureServer(state, world.Server, world.Den, world.Bare, [&] {
        const auto number = static_cast<int>(world.Bare.size());
        if (number < Players) world.AddBare(Request{TokenOf(number + 1), std::to_string(number % Instance::MaxNumOfInstances)});
    });
}
BENCHMARK(BotsInEachInstance)->Arg(0)->Arg(1)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
