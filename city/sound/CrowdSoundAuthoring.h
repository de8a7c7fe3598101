#pragma once

#include "city/sound/Configs.h"
#include "city/sound/SoundData.h"
#include "city/sound/SoundLevelConfig.h"

namespace city {

// The murmur of the people around the player: one sound without a place, which plays as long as the level lasts.
class CrowdSoundAuthoring : public RuntimeConfigAwaiter<CrowdSoundData>, public CrowdSoundData {
public:
    Ref<SoundLevelConfigHolder> soundLevelConfigHolder;
    Ref<SoundData> crowdSoundData;  // its event must loop

    void Bake(Baker& baker) override;
    bool UpdateAvailableByDefault() const override { return false; }
    bool IgnoreExist() const override { return true; }

private:
    void ConvertInternal(EntityManager& entities, Entity entity) override;
    int SoundId() const;
};

}  // namespace city
