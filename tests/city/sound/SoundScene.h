/*
 * Gives sound tests a loaded game scene with the sound objects in it, and helpers to look at what
 * the audio player does. The constructor only stores a furnish function; the scene is built from
 * it at each load, with the values that level and change have at that time. A test therefore sets
 * these two first and then calls Start, or game.Load if it wants to act before the start is over.
 */
#pragma once

#include "city/sound/CrowdSoundAuthoring.h"
#include "city/sound/SoundExtension.h"
#include "city/sound/SoundInstaller.h"
#include "city/sound/SoundLevelInitializer.h"
#include "city/sound/SoundManager.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "tests/city/core/GameScene.h"

#include <gtest/gtest.h>

namespace city {

// What is playing of an event, like "Horn".
inline std::vector<AudioInstanceState> Playing(std::string_view event) {
    // This is a copy, so the filter takes nothing away from the player. Living sounds may have
    // stopped playing, hence the test of IsPlaying.
    std::vector<AudioInstanceState> sounds = AudioPlayer::Current().Living();
    std::erase_if(sounds,
                  [&](const AudioInstanceState& sound) { return !sound.IsPlaying || !sound.Event->Path.ends_with(event); });
    return sounds;
}

inline SoundData& SoundNamed(std::string_view name) { return *Assets::Load<SoundData>(fmt::format("City/Sounds/{}", name)); }

// A scene with the city's sounds and nothing else, in a peer of its own. Its frames take 0.02 s.
struct SoundScene : testing::Test {
    // The order of these members matters: the peer must exist and be entered before game is made
    // and AudioPlayer::Current() is asked.
    Peer peer{"listener"};
    Peer::Scope as{peer};
    GameScene game;
    AudioPlayer& audio = AudioPlayer::Current();
    SoundLevelConfig level;
    std::function<void(SceneObject& sound)> change;  // before the scene is baked
    std::vector<AudioCall> calls;

    SoundScene() {
        audio.TraceTo(&calls);
        game.furnish = [this](SceneObject& root) {
            SceneObject& sound = game.stage.Create("Sound", &root);
            sound.Add<SoundEntityAuthoring>();
            sound.Add<SoundManager>();
            // The holder gets a copy of level, so a later change counts only from the next load.
            // It must be added before the installer, which looks it up.
            sound.Add<SoundLevelConfigHolder>().soundLevelConfig = level;
            auto& installer = sound.Add<SoundInstaller>();
            installer.soundLevelConfigHolder = sound.Get<SoundLevelConfigHolder>();
            installer.ombrelSoundService = Assets::Load<OmbrelSoundService>("City/SoundService");
            root.GetInChildren<SimulationBootstrap>(/*includeInactive=*/true)
                ->initializers.push_back(sound.Add<SoundLevelInitializer>());
            // Runs last, so a test can also take back what was set up above, such as the
            // initializer just pushed.
            if (change) change(sound);
        };
    }
    // The player holds a pointer to calls, which must be withdrawn before that vector is
    // destroyed.
    ~SoundScene() override { audio.TraceTo(nullptr); }

    Scene& Start() {
        Scene& scene = game.Load();
        EXPECT_TRUE(game.RunUntilStarted());
        return scene;
    }
    EntityManager& Entities() const { return game.Entities(); }
    void Run(double seconds) { game.Run(seconds); }
    int CountCalls(AudioCall::Kind what) const { return static_cast<int>(std::ranges::count(calls, what, &AudioCall::What)); }
    // Either component is enough to count, so an entity that has lost just one of them still shows
    // up as left over.
    int CountSoundEntities() const { return Query<Any<SoundComponent, OmbrelSound>>(Entities()).Count(); }
};

}  // namespace city
