#pragma once

#include "city/core/HybridEntity.h"
#include "engine/animation/Animator.h"
#include "engine/base/Random.h"

namespace engine {
class NavMeshAgent;
}

namespace city {

struct IRagdoll;

// Staggers a character that is hit, by the animator's parameters, and lets it fall when it dies. The body returns to its pool
// once nobody looks.
class NpcHitReactionBehaviour : public Component, public INpcHitReaction {
public:
    float ragdollHideTime = 3;  // seconds until the death is over, and the body may go

    void HandleHitReaction(const Vec3& point, const Vec3& forceDirection) override;
    void ActivateDeathEffect(const Vec3& forceDirection) override;  // once in a life
    void Initialize();                                              // it walks again

    void OnCreate() override;
    void OnEnable() override;

private:
    Routine HideLater();

    Ref<IRagdoll> ragdoll_;
    Ref<engine::NavMeshAgent> agent_;
    Ref<Animator> animator_;
    bool ragdollActivated_ = false;
};

// How a body takes a blow: the parameters of its animator.
struct HitPose {
    float Front = 0;  // 1: from the front; -1: from behind
    float Side = 0;
    int Type = 0;
};
HitPose PoseOfHit(const Vec3& forceDirection, const Vec3& facing, RandomGenerator& random);

}  // namespace city
