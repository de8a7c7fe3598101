#include "city/core/Ground.h"
#include "city/npc/CarSlots.h"
#include "city/player/aiming/Targets.h"
#include "engine/entities/World.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"

namespace city {

namespace {

// Whoever leans out of a car's window is struck in place of the car.
float ShareToStruck(const Target& target, const BulletWayComponent& way) {
    const auto* seats = target.Object ? target.Object->Get<CarSlots>() : nullptr;
    const Vec3 ahead = way.To - way.From;
    const float further = seats ? seats->FindShot(way.From + ahead * target.Share, ahead).Distance : 0;
    return target.Share + further / Length(Flat(ahead));
}

struct Struck {
    float Share = 2;      // of the way that is free
    float MarkShare = 2;  // where the mark belongs: on the person who is hurt
};

Struck FindTarget(const EntityManager& entities, const BulletWayComponent& way) {
    const auto* cars = entities.TrySingle<CarHashMap>();
    const auto* people = entities.TrySingle<NpcHashMap>();
    const BulletHit car = cars ? FindCar(entities, *cars->Cars, way, {FactionType::Player}) : BulletHit();
    const BulletHit person = people ? FindPerson(entities, *people->NpcMultiHashMap, way, FactionType::Player) : BulletHit();
    const Target object = FindObject(way, /*beside=*/0);
    const float entity = std::min(car.Share, person.Share);
    return object.Share < entity ? Struck{object.Share, ShareToStruck(object, way)} : Struck{entity, entity};
}

// Houses are bodies, or else scene objects.
std::optional<float> ShareToWall(const PhysicsWorld& physics, const BulletWayComponent& way) {
    if (const auto body = physics.CastRay(way.From, way.To, {.Categories = {.CollidesWith = CollisionCategories::Ground}}))
        return body->Fraction;
    const auto wall = CastLine(way.From, way.To, {.Layers = Layers::MaskOf("Default"), .Triggers = false});
    return wall ? std::optional(wall->Distance / Distance(way.From, way.To)) : std::nullopt;
}

}  // namespace

// Piece by piece, as bullets fly: the end of a long way up a slope is higher than what stands at its beginning.
std::optional<Vec3> FindStruck(World& world, const Vec3& player, const Vec3& place, float farthestWall) {
    constexpr float Chest = 1.1f, Piece = 4;  // metres
    constexpr float Muzzle = 0.8f;            // metres ahead: what touches the player is struck there, and not in his chest
    const Vec3 feet = OnGround(player), ahead = NormalizedSafe(OnGround(place) - feet);
    if (ahead == Zero) return std::nullopt;
    const auto pointAt = [&](float distance) { return feet + Up * Chest + ahead * std::max(distance, Muzzle); };
    for (float begin = 0; begin < BulletRange; begin += Piece) {
        const Vec3 from = feet + Up * Chest + ahead * begin;
        const BulletWayComponent way{from, from + ahead * Piece};
        const Struck target = FindTarget(world.Entities(), way);
        const std::optional<float> wall = ShareToWall(PhysicsWorld::Of(world), way);
        if (target.Share <= wall.value_or(1)) return pointAt(begin + target.MarkShare * Piece);
        if (!wall) continue;
        return begin + *wall * Piece <= farthestWall ? std::optional(pointAt(begin + *wall * Piece)) : std::nullopt;
    }
    return std::nullopt;
}

}  // namespace city
