#pragma once

#include "city/sound/Components.h"
#include "city/vehicles/Components.h"
#include "engine/entities/RecordRef.h"

namespace city {

// Volume and pitch of an engine rise in a straight line with the speed, each up to a speed of its own.
struct BlobEngineSoundData {
    float MinPitch = 0.6f;
    float MaxPitch = 3;
    float MaxLoadSpeed = 60;
    float MaxVolumeSpeed = 20;
    float MinVolume = 0.4f;
};
struct CarSoundConfig {
    std::vector<int> Sounds;  // ids, by CarSoundType
};
struct BlobCarData {
    int SoundConfigIndex = 0;
    int SoundEngineIndex = 0;
};
// What all models are called, and their sounds and engines. The first of each of these is that of models without their own.
struct CarSharedConfig {
    std::vector<CarSoundConfig> SoundConfigs;
    std::vector<BlobEngineSoundData> SoundEngineConfigs;
    std::vector<BlobCarData> CarDatas;  // by model
    std::vector<std::string> Names;     // by model, for the log
};
struct CarSharedDataConfigReference {
    RecordRef<CarSharedConfig> Config;
};

struct CarSoundCommonConfig {
    int CollisionSoundId = NoSound;
    int CarExplodeSoundId = NoSound;
    int BulletHitSoundId = NoSound;
    int NpcHitSoundId = NoSound;
};
struct CarSoundCommonConfigReference {
    RecordRef<CarSoundCommonConfig> Config;
};

// Times are seconds.
struct CarIgnitionConfig {
    bool HasIgnition = true;
    float IdleBeforeStart = 2;
    float IgnitionDuration = 4;
    float StartedTimeDuration = 1.2f;  // the last part of the ignition, in which the engine runs
    float MaxPitch = 1.2f;
    float MaxVolume = 1.5f;
    // Over that last part: 0 is the engine at rest, 1 the most.
    std::vector<float> EngineStartedPitchCurve{0};
    std::vector<float> EngineStartedVolumeCurve{0};
};
struct CarIgnitionConfigReference {
    RecordRef<CarIgnitionConfig> Config;
};

struct CarStopEngineConfig {
    bool HasStopEngine = true;
    float StoppingDuration = 1;
    float IdleAfterStopping = 0.5f;
    float TargetMinPitch = 0.1f;
    float TargetMinVolume = 0;
};
struct CarStopEngineConfigReference {
    RecordRef<CarStopEngineConfig> Config;
};

}  // namespace city
