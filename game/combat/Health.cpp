/*
 * Keeps a character's health, death, respawn and falls from vehicles in step on all peers. The
 * server decides: TakeDamage lowers the health or leads to Die, which starts the timer for the
 * respawn or the removal. Synced variables and calls carry this to the clients, where SetFallen
 * switches between walking and lying limp and ShowFall gives the push. Falls from vehicles run
 * beside this, from CmdFallFromVehicle through Fall to StandUp, and give way to death.
 */
#include "game/combat/Health.h"

#include "engine/animation/Animator.h"
#include "engine/net/Network.h"
#include "engine/net/NetworkTransform.h"
#include "engine/net/Networked.h"
#include "engine/people/Fallen.h"
#include "engine/people/Person.h"
#include "engine/physics/RigidBody.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/combat/CouldHit.h"
#include "game/combat/DeathScreen.h"
#include "game/combat/HealthBar.h"
#include "game/fright/Alarm.h"
#include "game/rig/HitArcs.h"
#include "game/rig/ThirdPersonController.h"
#include "game/world/Instance.h"
#include "game/world/Leftovers.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(Health) {
    field("healthbar", &Health::healthbar);
    field("deathCanvasPrefab", &Health::deathCanvasPrefab).Help("A template with a DeathScreen");
    field("droppedMoneyPrefab", &Health::droppedMoneyPrefab).Help("What lies beside whoever has died");
    field("parachute", &Health::parachute).Help("Shown while it falls from an aircraft");
}
NETWORKED(Health, "Health") {
    net.Variable(&Health::currentHealth, &Health::OnChangeHealth);
    // RpcFallingDown may have laid him down already, and then SetFallen does nothing here. The
    // push still has to come from ShowFall, since that call brings none.
    net.Variable(&Health::isDeath, [](Health& health, bool, bool isDead) {
        health.SetFallen(isDead);
        health.ShowFall();
    });
    net.Variable(&Health::waitingForFallDamage);
    // Throws whoever is tumbling out of a vehicle. The push of a death is left to ShowFall.
    net.Variable(&Health::fall, [](Health& health, const Throw&, const Throw& now) {
        if (health.isFallingFromCar) ThrowLimp(health.Owner(), now);
    });
    net.Command<&Health::CmdFallFromVehicle>();
    net.Command<&Health::CmdGetUp>();
    net.Command<&Health::CmdReleaseParachute>();
    net.Call<&Health::RpcFallingDown>();
    net.Call<&Health::RpcNPCDie>();
    net.Call<&Health::RpcShowDeathScreen>();
    net.Call<&Health::RpcDeathConfirmation>();
    net.Call<&Health::RpcLeaveBody>();
    net.Call<&Health::RpcRespawn>();
    net.Call<&Health::RpcReleaseParachute>();
    net.Call<&Health::RpcFallFromVehicle>();
    net.Call<&Health::RpcGetUp>();
    net.CallToOne<&Health::TargetHurtBy>();
}

namespace {

constexpr float SecondsOfDeath = 7.3f, SecondsOfDeadBots = 30;

// A character without a NetPlayer counts as a bot too, so it is removed after its death and not
// respawned.
bool IsBot(const Health& health) {
    const NetPlayer* player = health.Owner().Get<NetPlayer>();
    return !player || player->IsBot();
}

template <typename T>
void Switch(const SceneObject& object, bool isOn) {
    if (T* component = object.Get<T>()) component->SetEnabled(isOn);
}

}  // namespace

void Health::OnStartLocalPlayer() {
    *localPlayer = this;
    if (healthbar) Destroy(&healthbar->Owner());
}

void Health::OnStart() {
    if (healthbar) healthbar->Show(currentHealth);
    if (!hasFallen_) return;
    SetLimp(true);  // for whoever comes later, it was animated only now
    // A push that came before the body went limp is forgotten, so that ShowFall gives it again.
    isThrown_ = false;
    ShowFall();
}

bool Health::BelongsTo(const std::string& username) const {
    const NetPlayer* player = Owner().Get<NetPlayer>();
    return player && !player->IsBot() && player->username == username;
}

// Harm

bool Health::CanBeShot() const {
    // The building ground protects those on foot; whoever sits in a car there can be shot.
    const Situation* now = Owner().Get<Situation>();
    return CanBeHarmed() && !(now && now->inPropertyArea && !now->inCar);
}

void Health::TakeDamage(int32_t amount, AttackType kind, const std::string& attacker) {
    // Taken out even if the harm is refused below, or an old throw would shape some later death.
    const std::optional<Throw> how = std::exchange(nextFall_, {});
    // Everything but cars and planes counts as a shot here, explosions included, and so heeds
    // CanBeShot.
    const bool isShot = kind != AttackType::Car && kind != AttackType::Plane;
    if (!isServer() || isDeath || amount <= 0 || (isShot && !CanBeShot())) return;
    // A hit of 30 on a health of 30 kills, so 0 is never stored. Without a prepared throw he falls
    // backwards.
    if (amount >= currentHealth) {
        fall = how.value_or(Throw::ByShot(-Owner().Forward()));
        return Die(kind, attacker);
    }
    currentHealth -= amount;
    if (attacker != Nobody) Send<&Health::TargetHurtBy>(attacker);
    if (!isClient()) OnHurt();  // elsewhere the changed value tells it
}

void Health::OnChangeHealth(int32_t old, int32_t now) {
    if (healthbar) healthbar->Show(now);
    // The refill at death, say from 20 to 100, comes through here as well and must not look like a
    // hit.
    if (now >= old || !isClient()) return;
    if (Animator* animator = Owner().Get<Animator>()) animator->SetTrigger("Hit");
    OnHurt();
}

void Health::TargetHurtBy(const std::string& attackerName) {
    HitArcs* arcs = GetStage().FindFirst<HitArcs>();
    for (const NetPlayer* player : GetStage().FindAll<NetPlayer>())
        if (arcs && *player->username == attackerName) arcs->Show(Owner(), player->Owner());
}

void Health::Die(AttackType kind, const std::string& attacker) {
    // Refilled at death already, not at the respawn. Until then isDeath keeps all harm away.
    currentHealth = maxHealth;
    isDeath = true;
    // A landing that is still awaited must not kill him again after the respawn.
    waitingForFallDamage = false;
    Send<&Health::RpcFallingDown>();
    if (droppedMoneyPrefab)
        Leftovers::Add(Make(*droppedMoneyPrefab, GroundBeside(Owner(), Forward * 2.0f), Owner().Rotation()), *this);
    if (IsBot(*this)) {
        Send<&Health::RpcNPCDie>();
        // The body is left behind first, as it would vanish together with the object.
        CallLater(*this, SecondsOfDeadBots, [this] {
            LeaveBodyEverywhere();
            NetworkServer::Destroy(&Owner());
        });
    } else {
        // Who lies there can't creep away.
        if (NetworkTransform* motion = Owner().Get<NetworkTransform>()) motion->clientAuthority = false;
        Send<&Health::RpcShowDeathScreen>(attacker);
        Send<&Health::RpcDeathConfirmation>(attacker, kind);
        CallLater(*this, SecondsOfDeath, [this] { Respawn(); });
    }
    // The server falls by its own call as well. If a call or variable has done it before,
    // SetFallen returns at once.
    SetFallen(true);
}

void Health::Respawn() {
    // Must come before the teleport, which would take the body along, and before SetFallen(false),
    // since LeaveBody wants him still fallen.
    LeaveBodyEverywhere();
    const NetPlayer* player = Owner().Get<NetPlayer>();
    NetworkTransform* motion = Owner().Get<NetworkTransform>();
    if (player && player->instance && motion) {
        const SceneObject& point = player->instance->FreeSpawnPoint(/*enoughRoom=*/INFINITY);  // not before the killer's gun
        motion->Teleport(point.Position(), point.Rotation());
        motion->clientAuthority = true;
    }
    isDeath = false;
    Send<&Health::RpcRespawn>();
    SetFallen(false);
}

void Health::SetFallen(bool hasFallen) {
    // The synced isDeath, the calls and the server itself all lead here, in whatever order they
    // arrive. The first makes the change and the others do nothing, so OnDied and OnRespawned are
    // raised once for each death.
    if (std::exchange(hasFallen_, hasFallen) == hasFallen) return;
    if (hasFallen) isFallingFromCar = false;
    if (hasFallen) OnDied();  // first: whoever sat in a vehicle falls beside it
    if (NetPlayer* player = Owner().Get<NetPlayer>()) player->SetDead(hasFallen);
    if (hasFallen) Alarm::Raise(Owner(), Owner().Position(), Alarm::OfDeath);
    if (healthbar) healthbar->Owner().SetActive(!hasFallen);
    Switch<WalkingCapsule>(Owner(), !hasFallen);
    Switch<ThirdPersonController>(Owner(), !hasFallen);
    // Makes the next death give its push again.
    if (!hasFallen) isThrown_ = false;
    SetLimp(hasFallen);
    if (!hasFallen) OnRespawned();
}

// A dedicated server animates nobody.
void Health::SetLimp(bool isLimp) {
    Person* person = Owner().Get<Person>();
    if (isClient() && person && person->HasBody()) person->SetLimp(isLimp);
}

// His peer and those who come later, too: all begin with the same push.
void Health::ShowFall() {
    // A peer that has thrown him in FallAtOnce doesn't push him a second time when the server's
    // word arrives.
    if (hasFallen_ && !std::exchange(isThrown_, true)) ThrowLimp(Owner(), fall);
}

// Shows the fall ahead of the server. If the death is confirmed within a second, the body just
// lies on; otherwise all is undone and he walks again.
void Health::FallAtOnce(const Throw& how) {
    constexpr float LongestAnswer = 1;  // s
    if (hasFallen_ || std::exchange(isThrown_, true)) return;
    Switch<WalkingCapsule>(Owner(), false);
    SetLimp(true);
    ThrowLimp(Owner(), how);
    CallLater(*this, LongestAnswer, [this] {
        if (hasFallen_) return;
        isThrown_ = false;  // the server knows better
        Switch<WalkingCapsule>(Owner(), true);
        SetLimp(false);
    });
}

// Before it is elsewhere, or gone.
void Health::LeaveBodyEverywhere() {
    Send<&Health::RpcLeaveBody>();
    LeaveBody();
}

void Health::LeaveBody() {
    const Person* person = Owner().Get<Person>();
    if (isClient() && hasFallen_ && person) engine::LeaveBody(*person, *Owner().GetScene());
}

void Health::RpcLeaveBody() {
    if (!isServer()) LeaveBody();  // a host has done so
}

void Health::RpcFallingDown() { SetFallen(true); }
void Health::RpcNPCDie() { SetFallen(true); }
void Health::RpcRespawn() { SetFallen(false); }

// Runs on all clients, but the dead player's own peer alone makes the screen.
void Health::RpcShowDeathScreen(const std::string& attackerName) {
    if (!isLocalPlayer() || !deathCanvasPrefab) return;
    if (DeathScreen* screen = GetStage().Copy(*deathCanvasPrefab, &Owner()).Get<DeathScreen>())
        screen->SetUpDeathScreen(*this, attackerName);
}

void Health::RpcDeathConfirmation(const std::string& killerName, AttackType attackType) {
    const NetPlayer* player = Owner().Get<NetPlayer>();
    OnDeathConfirmed->Raise(killerName, player ? *player->username : Name(), attackType);
}

// Falls

void Health::OnFrame() {
    const ThirdPersonController* controller = Owner().Get<ThirdPersonController>();
    if (isServer()) {
        const Situation* situation = Owner().Get<Situation>();
        // Stamped in each frame of the ride, so it holds the moment of leaving when
        // CmdFallFromVehicle asks for it.
        if (situation && situation->inCar) lastRide_ = NetworkTime();
        // It may still lie on a wing of the aeroplane, and longer on the server than on its own screen.
        if (waitingForFallDamage && controller && controller->TouchesGround(/*except=*/Layers::MaskOf("Car"))) {
            waitingForFallDamage = false;
            // Nobody has more than maxHealth, so this kills. As the kind is Plane, building ground
            // doesn't save him.
            TakeDamage(maxHealth, AttackType::Plane, Nobody);
        }
    }
    if (isFallingFromAircraft && hasAuthority() && controller && controller->TouchesGround()) ReleaseParachute();
    if (parachute) parachute->SetActive(isFallingFromAircraft && !isFallingFromCar);
}

void Health::ExpectFall(int32_t vehicleType, const Vec3& velocity) {
    // Kept for CmdFallFromVehicle, whose message brings a type but no velocity.
    rideVelocity_ = velocity;
    if (vehicleType == Aircraft) waitingForFallDamage = true;
}

void Health::CmdFallFromVehicle(int32_t vehicleType) {
    constexpr double LongestExit = 3;  // s, until its command has come
    const Situation* situation = Owner().Get<Situation>();
    if (isDeath || (situation && situation->inCar) || (vehicleType != Car && vehicleType != Aircraft)) return;
    // Somebody who got out at 100 s may fall at 102 s but not at 104 s. The exchange uses the ride
    // up, so a second command finds -1000 and is refused.
    if (NetworkTime() - std::exchange(lastRide_, -1000) > LongestExit) return;
    ExpectFall(vehicleType, rideVelocity_);
    fall = Throw::OutOfCar(rideVelocity_);
    Send<&Health::RpcFallFromVehicle>(vehicleType);
    if (!isClient()) Fall(vehicleType);
}

void Health::RpcFallFromVehicle(int32_t vehicleType) { Fall(vehicleType); }

// Out of a car it tumbles over the street, and gets up where it lies; out of an aeroplane it can steer again almost at once.
void Health::Fall(int32_t vehicleType) {
    constexpr float SecondsOfTumbling = 5.2f, SecondsWithoutControl = 0.17f, LongestAnswer = 1;
    isFallingFromCar = true;
    Switch<ThirdPersonController>(Owner(), false);
    // Out of an aircraft he stays upright: the capsule remains on, and just the controller pauses
    // for 0.17 s.
    if (vehicleType != Car) {
        if (Animator* animator = Owner().Get<Animator>()) animator->SetBool("FreeFall", true), animator->Play("InAir");
        getsUp_ = CallLater(*this, SecondsWithoutControl, [this] { StandUp(); });
        return;
    }
    Switch<WalkingCapsule>(Owner(), false);
    SetLimp(true);
    const Person* person = Owner().Get<Person>();
    // The peer with authority reports how far the hips have rolled from the object, which has
    // stayed behind. A server without authority waits a second longer, 6.2 s in all, and then lets
    // him get up on the spot in case no report has come.
    if (hasAuthority() && person && person->HasBody()) {
        getsUp_ = CallLater(*this, SecondsOfTumbling, [this, person] {
            Send<&Health::CmdGetUp>(person->BoneObject(Bone::Hips).Position() - Owner().Position());
        });
    } else if (isServer()) {
        getsUp_ = CallLater(*this, SecondsOfTumbling + LongestAnswer, [this] { GetUp(Zero); });
    }
}

// The hips tell it for the whole body: physics moves them unless they are kinematic.
bool Health::IsLimp() const {
    const Person* person = Owner().Get<Person>();
    const RigidBody* hips = person && person->HasBody() ? person->BoneObject(Bone::Hips).Get<RigidBody>() : nullptr;
    return hips && !hips->IsKinematic();
}

void Health::CmdGetUp(const Vec3& way) {
    // A late command, after he has got up or died, changes nothing.
    if (isFallingFromCar) GetUp(way);
}

// Everybody stands up before he is there, so the body goes nowhere.
void Health::GetUp(const Vec3& way) {
    constexpr float Farthest = 15;  // metres that somebody rolls
    // Stops the server's own timer, or that would call this again after the command has come.
    getsUp_.Stop();
    if (!isFallingFromCar || isDeath) return;
    // The client's word is cut down: height is dropped and a way of 20 m becomes 15 m in the same
    // direction. GroundBeside then ends it at walls and puts it on the ground.
    const Vec3 flat = Flat(way), place = GroundBeside(Owner(), NormalizedSafe(flat) * std::min(Length(flat), Farthest));
    Send<&Health::RpcGetUp>();
    if (NetworkTransform* motion = Owner().Get<NetworkTransform>()) motion->Teleport(place, Owner().Rotation());
    if (!isClient()) StandUp();
}

// Gives back what Fall has switched off. For somebody who has died it clears the flag and no more,
// or the corpse would walk; SetFallen restores him at the respawn.
void Health::StandUp() {
    isFallingFromCar = false;
    if (hasFallen_) return;  // it has died meanwhile
    SetLimp(false);
    Switch<WalkingCapsule>(Owner(), true);
    Switch<ThirdPersonController>(Owner(), true);
}

void Health::ReleaseParachute() {
    // Done here before the server answers, or OnFrame would send the command again in each frame
    // on the ground.
    RpcReleaseParachute();
    Send<&Health::CmdReleaseParachute>(Owner().Position(), Owner().Rotation());
}

void Health::CmdReleaseParachute(const Vec3&, const Quat&) {
    // The server clears its own flags first and then tells the clients. For the one who asked this
    // repeats what he has done.
    RpcReleaseParachute();
    Send<&Health::RpcReleaseParachute>();
}

void Health::RpcReleaseParachute() {
    isFallingFromAircraft = false;
    if (Situation* situation = Owner().Get<Situation>()) situation->usesParachute = false;
}

}  // namespace game
