#pragma once

#include "city/sound/SoundData.h"
#include "city/sound/SoundLevelConfig.h"
#include "city/vehicles/Configs.h"
#include "engine/base/Curve.h"

namespace city {

// On a car: it is heard.
class CarSoundAuthoring : public Component {};

// The sounds that all cars share.
class CarCommonSoundConfigAuthoring : public SyncConfigBase {
public:
    Ref<SoundLevelConfigHolder> soundLevelConfigHolder;
    Ref<SoundData> collisionSound, carExplodeSound, bulletHitSound, npcHitSound;
    void Bake(Baker& baker) override;
};

class CarIgnitionConfigAuthoring : public RecordConfig<CarIgnitionConfigReference, CarIgnitionConfig> {
public:
    int curveBlobStepsCount = 200;
    // An engine that has caught races for a moment, and falls back.
    Curve pitchAnimationCurve{{{.OutTangent = 5}, {.Time = 0.3f, .Value = 1}, {.Time = 1}}};
    Curve volumeAnimationCurve{{{.OutTangent = 8}, {.Time = 0.2f, .Value = 1}, {.Time = 1}}};

    CarIgnitionConfig CreateConfigBlob() const override;
    bool UpdateAvailableByDefault() const override { return false; }
};

class CarStoppingEngineConfigAuthoring : public RecordConfig<CarStopEngineConfigReference, CarStopEngineConfig> {
public:
    bool UpdateAvailableByDefault() const override { return false; }
};

}  // namespace city
