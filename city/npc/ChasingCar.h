#pragma once

#include "city/npc/CarSlots.h"
#include "city/npc/Controls.h"
#include "city/utility/StateMachine.h"

namespace engine {
class NavMeshAgent;
class RigidBody;
class SceneCamera;
}  // namespace engine

namespace city {

struct IVehicleInput;

// Also knows how its target moves.
struct IAIShotTargetProvider : ShootTargetProviderBase {
    virtual Vec3 TargetForward() const = 0;
    virtual Vec3 TargetVelocity() const = 0;
    virtual float SecondsWithoutDodging() const = 0;  // it stands, or goes straight on at the same pace
    virtual bool IsTargetInCar() const = 0;
    virtual Vec3 TargetSize() const = 0;

protected:
    ~IAIShotTargetProvider() = default;
};

// Officers shoot from their car while it is near: at somebody on foot as is fair (IsFairFire), and at a car in turns. Their
// fire sweeps over the target: the faster that is, the wider. At one that doesn't dodge they take aim, and then all fire at
// once.
class AiNpcCarBehaviour : public NpcCarBehaviour {
public:
    float shootDistance = 10;
    float sweep = 9;  // degrees to each side, past a target that has just stopped
    bool IsCombatState = false;

    void Initialize(IAIShotTargetProvider* shootTargetProvider, SceneCamera* mainCamera);
    void OnFrame() override;

private:
    Vec3 ShotFrom(const CarSlot& seat, const Vec3& aim) const override;
    float ShareOfAim() const;  // that they have taken: 0 to 1
    bool CanShootAtTarget() const;
    void ShowWhetherItFights(bool isNear) const;  // to whoever fires back

    IAIShotTargetProvider* shootTargetProvider_ = nullptr;
    Ref<SceneCamera> mainCamera_;
    double nearSince_ = 0;  // it has been within shootDistance of the target from then on
};

// Whether the player sees a car there: not round a corner, nor very far down the street.
bool IsCarSeen(const Vec3& place);

// A police car that hunts the player. An agent plans its way and a state says how it drives: see ChaseState and its like.
class ChasingCarBehaviour : public StateMachine {
public:
    Ref<RigidBody> rb;
    float maxSteeringAngle = 40;
    float minimumTargetVelocity = 1;  // a slower player counts as standing
    float maxDistanceToTarget = 35;   // beyond it gives up
    float slowingMultiplier = 0.4f;
    float sideChaseDistance = 4;
    float accelerationSpeedMultiplier = 1.5f;
    float minDistanceToChase = 6;
    float maxDistanceToFollow = 10;
    float targetOffset = 4;
    float calculateFollowAttemptTime = 3;

    int ChaseIndex = 0;           // its place in the chase
    bool CanSideChasing = false;  // it is not alone
    Event<ChasingCarBehaviour&> OutOfTargetRange;
    Event<> CrewLost;
    Event<> Gone;  // back to its pool, as when the player has taken it

    void Initialize(IAIShotTargetProvider* shootTargetProvider, SceneCamera* mainCamera, int index);
    void SetPositionAndRotation(const Vec3& position, const Quat& rotation);

    IAIShotTargetProvider& Target() const { return *shootTargetProvider_; }
    float DistanceToTarget() const { return distanceToTarget_; }
    bool IsShakenOff() const;                          // it gave up since the player got away, not since it was stuck
    bool HasLostCrew() const { return hasLostCrew_; }  // all who shot from it are dead, so it stands
    // Steers along the agent's way to a point beside the player. False while the agent is off the mesh.
    bool DriveTo(const Vec3& destination);
    Vec3 NearTarget() const;  // the point beside the player on the car's own side
    bool IsWayPartial() const;
    void SetGasInput(int gas);
    void SetSpeedLimit(float multiplier);
    void SetDesiredSteeringAngle(float degrees);

    void Reset();  // finds its body
    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;

private:
    bool FindMesh();
    void RefreshThrottle();
    bool BacksOut();  // of standing traffic
    bool MustBrake() const;
    bool IsInQueue() const;
    bool MayCreepUp() const;
    void Brake();
    void Stop();
    void FileAmongCars(bool hasCrew, const Vec3& velocity);
    bool HasLostTarget();

    IAIShotTargetProvider* shootTargetProvider_ = nullptr;
    Ref<IVehicleInput> input_;
    Ref<AiNpcCarBehaviour> aiNpcCarBehaviour_;
    Ref<NavMeshAgent> agent_;
    float speedLimitMultiplier_ = 1;
    int gasInput_ = 0;
    double spawnTime_ = 0, lastContactTime_ = 0;
    std::optional<Vec3> placeToFleeFrom_;  // where the player was when it was last at his heels
    double lastMoveTime_ = 0, backsOutUntil_ = 0;
    float distanceToTarget_ = 0;
    bool outOfTargetRangeNotified_ = false;
    int crew_ = 0;  // in the last frame
    bool hasLostCrew_ = false;
};

class ChasingCarState : public StateBase {
protected:
    ChasingCarBehaviour& Car() const;
};
// At full speed, and faster while nobody looks.
class ChaseState : public ChasingCarState {
public:
    void Tick() override;
};
// Behind the player; with others also at its sides.
class FollowState : public ChasingCarState {
public:
    void EnterState() override;
    void Tick() override;

private:
    bool isSideChasing_ = false;
    double nextAttemptTime_ = 0;
};
class StopChaseState : public ChasingCarState {
public:
    void Tick() override;
};

// Looks at the car above it.
class ChasingCarCondition : public TransitionCondition {
public:
    void Tick() final;

protected:
    virtual bool Holds(const ChasingCarBehaviour& car) const = 0;
};

}  // namespace city
