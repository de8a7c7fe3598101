#pragma once

#include "engine/scene/Component.h"
#include "game/civilians/states/Fear.h"
#include "game/civilians/states/Navigation.h"
#include "game/civilians/states/Reactions.h"

namespace engine {
class AudioClip;
class NavMeshAgent;
}  // namespace engine

namespace game {

class AIAnimationHandler;
class Pedestrian;

// What a civilian does: it strolls, or goes after somebody. Its PedestrianSystem ticks it in each step of physics.
class StateHandler final : public Component {
public:
    Ref<AudioClip> scream, lowScream;  // of women and of men, when they take fright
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
        FleeingState Fleeing;
    } States;
    BaseState* currentState = &States.InitialPathfinder;
    BaseState* currentAggressiveState = &States.PursueTarget;

    void HandleMovementStateMachine();
    bool HasValidTarget() const;
    void BeginRagdoll();  // it has died
    void StandStill();
    void Flee(const Vec3& danger, float reach);
    void PutHandsUp(const Vec3& threat);  // then it flees
    void CalmDown();
    bool IsAfraid() const { return currentState == &States.Fleeing; }

    Pedestrian& Self() const { return *self_; }
    Pedestrian* Leader() const;
    NavMeshAgent& Agent() const { return *agent_; }
    // Goes on by itself from there, even if it was stopped.
    void WalkTo(const Vec3& place);
    void Stop();
    void Play(const char* animation);
    void PlayIdle();
    void PlayArms(const char* animation);
    void Face(const Vec3& place, float seconds);

    void OnCreate() override;

private:
    void PushThrough(float seconds);
    void TakeFright();
    template <typename T>
    void Switch(bool isOn);

    Ref<Pedestrian> self_;
    Ref<NavMeshAgent> agent_;
    Ref<AIAnimationHandler> animation_;
    bool wasAggressive_ = false;  // in the last tick
    float secondsBlocked_ = 0, secondsToPush_ = 0;
    float strollingSpeed_ = 0;  // m/s, while it flees
};

}  // namespace game
