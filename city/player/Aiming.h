#pragma once

#include "city/npc/Controls.h"
#include "city/player/Components.h"
#include "city/player/MotionInputs.h"
#include "engine/render/SceneCamera.h"

// What a player shoots at, and the crosshair that says so.
namespace city {

// --- the crosshair: an entity that is aimed, and the scene object that shows it ---

class CrossHair : public Component {};

class CrossHairCreator : public Component {
public:
    Ref<CrossHair> crossHairPrefab;  // content/City/CrossHair.template

    CrossHair* Create();  // out of sight; null without a template
    void OnDestroy() override;

private:
    Entity entity_;
};

// Lets the crosshair catch what is baked of its object.
class PlayerTargetAuthoring : public Component {
public:
    float ScaleRadius = 1;  // of the crosshair meanwhile
};

// --- whoever shoots for the player asks these ---

// A joystick gives the direction, as the camera sees it. The crosshair is the target.
class JoystickTargetProvider final : public IShootTargetProvider {
public:
    JoystickTargetProvider(const IMotionInput& input, SceneCamera& camera, CrossHair* crossHair)
        : input_(input), camera_(camera), crossHair_(crossHair) {}
    bool HasTarget() const override;
    Vec3 GetTarget() override;
    // As long as the stick is tilted.
    std::optional<Vec3> GetShootDirection(const Vec3& sourcePosition) override;

private:
    const IMotionInput& input_;
    Ref<SceneCamera> camera_;
    Ref<CrossHair> crossHair_;
};

// The pressed mouse points at people, cars or the ground. The pad shoots ahead, and the crosshair is its target.
class PlayerShootMouseTargetProvider final : public ShootTargetProviderBase {
public:
    PlayerShootMouseTargetProvider(SceneCamera& mainCamera, CrossHair* crossHair)
        : mainCamera_(mainCamera), crossHair_(crossHair) {}
    bool HasTarget() const override { return pointedAt_.Place != Zero; }  // also after the button was let go
    Vec3 GetTarget() override;
    std::optional<Vec3> GetShootDirection(const Vec3& sourcePosition) override;

private:
    Ref<SceneCamera> mainCamera_;
    Ref<CrossHair> crossHair_;
    PointedAt pointedAt_;
};

// Makes the crosshair and the provider that goes with a way to aim.
class PlayerTargetProvider : public Component {
public:
    Ref<CrossHairCreator> crossHairCreator;

    std::unique_ptr<IShootTargetProvider> Create(const IMotionInput& input, SceneCamera& camera,
                                                 ShootDirectionSource shootDirectionSource) const;
};

}  // namespace city
