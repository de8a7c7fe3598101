#include "city/core/CopyTransform.h"
#include "city/core/CullPhysics.h"
#include "city/core/DamageEvents.h"
#include "city/core/Groups.h"
#include "city/core/HybridEntity.h"
#include "city/npc/Components.h"
#include "city/pedestrians/Components.h"
#include "engine/entities/System.h"

// Hits and deaths of entities whose scene object shows them.
namespace city {

namespace {

INpcHitReaction* ReactionOf(const SceneObjectLink& link) {
    const SceneObject* object = link.Object.Get();
    return object ? object->Get<INpcHitReaction>() : nullptr;
}

}  // namespace

struct NpcProcessHitReactionSystem : System {
    Query<On<ProcessHitReactionTag, AliveTag, NpcTag, SceneObjectLink, HealthComponent>> hit_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        for (const Entity npc : hit_.Snapshot()) {
            const HealthComponent health = Entities().Get<HealthComponent>(npc);
            if (INpcHitReaction* reaction = ReactionOf(Entities().Get<SceneObjectLink>(npc)))
                reaction->HandleHitReaction(health.HitPosition, health.HitDirection);
            commands.Switch<ProcessHitReactionTag>(npc, false);
        }
    }
};
SYSTEM(NpcProcessHitReactionSystem).In<StructuralSystemGroup>();

// The dead let go of their scene object, so that it can fall.
struct NpcRagdollSystem : System {
    Query<const RagdollComponent, On<RagdollActivateEventTag, SceneObjectLink>, Any<NpcTag, CustomRagdollTag>> dead_{Required};

    void OnUpdate() override {
        for (const Entity npc : dead_.Snapshot()) {
            RagdollComponent& ragdoll = Entities().Edit<RagdollComponent>(npc);
            if (std::exchange(ragdoll.Activated, true)) continue;
            const Vec3 direction = ragdoll.ForceDirection;
            if (Entities().Has<CopyTransformToSceneObject>(npc)) Entities().Switch<CopyTransformToSceneObject>(npc, false);
            if (INpcHitReaction* reaction = ReactionOf(Entities().Get<SceneObjectLink>(npc)))
                reaction->ActivateDeathEffect(direction);
            // Or the body would stand in the way, and drag the fallen object along.
            if (Entities().Has<PhysicsWorldIndex>(npc)) ParkBody(Entities(), npc);
        }
    }
};
SYSTEM(NpcRagdollSystem).In<MainThreadInitGroup>();

}  // namespace city
