/*
 * Ends a pedestrian's death: frightens those around, then either leaves the fall to the entity's
 * own scene object or destroys the entity and has the spawner lay down a body from the pool. What
 * it needs for the body it reads from the dead entity's components.
 */
#include "city/pedestrians/death/RagdollSystem.h"

#include "city/core/Groups.h"
#include "city/core/HybridEntity.h"
#include "engine/animation/Animator.h"

namespace city {

void RagdollSystem::OnUpdate() {
    CommandBuffer& commands = GetCommandBuffer();
    const auto now = static_cast<float>(Time().Elapsed);
    // Goes through a copy of the list, as entities are destroyed on the way.
    for (const Entity dead : dead_.Snapshot()) {
        RagdollComponent& body = Entities().Edit<RagdollComponent>(dead);
        // An entity with its own rig is not destroyed here and may come up again, so the flag lets
        // it frighten only once.
        if (!std::exchange(body.HasFrightened, true) && fear_) {
            commands.Create(TriggerComponent{body.Position, fear_->DeathTriggerSqDistance, TriggerAreaType::FearPointTrigger},
                            LifeTimeComponent{now + fear_->DeathTriggerDuration});
        }
        const bool isCustom = Entities().Has<CustomRagdollTag>(dead);
        // A custom one without such a rig is destroyed below and leaves no body.
        if (isCustom && HasRigToFall(dead)) continue;
        // Fall still reads components of the dead after this call, so they have to remain readable
        // until then.
        PoolEntityUtils::DestroyEntity(Entities(), dead);
        if (spawner_ && !isCustom) Fall(dead);
    }
}

// NpcRagdollSystem lets it fall. The rig's PedestrianEntityRef then takes the entity away.
bool RagdollSystem::HasRigToFall(Entity dead) const {
    const auto* link = Entities().TryGet<const SceneObjectLink>(dead);
    return link && link->Object && link->Object->Get<INpcHitReaction>();
}

void RagdollSystem::Fall(Entity dead) {
    const RagdollComponent& body = Entities().Get<RagdollComponent>(dead);
    // SpawnRagdoll calls this before it returns, so capturing by reference is enough. Advancing by
    // 0 applies the pose without letting time pass, before the body goes limp.
    const auto pose = [&](Animator& animator) {
        if (!animations_) return;
        animations_->PlayAnimation(animator, Entities().Get<AnimationStateComponent>(dead).AnimationState,
                                   static_cast<float>(Time().Elapsed), /*clipLength=*/1);
        animator.Advance(0);
    };
    spawner_->SpawnRagdoll(Entities().Get<PedestrianCommonSettings>(dead).SkinIndex, body.Position, body.Rotation,
                           body.ForceDirection, body.ForceMultiplier, body.Car, pose);
}
SYSTEM(RagdollSystem).In<MainThreadEventGroup>().Last();

}  // namespace city
