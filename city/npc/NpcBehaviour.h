#pragma once

#include "city/npc/Components.h"
#include "city/npc/Health.h"
#include "city/npc/Weapon.h"
#include "engine/animation/Animator.h"

namespace engine {
class WalkingCapsule;
}

// Characters as scene objects. Whoever drives one calls `Shoot` in each frame; the clip of shooting says when the bullet
// leaves, and the next step of physics fires it.
namespace city {

class NpcWeaponHolder;
struct IHybridEntityRef;
struct IMotionInput;
struct IShootTargetProvider;

enum class NpcLocationType : int32_t { InCar, Outside, InHouse };

// By what factories know a character.
struct INpcIDProvider {
    virtual std::string ID() const = 0;

protected:
    ~INpcIDProvider() = default;
};

class NpcBehaviourBase : public Component, public AnimationListener, public INpcIDProvider {
public:
    NpcLocationType locationType = NpcLocationType::Outside;
    NpcId id = NpcId::Gangster;
    bool CanControl = false;  // a player does

    std::string ID() const override;
    NpcWeaponHolder& WeaponHolder() const { return *weaponHolder_; }
    IHealth* EntityHealth() const { return health_.Get(); }
    engine::Animator* Animator() const { return animator_.Get(); }
    int CurrentHealth() const { return health_ ? health_->CurrentHealth() : 0; }
    bool IsAlive() const { return CurrentHealth() > 0; }
    bool IsShooting() const { return isShooting_; }
    bool IsReloading() const;        // its hands are busy, though the magazine counts as full at once
    float ReducationFactor() const;  // of its speed while it aims

    virtual bool CanShoot() const;
    virtual bool ShouldAimingAlways() const { return true; }
    virtual void Shoot(const Vec3& shootDirection);  // zero: it does not
    virtual void Initialize(const Vec3& /*spawnPosition*/, int /*localSpawnIndex*/) {}
    virtual void DestroyEntity() {}
    virtual void Landed() {}
    virtual void TryToShoot();
    virtual void Reset();

    // Clips call these three by their events.
    void ShootTrigger() { shootTriggered_ = true; }
    void StopRealoding();
    void OnAnimationEvent(const AnimationEvent& event) override;

    void StartRealod();
    void SetAnimatorWeaponIndex();
    void SetHealth(int health);
    void Clone(const NpcBehaviourBase* sourceNpc);  // its health and arms

    void OnCreate() override;
    void OnStep() override { TryToShoot(); }

private:
    friend class NpcWeaponHolder;
    void FindParts();
    virtual bool IsOfBand() const { return false; }  // of the player's, and not he himself

    Ref<NpcWeaponHolder> weaponHolder_;
    Ref<engine::Animator> animator_;
    Ref<IHealth> health_;
    Vec3 shootDirection_{0, 0, 0};
    bool shootTriggered_ = false, isShooting_ = false;
};

// Aims at what the IShootTargetProvider on its object names.
class NpcBehaviour : public NpcBehaviourBase {
public:
    void OnCreate() override;
    void OnFrame() override;

private:
    Ref<IShootTargetProvider> shootTargetProvider_;
};

// What a character has at hand. Its weapons come from a pool, and go back when its object does.
class NpcWeaponHolder : public Component, public IFactionProvider {
public:
    Ref<SceneObject> weaponAnchor;  // none: the hand of the Person on its object
    std::vector<WeaponType> defaultStartWeapons;
    bool isHided = false;

    bool ReleaseWeaponOnDisable = true;
    Event<NpcWeaponHolder&, bool> OnSwitchHideState;
    Event<NpcWeaponHolder&, WeaponType> OnSelectWeapon;

    void Initialize(WeaponFactory* weaponFactory, IBulletFactory* bulletFactory, ISoundPlayer* soundPlayer);
    // These two add to what it owns, and select. Null: there is no such weapon.
    Weapon* InitializeWeapon(WeaponType selectedWeaponType, std::span<const WeaponType> weaponTypes);
    Weapon* InitializeWeapon(WeaponType selectedWeaponType) {
        return InitializeWeapon(selectedWeaponType, {&selectedWeaponType, 1});
    }
    Weapon* SelectWeapon(WeaponType weaponType);
    void ReturnCurrentWeapon();
    void ReturnWeapons();  // and owns none

    Weapon* CurrentWeapon() const { return currentWeapon_.Get(); }
    float CurrentAnimatorWeaponID() const { return currentAnimatorWeaponId_; }
    NpcBehaviourBase* NpcBase() const { return npcBase_.Get(); }
    std::span<const WeaponType> AvailableWeaponTypes() const { return availableWeaponTypes_; }
    bool IsHided() const { return isHided; }
    void SetHided(bool hided);
    city::FactionType FactionType() const override { return factionType_; }
    void SetFactionType(city::FactionType factionType);
    void CompleteRealod();
    void SwitchVisibleState(bool isActive);  // who sits in a car always shows it
    void AnimatorSetHandsIsHoldingWeapon(bool isActive);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void FindParts();
    void TakeStartWeapons();

    Ref<NpcBehaviourBase> npcBase_;
    Ref<WeaponFactory> weaponFactory_;
    IBulletFactory* bulletFactory_ = nullptr;
    ISoundPlayer* soundPlayer_ = nullptr;
    city::FactionType factionType_{};
    std::vector<WeaponType> availableWeaponTypes_;
    Ref<Weapon> currentWeapon_;
    float currentAnimatorWeaponId_ = -1;
};

// Moves a character that is no entity, by the IMotionInput and the IShootTargetProvider on its object.
class NpcMotionBehaviour : public Component {
public:
    float runningSpeed = 4;  // m/s

    void OnCreate() override;
    void OnStep() override;
    void OnFrame() override;
    void OnLateFrame() override;

private:
    AnimatorMovementComponent& Gait();
    float SpeedFactor() const;
    Vec3 ThroughPeople(const Vec3& way) const;
    Vec3 PastObstacles(const Vec3& velocity, float seconds) const;

    Ref<WalkingCapsule> characterController_;
    Ref<Animator> animator_;
    Ref<NpcBehaviourBase> npcBehaviour_;
    Ref<IMotionInput> input_;
    Ref<IShootTargetProvider> shootTargetProvider_;
    Ref<IHybridEntityRef> entity_;
    AnimatorMovementComponent gait_;  // without an entity
    bool isShooting_ = false;
};

}  // namespace city
