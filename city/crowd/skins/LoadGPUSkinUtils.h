#pragma once

#include "city/crowd/CrowdSkinProviderSystem.h"
#include "city/crowd/states/HeldAnimation.h"
#include "engine/base/Random.h"

namespace city::LoadGPUSkinUtils {

struct Instance {
    int Index = 0;
    bool IsTaken = false;  // it must be given back
};
// Of several the first that is free. Any, if none is or the clip allows that.
Instance TakeInstance(const ClipBlobData& clip, Elements<TakenInstanceElement> instances, RandomGenerator random);

// Ends the walk through the graph, and drops a pending request.
void StopPlaying(EntityManager& entities, Entity pedestrian);

// Shows the crowd skin from this frame on, with what the pedestrian is doing by now. `tables` may be null.
HeldAnimation Show(EntityManager& entities, Entity pedestrian, const AnimationBlob& skins, const AnimationDataBlob* tables,
                   float now);

// What the systems that load crowd skins share. Nobody gets one more often than LoadSkinFrequency allows.
template <typename... Terms>
struct LoadSkinSystemBase : System {
    Query<SkinAnimatorData, Off<HasSkinTag>, Present<MovementStateChangedEventTag>, Terms...> npcQuery_{Required};
    Setting<AnimationBlobReference> skins_;
    MaybeSetting<AnimationDataBlobReference> tables_;
    bool ForceDisableUpdate = false;  // the skin counts as loaded, but stays hidden

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        npcQuery_.Each([&](Entity pedestrian, SkinAnimatorData& skin) {
            if (!(now - skin.LoadSkinTimestamp >= LoadSkinFrequency)) return;
            skin.LoadSkinTimestamp = now;
            Entities().template Switch<HasSkinTag>(pedestrian, true);
            if (ForceDisableUpdate) return;
            Show(Entities(), pedestrian, *skins_, tables_.Get(), now);
            Entities().template Switch<MovementStateChangedEventTag>(pedestrian, true);
        });
    }
};

}  // namespace city::LoadGPUSkinUtils
