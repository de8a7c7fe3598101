#pragma once

#include "engine/animation/AnimationName.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine {
class ParticleEffect;
}

namespace game {

// The settings of a weapon's model. It hangs in the hand that holds it, and points along z.
class WeaponManager final : public Component {
public:
    float normalSensitivity = 1, aimSensitivity = 0.5f;  // of the mouse
    Ref<SceneObject> CurrentWeaponBulletSpawnPoint;      // the muzzle
    Ref<SceneObject> CartridgeEjectEffectSpawnPoint;
    Ref<SceneObject> LeftHand;                 // where the other hand holds it while it is aimed; none: as the clips have it
    Ref<SceneObject> WeaponBulletPrefab;       // one named "Bullet" flies as a bullet, any other as a rocket
    float BulletSpeed = 300;                   // m/s
    Ref<ParticleEffect> particleSystem;        // the muzzle flash, a template
    Ref<ParticleEffect> cartridgeEjectEffect;  // the same for what it throws out
    // Of the layer 1 of the figure's animator: two triggers, and a state that goes back to aiming by itself.
    std::string WeaponIdleTriggerName = "PistolIdle", WeaponAimTriggerName = "PistolAim";
    std::string WeaponShootAnimationName = "RevolverShoot";
    Ref<SceneObject> Crosshair;  // a template, shown to who aims with it

    bool FiresBullets() const;
    SceneObject& Muzzle() const { return CurrentWeaponBulletSpawnPoint ? *CurrentWeaponBulletSpawnPoint : Owner(); }
    void ShowShot();  // its flash and its cartridge

private:
    void Play(Ref<ParticleEffect>& own, const Ref<ParticleEffect>& original, const Ref<SceneObject>& place);

    Ref<ParticleEffect> flash_, cartridge_;  // made for the first shot
};

}  // namespace game
