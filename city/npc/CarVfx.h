#pragma once

#include "city/npc/Health.h"

namespace engine {
class RigidBody;
}

namespace city {

class HybridComponentRootBehaviour;
class SoundData;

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

private:
    void PlayEffects();

    Ref<RigidBody> rb_;
    Ref<HealthBaseWithDelay> healthBaseWithDelay_;
};

// Of the hull of a hybrid car. A wreck's scripts rest.
class HybridCarHealth : public CarHealthBase {
public:
    void OnCreate() override;

protected:
    void Death() override;
    void DeathVfxFinished() override;

private:
    Ref<HybridComponentRootBehaviour> hybridComponentRootBehaviour_;
};

}  // namespace city
