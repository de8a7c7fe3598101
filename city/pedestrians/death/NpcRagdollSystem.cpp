#include "city/core/CopyTransform.h"
#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/core/HybridEntity.h"
#include "city/core/RagdollBase.h"
#include "city/npc/Components.h"
#include "city/pedestrians/Components.h"
#include "city/pedestrians/PedestrianRagdolls.h"
#include "engine/entities/System.h"
#include "engine/people/Fallen.h"

namespace city {

// Characters, and pedestrians with a CustomRagdollTag, let go of their scene object when they die, so that it can fall.
struct NpcRagdollSystem : System {
    Query<RagdollComponent, const SceneObjectLink, On<RagdollActivateEventTag>, Any<NpcTag, CustomRagdollTag>> dead_{Required};

    void OnUpdate() override {
        for (const Entity npc : dead_.Snapshot()) {
            RagdollComponent& ragdoll = Entities().Edit<RagdollComponent>(npc);
            if (std::exchange(ragdoll.Activated, true)) continue;
            const Vec3 direction = ragdoll.ForceDirection;
            if (Entities().Has<CopyTransformToSceneObject>(npc)) Entities().Switch<CopyTransformToSceneObject>(npc, false);
            SceneObject* object = Entities().Get<const SceneObjectLink>(npc).Object.Get();
            if (object) object->SetPosition(object->Position() + AheadOf(ragdoll.Car));
            if (auto* reaction = object ? object->Get<INpcHitReaction>() : nullptr) reaction->ActivateDeathEffect(direction);
            if (object && object->Get<RagdollBase>()) ThrowLimp(*object, Throw::ByCar(ragdoll.Car));
            // Or the body would stand in the way, and drag the fallen object along.
            if (Entities().Has<PhysicsWorldIndex>(npc)) ParkBody(Entities(), npc);
        }
    }
};
SYSTEM(NpcRagdollSystem).In<MainThreadInitGroup>();

}  // namespace city
