#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/npc/Health.h"
#include "engine/render/Values.h"

namespace engine {
class RigidBody;
}

namespace city {

class HybridComponentRootBehaviour;
class SoundData;
struct CarHitReactionConfig;
struct HealthComponent;
struct IHybridEntityRef;

// What a hit and the end of a car look like, where its scene object has the health.
class CarVfxBehaviour : public Component, public IHitReaction {
public:
    float applyForceOffset = -1.6f;  // along the car, where the blast lifts it
    float initialYForce = 8;         // m/s
    float initialForwardForce = 5;
    bool addSmoke = true;
    float smokeOffset = 2;
    Ref<SoundData> hitSound, explodeSound;

    void HandleHitReaction(const Vec3& hitPosition, const Vec3& hitDirection) override;
    void ActivateDeathVFX() override;
    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void Shudder();
    Routine Buckle(RecordRef<CarHitReactionConfig> config);
    void Straighten();
    void Char();
    void PlayEffects();

    std::optional<std::string> ownMaterial_;  // while it shudders from a hit
    double shuddersUntil_ = 0;
    std::optional<NamedValues> freshLook_;  // of a wreck's hull, for its next car
    Ref<RigidBody> rb_;
    Ref<HealthBaseWithDelay> healthBaseWithDelay_;
};

// Of the hull of a hybrid car. Its health is that of its entity, so that whoever asks either gets the same answer. A wreck's
// scripts rest.
class HybridCarHealth : public CarHealthBase {
public:
    HybridCarHealth() { hideTime = 10; }  // as long as the wrecks of entities burn

    using CarHealthBase::TakeDamage;
    void TakeDamage(int damage) override;
    int CurrentHealth() const override;
    void OnCreate() override;

protected:
    void SetCurrentHealth(int health) override;
    int MaxHp() const override;
    void Death() override;
    Entity RelatedEntity() const;
    HealthComponent* EntityHealth() const;  // null without an entity, and in a city without health

private:
    Ref<IHybridEntityRef> entity_;
    Ref<HybridComponentRootBehaviour> hybridComponentRootBehaviour_;
};

// Of the hull of a player's car.
class PlayerHullHealth : public HybridCarHealth {
public:
    // The player's while he sits in the car. Once he has left it, his bullets hurt it, too.
    city::FactionType FactionType() const override;

protected:
    void ClearAway() override;
};

}  // namespace city
