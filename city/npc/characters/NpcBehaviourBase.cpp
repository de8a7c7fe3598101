/*
 * Joins a character's weapon, animator and health. Shoot runs with the current direction and sets
 * the pose and the weapon's effects, but no bullet leaves there: that takes a trigger, which the
 * animation raises through OnAnimationEvent and TryToShoot uses up. The state of a reload lives in
 * the animator's flag alone. The parts are looked up on the owner and may be absent, so most
 * methods check for them before use. NpcBehaviour adds the link to whoever provides the targets.
 */
#include "city/npc/BulletEntities.h"
#include "city/npc/Controls.h"
#include "city/npc/NpcBehaviour.h"
#include "city/utility/EnumMembers.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(NpcBehaviourBase) {
    field("locationType", &NpcBehaviourBase::locationType);
    field("id", &NpcBehaviourBase::id);
}
COMPONENT(NpcBehaviour) { field.Base<NpcBehaviourBase>(); }

// Also called by SetAnimatorWeaponIndex when there is no animator yet, so that the index can be
// set before OnCreate.
void NpcBehaviourBase::FindParts() {
    weaponHolder_ = Owner().Get<NpcWeaponHolder>();
    animator_ = Owner().Get<engine::Animator>();
    health_ = Owner().Get<IHealth>();
}

void NpcBehaviourBase::OnCreate() {
    FindParts();
    if (!weaponHolder_) return;
    weaponHolder_->OnSelectWeapon.Add(this, [this](NpcWeaponHolder&, WeaponType selected) {
        if (!animator_) return;
        // Changing weapons in the middle of a reload drops the flag without CompleteRealod.
        animator_->SetBool("IsRealoding", false);  // it was the weapon before
        if (selected != WeaponType::Default) return;
        animator_->SetBool("IsAiming", false);
        animator_->SetBool("IsShooting", false);
    });
}

std::string NpcBehaviourBase::ID() const { return EnumExtension::GetName(id); }

float NpcBehaviourBase::ReducationFactor() const {
    const Weapon* weapon = weaponHolder_ ? weaponHolder_->CurrentWeapon() : nullptr;
    // Without a weapon the factor is neutral.
    return weapon ? weapon->speedPenaltyMultiplier : 1;
}

bool NpcBehaviourBase::CanShoot() const { return weaponHolder_ && weaponHolder_->CurrentWeapon(); }

void NpcBehaviourBase::Shoot(const Vec3& shootDirection) {
    // A direction shorter than about 0.00001 means not shooting. The last real direction is then
    // kept in shootDirection_.
    isShooting_ = LengthSquared(shootDirection) >= 1e-10f;
    if (isShooting_) {
        shootDirection_ = shootDirection;
        // Only the part along the ground turns the body, so it stays upright; a shot straight up
        // or down leaves the rotation alone.
        if (Flat(shootDirection) != Zero) Owner().SetRotation(LookRotation(Flat(shootDirection)));
    }
    Weapon* weapon = weaponHolder_ ? weaponHolder_->CurrentWeapon() : nullptr;
    if (!weapon) return;

    bool fires = false;
    if (isShooting_ && CanShoot()) {
        // Aiming doesn't depend on this: a weapon that can't play its animation now is still held
        // up.
        fires = weapon->CanPlayAnimation();
        weaponHolder_->SetHided(false);
    }
    if (animator_) {
        const bool holdsWeapon = weaponHolder_->CurrentAnimatorWeaponID() != -1;
        animator_->SetBool("IsAiming", isShooting_ || (ShouldAimingAlways() && holdsWeapon));
        animator_->SetBool("IsShooting", fires);
    }
    // Called with false as well, so the weapon also learns that the firing has ended.
    weapon->HandleVFX(fires);
}

void NpcBehaviourBase::TryToShoot() {
    if (!shootTriggered_ || !CanShoot()) return;
    // Cleared before the shot, so one trigger gives one attempt. If CanShoot fails, the trigger
    // stays set for a later call.
    shootTriggered_ = false;
    // A bullet begins at the edge of the body, for the muzzle may be in a car or behind a wall: it is 0.8 m ahead, and still
    // points elsewhere while the body turns.
    constexpr float Edge = 0.25f;
    Weapon& weapon = *weaponHolder_->CurrentWeapon();
    Vec3 from = Owner().Position() + NormalizedSafe(Flat(shootDirection_)) * Edge;
    // Only the height comes from the muzzle. A body at (2, 0, 3) shooting along x with the muzzle
    // at 1.4 starts the bullet at (2.25, 1.4, 3).
    from.y = weapon.firePoint->Position().y;
    std::optional<Entity> onlyCar;
    if (World* world = World::FindDefault(); world && IsOfBand()) onlyCar = FindCarAimedAt(world->Entities());
    weapon.TryToShoot(from, shootDirection_, onlyCar);
}

void NpcBehaviourBase::Reset() {
    isShooting_ = shootTriggered_ = false;
    if (animator_) animator_->SetBool("IsAiming", false);
}

// Without an animator this is false, whatever StartRealod was asked.
bool NpcBehaviourBase::IsReloading() const { return animator_ && animator_->GetBool("IsRealoding"); }

void NpcBehaviourBase::StartRealod() {
    if (animator_) animator_->SetBool("IsRealoding", true);
}

void NpcBehaviourBase::StopRealoding() {
    // The weapon's reload is completed here, at the end of the animation, not when it starts.
    if (weaponHolder_) weaponHolder_->CompleteRealod();
    if (animator_) animator_->SetBool("IsRealoding", false);
}

void NpcBehaviourBase::OnAnimationEvent(const AnimationEvent& event) {
    if (event.Name == "ShootTrigger") ShootTrigger();
    else if (event.Name == "StopRealoding") StopRealoding();
    else if (event.Name == "Landed") Landed();
}

void NpcBehaviourBase::SetAnimatorWeaponIndex() {
    if (!animator_) FindParts();
    if (animator_ && weaponHolder_) animator_->SetFloat("WeaponID", weaponHolder_->CurrentAnimatorWeaponID());
}

void NpcBehaviourBase::SetHealth(int health) {
    if (health_) health_->Initialize(health);
}

// Takes over health first, then weapons. A null source changes nothing, and a source without
// weapon types leaves the present weapons as they are.
void NpcBehaviourBase::Clone(const NpcBehaviourBase* sourceNpc) {
    if (!sourceNpc) return;
    SetHealth(sourceNpc->CurrentHealth());
    if (!weaponHolder_) return;
    weaponHolder_->SetHided(false);
    const NpcWeaponHolder* source = sourceNpc->weaponHolder_.Get();
    if (!source || source->AvailableWeaponTypes().empty()) return;
    const Weapon* sourceWeapon = source->CurrentWeapon();
    Weapon* weapon = weaponHolder_->InitializeWeapon(sourceWeapon ? sourceWeapon->weaponType : WeaponType::Default,
                                                     source->AvailableWeaponTypes());
    if (weapon) weapon->CurrentAmmo = sourceWeapon->CurrentAmmo;
}

void NpcBehaviour::OnCreate() {
    NpcBehaviourBase::OnCreate();
    shootTargetProvider_ = Owner().Get<IShootTargetProvider>();
}

void NpcBehaviour::OnFrame() {
    // The dead go through Shoot too, which lowers the weapon and ends its effects.
    if (!IsAlive()) return Shoot(Zero);
    if (shootTargetProvider_) Shoot(shootTargetProvider_->GetShootDirection(Owner().Position()).value_or(Zero));
}

}  // namespace city
