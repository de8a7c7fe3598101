// Pedestrians who have only a rig.
#include "city/crowd/rigs/HybridSkinSystems.h"

#include "city/core/Groups.h"

namespace city {

struct LoadAlwaysHybridSkinSystem;
struct UnloadOnRequestHybridGPUSkinSystem;

// A pedestrian that gets no rig is skipped with its tags unchanged, so it stays in the query;
// TakeRig has already stamped the time that delays the next try. Success turns HasSkinTag on,
// which ends the match with Off<HasSkinTag>.
void LoadRigSystemBase::LoadFor(const QueryBase& pedestrians) {
    for (const Entity pedestrian : pedestrians.Snapshot()) {
        Animator* animator = MayLoad(pedestrian) ? TakeRig(pedestrian) : nullptr;
        if (!animator) continue;
        PlayHeldState(pedestrian, *animator);
        Entities().Edit<PedestrianCommonSettings>(pedestrian).LoadSkinTimestamp = Now();
        Entities().Switch<HasSkinTag>(pedestrian, true);
        Entities().Switch<MovementStateChangedEventTag>(pedestrian, true);
    }
}

struct UnloadHybridSkinSystem : System {
    Query<On<HasSkinTag, HybridLegacySkinTag, SceneObjectLink, PedestrianCommonSettings>, NotOn<InViewOfCameraTag>,
          Absent<DisableUnloadSkinTag>>
        unseen_{Required};

    void OnUpdate() override {
        for (const Entity pedestrian : unseen_.Snapshot()) {
            ReturnRig(Entities(), pedestrian);
            // Unloading itself does not wait, but this stamp delays the next load.
            // HybridLegacySkinTag stays on, so LoadHybridSkinSystem finds the pedestrian when it
            // comes into view again.
            Entities().Edit<PedestrianCommonSettings>(pedestrian).LoadSkinTimestamp = static_cast<float>(Time().Elapsed);
            Entities().Switch<HasSkinTag>(pedestrian, false);
        }
    }
};

SYSTEM(LoadHybridSkinSystem).In<MainThreadEventGroup>().After<LoadAlwaysHybridSkinSystem>();
SYSTEM(LoadAlwaysHybridSkinSystem).In<MainThreadEventGroup>().After<UnloadOnRequestHybridGPUSkinSystem>();
// Runs ahead of both loaders, so rigs returned in this frame are back in the pool before others
// are taken.
SYSTEM(UnloadHybridSkinSystem).In<MainThreadEventGroup>();

}  // namespace city
