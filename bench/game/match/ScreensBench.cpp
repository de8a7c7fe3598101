// What all that players see of a match costs in a frame, beside the drawing.
#include "bench/Compare.h"
#include "engine/input/Input.h"
#include "engine/render/QuadList.h"
#include "engine/ui/OnScreen.h"
#include "game/character/CharacterLocomotion.h"
#include "game/match/MPTeamManager.h"
#include "game/rig/InputHandler.h"
#include "tests/game/match/TestMatch.h"

namespace game {

namespace {

// One of eight players who run about, with Tab held: names, map, news, clock, chat and scoreboard; and then without them.
void FrameWithScreens(benchmark::State& state) {
    constexpr int Players = 8, Frames = 60;
    TestMatch match({.Players = Players, .Countdown = -1, .Round = 1e6f});
    std::vector<TestPeer*> peers;
    for (int i = 0; i < Players; ++i) {
        peers.push_back(&match.Open(fmt::format("Player {}", i + 1), i % 3));
        peers.back()->Do([] {
            Stage& stage = Stage::Current();
            SceneObject& original = stage.CreateTemplate("Teams");
            original.Add<MPDMTeamManager>().Teams = {{.Name = "Red"}, {.Name = "Blue"}};
            // The teams are copied in when the scene Dock has loaded, so this handler is added
            // before the room is joined.
            stage.OnSceneLoaded.Add([&](const Scene& scene) {
                if (scene.Name() == "Dock") stage.Copy(original);
            });
            MPConnection::Instance()->TryJoinRoom();
        });
    }
    match.Run(6);
    TestPeer& first = *peers.front();
    // The key is pressed once and not released here, and only for the first player, whose frames
    // are timed.
    first.Do([] { Input::Current().Press(Key::Tab); });
    const auto measure = [&](bool isShown) {
        first.Do([&] {
            // The screens are found by name in three places: below a character, as a root of a
            // scene, and below such a root. A name that is not found is passed over. All of this
            // happens before the timing starts.
            for (const std::string name : {"Screen", "Kill feed", "Minimap", "Chat", "Marks", "Mark"}) {
                for (CharacterLocomotion* player : Stage::Current().FindAll<CharacterLocomotion>()) {
                    if (SceneObject* mark = player->Owner().FindChild(name)) mark->SetActive(isShown);
                }
                for (const auto& scene : Stage::Current().Scenes()) {
                    for (SceneObject* root : scene->Roots()) {
                        if (root->Name() == name) root->SetActive(isShown);
                        if (SceneObject* child = root->FindChild(name)) child->SetActive(isShown);
                    }
                }
            }
        });
        double seconds = 0;
        for (int frame = 0; frame < Frames; ++frame) {
            // The input is set anew in each frame, with a direction that follows the time, so that
            // all players keep running.
            for (TestPeer* peer : peers) {
                peer->Do([] {
                    const auto angle = static_cast<float>(Stage::Current().Time.Now().Elapsed);
                    CharacterLocomotion::Local()->Owner().Get<InputHandler>()->moveInput = {std::sin(angle), std::cos(angle)};
                });
            }
            // The match moves on outside the timing, so its own cost does not count.
            match.Frame();
            // A kill is reported in frames 0, 20 and 40, so each measurement has three pieces of
            // news. Raising the event is not timed, but the frame that follows it is.
            if (frame % 20 == 0) first.Do([&] { EventBus::Raise("ReportMPKill", "Player 1", "Pistol", "Player 2"); });
            seconds += Seconds([&] {
                first.Frame();
                // Painted is called within the timing, so that what it does for the screens is
                // counted together with the frame.
                first.Do([] { ui::Painted(); });
            });
        }
        return seconds / Frames;
    };
    // Both start at one second and keep the lowest average, so the label compares the least
    // disturbed run of each kind.
    double with = 1, without = 1;
    for (auto _ : state) {
        with = std::min(with, measure(true));
        without = std::min(without, measure(false));
    }
    state.SetLabel(fmt::format("{:.3f} ms for all screens, of {:.3f} ms", (with - without) * 1e3, with * 1e3));
}
BENCHMARK(FrameWithScreens)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace game
