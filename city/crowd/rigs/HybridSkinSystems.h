#pragma once

#include "city/crowd/CrowdSkinProviderSystem.h"
#include "city/crowd/rigs/Rigs.h"

// The systems that need to be told of the skin factory.
namespace city {

class LoadRigSystemBase : public RigLoaderBase {
protected:
    void LoadFor(const QueryBase& pedestrians);
};

class LoadHybridSkinSystem final : public LoadRigSystemBase {
    RigTakers<Off<HasSkinTag>, On<HybridLegacySkinTag, InViewOfCameraTag>> seen_{Required};

    void OnUpdate() override { LoadFor(seen_); }
};

class LoadAlwaysHybridSkinSystem final : public LoadRigSystemBase {
    RigTakers<Off<HasSkinTag>, On<DisableUnloadSkinTag>> all_{Required};

    void OnUpdate() override { LoadFor(all_); }
};

// From the crowd skin to the rig, in two steps. The first exchanges the two, at the same moment of the same clip. The second
// comes when the rig has been posed, and lets its animator rest while no camera sees it.
class LoadHybridGPUSkinSystem final : public RigLoaderBase {
    template <typename... Terms>
    using Starters = RigTakers<On<HybridGPUSkinTag, HybridGPUSkinData, SkinAnimatorData, AnimationStateComponent>,
                               Off<HybridLegacySkinTag>, NotOn<CulledEventTag>, Terms...>;
    Starters<On<InViewOfCameraTag>, Absent<PreventHybridSkinTagTag>> seen_;
    Starters<Off<PreventHybridSkinTagTag>> requested_;
    Query<HybridGPUSkinData, PedestrianCommonSettings, const PedestrianAnimatorLink, Touch<HybridLegacySkinTag>,
          Off<HybridLegacySkinTag>>
        switching_;
    Setting<AnimationBlobReference> skins_;

    void OnUpdate() override;
    void BeginSwitch(Entity pedestrian);
    bool PlayCrowdClip(Entity pedestrian, Animator& animator) const;
};

}  // namespace city
