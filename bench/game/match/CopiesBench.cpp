// What the copies of other players cost in a frame.
#include "bench/Compare.h"
#include "game/character/CharacterLocomotion.h"
#include "tests/game/match/TestCharacters.h"

namespace game {

namespace {

// One of eight players, while all run in circles: a frame with seven copies, and one without them.
void FrameWithCopies(benchmark::State& state) {
    constexpr int Players = 8, Frames = 60;
    HillRoom room;
    std::vector<TestPeer*> peers;
    for (int i = 0; i < Players; ++i) peers.push_back(&room.Join(fmt::format("P{}", i + 1)));
    for (int number = 1; number <= Players; ++number) {
        // The eight characters stand 3 apart in a row, from -9 to 12.
        const float x = 3.0f * static_cast<float>(number - Players / 2);
        for (TestPeer* peer : peers) HillRoom::AddCharacter(number, {x, HillRoom::HeightAt(x, 0) + 0.1f, 0}, {peer});
    }
    room.Run(1);
    // Moves all players and the room on by a frame. It stays outside the timing, which covers only
    // the first peer's own frame.
    const auto run = [&] {
        for (TestPeer* peer : peers) {
            peer->Do([] {
                const auto angle = static_cast<float>(Stage::Current().Time.Now().Elapsed);
                // The direction turns by one radian in a second, so a circle takes about 6.3
                // seconds.
                CharacterLocomotion::Local()->Owner().Get<InputHandler>()->moveInput = {std::sin(angle), std::cos(angle)};
            });
        }
        room.Frame();
    };
    TestPeer& first = *peers.front();
    const auto measure = [&] {
        double seconds = 0;
        for (int frame = 0; frame < Frames; ++frame) {
            run();
            seconds += Seconds([&] { first.Frame(); });
        }
        return seconds / Frames;
    };
    // The lowest of the averages is kept, which leaves out runs that something else slowed down.
    // The start of one second only works for frames that take less.
    double with = 1, without = 1;
    for (auto _ : state) {
        const auto show = [&](bool isShown) {
            first.Do([&] {
                // It starts at 2, so the first character stays. The copies are switched off only
                // in the first peer's stage.
                for (int number = 2; number <= Players; ++number) HillRoom::Character(number).SetActive(isShown);
            });
        };
        show(true);
        with = std::min(with, measure());
        show(false);
        without = std::min(without, measure());
    }
    // With 0.003 and 0.0012 seconds the label says 1.800 ms of 3.000 ms.
    state.SetLabel(fmt::format("{:.3f} ms for 7 copies, of {:.3f} ms", (with - without) * 1e3, with * 1e3));
}
BENCHMARK(FrameWithCopies)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace game
