// From the trigger to the shot in the air.
#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/Wire.h"
#include "engine/scene/Stage.h"
#include "game/combat/Health.h"
#include "game/combat/ManageTPController.h"
#include "game/combat/Projectile.h"
#include "game/combat/UIHUD.h"
#include "game/items/PlayerInventoryModule.h"
#include "game/rig/Aim.h"
#include "game/rig/InputHandler.h"
#include "game/rig/WeaponManager.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

namespace {

// A player without a Health component counts as alive.
bool IsDead(const SceneObject& player) {
    const Health* health = player.Get<Health>();
    return health && health->isDeath;
}

std::string UsernameOf(const SceneObject& player) { return Ref(player.Get<NetPlayer>())->username; }

}  // namespace

// The weapon in hand

void PlayerInventoryModule::ShowWeapon() {
    Aim* aim = Owner().Get<Aim>();
    const Situation* now = Owner().Get<Situation>();
    if (!aim) return;
    // Dead, in a car, under a parachute or in an animation, the character is given no weapon to
    // hold, while the slot keeps its item.
    const bool hasHandsFree = !IsDead(Owner()) && !(now && (now->inCar || now->usesParachute || now->isPlayingAnimation));
    const ItemSO* kind = slots[WeaponSlot].Holds();
    aim->Hold(hasHandsFree && kind ? aim->Find(kind->uniqueName) : nullptr);
}

void PlayerInventoryModule::CmdAim() {
    if (ManageTPController* manager = Owner().Get<ManageTPController>(); manager && !IsDead(Owner())) manager->aimValue = 1;
}

// The player's client

void PlayerInventoryModule::PullTrigger() {
    constexpr double LongestWait = 0.2, LongestAnswer = 1;  // s: a click waits for the weapon, and a shot for the server
    InputHandler* input = Owner().Get<InputHandler>();
    const Situation* situation = Owner().Get<Situation>();
    const auto* weapon = slots[WeaponSlot].Holds<WeaponItemSO>();
    if (UIHUD* hud = UIHUD::Instance->Get()) {
        // The slot still includes shots the server has not confirmed, so they are taken off here:
        // 30 in the slot with 2 unconfirmed shows 28.
        const int rounds = weapon && weapon->HasRounds(*this) ? std::max(0, slots[AmmoSlot].amount - unconfirmed_) : 0;
        if (weapon && weapon->requiredAmmo) hud->ShowRounds(rounds, CountFurtherRounds(*weapon));
        else hud->ShowRounds(std::nullopt);
    }
    if (!input || !situation) return;
    // The exchange stores the new state whatever it is, so the command goes out only in the frame
    // in which aiming begins.
    if (!std::exchange(wasAiming_, situation->isAiming) && situation->isAiming) Send<&PlayerInventoryModule::CmdAim>();

    const double now = NetworkTime(), frame = GetStage().Time.Now().Delta;
    if (now > nextShot_ + LongestAnswer) unconfirmed_ = 0;  // what is missing by now was refused
    // Fires in the frame nearest to the due time, up to half a frame early: with frames of 0.02 s
    // and a shot due at 10.00, a frame at 9.99 may fire.
    if (!weapon || !situation->isAiming || now + frame / 2 < nextShot_) return;
    if (!(weapon->automatic ? input->shootInput : input->IsPullWaiting(LongestWait))) return;
    // One click stands for one shot. Left unanswered, it could go on waiting and fire again after
    // a short cooldown.
    input->AnswerPull();
    // Counts from the due time and not from the frame, so the rate of fire doesn't depend on the
    // frame rate: due at 10.00, fired at 10.01 with a cooldown of 0.1, the next is due at 10.10.
    // After a pause it counts from one frame ago, so missed shots don't pile up into a burst.
    nextShot_ = std::max(nextShot_, now - frame) + weapon->cooldownInSeconds;
    if (!isServer()) SetCooldown(StableHash(weapon->cooldownTag), weapon->cooldownInSeconds);
    Send<&PlayerInventoryModule::CmdUseItem>(WeaponSlot);
    // This shot needs a round on top of the unconfirmed ones. With 3 in the slot and 3 unconfirmed
    // it would take 4, so nothing flies, but no new rounds are asked for until the slot itself has
    // run out.
    if (weapon->HasRounds(*this, unconfirmed_ + 1)) Shoot(*weapon);
    else if (!weapon->HasRounds(*this)) TakeRounds(*weapon);
}

// Who has further ones need not look for them while he is being shot at. A second move would undo the first.
void PlayerInventoryModule::TakeRounds(const WeaponItemSO& weapon) {
    constexpr double LongestAnswer = 1;  // s
    const std::optional<int32_t> rounds = FindRounds(weapon);
    if (!rounds || NetworkTime() < roundsAskedFor_ + LongestAnswer) return;
    roundsAskedFor_ = NetworkTime();
    Move(*rounds, AmmoSlot);
}

// The shot goes out right behind the use, which the server judges first.
void PlayerInventoryModule::Shoot(const WeaponItemSO& weapon) {
    const Aim* aim = Owner().Get<Aim>();
    WeaponManager* model = aim ? aim->Weapon() : nullptr;
    const Ref<SceneObject>& prefab = model && model->FiresBullets() ? bulletPrefab : rocketPrefab;
    if (!model || !prefab) return;
    // Counted only after the checks above, since a shot that never leaves would make the HUD show
    // too few rounds. HearOfShot takes it off again.
    ++unconfirmed_;
    const SceneObject& muzzle = model->Muzzle();
    const Vec3 place = muzzle.Position();
    Vec3 way = Normalized(aim->PointInView() - place);
    if (Dot(way, Owner().Forward()) <= 0) way = Owner().Forward();  // it stands between the shooter and the muzzle
    ShowShot(weapon);

    if (model->FiresBullets()) {
        const SceneObject& eject = model->CartridgeEjectEffectSpawnPoint ? *model->CartridgeEjectEffectSpawnPoint : muzzle;
        Send<&PlayerInventoryModule::CmdShootBullet>(place, muzzle.Rotation(), eject.Position(), eject.Rotation(), way,
                                                     model->BulletSpeed);
    } else {
        Send<&PlayerInventoryModule::CmdShootRocket>(place, muzzle.Rotation(), way, model->BulletSpeed);
    }
    // This copy exists on the shooter's client alone and flies at once. It is noted in inFlight_
    // so that Follow can hand over to the server's projectile when that arrives.
    Projectile& copy = *Ref(Place()->Copy(*prefab, place, LookRotation(way)).Get<Projectile>());
    inFlight_.Add(copy, way);
    copy.OnHarm.Add(this, [this] { Ref(Owner().Get<Aim>())->ShowHit(); });
    copy.Fly(UsernameOf(Owner()), Aim::ChestOf(Owner()), way * model->BulletSpeed);
}

void PlayerInventoryModule::ShowShot(const WeaponItemSO& weapon) {
    if (audioSource && weapon.shotSound) audioSource->PlayOneShot(weapon.shotSound.Get());
    if (Aim* aim = Owner().Get<Aim>()) aim->ShowShot();
}

// Every client

void PlayerInventoryModule::HearOfShot(const WeaponItemSO& weapon) {
    // The shooter has seen and heard this shot in Shoot already, so only the count changes. It
    // stops at 0 because PullTrigger may have cleared it before a late answer.
    if (isLocalPlayer()) unconfirmed_ = std::max(0, unconfirmed_ - 1);
    else ShowShot(weapon);
}

void PlayerInventoryModule::RpcBulletFired(NetworkBullet* bullet, const Vec3& bulletVector, float speed) {
    if (bullet) Follow(*bullet, bulletVector, speed);
}

void PlayerInventoryModule::RpcRocketFired(NetworkRocket* rocket, const Vec3& bulletVector, float speed) {
    if (rocket) Follow(*rocket, bulletVector, speed);
}

void PlayerInventoryModule::Follow(Projectile& spawned, const Vec3& bulletVector, float speed) {
    // On the shooter's client a matching copy is already in the air, and nothing more is to be
    // done. Otherwise the projectile sets off from where it was spawned.
    if (inFlight_.HandOver(spawned, bulletVector)) return;
    // Turns the shooter's character along the shot for the others; the local player's own aim is
    // left alone.
    if (Aim* aim = Owner().Get<Aim>(); aim && !isLocalPlayer()) aim->PointAlong(bulletVector);
    spawned.Fly(UsernameOf(Owner()), spawned.Owner().Position(), bulletVector * speed);
}

// The server

bool PlayerInventoryModule::MayShoot() const {
    const Situation* situation = Owner().Get<Situation>();
    return !IsDead(Owner()) && !(situation && situation->inCar);
}

// Keeps the weapon itself and not just a yes, because LetFly measures the shot against it.
// Approvals don't add up: a new one replaces the last, and an empty hand clears it.
void PlayerInventoryModule::ApproveShot() {
    const ItemSO* kind = slots[WeaponSlot].Holds();
    const Aim* aim = Owner().Get<Aim>();
    approvedShot_ = kind && aim ? aim->Find(kind->uniqueName) : nullptr;
}

Projectile* PlayerInventoryModule::LetFly(const SceneObject* prefab, const Vec3& position, const Vec3& bulletVector,
                                          float speed) {
    constexpr float Reach = 3;  // metres from the character to the muzzle, which may be ahead of what the server has heard
    const Vec3 way = Normalized(bulletVector);
    // Spent before any check, so a refused shot uses up its approval too, and one approval never
    // yields two projectiles.
    const Ref<WeaponManager> weapon = std::exchange(approvedShot_, nullptr);
    // The prefab has to suit the weapon: the bullet prefab with a weapon that doesn't fire bullets
    // is refused.
    if (!weapon || !prefab || (prefab == bulletPrefab) != weapon->FiresBullets()) return nullptr;
    if (!MayShoot() || way == Zero) return nullptr;
    // Position and speed are the client's word. A speed up to the weapon's own passes, the exact
    // value included.
    if (speed <= 0 || speed > weapon->BulletSpeed || Distance(position, Aim::ChestOf(Owner())) > Reach) return nullptr;

    SceneObject& made = Make(*prefab, position, LookRotation(way));
    Projectile& shot = *Ref(made.Get<Projectile>());
    // The direction is normalized, so the length of the client's vector adds nothing: length 10 at
    // speed 50 still flies at 50. Shooter and velocity are set before Spawn announces the
    // projectile.
    shot.SetupProjectile_ServerSide(Owner(), UsernameOf(Owner()), way * speed);
    NetworkServer::Spawn(made, OwnerConnection());
    return &shot;
}

void PlayerInventoryModule::CmdShootBullet(const Vec3& position, const Quat&, const Vec3&, const Quat&,
                                           const Vec3& bulletVector, float speed) {
    // A refused shot sends nothing back, and the client's count clears by its time limit. An
    // approved one returns the vector as it came in, which Follow uses to find the client's copy.
    if (Projectile* shot = LetFly(bulletPrefab.Get(), position, bulletVector, speed))
        Send<&PlayerInventoryModule::RpcBulletFired>(dynamic_cast<NetworkBullet*>(shot), bulletVector, speed);
}

void PlayerInventoryModule::CmdShootRocket(const Vec3& position, const Quat&, const Vec3& bulletVector, float speed) {
    if (Projectile* shot = LetFly(rocketPrefab.Get(), position, bulletVector, speed))
        Send<&PlayerInventoryModule::RpcRocketFired>(dynamic_cast<NetworkRocket*>(shot), bulletVector, speed);
}

}  // namespace game
