// What a character's body does, told to the animator that shows it.
#include "city/core/Groups.h"
#include "city/core/HybridEntityRuntimeAuthoring.h"
#include "city/npc/Components.h"
#include "city/npc/Locomotion.h"
#include "engine/animation/Animator.h"
#include "engine/entities/System.h"

namespace city {

// Passes the gait and the falls of characters on to their animators, and takes back whether they
// aim. A body with AnimatorFallingState leaves the walkers' query, so its gait parameters and
// IsShooting are not refreshed here until that state is gone. Falls are handled before the gait.
struct NpcAnimatorGroundSystem;

struct NpcAnimatorMovementSystem : System {
    Query<const AnimatorLink, const AnimatorMovementComponent, NpcCombatStateComponent, On<NpcTag>, NotOn<AnimatorFallingState>>
        walkers_{Required};

    void OnUpdate() override {
        walkers_.Each([](const AnimatorLink& link, const AnimatorMovementComponent& gait, NpcCombatStateComponent& combat) {
            Animator* animator = link.Animator.Get();
            if (!animator) return;
            animator->SetFloat("yInput", GaitShown(gait));
            animator->SetFloat("xInput", gait.CurrentSideLerp);
            // The animator decides this, not the entity: the flag follows its parameter in each
            // update.
            combat.IsShooting = animator->GetBool("IsAiming");
            // A factor of 0 counts as none, or the clips would freeze. With a stride rate of 1.5,
            // 0.5 gives 0.75 while aiming.
            const bool isSlowed = combat.IsShooting && combat.ReducationFactor != 0;
            animator->SetFloat("SpeedMultiplier", StrideRate(gait) * (isSlowed ? combat.ReducationFactor : 1));
        });
    }
};
SYSTEM(NpcAnimatorMovementSystem).In<MainThreadInitGroup>().After<NpcAnimatorGroundSystem>();

struct NpcAnimatorGroundSystem : System {
    Query<const AnimatorLink, AnimatorStateComponent, On<NpcTag, AnimatorFallingState>> falling_{Required};

    void OnUpdate() override {
        falling_.Each([](const AnimatorLink& link, AnimatorStateComponent& fall) {
            Animator* animator = link.Animator.Get();
            if (!animator) return;
            // IsFalling keeps the trigger from being set again in each update. A landing that has
            // already started waits for the next one.
            if (!fall.IsFalling) {
                fall.IsFalling = true;
                animator->SetTrigger("StartFalling");
                if (!fall.ShortFalling) animator->SetBool("Falling", true);
            } else if (fall.StartedLanding) {
                animator->SetBool("Falling", false);
            }
        });
    }
};
SYSTEM(NpcAnimatorGroundSystem).In<MainThreadInitGroup>();

}  // namespace city
