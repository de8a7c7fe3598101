#pragma once

#include "city/City.h"
#include "engine/entities/RecordRef.h"

namespace city {

struct SoundLevelConfigData {
    bool HasSounds = false;
    bool TrafficHasSounds = false;
    bool RandomHornsSound = false;
};
struct SoundLevelConfigReference {
    RecordRef<SoundLevelConfigData> Config;
};

// How the murmur follows the number of people around the player. It lies on the crowd's sound entity.
struct CrowdSoundData {
    int InnerCrowdSoundCount = 50;
    int OuterCrowdSoundCount = 150;
    int MinCrowdSoundCount = 5;
    float OuterMaxVolume = 0.4f;
    float MaxVolume = 1;
    float MinVolume = 0.05f;
    float InnerCellOffset = 1;
    float OuterCellOffset = 6;
    float LerpVolumeSpeed = 2;
    float MinHeightMuting = 15;
    float MaxHeight = 40;
};

}  // namespace city
