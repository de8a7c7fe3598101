#include "game/bots/PlayerAI.h"

#include "engine/animation/Animator.h"
#include "engine/base/Damping.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/navigation/NavObstacle.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/NetworkTransform.h"
#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"
#include "game/combat/Health.h"
#include "game/combat/ManageTPController.h"
#include "game/fright/Alarm.h"
#include "game/items/PlayerInventoryModule.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(PlayerAI) {
    field("weaponCheckSphere", &PlayerAI::weaponCheckSphere).Range(0, 100).Unit("m").Help("In which it sees weapons");
}
NETWORKED(PlayerAI, "PlayerAI") {
    net.Variable(&PlayerAI::isStopped);
    net.Variable(&PlayerAI::isSetAsAi);
    net.Variable(&PlayerAI::HasHandsUp);
    net.Variable(&PlayerAI::isfearful);
    net.Variable(&PlayerAI::isfearfulWalking);
}

namespace {

constexpr float SecondsOfHandsUp = 3.14f, SecondsOfFear = 30, SecondsOfCare = 5;

double Now() { return Stage::Current().Time.Now().Elapsed; }

bool IsArmed(const SceneObject& player) {
    const auto* things = player.Get<PlayerInventoryModule>();
    const PlayerInteraction* ride = player.Get<PlayerInteraction>();
    const bool hasHandsFree = !ride || !ride->IsInVehicle();
    return hasHandsFree && things && !things->slots.empty() &&
           things->slots[PlayerInventoryModule::WeaponSlot].Holds<WeaponItemSO>();
}

bool IsAiming(const SceneObject& player) {
    const ManageTPController* manager = player.Get<ManageTPController>();
    return manager && manager->aimValue == 1;
}

}  // namespace

// Orders

void PlayerAI::OnStart() {
    const NetPlayer* player = Owner().Get<NetPlayer>();
    if (player && !player->IsBot()) SetEnabled(false);
}

void PlayerAI::SetAsBot() {
    isSetAsAi = true;
    if (NetworkTransform* motion = Owner().Get<NetworkTransform>()) motion->clientAuthority = false;
    if (const std::vector<NavMeshSurface*> grounds = Place()->FindAll<NavMeshSurface>(); !grounds.empty())
        ground_ = *grounds.front();
    if (Health* health = Owner().Get<Health>()) {
        health->OnHurt.Add(this, [this] { Scare(); });
        health->OnDied.Add(this, [this] {
            isStopped = true;
            HasHandsUp = isfearful = isfearfulWalking = false;
            if (NavMeshAgent* agent = Owner().Get<NavMeshAgent>()) agent->SetEnabled(false);
        });
    }
    Alarm::OnRaised->Add(this, [this](const Alarm& alarm) {
        if (!alarm.Reaches(Owner())) return;
        if (flight_.Notice(alarm.Danger, alarm.Reach)) wayOut_.reset();
        Scare();
    });
}

void PlayerAI::SetWaypoint(SceneObject& waypoint) {
    if (vehicle_ || hides_) return;
    target_ = waypoint;
    isStopped = false;
}

void PlayerAI::GetInTheVehicle(VehicleSync& vehicle) {
    if (vehicle.seats.empty()) return;
    vehicle_ = vehicle;
    hides_ = false;
    target_ = vehicle.seats.front().EnterPoint;
    isStopped = false;
}

// What it sees and hears

void PlayerAI::LookForWeapons() {
    const NetPlayer* self = Owner().Get<NetPlayer>();
    if (isfearful || HasHandsUp || !self || !self->instance) return;
    for (const auto& [id, player] : self->instance->players) {
        if (!player || player->IsDead()) continue;
        const SceneObject& other = player->Owner();
        if (Distance(other.Position(), Owner().Position()) >= weaponCheckSphere) continue;
        if (IsAiming(other)) return RaiseHands(other);
        if (isfearfulWalking || IsRiding() || !IsArmed(other)) continue;
        isfearfulWalking = true;
        carelessAt_ = Now() + SecondsOfCare;
    }
}

void PlayerAI::RaiseHands(const SceneObject& threat) {
    HasHandsUp = true;
    isfearful = !IsRiding();
    handsDownAt_ = Now() + SecondsOfHandsUp;
    threat_ = threat;
    flight_.Notice(threat.Position(), weaponCheckSphere);
}

void PlayerAI::Scare() {
    if (isServer() && !HasHandsUp && !isfearful) Flee();
}

// On foot it runs away, and to where it was going once it is calm. A driver gets out first.
void PlayerAI::Flee() {
    isfearful = true;
    calmAt_ = Now() + SecondsOfFear;
    wantsOut_ = IsRiding();
}

void PlayerAI::CalmDown() {
    if (HasHandsUp && Now() >= handsDownAt_) {
        HasHandsUp = false;
        Flee();
    }
    if (isfearful && !HasHandsUp && Now() >= calmAt_) isfearful = false, flight_.Forget();
    if (isfearfulWalking && Now() >= carelessAt_) isfearfulWalking = false;
}

// What it does

bool PlayerAI::IsRiding() const {
    const PlayerInteraction* ride = Owner().Get<PlayerInteraction>();
    return ride && ride->IsInVehicle();
}

void PlayerAI::OnFrame() {
    if (isClient()) ShowMood();
    const Health* health = Owner().Get<Health>();
    if (!isServer() || !ground_ || !ground_->IsBuilt() || (health && health->isDeath)) return;
    LookForWeapons();
    CalmDown();
    Ride();
    if (!wasRiding_) Walk();
}

// However it has lost its seat, it runs to the place to hide.
void PlayerAI::Ride() {
    const bool isRiding = IsRiding();
    // Its own obstacle would be in its way. Whoever gets out of a car has it on again.
    if (NavMeshObstacle* obstacle = Owner().Get<NavMeshObstacle>()) obstacle->SetEnabled(false);
    if (NavMeshAgent* agent = Owner().Get<NavMeshAgent>()) agent->SetEnabled(!isRiding);
    if (std::exchange(wasRiding_, isRiding) && !isRiding) {
        vehicle_ = nullptr;
        target_ = Place()->FindWithTag("BOTWAYPOINT");
        hides_ = true;
        Flee();
    }
    PlayerInteraction* self = Owner().Get<PlayerInteraction>();
    if (isRiding && wantsOut_ && self->MyVehicle()) self->MyVehicle()->RequestExiting(*self);
}

std::optional<Vec3> PlayerAI::WayOut() {
    constexpr float There = 2;              // metres
    constexpr double PauseInACorner = 1.5;  // s
    if (!isfearful || vehicle_ || hides_) {
        wayOut_.reset();
    } else if (!wayOut_ || (Now() >= looksAgainAt_ && Distance(*wayOut_, Owner().Position()) < There)) {
        wayOut_ = flight_.FindWayOut(Owner());
        looksAgainAt_ = Now() + PauseInACorner;
    }
    return wayOut_;
}

void PlayerAI::Walk() {
    constexpr float WalkingSpeed = 2, RunningSpeed = 6;
    NavMeshAgent* agent = Owner().Get<NavMeshAgent>();
    if (!agent) return;
    agent->IsStopped = isStopped || HasHandsUp || !target_;
    if (HasHandsUp && threat_) Face(*threat_);
    if (agent->IsStopped) return;
    agent->speed = isfearful || vehicle_ ? RunningSpeed : WalkingSpeed;
    // Each new destination takes a new plan, so a car that drives away gets one for a tenth of the way.
    const Vec3 place = WayOut().value_or(target_->Position());
    const float distance = Distance(place, Owner().Position());
    if (const auto planned = agent->Destination(); !planned || Distance(*planned, place) > distance / 10)
        agent->SetDestination(place);
    // Others may stand there.
    constexpr float There = 0.3f, Near = 2, Standing = 0.1f;
    if (distance < There || (distance < Near && Length(agent->Velocity()) < Standing)) Arrive();
}

void PlayerAI::Arrive() {
    PlayerInteraction* self = Owner().Get<PlayerInteraction>();
    if (vehicle_ && self) vehicle_->RequestEntering(0, *self);
    else if (hides_) isStopped = true;
}

void PlayerAI::Face(const SceneObject& threat) {
    constexpr float SecondsOfTurn = 0.8f;
    const Vec3 way = Flat(threat.Position() - Owner().Position());
    const float share = DampedShare(SecondsOfTurn, GetStage().Time.Now().Delta);
    if (way != Zero) Owner().SetRotation(Slerp(Owner().Rotation(), LookRotation(way), share));
}

// The legs follow from its motion; fear shows in its arms.
void PlayerAI::ShowMood() {
    constexpr int ArmsLayer = 2;
    const bool runs = !isStopped && !IsRiding();
    const std::string_view mood = HasHandsUp                 ? "HandsUp"
                                  : runs && isfearful        ? "FearfulRunning"
                                  : runs && isfearfulWalking ? "FearfulWalk"
                                                             : "Free";
    Animator* animator = Owner().Get<Animator>();
    if (!animator || std::exchange(mood_, mood) == mood) return;
    animator->SetLayerWeight(ArmsLayer, 1);
    animator->Play(mood, {.Layer = ArmsLayer, .Fade = 0.25f});
}

}  // namespace game
