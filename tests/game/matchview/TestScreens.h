#pragma once

#include "engine/script/Script.h"
#include "engine/ui/OnScreen.h"
#include "game/match/MPTeamManager.h"
#include "tests/game/match/TestMatch.h"

#include <gtest/gtest.h>

namespace game {

// A match whose players work the screens.
class TestScreens : public TestMatch {
public:
    using TestMatch::TestMatch;

    // Lines of a script, while all others go on.
    void Play(TestPeer& peer, std::string_view lines) {
        Script script = peer.Do([&] { return Script("player", lines); });
        Script::State state = Script::State::Running;
        while ((state = peer.Do([&] { return script.Step(); })) == Script::State::Running) Frame();
        EXPECT_EQ(state, Script::State::Done) << lines;
    }

    // Red and blue on this peer's "Dock".
    static void AddTeams(TestPeer& peer) {
        peer.Do([] {
            Stage& stage = Stage::Current();
            SceneObject& original = stage.CreateTemplate("Teams");
            original.Add<MPDMTeamManager>().Teams = {{.Name = "Red", .Color = {1, 0, 0, 1}}, {.Name = "Blue"}};
            stage.OnSceneLoaded.Add([&](const Scene& scene) {
                if (scene.Name() == "Dock") stage.Copy(original);
            });
        });
    }
};

inline bool IsSeen(TestPeer& peer, std::string_view text) {
    return peer.Do([&] { return ui::IsOnScreen(text); });
}

}  // namespace game
