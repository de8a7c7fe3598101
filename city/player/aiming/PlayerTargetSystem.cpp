#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/player/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

constexpr Vec3 OutOfSight{-1000, -100, 0};

// Where the crosshair lies while it marks nothing.
Vec3 AimPointAhead(const PlayerTargetSettings& settings, const Vec3& player, const Vec3& direction) {
    const Vec3 ahead = player + NormalizedSafe(direction) * settings.DefaultAimPointDistance;
    return {ahead.x, settings.DefaultAimPointYPosition, ahead.z};
}

bool IsWithinCone(const Vec3& way, const Vec3& aim, float degrees) {
    const float lengths = Length(way) * Length(aim);
    return lengths > 0 && std::acos(std::clamp(Dot(way, aim) / lengths, -1.0f, 1.0f)) * RadiansToDegrees < degrees;
}

}  // namespace

// Puts the crosshair where the player aims. Heights count for nothing, so that it lies at the feet of what it catches.
struct PlayerTargetSystem : System {
    Query<const PlayerTargetComponent, const LocalToWorld, On<InViewOfCameraTag>> targets_;
    Query<const InputComponent, const LocalTransform, On<PlayerTag>> player_{Required};
    Query<LocalTransform, CrossHairComponent, Touch<CrossHairUpdateScaleTag>> crossHairs_{Required};
    Setting<PlayerTargetSettingsReference> settings_;

    void OnUpdate() override {
        if (player_.Count() != 1) return;
        player_.Each([&](const InputComponent& input, const LocalTransform& player) {
            switch (settings_->PlayerShootDirectionSource) {
                case ShootDirectionSource::Joystick:
                    return Place(input.ShootDirection == Zero
                                     ? OutOfSight
                                     : AimPointAhead(*settings_, player.Position, input.ShootDirection));
                case ShootDirectionSource::Mouse:
                    return Place(input.ShootInput == Zero
                                     ? OutOfSight
                                     : Vec3(input.ShootInput.x, settings_->DefaultAimPointYPosition, input.ShootInput.z));
                case ShootDirectionSource::CrossHair:
                    return Catch(player.Position, input.ShootDirection);
            }
        });
    }

    void Place(const Vec3& point, float scale = 1) {
        crossHairs_.Each([&](LocalTransform& at, CrossHairComponent& crossHair, Touch<CrossHairUpdateScaleTag> changed) {
            at.Position = point;
            if (std::exchange(crossHair.TargetScale, scale) != scale) changed.Switch(true);
        });
    }

    // The nearest target within the cone, or else a point ahead.
    void Catch(const Vec3& player, const Vec3& aim) {
        if (Flat(aim) == Zero) return Hide();
        Vec3 point = AimPointAhead(*settings_, player, aim);
        float scale = 1, nearest = settings_->MaxTargetDistanceSQ;
        targets_.Each([&](const PlayerTargetComponent& target, const LocalToWorld& at) {
            const Vec3 way = Flat(at.Position - player);
            const float distance = LengthSquared(way);
            if (distance >= nearest || !IsWithinCone(way, aim, settings_->MaxCaptureAngle)) return;
            nearest = distance;
            scale = target.ScaleRadius;
            point = {at.Position.x, settings_->DefaultAimPointYPosition, at.Position.z};
        });
        Place(point, scale);
    }

    void Hide() {
        crossHairs_.Each([](LocalTransform& at, const CrossHairComponent&, const Touch<CrossHairUpdateScaleTag>&) {
            at.Position = {0, -100, 0};
        });
    }
};
SYSTEM(PlayerTargetSystem).In<LateSimulationGroup>();

}  // namespace city
