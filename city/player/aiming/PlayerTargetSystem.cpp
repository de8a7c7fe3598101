#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Ground.h"
#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/npc/NpcBehaviour.h"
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

// Where the crosshair lies while it marks nothing.
Vec3 AimPointAhead(const PlayerTargetSettings& settings, const Vec3& player, const Vec3& direction) {
    return player + NormalizedSafe(direction) * settings.DefaultAimPointDistance;
}

// Far away it is larger, or who looks over the roof of his car would not see it.
float ScaleAt(float distance) {
    constexpr float LargeEnough = 7, Largest = 6;
    return std::clamp(distance / LargeEnough, 1.0f, Largest);
}

float DegreesBetween(const Vec3& way, const Vec3& aim) {
    const float lengths = Length(way) * Length(aim);
    return lengths > 0 ? std::acos(std::clamp(Dot(way, aim) / lengths, -1.0f, 1.0f)) * RadiansToDegrees : 180;
}

// Whom the crosshair catches, the best first.
enum class Rank : uint8_t { AttackerAhead, AttackerAside, Ahead, Nobody };

Rank RankOf(float degreesOff, float captureAngle, bool isAttacker) {
    constexpr float Picture = 120;  // degrees to each side; the camera stands behind the player
    if (degreesOff < captureAngle) return isAttacker ? Rank::AttackerAhead : Rank::Ahead;
    return isAttacker && degreesOff < Picture ? Rank::AttackerAside : Rank::Nobody;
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
        player_.Each([&](Entity self, InputComponent& input, const LocalTransform& player) {
            if (HasEmptyHands(self)) {
                input.CaughtDirection = Zero;
                return Hide();
            }
            switch (settings_->PlayerShootDirectionSource) {
                case ShootDirectionSource::Joystick:
                    return input.ShootDirection == Zero ? Hide()
                                                        : Put(AimPointAhead(*settings_, player.Position, input.ShootDirection));
                case ShootDirectionSource::Mouse:
                    input.CaughtDirection = Zero;
                    if (ShootsByPad()) return Catch(player.Position, input, /*turnsToAttackers=*/true);
                    return input.ShootInput == Zero ? Hide() : Mark(player.Position, input.ShootInput);
                case ShootDirectionSource::CrossHair:
                    input.CaughtDirection = Zero;
                    return Flat(input.ShootDirection) == Zero ? Hide()
                                                              : Catch(player.Position, input, /*turnsToAttackers=*/false);
            }
        });
    }

    bool HasEmptyHands(Entity player) {
        const auto* link = Entities().TryGet<const SceneObjectLink>(player);
        const auto* hands = link && link->Object ? link->Object->Get<NpcWeaponHolder>() : nullptr;
        return hands && !hands->CurrentWeapon();
    }

    // A house may stand between the player and the place. The mark then lies before its wall.
    void Mark(const Vec3& from, Vec3 place) {
        constexpr float BeforeWall = 0.8f;  // metres
        const Vec3 feet = OnGround(from), way = place - feet;
        if (const std::optional<float> share = ShareToWall(feet + Up, way))
            place = feet + NormalizedSafe(way) * std::max(Length(way) * *share - BeforeWall, 0.0f);
        Put(place, ScaleAt(Distance(feet, place)));
    }
    // Houses are bodies here, or else scene objects.
    std::optional<float> ShareToWall(const Vec3& from, const Vec3& way) {
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        if (const auto body = physics.CastRay(from, from + way, {.Categories = {.CollidesWith = CollisionCategories::Ground}}))
            return body->Fraction;
        const auto wall = CastLine(from, from + way, {.Layers = Layers::MaskOf("Default"), .Triggers = false});
        return wall ? std::optional(wall->Distance / Length(way)) : std::nullopt;
    }

    bool Attacks(Entity one) {
        return Entities().Has<EnemyNpcCombatStateTag>(one) ||
               (Entities().Has<FiringCarTag>(one) && Entities().IsOn<FiringCarTag>(one));
    }

    // The nearest target within the cone, or else a point ahead. A stick points at somebody, but a pad's trigger only says when
    // to shoot: it means those who attack, wherever they are in the picture.
    void Catch(const Vec3& player, InputComponent& input, bool turnsToAttackers) {
        Rank best = Rank::Nobody;
        const Vec3 aim = input.ShootDirection;
        Vec3 point = AimPointAhead(*settings_, player, aim);
        float scale = 1, nearest = settings_->MaxTargetDistanceSQ;
        const auto compare = [&](Entity one, const PlayerTargetComponent& target, const LocalToWorld& at) {
            if (Entities().Has<AliveTag>(one) && !Entities().IsOn<AliveTag>(one)) return;
            const Vec3 way = Flat(at.Position - player);
            const float distance = LengthSquared(way);
            if (distance >= settings_->MaxTargetDistanceSQ) return;
            const Rank rank = RankOf(DegreesBetween(way, aim), settings_->MaxCaptureAngle, turnsToAttackers && Attacks(one));
            if (rank == Rank::Nobody || std::pair(rank, distance) >= std::pair(best, nearest)) return;
            best = rank;
            nearest = distance;
            scale = target.ScaleRadius;
            input.CaughtDirection = NormalizedSafe(way);
            point = at.Position;
        };
        targets_.Each(compare);
        neverCulled_.Each(compare);
        Put(point, scale);
        // Its bullets fly along a slope.
        const Vec3 slope = OnGround(point) - OnGround(player);
        if (constexpr float Level = 0.01f; std::abs(slope.y) > Level * Length(slope)) input.CaughtDirection = Normalized(slope);
    }

    void Hide() { MoveTo({{0, -100, 0}}); }
    void Put(const Vec3& place, float scale = 1) {
        const auto [ground, normal] = FindGround(place);
        MoveTo({ground + Up * settings_->DefaultAimPointYPosition, LookRotation(Cross(Right, normal), normal)}, scale);
    }

    // In the world at once, since its object follows in the next frame.
    void MoveTo(const RigidTransform& place, float scale = 1) {
        crossHairs_.Each([&](LocalTransform& at, LocalToWorld& shown, CrossHairComponent& crossHair,
                             Touch<CrossHairUpdateScaleTag> changed) {
            at.Position = shown.Position = place.Position;
            at.Rotation = place.Rotation;
            if (std::exchange(crossHair.TargetScale, scale) != scale) changed.Switch(true);
        });
    }
};
SYSTEM(PlayerTargetSystem).In<LateSimulationGroup>();

}  // namespace city
