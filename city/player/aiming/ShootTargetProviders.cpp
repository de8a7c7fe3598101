/*
 * Turns what the player aims with, a stick or the mouse, into a target point and a direction of
 * length one. Create picks the provider for the chosen source and hands it the cross-hair, which
 * may be null. Directions from a stick or pad follow the slope of the ground, while those from the
 * mouse lead a moving target. An empty direction means that nothing is aimed at.
 */
#include "city/core/Ground.h"
#include "city/player/Aiming.h"
#include "city/player/MotionInputs.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PlayerTargetProvider) { field("crossHairCreator", &PlayerTargetProvider::crossHairCreator); }

// This compares squares, so whatever is shorter than 0.00001 counts as none.
static bool IsNone(const Vec3& input) { return LengthSquared(input) < 1e-10f; }

// A stick points at no height, so the shot goes along the ground, uphill and downhill.
static Vec3 AlongGround(const Vec3& from, const Vec3& way) {
    constexpr float Ahead = 10;  // metres
    return Normalized(OnGround(from + Normalized(way) * Ahead) - OnGround(from));
}

bool JoystickTargetProvider::HasTarget() const { return !IsNone(input_.FireInput()); }

Vec3 JoystickTargetProvider::GetTarget() { return crossHair_ ? crossHair_->Owner().Position() : Zero; }

std::optional<Vec3> JoystickTargetProvider::GetShootDirection(const Vec3& sourcePosition) {
    const Vec3 stick = input_.FireInput();
    if (IsNone(stick)) return std::nullopt;
    return AlongGround(sourcePosition, TurnedWithCamera(*camera_, stick));
}

Vec3 PlayerShootMouseTargetProvider::GetTarget() {
    if (ShootsByPad()) return crossHair_ ? crossHair_->Owner().Position() : Zero;
    if (!Input::Current().IsHeld(MouseButton::Left)) return Zero;
    // The whole find is kept, not just its place: GetShootDirection needs the velocity as well.
    pointedAt_ = FindUnderMouse(*mainCamera_);
    return pointedAt_.Place;
}

std::optional<Vec3> PlayerShootMouseTargetProvider::GetShootDirection(const Vec3& sourcePosition) {
    if (ShootsByPad()) return AlongGround(sourcePosition, TurnedWithCamera(*mainCamera_, Forward));
    // This call has to come first, since it refreshes `pointedAt_`, whose velocity gives the lead
    // below.
    const Vec3 target = GetTarget();
    if (IsNone(target)) return std::nullopt;
    // Ahead of a running target, where the bullet will meet it.
    constexpr float BulletSpeed = 60;
    // Distance over speed is the time of flight: at 30 m it is 0.5 s, so a target running at 4 m/s
    // is led by 2 m.
    const Vec3 lead = Flat(pointedAt_.Velocity) * (Distance(target, sourcePosition) / BulletSpeed);
    return Normalized(target + lead + TargetOffset - sourcePosition);
}

std::unique_ptr<IShootTargetProvider> PlayerTargetProvider::Create(const IMotionInput& input, SceneCamera& camera,
                                                                   ShootDirectionSource shootDirectionSource) const {
    CrossHair* crossHair = crossHairCreator ? crossHairCreator->Create() : nullptr;
    if (shootDirectionSource == ShootDirectionSource::Mouse)
        return std::make_unique<PlayerShootMouseTargetProvider>(camera, crossHair);
    return std::make_unique<JoystickTargetProvider>(input, camera, crossHair);
}

}  // namespace city
