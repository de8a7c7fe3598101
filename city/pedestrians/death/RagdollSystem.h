#pragma once

#include "city/core/EntityPools.h"
#include "city/core/SystemBases.h"
#include "city/crowd/AnimationTables.h"
#include "city/crowd/Components.h"
#include "city/pedestrians/Configs.h"
#include "city/pedestrians/PedestrianRagdolls.h"

namespace city {

// Puts a falling body in the place of whoever died in view, and lets others know.
struct RagdollSystem : BeginSimulationSystemBase {
    void Initialize(PedestrianRagdollSpawner* spawner) { spawner_ = spawner; }  // null: nobody leaves a body
    void OnUpdate() override;

private:
    bool HasRigToFall(Entity dead) const;
    void Fall(Entity dead);

    Query<RagdollComponent, On<RagdollActivateEventTag, StateComponent, PedestrianCommonSettings, HasSkinTag>,
          Off<PooledEventTag>>
        dead_{Required};
    MaybeSetting<ScaryTriggerConfigReference> fear_;
    MaybeSetting<AnimationDataBlobReference> animations_;
    Ref<PedestrianRagdollSpawner> spawner_;
};

}  // namespace city
