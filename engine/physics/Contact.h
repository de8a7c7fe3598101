#pragma once

#include "engine/base/Maths.h"

#include <span>

namespace engine {

class Collider;
class RigidBody;
class SceneObject;

struct ContactPoint {
    Vec3 Point{0, 0, 0};
    Vec3 Normal{0, 0, 0};  // away from the other collider
};

// What the contact hooks of a component are told; good until the hook returns. Two colliders have contacts only if forces move
// one of them. One that is switched off or destroyed raises no exit.
struct Contact {
    Collider* Own = nullptr;
    Collider* Other = nullptr;
    RigidBody* OtherBody = nullptr;
    SceneObject* Object = nullptr;         // that of the other body; without one, that of the other collider
    std::span<const ContactPoint> Points;  // at least one, but none in an exit
    Vec3 RelativeVelocity{0, 0, 0};        // of the other one, seen from here, before they met
    float Impulse = 0;                     // N s with which they pressed on each other in this step
};

}  // namespace engine
