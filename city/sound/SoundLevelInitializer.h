#pragma once

#include "city/core/InitializerBase.h"
#include "city/sound/ISoundService.h"
#include "city/sound/SoundLevelConfig.h"

namespace city {

// Prepares the level's sounds. Nothing is heard until the scene has started.
class SoundLevelInitializer : public InitializerBase, public IPreInitializer, public ILateInitializer {
public:
    void Construct(ISoundService& service, SoundLevelConfig& config) {
        soundService_ = &service;
        soundLevelConfig_ = config;
    }
    void PreInitialize() override;
    void Initialize() override;
    void LateInitialize() override;

private:
    ISoundService* soundService_ = nullptr;
    Ref<SoundLevelConfig> soundLevelConfig_;
};

}  // namespace city
