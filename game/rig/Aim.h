#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine {
class Animator;
class Person;
class VirtualCamera;
struct QueryFilter;
}  // namespace engine

namespace game {

class Crosshair;
class ThirdPersonController;
class WeaponManager;

// What a figure holds, and how it aims that. The figure that is steered here turns with the view, and is seen over its shoulder
// with a crosshair in the middle. A copy takes the pose.
//
//     aim.Hold(aim.Find("Revolver"));
//     aim.SetAiming(true);
//     Shoot(aim.Weapon()->Muzzle().Position(), aim.PointInView());
//     aim.ShowShot();
class Aim final : public Component {
public:
    Ref<SceneObject> Weapons;  // its children are the models, each with a WeaponManager. It moves into the right hand
    bool isFirstPerson = false;
    Ref<VirtualCamera> FirstPersonIdleCamera;

    WeaponManager* Find(std::string_view name) const;  // null when no model is named so
    WeaponManager* Weapon() const { return weapon_.Get(); }
    void Hold(WeaponManager* weapon);  // null empties the hands

    bool IsAiming() const { return isAiming_ && weapon_; }
    void SetAiming(bool isAiming);
    void ShowShot();                         // recoil, flash and cartridge
    void ShowHit();                          // on the crosshair
    void PointAlong(const Vec3& direction);  // of a copy, which learns from its shots how high it aims

    // The middle of a figure's chest, from which it shoots.
    static Vec3 ChestOf(const SceneObject& figure) { return figure.Position() + Up * 1.2f; }
    static QueryFilter WhatShotsMeet(const SceneObject& inWorld);
    // What lies under the crosshair, or a point far behind it. What is nearer to the camera than the figure does not count.
    Vec3 PointInView() const;
    bool IsWayBlocked() const;  // the camera looks past something that the shot will hit

    void OnCreate() override;
    void OnFrame() override;
    void OnLateFrame() override;
    void OnDisable() override { SetAiming(false); }

private:
    bool IsSteered() const;
    void Apply();  // what depends on the weapon and on whether it is aimed
    void TurnToView(float seconds);

    Ref<Animator> animator_;
    Ref<Person> person_;
    Ref<ThirdPersonController> controller_;
    Ref<VirtualCamera> camera_;  // over the shoulder
    Ref<Crosshair> crosshair_;
    Ref<WeaponManager> weapon_, crosshairOf_;
    bool isAiming_ = false;
    float pitch_ = 0, shownPitch_ = 0;  // degrees downwards
};

}  // namespace game
