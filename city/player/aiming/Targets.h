#pragma once

#include "city/npc/BulletEntities.h"

namespace engine {
class World;
}

namespace city {

// What a shot at it would hurt.
struct Target {
    Vec3 Middle{0, 0, 0};
    Vec3 Velocity{0, 0, 0};
    float Share = 2;                      // of the way that is free
    float Inwards = 0.5f;                 // metres: a shot at the edge of something would miss it
    const SceneObject* Object = nullptr;  // that it is, through and through
};

// Those that are scene objects through and through, like police cars. The way may pass them by so many metres.
Target FindObject(const BulletWayComponent& way, float beside, std::span<const Entity> seenThrough = {});

// Where a shot from the player's place towards another one ends: at somebody, a car or a wall. None: nothing stops it, or only
// a wall that is farther away.
std::optional<Vec3> FindStruck(World& world, const Vec3& player, const Vec3& place, float farthestWall);

}  // namespace city
