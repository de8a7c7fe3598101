#pragma once

#include "city/core/Health.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/Components.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"

// The health of scene objects. That of entities is HealthComponent.
namespace city {

struct ICarSlots;
struct INpcHitReaction;

struct IHealth : ITakesDamage {
    virtual bool IsAlive() const = 0;
    virtual int CurrentHealth() const = 0;
    virtual void TakeDamage(int damage) = 0;
    using ITakesDamage::TakeDamage;
    virtual void Initialize(int initialHP) = 0;  // more than the greatest health raises that

protected:
    ~IHealth() = default;
};

// A bullet spares who is of its own side.
struct IFactionProvider {
    virtual city::FactionType FactionType() const = 0;

protected:
    ~IFactionProvider() = default;
};

// Takes damage, and dies once: the death, its effect, and the end of that.
class HealthBehaviourBase : public Component, public IHealth {
public:
    Vec3 HitPosition{0, 0, 0};     // of the last hit
    Vec3 ForceDirection{0, 0, 0};  // a unit vector, or zero
    Event<HealthBehaviourBase&> OnDeath, OnDeathEffectFinished;

    bool IsAlive() const override { return CurrentHealth() > 0; }
    void TakeDamage(int damage) override;  // less than 0 heals
    void TakeDamage(int damage, const Vec3& hitPosition, const Vec3& forceDirection) override;
    void Initialize(int initialHP) override { SetCurrentHealth(initialHP); }
    virtual int MaxHp() const = 0;

protected:
    virtual void SetCurrentHealth(int health) = 0;
    virtual void HandleHitReaction(const Vec3& /*position*/, const Vec3& /*forceDirection*/) {}
    virtual void PostDeathAction();
    virtual void Death() { OnDeath(*this); }
    virtual void ActivateDeathVFX() {}
    virtual void DeathVfxFinished() { OnDeathEffectFinished(*this); }
};

class HealthBase : public HealthBehaviourBase {
public:
    int maxHp = 4;

    int CurrentHealth() const override { return currentHealth_; }
    void OnEnable() override;  // well again

protected:
    void SetCurrentHealth(int health) override;
    int MaxHp() const override { return greatestHealth_; }

private:
    int currentHealth_ = 0;
    int greatestHealth_ = 0;  // in this life
};

class HealthBaseWithDelay : public HealthBase {
public:
    float hideTime = 3;  // seconds between the death and the end of its effect

protected:
    void PostDeathAction() override;
    void ActivateDeathVFX() override;

private:
    Routine FinishLater();
};

// Falls as its INpcHitReaction says, and then returns to its pool.
class NpcHealthBehaviour : public HealthBaseWithDelay {
public:
    void OnCreate() override;

protected:
    void HandleHitReaction(const Vec3& position, const Vec3& forceDirection) override;
    void ActivateDeathVFX() override;
    void DeathVfxFinished() override;

private:
    Ref<INpcHitReaction> npcHitReaction_;
};

// Whoever sits in the car falls out of it dead. The wreck burns for its hideTime, and stays until nobody looks at it.
class CarHealthBase : public HealthBaseWithDelay, public IFactionProvider {
public:
    city::FactionType factionType{};

    city::FactionType FactionType() const override { return factionType; }
    void OnCreate() override;

protected:
    void HandleHitReaction(const Vec3& position, const Vec3& forceDirection) override;
    void ActivateDeathVFX() override;
    void DeathVfxFinished() override;
    virtual void ClearAway();  // the wreck

private:
    Routine ClearAwayUnseen();

    Ref<IHitReaction> hitReaction_;
    Ref<ICarSlots> carSlots_;
};

// Goes at once, without a word.
class PlayerCarHealth : public HealthBaseWithDelay {
protected:
    void Death() override;
};

// A police car's engine smokes and burns as that of cars whose entities have their health.
class ChasingCarHealth : public CarHealthBase {
public:
    using CarHealthBase::TakeDamage;
    void TakeDamage(int damage) override;

protected:
    void SetCurrentHealth(int health) override;

private:
    Routine BurnOut();

    RoutineHandle burning_;
};

// Only counts.
class NpcCarHealthBehaviour : public Component, public IHealth {
public:
    int health = 0;

    bool IsAlive() const override { return health > 0; }
    int CurrentHealth() const override { return health; }
    void TakeDamage(int damage) override { health -= damage; }
    void TakeDamage(int damage, const Vec3&, const Vec3&) override { TakeDamage(damage); }
    void Initialize(int initialHP) override { health = initialHP; }
};

}  // namespace city
