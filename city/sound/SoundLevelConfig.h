#pragma once

#include "city/City.h"
#include "engine/scene/Assets.h"

namespace city {

// Which sounds a level has.
class SoundLevelConfig : public SettingsAsset {
public:
    bool hasSounds = true;
    bool customAudioListener = true;
    bool crowdSound = true;
    bool forceCustomTrafficSound = false;
    bool randomHornsSound = true;

    bool CustomAudioListener() const { return customAudioListener && hasSounds; }
    bool CrowdSound() const { return crowdSound && hasSounds; }
    bool RandomHornsSound() const { return randomHornsSound && hasSounds; }
};

}  // namespace city
