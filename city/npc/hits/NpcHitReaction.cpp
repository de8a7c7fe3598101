/*
 * Lets a character flinch at a hit and fall limp at death. A hit becomes a pose for the animator.
 * Death swaps the navigation agent for the ragdoll and starts a routine that sends the body back
 * to the pool, and enabling the object again undoes the swap.
 */
#include "city/npc/NpcHitReaction.h"

#include "city/core/RagdollBase.h"
#include "city/pedestrians/PedestrianRagdolls.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/people/Fallen.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ObjectPool.h"

namespace city {

COMPONENT(NpcHitReactionBehaviour) {
    field("ragdollHideTime", &NpcHitReactionBehaviour::ragdollHideTime)
        .Range(0, 600)
        .Unit("s")
        .Help("The dead lie so long at least. They stay while they are in the picture");
}

HitPose PoseOfHit(const Vec3& forceDirection, const Vec3& facing, RandomGenerator& random) {
    constexpr float Sideways = 0.45f;  // the cosine up to which a hit comes from a side
    // Both vectors are taken as unit length, so this is a cosine. A push along the facing comes
    // from behind: 1 gives Front -1. A push of -1 meets the face and gives Front 1. Between -0.45
    // and 0.45, about 63 to 117 degrees, only Side is set, with the sign of the cosine.
    const float along = Dot(forceDirection, facing);
    if (along >= Sideways) return {.Front = -1};
    if (along >= -Sideways) return {.Side = along >= 0 ? 1.0f : -1.0f};
    const int type = random.NextInt(0, 2);
    // Type 0 has no side. Type 1 leans to either side by chance.
    const float side = type == 0 ? 0 : random.NextInt(0, 2) == 0 ? -1.0f : 1.0f;
    return {.Front = 1, .Side = side, .Type = type};
}

void NpcHitReactionBehaviour::OnCreate() {
    ragdoll_ = Owner().Get<IRagdoll>();
    agent_ = Owner().Get<engine::NavMeshAgent>();
    animator_ = Owner().Get<Animator>();
}

// Whoever comes from the pool again stands.
void NpcHitReactionBehaviour::OnEnable() {
    if (!std::exchange(ragdollActivated_, false)) return;
    if (ragdoll_) ragdoll_->SwitchActiveState(false, Zero, 0);
    Initialize();
}

void NpcHitReactionBehaviour::Initialize() {
    if (agent_) agent_->SetEnabled(true);
}

void NpcHitReactionBehaviour::HandleHitReaction(const Vec3&, const Vec3& forceDirection) {
    if (!animator_) return;
    const HitPose pose = PoseOfHit(forceDirection, Owner().Forward(), SharedRandom());
    animator_->SetFloat("HitFrontDirection", pose.Front);
    animator_->SetFloat("HitSideDirection", pose.Side);
    animator_->SetInteger("HitReactionType", pose.Type);
    animator_->SetTrigger("Hit");
}

void NpcHitReactionBehaviour::ActivateDeathEffect(const Vec3& forceDirection) {
    // A second deadly hit must not throw the body again or start a second routine that returns it
    // to the pool.
    if (std::exchange(ragdollActivated_, true)) return;
    if (agent_) agent_->SetEnabled(false);
    if (ragdoll_) {
        ragdoll_->SwitchActiveState(true, forceDirection, 1);
        ThrowLimp(Owner(), ThrowBy(forceDirection));
    }
    StartRoutine(HideLater());
}

Routine NpcHitReactionBehaviour::HideLater() {
    LyingBody body(Owner());
    co_await Seconds(ragdollHideTime);
    // Announced when the time is up, though the body may still lie there for many frames until it
    // may go.
    OnDeathEffectFinished();
    while (!body.MayGo()) co_await NextFrame();
    ObjectPoolHelper::ReturnToPool(Owner());
}

}  // namespace city
