#pragma once

#include "engine/scene/Component.h"
#include "game/civilians/states/Navigation.h"
#include "game/civilians/states/Reactions.h"

namespace engine {
class NavMeshAgent;
}

namespace game {

class AIAnimationHandler;
class Pedestrian;

// What a civilian does: it strolls, or goes after somebody. Its PedestrianSystem ticks it in each step of physics.
class StateHandler final : public Component {
public:
    Ref<Pedestrian> currentTarget;
    Ref<WaypointLogger> currentPathPoint;   // to which it walks
    Ref<WaypointLogger> previousPathPoint;  // at which it was last

    struct {
        InitialPathfinderState InitialPathfinder;
        PathfinderState Pathfinder;
        WalkingState Walking;
        WaitingState Waiting;
        FollowingState Following;
        FollowerWaitingState FollowerWaiting;
        PursueTargetState PursueTarget;
        AttackStanceState AttackStance;
        AttackState Attack;
    } States;
    BaseState* currentState = &States.InitialPathfinder;
    BaseState* currentAggressiveState = &States.PursueTarget;

    void HandleMovementStateMachine();
    bool HasValidTarget() const;
    void BeginRagdoll();  // it has died
    void StandStill();

    Pedestrian& Self() const { return *self_; }
    Pedestrian* Leader() const;
    NavMeshAgent& Agent() const { return *agent_; }
    // Goes on by itself from there, even if it was stopped.
    void WalkTo(const Vec3& place);
    void Stop();
    void Play(const char* animation);
    void PlayIdle();

    void OnCreate() override;

private:
    void PushThrough(float seconds);

    Ref<Pedestrian> self_;
    Ref<NavMeshAgent> agent_;
    Ref<AIAnimationHandler> animation_;
    bool wasAggressive_ = false;  // in the last tick
    float secondsBlocked_ = 0, secondsToPush_ = 0;
};

}  // namespace game
