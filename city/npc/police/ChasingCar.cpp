/*
 * Steers a police car after the player and lets its crew fire on the way. Each frame the car
 * measures its distance to the player, checks whether it has lost the player or its crew, and then
 * runs its state machine. The states turn a navigation path into steering and throttle, and the
 * car may override these afterwards to back out, to queue behind another police car or to brake.
 * The state conditions read the stored distance, so it has to be measured first. The crew's
 * behaviour sits on the same object, gets its target through the car's Initialize, and decides
 * separately when to fire and how wide.
 */
#include "city/npc/ChasingCar.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/HybridEntity.h"
#include "city/ground/HousesInView.h"
#include "city/npc/Components.h"
#include "city/npc/FairFire.h"
#include "city/npc/Ramming.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <array>

namespace city {

COMPONENT(AiNpcCarBehaviour) {
    // Also the distance at which the aim clock starts: beyond it nearSince_ is renewed each frame,
    // so the crew has to take aim afresh after the player has got away.
    field("shootDistance", &AiNpcCarBehaviour::shootDistance).Range(0, 200).Unit("m");
    field("sweep", &AiNpcCarBehaviour::sweep)
        .Range(0, 90)
        .Unit("°")
        .Help("How far their fire goes past a target that has just stopped, to each side. Past a fast one it goes farther");
}
COMPONENT(ChasingCarBehaviour) {
    using T = ChasingCarBehaviour;
    field.Base<StateMachine>();
    field("rb", &T::rb);
    field("maxSteeringAngle", &T::maxSteeringAngle).Range(1, 90).Unit("°");
    field("minimumTargetVelocity", &T::minimumTargetVelocity)
        .Range(0, 100)
        .Unit("m/s")
        .Help("A slower player counts as standing");
    field("maxDistanceToTarget", &T::maxDistanceToTarget).Range(1, 2000).Unit("m").Help("Beyond it the car gives up");
    field("slowingMultiplier", &T::slowingMultiplier).Range(0, 5).Help("The share of full throttle with which it follows");
    field("sideChaseDistance", &T::sideChaseDistance).Range(0, 50).Unit("m").Help("Behind the player, at its flank");
    field("accelerationSpeedMultiplier", &T::accelerationSpeedMultiplier)
        .Range(0, 5)
        .Help("Of the throttle while nobody looks");
    // Farther than this the car chases. Nearer, a player slower than minimumTargetVelocity makes
    // it stop.
    field("minDistanceToChase", &T::minDistanceToChase).Range(0, 200).Unit("m");
    // Used for more than the change to following: within it the car counts as in contact, is not
    // taken for stuck, and doesn't creep up in a queue.
    field("maxDistanceToFollow", &T::maxDistanceToFollow).Range(0, 200).Unit("m");
    field("targetOffset", &T::targetOffset).Range(0, 50).Unit("m").Help("How far from the player it drives");
    field("calculateFollowAttemptTime", &T::calculateFollowAttemptTime)
        .Range(0, 60)
        .Unit("s")
        .Help("Until it tries a flank again");
}
COMPONENT(ChaseState) { field.Base<StateBase>(); }
COMPONENT(FollowState) { field.Base<StateBase>(); }
COMPONENT(StopChaseState) { field.Base<StateBase>(); }

// --- the crew ---

void AiNpcCarBehaviour::Initialize(IAIShotTargetProvider* shootTargetProvider, SceneCamera* mainCamera) {
    shootTargetProvider_ = shootTargetProvider;
    mainCamera_ = mainCamera;
}

// Grows from 0 to 1 over 12 seconds, and the shorter of two times decides: how long the player has
// not dodged, and how long he has been within range. With 20 seconds near but only 6 without
// dodging it is 0.5. Without a target provider it stays 0.
float AiNpcCarBehaviour::ShareOfAim() const {
    constexpr float SecondsToTakeAim = 12;
    const float near = static_cast<float>(GetStage().Time.Now().Elapsed - nearSince_);
    const float steady = shootTargetProvider_ ? shootTargetProvider_->SecondsWithoutDodging() : 0;
    return std::min(std::min(steady, near) / SecondsToTakeAim, 1.0f);
}

// A player on foot must see who fires at him. One who drives sees only what lies ahead, and hears the police behind him.
bool AiNpcCarBehaviour::CanShootAtTarget() const {
    if (!mainCamera_ || !shootTargetProvider_ || !shootTargetProvider_->HasTarget()) return false;
    const auto* chase = Owner().Get<ChasingCarBehaviour>();
    const int who = chase ? chase->ChaseIndex : 0;
    const double now = GetStage().Time.Now().Elapsed;
    // Comparing with exactly 1 works because ShareOfAim caps its result at 1. Before the aim is
    // complete, a crew fires at a driver only when its car has its turn, which ChaseIndex decides.
    const bool isFair = shootTargetProvider_->IsTargetInCar() ? ShareOfAim() == 1 || IsTurnOf(who, now)
                                                              : IsFairFire(mainCamera_->View(), Owner().Position(), now, who);
    return isFair && Distance(Owner().Position(), shootTargetProvider_->GetTarget()) < shootDistance;
}

// Turns the aim about the vertical by an angle that swings between plus and minus the spread. With
// a sweep of 10 and a player driving at 10 m/s the factor is max(1 + 10 / 5, 3) = 3, so the fire
// goes 30 degrees to each side at first, and 10.5 once the aim is complete.
Vec3 AiNpcCarBehaviour::ShotFrom(const CarSlot& seat, const Vec3& aim) const {
    constexpr double Pace = 3;  // radians a second, and a little more from seat to seat: they don't sweep in step
    constexpr float SpeedThatDoubles = 5, Widest = 45;  // m/s, degrees
    constexpr float Aimed = 0.35f, ForCar = 3;          // a car is wide, and would be hit by all that passes somebody on foot
    const double phase = GetStage().Time.Now().Elapsed * (Pace + 0.4 * seat.Index);
    const float speed = shootTargetProvider_ ? Length(shootTargetProvider_->TargetVelocity()) : 0;
    const float calm = Lerp(1.0f, Aimed, ShareOfAim());
    const float least = shootTargetProvider_ && shootTargetProvider_->IsTargetInCar() ? ForCar : 1;
    const float spread = std::min(sweep * calm * std::max(1 + speed / SpeedThatDoubles, least), Widest);
    return AngleAxis(spread * static_cast<float>(std::sin(phase)), Up) * aim;
}

void AiNpcCarBehaviour::OnFrame() {
    // With no one in the seats even the base class gets no frame, so nothing below has to deal
    // with an empty car.
    if (!CarSlots || CarSlots->TakenSeatsCount == 0) return;
    NpcCarBehaviour::OnFrame();
    if (!IsCombatState) return;
    const bool isNear = shootTargetProvider_ && Distance(Owner().Position(), shootTargetProvider_->GetTarget()) < shootDistance;
    // This has to come before CanShootAtTarget, which reads the clock through ShareOfAim.
    // Otherwise a player who comes back into range would meet a crew that has already taken aim.
    if (!isNear) nearSince_ = GetStage().Time.Now().Elapsed;
    ShootAt(CanShootAtTarget() ? shootTargetProvider_ : nullptr);
    ShowWhetherItFights(isNear);
}

// The tag stays on the car once added, and is only switched on or off, and only when the value
// changes. Being near is enough for it to be on, even while the crew holds its fire.
void AiNpcCarBehaviour::ShowWhetherItFights(bool isNear) const {
    const Entity car = EntityOf(Owner());
    if (!car) return;
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (!entities.Has<FiringCarTag>(car)) entities.Add<FiringCarTag>(car);
    if (entities.IsOn<FiringCarTag>(car) != isNear) entities.Switch<FiringCarTag>(car, isNear);
}

// --- the car ---

bool IsCarSeen(const Vec3& place) {
    constexpr float Radius = 4, Noticed = 120, RoofHeight = 1.4f;  // metres
    const std::optional<float> distance = SceneCamera::DistanceIfLookedAt(place, Radius);
    if (!distance || *distance > Noticed) return false;
    const SceneCamera& camera = *SceneCamera::Main(Stage::Current());
    const Vec3 eye = camera.View().Position, roof = place + Up * RoofHeight;
    const Vec3 aside = NormalizedSafe(Cross(Up, place - eye)) * Radius;
    return std::ranges::any_of(std::array{roof, roof + aside, roof - aside},
                               [&](const Vec3& part) { return !FindHouseInPicture(camera, eye, part); });
}

void ChasingCarBehaviour::Initialize(IAIShotTargetProvider* shootTargetProvider, SceneCamera* mainCamera, int index) {
    shootTargetProvider_ = shootTargetProvider;
    if (aiNpcCarBehaviour_) aiNpcCarBehaviour_->Initialize(shootTargetProvider, mainCamera);
    ChaseIndex = index;
    // A new chase starts as one that has not been near yet. OnDisable leaves this place alone, so
    // a car used again would otherwise give up at the shorter distance from the start.
    placeToFleeFrom_.reset();
}

void ChasingCarBehaviour::Reset() { rb = Owner().GetInChildren<RigidBody>(/*includeInactive=*/true); }

void ChasingCarBehaviour::OnCreate() {
    agent_ = Owner().Get<NavMeshAgent>();
    if (agent_) {
        // The agent only plans the way. The car is moved by its own physics, and the two would
        // pull it apart if the agent also wrote the position.
        agent_->updatePosition = agent_->updateRotation = false;
        // It leaves the road only after a player who has left it.
        agent_->SetAreaCost(NavArea::Pedestrians, 3);
        agent_->SetAreaCost(NavArea::Walkable, 3);
        // It stays off until the car has been put in its place: SetPositionAndRotation turns it
        // on, and FindMesh does if that has not happened.
        agent_->SetEnabled(false);
    }
    input_ = Owner().Get<IVehicleInput>();
    aiNpcCarBehaviour_ = Owner().Get<AiNpcCarBehaviour>();
    if (aiNpcCarBehaviour_) aiNpcCarBehaviour_->IsCombatState = true;
    if (auto* health = Owner().Get<HealthBehaviourBase>()) health->OnDeath.Add(this, [this](HealthBehaviourBase&) { Stop(); });
    DisableByDefault = false;
    StateMachine::OnCreate();
}

// A wreck drives no more, and its engine is silent.
void ChasingCarBehaviour::Stop() {
    FileAmongCars(/*hasCrew=*/false, /*velocity=*/Zero);
    SetEnabled(false);
    if (const Entity car = EntityOf(Owner())) DefaultWorldUtils::EntityManager().Switch<AliveTag>(car, false);
    if (input_) input_->SwitchEnabledState(false);
}

void ChasingCarBehaviour::OnEnable() {
    StateMachine::OnEnable();
    if (input_) input_->SwitchEnabledState(true);
    // All clocks start now. With a time left from an earlier use, HasLostTarget could find 25
    // seconds without contact in the very first frame.
    spawnTime_ = lastContactTime_ = lastMoveTime_ = GetStage().Time.Now().Elapsed;
    backsOutUntil_ = 0;
}

void ChasingCarBehaviour::OnDisable() {
    StateMachine::OnDisable();
    if (agent_) agent_->SetEnabled(false);
    outOfTargetRangeNotified_ = hasLostCrew_ = false;
    crew_ = 0;
    distanceToTarget_ = 0;
    // Only a car whose object has been switched off is gone. One that merely had this behaviour
    // disabled, as in Stop, still stands in the street.
    if (!Owner().IsActiveInHierarchy()) Gone();
}

// The body gets the same pose as the object, so that physics doesn't go on from the old place. The
// agent is turned on last, to look for the mesh where the car now stands.
void ChasingCarBehaviour::SetPositionAndRotation(const Vec3& position, const Quat& rotation) {
    Owner().SetPositionAndRotation(position, rotation);
    if (rb) {
        rb->SetPosition(position);
        rb->SetRotation(rotation);
    }
    if (agent_) agent_->SetEnabled(true);
}

// Turning the agent off and on makes it look for the mesh again. While that fails, OnFrame skips
// the states, and tries again in the next frame.
bool ChasingCarBehaviour::FindMesh() {
    if (agent_ && !agent_->IsOnNavMesh()) {
        agent_->SetEnabled(false);
        agent_->SetEnabled(true);
    }
    return agent_ && agent_->IsOnNavMesh();
}

// It is far behind, or stuck where nobody sees it: a player could search for long.
bool ChasingCarBehaviour::HasLostTarget() {
    constexpr double SecondsToComeNear = 3, SecondsOutOfSight = 25;
    constexpr float OnTheHeels = 30, ShareForWhoWasNear = 0.7f;  // metres
    const double now = GetStage().Time.Now().Elapsed;
    const bool isNear = distanceToTarget_ < maxDistanceToFollow;
    if (distanceToTarget_ < OnTheHeels) placeToFleeFrom_ = shootTargetProvider_->GetTarget();
    if (isNear || IsCarSeen(Owner().Position())) lastContactTime_ = now;
    // A car that has been near and falls behind gives up sooner than one that is still on its way.
    const float farthest = maxDistanceToTarget * (placeToFleeFrom_ ? ShareForWhoWasNear : 1);
    // The 3 seconds of grace hold only for the distance, for a car may start far away. Being out
    // of contact has its own, longer time.
    return now - lastContactTime_ > SecondsOutOfSight || (distanceToTarget_ > farthest && now - spawnTime_ > SecondsToComeNear);
}

// True once the car has given up and the player is more than 10 metres from where he was when it
// was last on his heels. A car that never came that near has not been shaken off.
bool ChasingCarBehaviour::IsShakenOff() const {
    constexpr float FarEnough = 10;  // metres
    return outOfTargetRangeNotified_ && placeToFleeFrom_ &&
           Distance(shootTargetProvider_->GetTarget(), *placeToFleeFrom_) > FarEnough;
}

void ChasingCarBehaviour::OnFrame() {
    FileAmongCars(/*hasCrew=*/!hasLostCrew_, rb ? rb->Velocity() : Zero);
    if (!shootTargetProvider_ || !shootTargetProvider_->HasTarget()) return Brake();
    // HasLostTarget, the state conditions, the queue and the backing out all read this value, so
    // it is set before any of them.
    distanceToTarget_ = Distance(Owner().Position(), shootTargetProvider_->GetTarget());
    // The exchange runs only if the target is lost, so OutOfTargetRange is called once until the
    // car is disabled. In later frames the car drives on as before.
    if (HasLostTarget() && !std::exchange(outOfTargetRangeNotified_, true)) {
        OutOfTargetRange(*this);
        return;
    }
    const CarSlots* seats = aiNpcCarBehaviour_ ? aiNpcCarBehaviour_->CarSlots.Get() : nullptr;
    const int crew = seats ? seats->TakenSeatsCount : 0;
    // The old count is compared with the new one: a car that has had no crew yet has lost none,
    // and CrewLost is called only in the frame in which the last seat empties.
    if (std::exchange(crew_, crew) > 0 && crew == 0) {
        hasLostCrew_ = true;
        CrewLost();
    }
    if (hasLostCrew_) return Brake();
    if (!FindMesh()) return;
    StateMachine::OnFrame();
    // From here on the input set by the state is corrected, so this has to follow the state
    // machine. A car that waits in a queue is not treated as stuck.
    const bool isInQueue = IsInQueue();
    if (input_ && !isInQueue && BacksOut()) {
        input_->Throttle = -1;
        input_->Steering = -input_->Steering;  // the nose swings to where it wants to go
    } else if (input_ && input_->Throttle > 0 && ((isInQueue && !MayCreepUp()) || MustBrake())) {
        Brake();
    }
}

// While the police drive it, the car is solid, and runs people over. Later the traffic gets round it, and a
// player can take it unless it is a wreck.
void ChasingCarBehaviour::FileAmongCars(bool hasCrew, const Vec3& velocity) {
    const Entity car = EntityOf(Owner());
    const auto* box = Owner().Get<BoxCollider>();
    if (!car || !box) return;
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    entities.Add(car, BoundsComponent{box->Size(), box->Center()});
    entities.Add(car, VelocityComponent{velocity});
    if (hasCrew) return entities.Add<CrewedCarTag>(car);
    entities.Remove<CrewedCarTag>(car);
    entities.Remove<HasDriverTag>(car);
    entities.Add<CarTag>(car);
    entities.Add(car, CarTypeComponent{CarType::Police});
}

void ChasingCarBehaviour::Brake() {
    constexpr float Rolling = 1;  // m/s: a slower car would go into reverse
    // At 8 m/s forward this gives full reverse throttle, at 0.5 m/s or when rolling backwards
    // none.
    if (input_) input_->Throttle = rb && Dot(rb->Velocity(), Owner().Forward()) > Rolling ? -1.0f : 0.0f;
}

bool ChasingCarBehaviour::MustBrake() const {
    const auto* box = Owner().Get<BoxCollider>();
    if (!rb || !box) return false;
    const MovingCar player{shootTargetProvider_->GetTarget(), shootTargetProvider_->TargetForward(),
                           shootTargetProvider_->TargetSize(), shootTargetProvider_->TargetVelocity()};
    return MustBrakeFor(player, {Owner().Position(), Owner().Forward(), box->Size(), rb->Velocity()});
}

// Whether another police car is in its way, and nearer to the player. A faster car sees it from farther away.
bool ChasingCarBehaviour::IsInQueue() const {
    constexpr float Braking = 6, Apart = 1;  // m/s², metres
    const auto room = [](float speed) { return Apart + speed * speed / (2 * Braking); };
    const auto* box = Owner().Get<BoxCollider>();
    if (!box || !rb) return false;
    const Vec3 half = box->Size() / 2.0f, forward = Owner().Forward();
    // The box has width but no height or length and starts at the car's middle, so half the length
    // is added here and taken off the measured distance below.
    const auto ahead = CastBox({.Box = {Owner().Position() + Up, {half.x, 0, 0}, Owner().Rotation()},
                                .Direction = forward,
                                .Length = half.z + room(Length(rb->Velocity())),
                                .Filter = {.Layers = Layers::MaskOf("Car"), .Triggers = false}});
    const auto* other = ahead ? ahead->Object->Get<ChasingCarBehaviour>() : nullptr;
    // A car that is disabled, has lost its crew or is farther from the player doesn't hold this
    // one up.
    if (!other || !other->IsActiveAndEnabled() || other->hasLostCrew_ || other->distanceToTarget_ > distanceToTarget_)
        return false;
    const float closing = std::max(Dot(rb->Velocity() - other->rb->Velocity(), forward), 0.0f);
    return ahead->Distance - half.z < room(closing);
}

// In a queue it only nudges the one ahead, and no further than until it can shoot: it would push that car into the player.
bool ChasingCarBehaviour::MayCreepUp() const {
    constexpr float Creeping = 0.3f, Within = 0.7f;  // m/s; metres: the other one may still shove it back a little
    return Length(rb->Velocity()) < Creeping && distanceToTarget_ > maxDistanceToFollow - Within;
}

// An agent's way leads round cars only once they have stood for a while.
bool ChasingCarBehaviour::BacksOut() {
    constexpr float Standing = 0.5f;
    constexpr double SecondsUntilStuck = 1.5, SecondsBackwards = 1.2;
    const double now = GetStage().Time.Now().Elapsed;
    if (now < backsOutUntil_) return true;
    const bool pushes = gasInput_ > 0 && rb && Length(rb->Velocity()) < Standing && distanceToTarget_ > maxDistanceToFollow;
    // The second condition restarts the clock after a spell backwards. Stuck since second 10, the
    // car reverses from 11.5 to 12.7; without it, second 10 would still count at 12.7 and it would
    // reverse again at once.
    if (!pushes || lastMoveTime_ < backsOutUntil_) lastMoveTime_ = now;
    if (now - lastMoveTime_ > SecondsUntilStuck) backsOutUntil_ = now + SecondsBackwards;
    return now < backsOutUntil_;
}

// The point lies on the car's own side of the player, so the way there doesn't lead through him.
// With the car 40 metres north and targetOffset 5, it is 5 metres north of the player.
Vec3 ChasingCarBehaviour::NearTarget() const {
    const Vec3 target = shootTargetProvider_->GetTarget();
    return target + Normalized(Flat(Owner().Position() - target)) * targetOffset;
}

// Only steers; the throttle is up to the caller. The angle is measured on the ground from the
// car's nose to the next corner of the path, with a sign for the side. Off the mesh it returns
// false and leaves the steering as it was.
bool ChasingCarBehaviour::DriveTo(const Vec3& destination) {
    if (!agent_ || !agent_->IsOnNavMesh()) return false;
    agent_->SetDestination(destination);
    const Vec3 way = Flat(agent_->SteeringTarget() - Owner().Position()), forward = Flat(Owner().Forward());
    const float side = Cross(forward, way).y, ahead = Dot(forward, way);
    SetDesiredSteeringAngle(way == Zero ? 0 : std::atan2(side, ahead) * RadiansToDegrees);
    return true;
}

bool ChasingCarBehaviour::IsWayPartial() const { return agent_ && agent_->PathStatus() == NavPathStatus::Partial; }

void ChasingCarBehaviour::SetGasInput(int gas) {
    gasInput_ = gas;
    RefreshThrottle();
}

void ChasingCarBehaviour::SetSpeedLimit(float multiplier) {
    speedLimitMultiplier_ = multiplier;
    RefreshThrottle();
}

// Gas gives the direction, the limit its strength, and either may be set first. The limit outlasts
// a change of state: StopChaseState sets none, so after following at 0.5 it reverses at 0.5.
void ChasingCarBehaviour::RefreshThrottle() {
    if (input_) input_->Throttle = speedLimitMultiplier_ * static_cast<float>(gasInput_);
}

void ChasingCarBehaviour::SetDesiredSteeringAngle(float degrees) {
    // With maxSteeringAngle at 30, a bend of 15 degrees gives half lock, and all from 30 up gives
    // full lock.
    if (input_) input_->Steering = std::clamp(degrees / maxSteeringAngle, -1.0f, 1.0f);
}

// --- how it drives ---

ChasingCarBehaviour& ChasingCarState::Car() const { return *Ref(Owner().GetInParents<ChasingCarBehaviour>()); }

void ChaseState::Tick() {
    constexpr float AheadOfCar = 2;
    ChasingCarBehaviour& car = Car();
    if (!car.DriveTo(car.NearTarget())) return;
    car.SetGasInput(1);
    const Vec3 position = car.Owner().Position();
    const Vec3 ahead = position + Normalized(Flat(car.Target().GetTarget() - position)) * AheadOfCar;
    // The place tested is 2 metres ahead towards the player, so the car drops its hidden pace just
    // before it comes into view.
    car.SetSpeedLimit(IsCarSeen(ahead) ? 1 : car.accelerationSpeedMultiplier);
}

void FollowState::EnterState() {
    ChasingCarState::EnterState();
    // The time of the next attempt is kept, so leaving this state and coming back doesn't cut
    // short the wait after a flank that couldn't be reached.
    isSideChasing_ = false;
}

void FollowState::Tick() {
    ChasingCarBehaviour& car = Car();
    const double now = GetStage().Time.Now().Elapsed;
    car.SetGasInput(1);
    if (now > nextAttemptTime_) isSideChasing_ = true;
    Vec3 destination = car.NearTarget();
    if (car.CanSideChasing && isSideChasing_) {
        const Vec3 forward = car.Target().TargetForward();
        const float side = car.ChaseIndex == 0 ? -1.0f : 1.0f;
        // The first car takes the left flank, the others the right. For a player at the origin
        // facing +z, with sideChaseDistance 6 and targetOffset 4, that is (-4, 0, -6) or (4, 0,
        // -6).
        destination = car.Target().GetTarget() - forward * car.sideChaseDistance + Cross(side * Up, forward) * car.targetOffset;
    }
    car.DriveTo(destination);
    // A partial path means that the flank can't be reached, for instance beside a wall. From the
    // next frame the car heads for NearTarget, until calculateFollowAttemptTime has passed.
    if (isSideChasing_ && car.IsWayPartial()) {
        isSideChasing_ = false;
        nextAttemptTime_ = now + car.calculateFollowAttemptTime;
    }
    car.SetSpeedLimit(car.slowingMultiplier);
}

// Not bumper to bumper: a player hemmed in against a house could neither drive off nor get out.
void StopChaseState::Tick() {
    constexpr float RoomToTurn = 1;  // metres less than where it stopped
    ChasingCarBehaviour& car = Car();
    const Vec3 way = car.Target().GetTarget() - car.Owner().Position();
    // With the player in front it backs away, with him behind it pulls forward, in both cases with
    // straight wheels.
    const int away = Dot(car.Owner().Forward(), way) > 0 ? -1 : 1;
    car.SetDesiredSteeringAngle(0);
    // With minDistanceToChase at 12, a car that stopped just inside 12 metres stands still, and
    // moves off only when the player is nearer than 11. Without that metre it would start to move
    // as soon as it had stopped.
    car.SetGasInput(car.DistanceToTarget() < car.minDistanceToChase - RoomToTurn ? away : 0);
}

// --- when it drives otherwise ---

class ChaseTransition : public ChasingCarCondition {
    // If maxDistanceToFollow is the smaller one, neither this nor StartFollowTransition holds
    // between the two distances, which keeps a car from flitting between chasing and following.
    bool Holds(const ChasingCarBehaviour& car) const override { return car.DistanceToTarget() > car.minDistanceToChase; }
};
class StartFollowTransition : public ChasingCarCondition {
    bool Holds(const ChasingCarBehaviour& car) const override { return car.DistanceToTarget() < car.maxDistanceToFollow; }
};
class StopCarTransition : public ChasingCarCondition {
    bool Holds(const ChasingCarBehaviour& car) const override {
        // Both are needed: a slow player far away is still chased, and a fast one close by is
        // followed.
        return Length(car.Target().TargetVelocity()) < car.minimumTargetVelocity &&
               car.DistanceToTarget() < car.minDistanceToChase;
    }
};
COMPONENT(ChaseTransition) {}
COMPONENT(StartFollowTransition) {}
COMPONENT(StopCarTransition) {}

// Passes the answer of Holds on as a state result. A condition with no chasing car above it fails,
// so it triggers no change.
void ChasingCarCondition::Tick() {
    const auto* car = Owner().GetInParents<ChasingCarBehaviour>();
    StateResult = car && Holds(*car) ? StateResult::Success : StateResult::Fail;
}

}  // namespace city
