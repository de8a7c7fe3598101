// What shots cost, and how long a hit takes to reach everybody.
#include "bench/Compare.h"
#include "tests/game/match/TestShooters.h"

namespace game {

namespace {

// Eight players at 100 ms from the service. The shooter is not the master client.
struct EightShooters : TestShooters {
    EightShooters() : TestShooters({"P1", "P2", "P3", "P4", "P5", "P6", "P7", "P8"}) {
        for (int32_t id = 1; id <= 8; ++id) Put(id, {1.5f * static_cast<float>(id - 4), 0, id % 2 ? 0.0f : 10.0f});
        Run(1);
    }
};

// In the game's time: from the pressed trigger until the victim's health has changed on each peer.
void HitFromTriggerToAllPeers(benchmark::State& state) {
    constexpr int32_t Shooter = 3, Victim = 4;
    EightShooters match;
    match.AimAt(Shooter, {0, 1.2f, 10});
    double own = 0, all = 0;
    for (auto _ : state) {
        const auto isHit = [&](TestPeer* peer) { return peer->Do([] { return TestShooters::HealthOf(Victim) < 100; }); };
        const double start = match.Now;
        match.Players[Shooter - 1]->Do([] { Input::Current().Press(MouseButton::Left); });
        match.RunUntil(2, [&] { return isHit(match.Players[Victim - 1]); });
        own = match.Now - start;
        match.RunUntil(2, [&] { return std::ranges::all_of(match.Players, isHit); });
        all = match.Now - start;
    }
    state.SetLabel(fmt::format("{:.0f} ms until the victim has lost health, {:.0f} ms on all peers", own * 1e3, all * 1e3));
}
BENCHMARK(HitFromTriggerToAllPeers)->Iterations(1)->Unit(benchmark::kMillisecond);

// A frame of one of them, while nobody and while everybody fires a rifle.
void FrameOfEightShooters(benchmark::State& state) {
    constexpr int Frames = 120;
    EightShooters match;
    TestPeer& first = *match.Players.front();
    const auto measure = [&] {
        double seconds = 0;
        for (int frame = 0; frame < Frames; ++frame) {
            match.Frame();
            seconds += Seconds([&] { first.Frame(); });
        }
        return seconds / Frames;
    };
    for (auto _ : state) {
        const double quiet = measure();
        for (TestPeer* peer : match.Players) peer->Do([] { Input::Current().Press(Key::Digit2); });
        match.Run(0.5);
        for (TestPeer* peer : match.Players) peer->Do([] { Input::Current().Press(MouseButton::Left); });
        match.Run(0.5);
        const double loud = measure();
        state.SetLabel(fmt::format("{:.3f} ms, and {:.3f} ms while all eight fire", quiet * 1e3, loud * 1e3));
    }
}
BENCHMARK(FrameOfEightShooters)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace game
