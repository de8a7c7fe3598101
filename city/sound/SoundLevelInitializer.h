#pragma once

#include "city/core/InitializerBase.h"
#include "city/sound/ISoundService.h"
#include "city/sound/SoundLevelConfig.h"

namespace city {

// Prepares the level's sounds. Nothing is heard until the scene has started.
class SoundLevelInitializer : public InitializerBase, public IPreInitializer, public ILateInitializer {
public:
    void Construct(ISoundService& service, ISoundPlayer* player, SoundLevelConfig& config) {
        soundService_ = &service;
        soundPlayer_ = player;
        soundLevelConfig_ = config;
    }
    void PreInitialize() override;
    void Initialize() override;
    void LateInitialize() override;
    void Dispose() override;

private:
    bool HasSounds() const { return soundLevelConfig_ && soundLevelConfig_->hasSounds; }
    void EnableSound();
    void CreateAudioListener();

    ISoundService* soundService_ = nullptr;
    ISoundPlayer* soundPlayer_ = nullptr;
    Ref<SoundLevelConfig> soundLevelConfig_;
    Ref<SceneObject> listener_;
    bool hasMuted_ = false;
};

// Needs no bootstrap: the sound of its scene is there as soon as it is.
class SoundLevelInitializerSelf : public SoundLevelInitializer {
public:
    void OnCreate() override;
    void OnDestroy() override { Dispose(); }
};

}  // namespace city
