#include "game/rig/WeaponManager.h"

#include "engine/render/Effects.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(WeaponManager) {
    using T = WeaponManager;
    field("normalSensitivity", &T::normalSensitivity).Range(0, 100).Help("Of the mouse, while it is not aimed");
    field("aimSensitivity", &T::aimSensitivity).Range(0, 100).Help("Of the mouse, while it is aimed");
    field("CurrentWeaponBulletSpawnPoint", &T::CurrentWeaponBulletSpawnPoint).Help("The muzzle");
    field("CartridgeEjectEffectSpawnPoint", &T::CartridgeEjectEffectSpawnPoint);
    field("LeftHand", &T::LeftHand).Help("Where the other hand holds it while it is aimed; none: as the clips have it");
    field("WeaponBulletPrefab", &T::WeaponBulletPrefab).Help("One named \"Bullet\" is a bullet, any other a rocket");
    field("BulletSpeed", &T::BulletSpeed).Range(1, 2000).Unit("m/s").Help("Also of rockets");
    field("particleSystem", &T::particleSystem).Help("The muzzle flash, a template");
    field("cartridgeEjectEffect", &T::cartridgeEjectEffect).Help("What it throws out, a template");
    field("WeaponIdleTriggerName", &T::WeaponIdleTriggerName).Help("Of the layer 1 of the figure's animator");
    field("WeaponAimTriggerName", &T::WeaponAimTriggerName).Help("Of the same layer");
    field("WeaponShootAnimationName", &T::WeaponShootAnimationName).Help("A state there, which leads back to aiming");
    field("Crosshair", &T::Crosshair).Help("A template, shown to who aims with it");
}

bool WeaponManager::FiresBullets() const { return WeaponBulletPrefab && WeaponBulletPrefab->Name() == "Bullet"; }

void WeaponManager::ShowShot() {
    Play(flash_, particleSystem, CurrentWeaponBulletSpawnPoint);
    Play(cartridge_, cartridgeEjectEffect, CartridgeEjectEffectSpawnPoint);
}

void WeaponManager::Play(Ref<ParticleEffect>& own, const Ref<ParticleEffect>& original, const Ref<SceneObject>& place) {
    if (!original || !place) return;
    if (!own) {
        own = GetStage().Copy(*original, place.Get());
        own->Owner().SetLocalPosition(Zero);
        own->Owner().SetLocalRotation(Identity);
    }
    own->Play();
}

}  // namespace game
