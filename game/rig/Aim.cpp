#include "game/rig/Aim.h"

#include "engine/animation/Animator.h"
#include "engine/base/Damping.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/people/Person.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ShowOnly.h"
#include "engine/scene/Stage.h"
#include "game/rig/Crosshair.h"
#include "game/rig/ThirdPersonController.h"
#include "game/rig/WeaponManager.h"

namespace game {

COMPONENT(Aim) {
    field.Order(10);  // the controller has moved the figure
    field("Weapons", &Aim::Weapons).Help("Its children are the models, each with a WeaponManager");
    field("isFirstPerson", &Aim::isFirstPerson);
    field("FirstPersonIdleCamera", &Aim::FirstPersonIdleCamera);
}

namespace {

constexpr int WeaponLayer = 1;

float PitchOf(const Vec3& way) { return -std::atan2(way.y, Length(Flat(way))) * RadiansToDegrees; }

}  // namespace

void Aim::OnCreate() {
    animator_ = Owner().Get<Animator>();
    person_ = Owner().Get<Person>();
    controller_ = Owner().Get<ThirdPersonController>();
    if (!Weapons) return;
    if (person_ && person_->HasBody()) Weapons->SetParent(&person_->HandAnchor(), /*keepWorldPlace=*/false);
    ShowOnly(*Weapons, nullptr);
}

bool Aim::IsSteered() const { return controller_ && controller_->IsSteered(); }

WeaponManager* Aim::Find(std::string_view name) const {
    const SceneObject* model = Weapons ? Weapons->FindChild(name) : nullptr;
    return model ? model->Get<WeaponManager>() : nullptr;
}

void Aim::Hold(WeaponManager* weapon) {
    if (weapon_ == weapon) return;
    weapon_ = weapon;
    if (Weapons) ShowOnly(*Weapons, weapon ? &weapon->Owner() : nullptr);
    if (animator_) animator_->SetLayerWeight(WeaponLayer, weapon ? 1 : 0);
    Apply();
}

void Aim::SetAiming(bool isAiming) {
    if (std::exchange(isAiming_, isAiming) != isAiming) Apply();
}

void Aim::Apply() {
    const bool aims = IsAiming();
    if (animator_ && weapon_) {
        animator_->ResetTrigger(aims ? weapon_->WeaponIdleTriggerName : weapon_->WeaponAimTriggerName);
        animator_->SetTrigger(aims ? weapon_->WeaponAimTriggerName : weapon_->WeaponIdleTriggerName);
    }
    if (animator_) {
        animator_->Goal(Limb::LeftHand) = {.Weight = aims && weapon_->LeftHand ? 1.0f : 0.0f,
                                           .Target = aims ? weapon_->LeftHand : nullptr};
    }
    if (!IsSteered()) return;

    controller_->SetRotateOnMove(!aims && !isFirstPerson);
    if (weapon_) controller_->SetSensitivity(aims ? weapon_->aimSensitivity : weapon_->normalSensitivity);
    if (!camera_) {
        if (const SceneObject* object = GetStage().Find("PlayerFollowCameraWeaponAim")) camera_ = object->Get<VirtualCamera>();
    }
    if (camera_) camera_->follow = controller_->CameraTarget, camera_->SetEnabled(aims && !isFirstPerson);
    if (aims && crosshairOf_ != weapon_) {
        if (crosshair_) Destroy(&crosshair_->Owner());
        crosshair_ = weapon_->Crosshair ? GetStage().Copy(*weapon_->Crosshair, &Owner()).Get<Crosshair>() : nullptr;
        crosshairOf_ = weapon_;
    }
    if (crosshair_) crosshair_->Owner().SetActive(aims);
}

void Aim::OnFrame() {
    const float seconds = GetStage().Time.Now().Delta;
    if (IsSteered()) {
        const bool looksOut = isFirstPerson && !controller_->IsCameraBlocked();  // in a vehicle, that has the view
        if (FirstPersonIdleCamera) FirstPersonIdleCamera->SetEnabled(looksOut);
        if (IsAiming() || looksOut) TurnToView(seconds);
        if (IsAiming() && crosshair_) crosshair_->SetBlocked(IsWayBlocked());
    }
    shownPitch_ = Lerp(shownPitch_, IsAiming() ? pitch_ : 0, DampedShare(0.15f, seconds));
}

void Aim::TurnToView(float seconds) {
    constexpr float Pace = 20;  // of what is left, per second
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return;
    const Vec3 view = camera->Owner().Forward(), to = Normalized(Flat(view));
    pitch_ = PitchOf(view);
    if (to != Zero) Owner().SetRotation(LookRotation(Lerp(Owner().Forward(), to, std::min(1.0f, Pace * seconds))));
}

// The clips aim ahead. The chest takes arms, weapon and head along.
void Aim::OnLateFrame() {
    constexpr float Slight = 0.1f;  // degrees
    if (!person_ || !person_->HasBody() || !animator_ || !animator_->Enabled()) return;
    if (std::abs(shownPitch_) < Slight || GetStage().Time.Now().Delta <= 0) return;  // without time, the last pose stays
    SceneObject& chest = person_->BoneObject(Bone::Chest);
    chest.SetRotation(AngleAxis(shownPitch_, Owner().Rotation() * Right) * chest.Rotation());
}

void Aim::PointAlong(const Vec3& direction) { pitch_ = PitchOf(direction); }

void Aim::ShowShot() {
    if (!weapon_) return;
    if (animator_) animator_->Play(weapon_->WeaponShootAnimationName, {.Layer = WeaponLayer, .NormalizedTime = 0});
    weapon_->ShowShot();
}

QueryFilter Aim::WhatShotsMeet(const SceneObject& inWorld) {
    return {.Layers = ~Layers::MaskOf("Barrier"), .Triggers = false, .WorldOf = &inWorld};
}

void Aim::ShowHit() {
    if (crosshair_) crosshair_->ShowHit();
}

Vec3 Aim::PointInView() const {
    constexpr float Far = 500;  // metres
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return ChestOf(Owner()) + Owner().Forward() * Far;
    const Vec3 eye = camera->Owner().Position(), view = camera->Owner().Forward();
    const Vec3 start = eye + view * std::max(0.0f, Dot(ChestOf(Owner()) - eye, view));
    for (const Hit& hit : CastRayAll(start, view, Far, WhatShotsMeet(Owner()))) {
        if (hit.Object != &Owner() && !hit.Object->IsBelow(Owner())) return hit.Point;
    }
    return start + view * Far;
}

// A shot begins at the muzzle, beside whatever stands between that and the chest.
bool Aim::IsWayBlocked() const {
    constexpr float Around = 0.5f;  // metres; somebody's arm before his chest blocks nothing
    const auto isBlocked = [&](const Vec3& from, const Vec3& to, float around) {
        return std::ranges::any_of(
            CastRayAll(from, to - from, std::max(Distance(from, to) - around, 0.0f), WhatShotsMeet(Owner())),
            [this](const Hit& hit) { return hit.Object != &Owner() && !hit.Object->IsBelow(Owner()); });
    };
    const Vec3 chest = ChestOf(Owner()), muzzle = weapon_ ? weapon_->Muzzle().Position() : chest;
    return (weapon_ && isBlocked(chest, muzzle, 0)) || isBlocked(muzzle, PointInView(), Around);
}

}  // namespace game
