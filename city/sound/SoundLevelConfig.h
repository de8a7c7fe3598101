/*
 * Keeps the sound switches of a level in an asset, which a holder component points to and bakes.
 */
#pragma once

#include "city/core/RuntimeConfig.h"
#include "engine/scene/Assets.h"

namespace city {

class SoundLevelConfigHolder;

// Which sounds a level has.
class SoundLevelConfig : public SettingsAsset {
public:
    bool hasSounds = true;
    bool customAudioListener = true;
    bool crowdSound = true;
    // Has no accessor that joins it with hasSounds, so whoever reads it must check both.
    bool forceCustomTrafficSound = false;
    bool randomHornsSound = true;

    // The fields keep their values while hasSounds is off: crowdSound may be true while
    // CrowdSound() is false.
    bool CustomAudioListener() const { return customAudioListener && hasSounds; }
    bool CrowdSound() const { return crowdSound && hasSounds; }
    bool RandomHornsSound() const { return randomHornsSound && hasSounds; }

    static Ref<SoundLevelConfig> Of(const Ref<SoundLevelConfigHolder>& holder);  // none without either
};

// Bakes them into SoundLevelConfigData.
class SoundLevelConfigHolder : public SyncConfigBase {
public:
    Ref<SoundLevelConfig> soundLevelConfig;
    void Bake(Baker& baker) override;
};

}  // namespace city
