/*
 * Holds a weapon's ammunition, cooldown and effects, and looks up weapon templates by type.
 * Initialize hands in what spawns bullets and plays sounds, and OnCreate fills the magazine.
 * TryToShoot then spends a round, starts the cooldown and sets off bullet, flash, sound and
 * fright. An empty magazine makes OnFrame request a reload, and Realod ends that request by
 * refilling.
 */
#include "city/npc/Weapon.h"

#include "city/core/RandomHelper.h"
#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/sound/ISoundService.h"
#include "city/utility/EnumMembers.h"
#include "engine/entities/World.h"
#include "engine/render/Effects.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(Weapon) {
    field("firePoint", &Weapon::firePoint).Help("Its flash and sounds start here, and bullets fly as high");
    field("weaponType", &Weapon::weaponType);
    field("heldLike", &Weapon::heldLike).Help("The weapon whose motions characters use for this one, too");
    field("bulletType", &Weapon::bulletType);
    field("maxAmmo", &Weapon::maxAmmo).Range(0, 10000).Label("Magazine");
    field("realodTime", &Weapon::realodTime).Range(0, 60).Unit("s").Hidden();
    field("fireRate", &Weapon::fireRate).Range(0, 60).Unit("s").Help("From shot to shot");
    field("speedPenaltyMultiplier", &Weapon::speedPenaltyMultiplier).Range(0, 1).Help("Slows down who aims with it");
    field("shellsVFX", &Weapon::shellsVFX).Help("Plays while it fires");
    field("shotVFX", &Weapon::shotVFX).Help("A template: plays at the muzzle for each shot");
    field("shotSound", &Weapon::shotSound);
    field("realodSound", &Weapon::realodSound);
}
COMPONENT(WeaponFactory) {
    field.Base<KeyedFactory>();
    field("autoPopulate", &WeaponFactory::autoPopulate);
    field("prefabData", &WeaponFactory::prefabData);
}

// Either service may be null: shots then spawn no bullet or stay silent, but still cost a round.
void Weapon::Initialize(IBulletFactory* bulletFactory, ISoundPlayer* soundPlayer, city::FactionType factionType) {
    bulletFactory_ = bulletFactory;
    soundPlayer_ = soundPlayer;
    FactionType = factionType;
}

void Weapon::OnCreate() {
    Realod();
    // Without a template or a fire point there is no copy, and TryToShoot skips the flash.
    if (shotVFX && firePoint) flash_ = GetStage().Copy(*shotVFX, firePoint.Get());
}

bool Weapon::CanShoot() const { return CanPlayAnimation() && GetStage().Time.Now().Elapsed > nextShootTime_; }

bool Weapon::TryToShoot(const Vec3& from, const Vec3& direction, std::optional<Entity> onlyCar) {
    if (!CanShoot()) return false;
    --CurrentAmmo;
    // A shot at 10 s with a fireRate of 0.5 stores 10.5, and CanShoot passes only after that
    // moment, not at it.
    nextShootTime_ = GetStage().Time.Now().Elapsed + fireRate;
    if (bulletFactory_) bulletFactory_->SpawnBullet(direction, from, bulletType, {FactionType, onlyCar});
    if (flash_) flash_->Play();
    Play(shotSound.Get());
    // A player's shots are a danger that goes along with him.
    World* world = FactionType == FactionType::Player ? nullptr : World::FindDefault();
    // The pointer is null for a player's weapon and also when no default world exists; both create
    // no danger.
    if (world)
        AreaTriggerUtils::CreateScaryTrigger(*world, firePoint->Position(), {.Distance = AreaTriggerUtils::ShotFrightens});
    return CanShoot();
}

// Default in heldLike falls back on weaponType. Ids lie one below the enum's numbers, so 3 gives
// 2.
int Weapon::AnimatorId() const { return static_cast<int>(heldLike == WeaponType::Default ? weaponType : heldLike) - 1; }

void Weapon::RequestRealod() {
    // The exchange returns the old flag, so OnRealoadRequested runs once, although OnFrame calls
    // this on every frame with an empty magazine.
    if (!std::exchange(realodRequested_, true)) OnRealoadRequested();
}

void Weapon::StartRealod() {
    Play(realodSound.Get());
    IsRealoding = true;
}

// Sets the full count whatever was left, and clears the flag so that the next empty magazine can
// raise a request again.
void Weapon::Realod() {
    realodRequested_ = false;
    IsRealoding = false;
    CurrentAmmo = maxAmmo;
}

void Weapon::OnFrame() {
    // Comes before the check for an empty magazine, so that one refilled in this frame raises no
    // request.
    if (IsRealoding) Realod();
    if (CurrentAmmo == 0) RequestRealod();
}

void Weapon::HandleVFX(bool isShooting) {
    // Repeated calls with an unchanged state end here, so running effects are not started again.
    if (!shellsVFX || shellsVFX->IsEmitting() == isShooting) return;
    if (isShooting) shellsVFX->Play();
    else shellsVFX->Stop();
}

void Weapon::Play(const SoundData* sound) const {
    if (sound && soundPlayer_) soundPlayer_->PlayOneShot(sound, firePoint->Position(), 1);
}

WeaponType WeaponFactory::GetRandomWeaponType() {
    const std::vector<WeaponType>& types = EnumExtension::GetAllFlags<WeaponType>();
    return types[static_cast<size_t>(SharedRandom().NextInt(0, static_cast<int>(types.size())))];
}

int WeaponFactory::GetMaxAmmoWeapon(WeaponType weaponType) const {
    Ref<Weapon> weapon;
    // Gives 0 both for a type without an entry and for an entry whose reference is empty.
    return prefabData.TryGetValue(weaponType, weapon) && weapon ? weapon->maxAmmo : 0;
}

}  // namespace city
