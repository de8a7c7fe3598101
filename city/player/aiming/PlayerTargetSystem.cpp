#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/player/Components.h"
#include "city/player/MotionInputs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"

namespace city {

namespace {

Vec3 AtAimHeight(const PlayerTargetSettings& settings, const Vec3& place) {
    return {place.x, settings.DefaultAimPointYPosition, place.z};
}

// Where the crosshair lies while it marks nothing.
Vec3 AimPointAhead(const PlayerTargetSettings& settings, const Vec3& player, const Vec3& direction) {
    return AtAimHeight(settings, player + NormalizedSafe(direction) * settings.DefaultAimPointDistance);
}

// Far away it is larger, or who looks over the roof of his car would not see it.
float ScaleAt(float distance) {
    constexpr float LargeEnough = 7, Largest = 6;
    return std::clamp(distance / LargeEnough, 1.0f, Largest);
}

bool IsWithinCone(const Vec3& way, const Vec3& aim, float degrees) {
    const float lengths = Length(way) * Length(aim);
    return lengths > 0 && std::acos(std::clamp(Dot(way, aim) / lengths, -1.0f, 1.0f)) * RadiansToDegrees < degrees;
}

}  // namespace

// Puts the crosshair where the player aims. Heights count for nothing, so that it lies at the feet of what it catches.
struct PlayerTargetSystem : System {
    Query<const PlayerTargetComponent, const LocalToWorld, On<InViewOfCameraTag>> targets_;
    Query<const PlayerTargetComponent, const LocalToWorld, Absent<InViewOfCameraTag>> neverCulled_;  // characters
    Query<InputComponent, const LocalTransform, On<PlayerTag>> player_{Required};
    Query<LocalTransform, LocalToWorld, CrossHairComponent, Touch<CrossHairUpdateScaleTag>> crossHairs_{Required};
    Setting<PlayerTargetSettingsReference> settings_;

    void OnStopRunning() override { Hide(); }  // the player is dead
    void OnUpdate() override {
        if (player_.Count() != 1) return;
        player_.Each([&](InputComponent& input, const LocalTransform& player) {
            switch (settings_->PlayerShootDirectionSource) {
                case ShootDirectionSource::Joystick:
                    return input.ShootDirection == Zero ? Hide()
                                                        : Put(AimPointAhead(*settings_, player.Position, input.ShootDirection));
                case ShootDirectionSource::Mouse:
                    input.CaughtDirection = Zero;
                    if (ShootsByPad()) return Catch(player.Position, input);
                    return input.ShootInput == Zero ? Hide() : Mark(player.Position, input.ShootInput);
                case ShootDirectionSource::CrossHair:
                    input.CaughtDirection = Zero;
                    return Flat(input.ShootDirection) == Zero ? Hide() : Catch(player.Position, input);
            }
        });
    }

    // Who points at a house points at the ground behind its wall. The mark then lies before that.
    void Mark(const Vec3& from, Vec3 place) {
        constexpr float BeforeWall = 0.8f;  // metres
        const Vec3 way = place - Flat(from);
        if (const std::optional<float> share = ShareToWall(Flat(from) + Up, way))
            place = Flat(from) + NormalizedSafe(way) * std::max(Length(way) * *share - BeforeWall, 0.0f);
        Put(AtAimHeight(*settings_, place), ScaleAt(Distance(Flat(from), place)));
    }
    // Houses are bodies here, or else scene objects.
    std::optional<float> ShareToWall(const Vec3& from, const Vec3& way) {
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        if (const auto body = physics.CastRay(from, from + way, {.Categories = {.CollidesWith = CollisionCategories::Ground}}))
            return body->Fraction;
        const auto wall = CastLine(from, from + way, {.Layers = Layers::MaskOf("Default"), .Triggers = false});
        return wall ? std::optional(wall->Distance / Length(way)) : std::nullopt;
    }

    // The nearest target within the cone, or else a point ahead.
    void Catch(const Vec3& player, InputComponent& input) {
        const Vec3 aim = input.ShootDirection;
        Vec3 point = AimPointAhead(*settings_, player, aim);
        float scale = 1, nearest = settings_->MaxTargetDistanceSQ;
        const auto compare = [&](Entity one, const PlayerTargetComponent& target, const LocalToWorld& at) {
            if (Entities().Has<AliveTag>(one) && !Entities().IsOn<AliveTag>(one)) return;
            const Vec3 way = Flat(at.Position - player);
            const float distance = LengthSquared(way);
            if (distance >= nearest || !IsWithinCone(way, aim, settings_->MaxCaptureAngle)) return;
            nearest = distance;
            scale = target.ScaleRadius;
            input.CaughtDirection = NormalizedSafe(way);
            point = AtAimHeight(*settings_, at.Position);
        };
        targets_.Each(compare);
        neverCulled_.Each(compare);
        Put(point, scale);
    }

    void Hide() { Put({0, -100, 0}); }

    // In the world at once, since its object follows in the next frame.
    void Put(const Vec3& point, float scale = 1) {
        crossHairs_.Each([&](LocalTransform& at, LocalToWorld& place, CrossHairComponent& crossHair,
                             Touch<CrossHairUpdateScaleTag> changed) {
            at.Position = place.Position = point;
            if (std::exchange(crossHair.TargetScale, scale) != scale) changed.Switch(true);
        });
    }
};
SYSTEM(PlayerTargetSystem).In<LateSimulationGroup>();

}  // namespace city
