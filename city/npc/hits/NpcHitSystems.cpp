/*
 * Passes a hit on from the entity to the scene object that shows it, with the place and direction
 * kept in the health component.
 */
#include "city/core/DamageEvents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/HybridEntity.h"
#include "city/npc/Components.h"
#include "engine/entities/System.h"

namespace city {

// The scene object that shows a character also shows that it was hit.
struct NpcProcessHitReactionSystem : System {
    Query<On<ProcessHitReactionTag, AliveTag, NpcTag, SceneObjectLink, HealthComponent>> hit_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        for (const Entity npc : hit_.Snapshot()) {
            const HealthComponent health = Entities().Get<HealthComponent>(npc);
            const SceneObject* object = Entities().Get<const SceneObjectLink>(npc).Object.Get();
            if (auto* reaction = object ? object->Get<INpcHitReaction>() : nullptr)
                reaction->HandleHitReaction(health.HitPosition, health.HitDirection);
            // Switched off even if no object could react, or the same hit would come up again in
            // each update. The command buffer does it later, at the beginning of the simulation.
            commands.Switch<ProcessHitReactionTag>(npc, false);
        }
    }
};
SYSTEM(NpcProcessHitReactionSystem).In<StructuralSystemGroup>();

}  // namespace city
