#include "city/player/PlayerActor.h"
#include "city/run/CityRun.h"
#include "engine/base/Peer.h"
#include "engine/base/Workers.h"
#include "engine/input/Input.h"

#include <benchmark/benchmark.h>

#include <chrono>

namespace city {
namespace {

// What a player on foot adds to a city of 20,000 cars: it runs and shoots. The two cities take turns, so that both
// meet the same machine. Argument: threads.
void APlayerOnFoot(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    std::array<Peer, 2> peers{Peer("without"), Peer("with")};
    std::array<std::optional<CityRun>, 2> cities;
    Vec3 start{0, 0, 0};
    for (const bool hasPlayer : {true, false}) {
        const Peer::Scope as(peers[hasPlayer]);
        CityRun& city = cities[hasPlayer].emplace(hasPlayer ? "Scenes/CityOnFoot" : "Scenes/City", [](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {
                .Roads = {.Columns = 30, .Rows = 30, .Lanes = 2, .StreetLength = 200}, .Cars = 20000, .LivingDistance = 10000};
        });
        if (!hasPlayer) city.SetCullPoint(start);
        city.Start();
        city.Run(30);
        if (hasPlayer) start = city.Stage().FindFirst<PlayerActorTracker>()->Actor()->Position();
    }
    {
        const Peer::Scope as(peers[true]);
        Input& hands = Input::Current();
        hands.PlaceMouse(Vec2(300, 300));
        hands.Press(MouseButton::Left);
        hands.Press(Key::W);
    }

    std::array<std::vector<double>, 2> frames;
    for (auto _ : state) {
        for (const bool hasPlayer : {false, true}) {
            const Peer::Scope as(peers[hasPlayer]);
            for (int i = 0; i < 5; ++i) {
                const auto before = std::chrono::steady_clock::now();
                cities[hasPlayer]->Frame();
                frames[hasPlayer].push_back(
                    std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - before).count());
            }
        }
    }
    for (const bool hasPlayer : {false, true}) {
        std::ranges::sort(frames[hasPlayer]);
        state.counters[hasPlayer ? "median ms, with" : "median ms, without"] = frames[hasPlayer][frames[hasPlayer].size() / 2];
        const Peer::Scope as(peers[hasPlayer]);
        cities[hasPlayer].reset();
    }
}
BENCHMARK(APlayerOnFoot)->Arg(8)->Arg(1)->Iterations(100)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city
