#include "city/pedestrians/death/RagdollSystem.h"

#include "city/core/Groups.h"

namespace city {

void RagdollSystem::OnUpdate() {
    CommandBuffer& commands = GetCommandBuffer();
    const auto now = static_cast<float>(Time().Elapsed);
    for (const Entity dead : dead_.Snapshot()) {
        RagdollComponent& body = Entities().Edit<RagdollComponent>(dead);
        if (!std::exchange(body.HasFrightened, true) && fear_)
            commands.Create(TriggerComponent{body.Position, fear_->DeathTriggerSqDistance, TriggerAreaType::FearPointTrigger},
                            LifeTimeComponent{now + fear_->DeathTriggerDuration});
        // A rig of its own stays to fall.
        if (Entities().Has<CustomRagdollTag>(dead)) continue;
        PoolEntityUtils::DestroyEntity(Entities(), dead);
        if (spawner_)
            spawner_->SpawnRagdoll(Entities().Get<PedestrianCommonSettings>(dead).SkinIndex, body.Position, body.Rotation,
                                   body.ForceDirection, body.ForceMultiplier);
    }
}
SYSTEM(RagdollSystem).In<MainThreadEventGroup>().Last();

}  // namespace city
