#pragma once

#include "city/core/CullComponents.h"
#include "city/core/RuntimeConfig.h"
#include "engine/scene/Assets.h"

namespace city {

// How far things live and are shown, as designers set it: for a scene, or for one entity. In metres from the cull point.
struct CullDistances {
    CullMethod cullMethod = CullMethod::CalculateDistance;
    bool ignoreY = false;
    float maxDistance = 65;
    float preinitDistance = 0;  // outer edge of what is soon to be seen; 0: a little more than the visible distance
    float visibleDistance = 26;
    float viewPortSquareSize = 1.2f;  // 1: exactly what the camera shows
    bool overrideBehindCamera = false;
    float behindMaxDistance = 65;
    float behindPreinitDistance = 0;
    float behindVisibleDistance = 26;

    // The distances as culling compares them: squared, the derived ones worked out.
    CullCameraSharedConfig Squared() const;
    float PreinitDistance() const;

    // After an edit: the visible distance never exceeds the maximum.
    void ValidateMaxDistance();
    void ValidateVisibleDistance();
    void ValidateCameraMaxDistance();
    void ValidateCameraVisibleDistance();
};

class CullConfig : public SettingsAsset, public CullDistances {
public:
    bool hasCull = true;
};

// Puts the scene's culling distances where systems find them.
class CullConfigAuthoring : public RuntimeConfigUpdater<CullSystemConfigReference, CullSystemConfig> {
public:
    Ref<CullConfig> cullConfig;

    bool HasCull() const { return cullConfig && cullConfig->hasCull; }
    CullSystemConfig CreateConfigBlob() const override;
    void Bake(Baker& baker) override;
};

// Makes its object the cull point.
class CullPointEntityAuthoring : public Component {};

// Makes its object's entity cullable, with distances of its own if wanted.
class CullStateEntityAuthoring : public Component, public CullDistances {
public:
    CullStateEntityAuthoring() { viewPortSquareSize = 1.1f; }
    bool addCullComponents = true;
    CullStateList cullStateList = CullStateList::Default;
    bool overrideCullConfig = false;
};

}  // namespace city
