#include "game/combat/CouldHit.h"

#include "engine/net/Network.h"
#include "engine/net/NetworkTransform.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"
#include "game/combat/Projectile.h"
#include "game/rig/Aim.h"

namespace game {

namespace {

// Metres until something that can't be harmed stands in the way. Civilians and cars of the traffic don't count: each player
// sees his own, and those of a host would stop the shots of his guests.
float FreeWay(const SceneObject& inWorld, const Vec3& from, const Vec3& to) {
    const float length = Distance(from, to);
    QueryFilter walls = Aim::WhatShotsMeet(inWorld);
    walls.Layers &= ~Layers::MaskOf({"Car", "Character"});
    for (const Hit& hit : CastRayAll(from, to - from, length, walls)) {
        if (!Target::Of(*hit.Collider)) return hit.Distance;
    }
    return length;
}

Vec3 MiddleOf(const Target& target) {
    const Collider* collider = target.Owner().GetInChildren<Collider>();
    if (!collider) return target.Owner().Position();
    const SolidBounds bounds = collider->Bounds();
    return Lerp(bounds.Min, bounds.Max, 0.5f);
}

}  // namespace

Target* Target::Of(const Collider& hit) { return hit.Owner().GetInParents<Target>(); }

ShotWay ShotWay::From(const SceneObject& shooter, const Vec3& muzzle, const Vec3& velocity) {
    const Vec3 middle = Aim::ChestOf(shooter), direction = Normalized(velocity);
    ShotWay way{muzzle, direction, Length(velocity), 0, NetworkTime()};
    if (FreeWay(shooter, middle, muzzle) >= Distance(middle, muzzle))
        way.Reach = FreeWay(shooter, muzzle, muzzle + velocity * Projectile::SecondsOfLife);
    return way;
}

// The message of the shot may have come later than that of its hit, as lines are.
Vec3 ShotWay::PointNear(const Vec3& place) const {
    constexpr double LongestJitter = 0.2;  // s
    const auto flown = static_cast<float>(NetworkTime() - FiredAt + LongestJitter) * Speed;
    return Start + Direction * std::clamp(Dot(place - Start, Direction), 0.0f, std::min(flown, Reach));
}

bool CouldHit(const ShotWay& way, const Target& target) {
    constexpr float PersonSlack = 3, VehicleSlack = 10;  // metres that it has gone since, or is long
    constexpr float LongestDelay = 0.4f;                 // seconds since which the shooter may have seen it
    if (way.Reach <= 0) return false;
    const Vec3 middle = MiddleOf(target), met = way.PointNear(middle);
    if (Distance(met, middle) > (target.IsVehicle() ? VehicleSlack : PersonSlack)) return false;
    // Who has just run behind a corner was hit before it.
    const NetworkTransform* motion = target.Owner().Get<NetworkTransform>();
    const Vec3 recentWay = motion ? motion->Velocity() * LongestDelay : Zero;
    const Vec3 before = met - way.Direction * std::min(0.1f, Distance(met, way.Start));  // off the wall that it may have met
    return std::ranges::any_of(std::array{0.0f, 0.5f, 1.0f}, [&](float share) {
        const Vec3 then = middle - recentWay * share;
        return FreeWay(target.Owner(), before, then) >= Distance(before, then);
    });
}

bool IsShielded(const SceneObject& inWorld, const Vec3& from, const Vec3& to) {
    return FreeWay(inWorld, from, to) < Distance(from, to);
}

Vec3 GroundBeside(const SceneObject& figure, const Vec3& way) {
    constexpr float Deepest = 100, FromWalls = 0.3f;  // metres
    const Vec3 middle = Aim::ChestOf(figure);
    const float free = FreeWay(figure, middle, middle + way + Normalized(way) * FromWalls) - FromWalls;
    const Vec3 above = middle + Normalized(way) * std::max(0.0f, free);
    const float height = FreeWay(figure, above, above - Up * Deepest);
    return above - Up * (height < Deepest ? height : middle.y - figure.Position().y);
}

}  // namespace game
