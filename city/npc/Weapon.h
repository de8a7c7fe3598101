#pragma once

#include "city/core/SimpleTypedFactoryBase.h"
#include "city/npc/Components.h"
#include "engine/scene/Event.h"

#include <memory>
#include <string>
#include <vector>

namespace engine {
class ParticleEffect;
}

// Weapons of characters, and the bullets that they fire.
namespace city {

class ISoundPlayer;
class SoundData;

// --- what somebody owns ---

enum class ItemType : int32_t { Default, Weapon };
enum class ItemSettingFlags : int32_t { NoFlags = 1, AllowDuplicate = 2 };
FLAGS(ItemSettingFlags);

struct WeaponData {
    int Ammo = 0;
};
struct ItemBase {
    virtual ~ItemBase() = default;
    virtual std::unique_ptr<ItemBase> Clone() const { return std::make_unique<ItemBase>(*this); }

    city::ItemType ItemType = city::ItemType::Default;
    std::string ItemId;
    ItemSettingFlags ItemConsumeType{};
};
struct WeaponItem : ItemBase {
    WeaponItem(city::WeaponType weaponType, city::WeaponData weaponData) : WeaponType(weaponType), WeaponData(weaponData) {}
    std::unique_ptr<ItemBase> Clone() const override { return std::make_unique<WeaponItem>(*this); }

    city::WeaponType WeaponType;
    city::WeaponData WeaponData;
};

// --- bullets ---

struct IBulletFactory {
    virtual void SpawnBullet(const Vec3& heading, const Vec3& spawnPosition, BulletType bulletType,
                             const BulletComponent& source) = 0;

protected:
    ~IBulletFactory() = default;
};

// A pooled bullet that looks ahead in each step, and hurts the first in its way who is not of its own side: an IHealth, or a
// person who is an entity.
class BulletBehaviour : public Component {
public:
    float speed = 16;
    float lifetime = 2;
    int damage = 1;
    uint32_t castMask = 0;  // layers
    bool StopsAtWalls = false;

    void Initialize(const Vec3& heading, const Vec3& spawnPosition, const BulletComponent& source);
    void Destroy();
    void OnStep() override;

private:
    bool Hurts(const SceneObject& target) const;
    bool Strike(const SceneObject& target, const Vec3& point);  // false: it flies on
    void Strike(Entity person, const Vec3& point);

    BulletComponent source_;
    double disableTime_ = 0;
};

class BulletFactory : public SimpleEnumKeyFactoryBase<BulletType, BulletBehaviour>, public IBulletFactory {
public:
    bool StopAtWalls = false;  // its bullets

    void SpawnBullet(const Vec3& heading, const Vec3& spawnPosition, BulletType bulletType,
                     const BulletComponent& source) override;
};

// --- weapons ---

// A pooled weapon. When its magazine is empty it asks once for a reload, and is full again a frame after that began.
class Weapon : public Component {
public:
    Ref<SceneObject> firePoint;  // the muzzle
    city::WeaponType weaponType = city::WeaponType::Default;
    city::WeaponType heldLike = city::WeaponType::Default;  // a weapon whose motions fit this one, too; Default: it has its own
    BulletType bulletType = BulletType::Default;
    int maxAmmo = 0;
    float realodTime = 0;              // nobody reads it: the clip of reloading takes its own time
    float fireRate = 0;                // seconds from shot to shot
    float speedPenaltyMultiplier = 1;  // of who aims with it
    Ref<ParticleEffect> shellsVFX;     // plays while it fires
    Ref<ParticleEffect> shotVFX;       // a template, which plays at the muzzle for each shot
    Ref<SoundData> shotSound, realodSound;

    bool IsRealoding = false;
    bool IsShooting = true;  // false: it is locked
    int CurrentAmmo = 0;
    city::FactionType FactionType{};
    Event<> OnRealoadRequested;

    void Initialize(IBulletFactory* bulletFactory, ISoundPlayer* soundPlayer, city::FactionType factionType);
    bool CanShoot() const;
    bool CanPlayAnimation() const { return !IsRealoding && IsShooting && CurrentAmmo > 0; }
    bool IsNeededToRealod() const { return CurrentAmmo == 0; }
    int AnimatorId() const;  // by which animators know how it is held; -1: as nothing

    // True when it could shoot again at once. For `onlyCar`, see BulletComponent.
    bool TryToShoot(const Vec3& from, const Vec3& direction, std::optional<Entity> onlyCar);
    void RequestRealod();  // of whoever holds it, once
    void StartRealod();
    void Realod();
    void HandleVFX(bool isShooting);

    void OnCreate() override;
    void OnFrame() override;

private:
    void Play(const SoundData* sound) const;

    Ref<ParticleEffect> flash_;

    IBulletFactory* bulletFactory_ = nullptr;
    ISoundPlayer* soundPlayer_ = nullptr;
    double nextShootTime_ = -1;
    bool realodRequested_ = false;
};

class WeaponFactory : public SimpleEnumKeyFactoryBase<WeaponType, Weapon> {
public:
    static WeaponType GetRandomWeaponType();  // also `Default`, which is none
    Weapon* GetRandomWeapon() { return Get(GetRandomWeaponType()); }
    int GetMaxAmmoWeapon(WeaponType weaponType) const;  // 0 for a type without a template
};

}  // namespace city
