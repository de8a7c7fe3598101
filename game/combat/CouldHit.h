#pragma once

#include "engine/base/Maths.h"
#include "game/combat/Target.h"

namespace game {

// The way of a shot, as the server knows it. Times are those of the server's clock.
struct ShotWay {
    Vec3 Start{0, 0, 0};
    Vec3 Direction{0, 0, 0};  // of length 1
    float Speed = 0;          // m/s
    float Reach = 0;          // metres to the first wall, or as far as it flies
    double FiredAt = 0;

    // From the middle of the shooter, so that a muzzle that pokes through a wall earns nothing. The object is of the same
    // world.
    static ShotWay From(const SceneObject& shooter, const Vec3& muzzle, const Vec3& velocity);
    Vec3 PointNear(const Vec3& place) const;  // the nearest one that the shot has had the time to reach
};

// The shooter's peer says what it has hit, since it aimed at what it saw, a little while ago. This judges whether that can be:
// the target is near the way of the shot, the shot can have got there, and no wall lies between.
bool CouldHit(const ShotWay& way, const Target& target);

// Does something stand between that can't be harmed? Both places are in the object's world.
bool IsShielded(const SceneObject& inWorld, const Vec3& from, const Vec3& to);

// Where a thing comes to lie that a figure lets fall so far beside itself: on the ground, and on this side of a wall.
Vec3 GroundBeside(const SceneObject& figure, const Vec3& way);

}  // namespace game
