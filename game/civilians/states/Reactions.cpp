#include "game/civilians/states/Reactions.h"

#include "engine/base/Random.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/SceneObject.h"
#include "game/civilians/Pedestrian.h"
#include "game/civilians/StateHandler.h"

namespace game {

namespace {

float WayToTarget(const StateHandler& civilian) {
    return Distance(civilian.currentTarget->Owner().Position(), civilian.Owner().Position());
}

void Strike(StateHandler& civilian) {
    civilian.Play("Attack");
    Pedestrian& target = *civilian.currentTarget;
    target.LoseHealth(SharedRandom().NextInt(5, 30));
    if (target.IsAlive()) return;
    civilian.currentTarget = {};
    civilian.States.Walking.startedWalking = false;
}

}  // namespace

BaseState& PursueTargetState::Tick(StateHandler& civilian, float) {
    constexpr float AttackRange = 2, NewPlan = 0.3f;  // metres that the target has moved
    if (!civilian.HasValidTarget()) {
        civilian.currentTarget = {};
        return civilian.Self().IsLeader() ? static_cast<BaseState&>(civilian.States.InitialPathfinder)
                                          : civilian.States.Following;
    }
    const Vec3 target = civilian.currentTarget->Owner().Position();
    const std::optional<Vec3> before = civilian.Agent().Destination();
    civilian.WalkTo(before && Distance(*before, target) < NewPlan ? *before : target);
    if (WayToTarget(civilian) <= AttackRange) return civilian.States.AttackStance;
    civilian.Play(WalkingStyleOf(civilian.Self()));
    return *this;
}

BaseState& AttackStanceState::Tick(StateHandler& civilian, float seconds) {
    constexpr float Reach = 1, WindUpTime = 1;
    if (!civilian.HasValidTarget()) {
        civilian.currentTarget = {};
        civilian.States.Walking.startedWalking = false;
        return civilian.States.PursueTarget;
    }
    if (WayToTarget(civilian) > Reach) return civilian.States.PursueTarget;
    civilian.Stop();
    civilian.Face(civilian.currentTarget->Owner().Position(), seconds);
    currentWindUpTime_ += seconds;
    if (currentWindUpTime_ < WindUpTime) return *this;
    currentWindUpTime_ = 0;
    return civilian.States.Attack;
}

BaseState& AttackState::Tick(StateHandler& civilian, float seconds) {
    constexpr float Cooldown = 1.5f;
    if (!civilian.HasValidTarget()) {
        civilian.currentTarget = {};
        return civilian.States.AttackStance;
    }
    civilian.Face(civilian.currentTarget->Owner().Position(), seconds);
    if (currentCooldownTime_ > 0) {
        currentCooldownTime_ -= seconds;
        return *this;
    }
    Strike(civilian);
    currentCooldownTime_ = Cooldown;
    return civilian.States.AttackStance;
}

}  // namespace game
