#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Ground.h"
#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Components.h"
#include "city/npc/NpcBehaviour.h"
#include "city/player/Components.h"
#include "city/player/MotionInputs.h"
#include "city/player/aiming/Targets.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/Solid.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

float DegreesBetween(const Vec3& way, const Vec3& aim) {
    const float lengths = Length(way) * Length(aim);
    return lengths > 0 ? std::acos(std::clamp(Dot(way, aim) / lengths, -1.0f, 1.0f)) * RadiansToDegrees : 180;
}

// Whom the crosshair catches, the best first.
enum class Rank : uint8_t { HeldAndPointedAt, PointedAt, Held, AttackerAhead, AttackerAside, CoveredAttacker, Ahead, Nobody };

constexpr double BetweenBursts = 1.5;  // seconds

// Whom it may catch: a stick on the screen points at somebody. A pad's trigger only says when to shoot, and the left stick
// whom. In a car that drives this stick steers, so all who attack it are meant.
enum class Aid : uint8_t { AheadOnly, AttackersAtStick, AttackersAllAround };

std::optional<Camera> Eye() {
    const Stage* stage = Stage::FindCurrent();
    const SceneCamera* camera = stage ? SceneCamera::Main(*stage) : nullptr;
    return camera ? std::optional(camera->View()) : std::nullopt;
}

bool IsInPicture(const Camera& eye, const Vec3& place) {
    constexpr float Border = 0.03f;  // of the picture
    const Vec3 seen = eye.ToViewport(place);
    return seen.z > 0 && std::min({seen.x, 1 - seen.x, seen.y, 1 - seen.y}) > Border;
}

// Or else as far from the player on the way there as one sees, by bisection.
Vec3 IntoPicture(const Camera& eye, const Vec3& player, const Vec3& place) {
    if (IsInPicture(eye, place) || !IsInPicture(eye, player)) return place;
    float seen = 0, unseen = 1;
    for (int step = 0; step < 10; ++step) {
        const float middle = (seen + unseen) / 2;
        (IsInPicture(eye, Lerp(player, place, middle)) ? seen : unseen) = middle;
    }
    return Lerp(player, place, seen);
}

}  // namespace

// Puts the crosshair onto what a shot would hit, or else onto the ground where the player aims.
struct PlayerTargetSystem : System {
    Query<const PlayerTargetComponent, const LocalToWorld, On<InViewOfCameraTag>> targets_;
    Query<const PlayerTargetComponent, const LocalToWorld, Absent<InViewOfCameraTag>> neverCulled_;  // characters
    Query<InputComponent, const LocalTransform, On<PlayerTag>> player_{Required};
    Query<LocalTransform, LocalToWorld, CrossHairComponent, Touch<CrossHairUpdateScaleTag>> crossHairs_{Required};
    Setting<PlayerTargetSettingsReference> settings_;
    Entity caught_;  // by a pad's trigger that is still held, or was a moment ago
    double forgets_ = 0;

    void OnStopRunning() override { Hide(); }  // the player is dead
    void OnUpdate() override {
        if (player_.Count() != 1) return;
        player_.Each([&](Entity self, InputComponent& input, const LocalTransform& player) {
            const Vec3 ahead = PointAhead(self, player.Position, input.ShootDirection);
            if (HasEmptyHands(self)) {
                input.CaughtDirection = Zero;
                return Hide();
            }
            switch (settings_->PlayerShootDirectionSource) {
                case ShootDirectionSource::Joystick:
                    return input.ShootDirection == Zero ? Hide() : Mark(player.Position, ahead);
                case ShootDirectionSource::Mouse:
                    input.CaughtDirection = Zero;
                    if (ShootsByPad()) {
                        forgets_ = Time().Elapsed + BetweenBursts;
                        return Catch(player.Position, ahead, input,
                                     Drives(self) ? Aid::AttackersAllAround : Aid::AttackersAtStick);
                    }
                    if (Time().Elapsed > forgets_) caught_ = {};
                    return input.ShootInput == Zero ? Hide() : MarkPointedAt(player.Position, input.ShootInput);
                case ShootDirectionSource::CrossHair:
                    input.CaughtDirection = Zero;
                    return Flat(input.ShootDirection) == Zero ? Hide() : Catch(player.Position, ahead, input, Aid::AheadOnly);
            }
        });
    }

    // Where the crosshair lies while it marks nothing. It would hide the bonnet of the player's own car.
    Vec3 PointAhead(Entity self, const Vec3& player, const Vec3& direction) {
        const auto* car = Entities().TryGet<const BoundsComponent>(self);
        const float bonnet = car ? car->Size.z / 2 : 0;
        return player + NormalizedSafe(direction) * (settings_->DefaultAimPointDistance + bonnet);
    }

    // In a car, all who sit there.
    bool HasEmptyHands(Entity player) {
        const auto* link = Entities().TryGet<const SceneObjectLink>(player);
        if (!link || !link->Object) return false;
        const auto isArmed = [](const SceneObject& one) {
            const auto* hands = one.Get<NpcWeaponHolder>();
            return !hands || hands->CurrentWeapon();
        };
        const auto* car = link->Object->Get<CarSlots>();
        if (!car) return !isArmed(*link->Object);
        return std::ranges::none_of(car->carSlots, [&](const Ref<CarSlot>& seat) {
            return seat && seat->NpcInCar() && isArmed(seat->NpcInCar()->Transform());
        });
    }

    bool Attacks(Entity one) {
        return Entities().Has<EnemyNpcCombatStateTag>(one) ||
               (Entities().Has<FiringCarTag>(one) && Entities().IsOn<FiringCarTag>(one));
    }

    bool Drives(Entity player) {
        constexpr float Walking = 1;  // m/s
        const auto* velocity = Entities().Has<CarTag>(player) ? Entities().TryGet<const VelocityComponent>(player) : nullptr;
        return velocity && Length(Flat(velocity->Value)) > Walking;
    }

    // Whether a shot would end before it gets there. With a pad one can't aim past a car beside oneself, and it would burst.
    bool IsCovered(const Vec3& player, const Vec3& place) {
        constexpr float HalfCar = 3;  // metres
        const std::optional<Vec3> struck = FindStruck(GetWorld(), player, place, BulletRange);
        return struck && Length(Flat(*struck - player)) < Length(Flat(place - player)) - HalfCar;
    }

    // Whoever was pointed at stays caught while the player steps aside or back.
    Rank RankOf(Entity one, const Vec3& way, const InputComponent& input, Aid aid) {
        constexpr float Wide = 40;  // degrees to each side
        const float aside = DegreesBetween(way, input.ShootDirection);
        if (aid == Aid::AheadOnly || !Attacks(one)) return aside < settings_->MaxCaptureAngle ? Rank::Ahead : Rank::Nobody;
        const bool isAhead = aside < std::max(settings_->MaxCaptureAngle, Wide);
        if (aid == Aid::AttackersAllAround) return isAhead ? Rank::AttackerAhead : Rank::AttackerAside;
        const bool isPointedAt = DegreesBetween(way, {input.MovingInput.x, 0, input.MovingInput.y}) < Wide;
        if (one == caught_) return isPointedAt ? Rank::HeldAndPointedAt : Rank::Held;
        return isPointedAt ? Rank::PointedAt : isAhead ? Rank::AttackerAhead : Rank::Nobody;
    }

    // The nearest of the best, or else a point ahead.
    void Catch(const Vec3& player, const Vec3& ahead, InputComponent& input, Aid aid) {
        Rank best = Rank::Nobody;
        Entity caught;
        Vec3 point = ahead;
        float scale = 1, nearest = settings_->MaxTargetDistanceSQ;
        const auto compare = [&](Entity one, const PlayerTargetComponent& target, const LocalToWorld& at) {
            if (IsDead(Entities(), one)) return;
            const Vec3 way = Flat(at.Position - player);
            const float distance = LengthSquared(way);
            if (distance >= settings_->MaxTargetDistanceSQ) return;
            Rank rank = RankOf(one, way, input, aid);
            const auto isWorse = [&] { return rank == Rank::Nobody || std::pair(rank, distance) >= std::pair(best, nearest); };
            if (isWorse()) return;  // before any cast
            if (rank < Rank::CoveredAttacker && IsCovered(player, at.Position)) rank = Rank::CoveredAttacker;
            if (isWorse()) return;
            best = rank;
            nearest = distance;
            caught = one;
            scale = target.ScaleRadius;
            input.CaughtDirection = NormalizedSafe(way);
            point = at.Position;
        };
        targets_.Each(compare);
        neverCulled_.Each(compare);
        caught_ = caught;
        Mark(player, point, BulletRange, scale);
        // Its bullets fly along a slope.
        const Vec3 slope = OnGround(point) - OnGround(player);
        if (constexpr float Level = 0.01f; std::abs(slope.y) > Level * Length(slope)) input.CaughtDirection = Normalized(slope);
    }

    void Hide() { MoveTo({CrossHairComponent::OutOfSight}); }
    // The crosshair faces the eye, and is large enough to be seen from there. A player who shoots past the camera sees it where
    // he aims.
    void Mark(const Vec3& player, const Vec3& place, float farthestWall = BulletRange, float scale = 1) {
        const std::optional<Vec3> struck = FindStruck(GetWorld(), player, place, farthestWall);
        const Vec3 aim = OnGround(place) + Up * settings_->DefaultAimPointYPosition;
        const std::optional<Camera> eye = Eye();
        if (!eye) return MoveTo({struck.value_or(aim)}, scale);
        constexpr float LeastScale = 0.1f;  // for half the height of the picture
        const Vec3 mark = struck && IsInPicture(*eye, *struck) ? *struck : IntoPicture(*eye, OnGround(player), aim);
        const float least = LeastScale * eye->HalfHeightAt(Distance(mark, eye->Position));
        MoveTo({mark, eye->Rotation * AngleAxis(-90, Right)}, std::max(scale, least));
    }
    // Who points at the ground before a house means that place. A shot would go on to the wall.
    void MarkPointedAt(const Vec3& player, const Vec3& place) {
        constexpr float AtWall = 1;  // metres
        Mark(player, place, Length(Flat(place - player)) + AtWall);
    }

    // In the world at once, since its object follows in the next frame.
    void MoveTo(const RigidTransform& place, float scale = 1) {
        crossHairs_.Each([&](LocalTransform& at, LocalToWorld& shown, CrossHairComponent& crossHair,
                             Touch<CrossHairUpdateScaleTag> changed) {
            at.Position = shown.Position = place.Position;
            at.Rotation = shown.Rotation = place.Rotation;
            if (std::exchange(crossHair.TargetScale, scale) != scale) changed.Switch(true);
        });
    }
};
SYSTEM(PlayerTargetSystem).In<LateSimulationGroup>();

}  // namespace city
