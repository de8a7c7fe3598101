#pragma once

#include "engine/entities/Transforms.h"
#include "engine/physics/PhysicsShape.h"

// The body of an entity. It needs a PhysicsWorldIndex and a place; each of the other records may be missing:
//
//     BodyCollider   without it nothing touches the body
//     BodyVelocity   without it, or with a Parent, the body stands wherever its transform says
//     BodyMass       without it the body is kinematic: it goes by its velocity, whatever is in the way (PhysicsShape.h)
//     BodyDamping, BodyGravityFactor, BodyRestingPlace
//
// Each step starts from what systems wrote to these and to LocalTransform, and writes transform and velocity back.
namespace engine {

struct PhysicsWorldIndex : Shared {
    static constexpr uint32_t Simulated = 0;
    static constexpr uint32_t Parked = 10;  // like any other number: the body is in no world, and costs nothing

    uint32_t Value = Simulated;
    bool operator==(const PhysicsWorldIndex&) const = default;
};

struct BodyVelocity {
    Vec3 Linear{0, 0, 0};   // of the centre of mass, in the world
    Vec3 Angular{0, 0, 0};  // radians a second, about the axes of the body's inertia

    friend bool operator==(const BodyVelocity&, const BodyVelocity&) = default;
};

enum class CollisionResponse : uint8_t {
    Collides,
    RaisesContacts,  // it collides, and PhysicsWorld::Contacts tells of it
    Trigger,         // it only notices moving bodies
};

struct BodyCollider {
    PhysicsShape Shape;  // grows with the entity's scale
    CollisionFilter Filter;
    float Friction = 0.5f;  // two colliders rub with the geometric mean of theirs
    CollisionResponse Response = CollisionResponse::Collides;
};

// The share of its velocities that a body loses in a second.
struct BodyDamping {
    float Linear = 0;
    float Angular = 0;
};

struct BodyGravityFactor {
    float Value = 1;
};

// Where a body is known to rest. One that enters the world there without speed is asleep until something touches it.
struct BodyRestingPlace {
    Vec3 Position{0, 0, 0};
};

// Baking gives it to the bodies that never move.
struct StaticBodyTag {};

// Marks a body that is alive and is drawn between two steps.
struct BodySmoothingTag : Switchable {};

// What the last step started from, on the bodies that have it.
struct BodyInterpolationBuffer {
    RigidTransform PreviousTransform;
    BodyVelocity PreviousVelocity;
};

// Filled after every step, on the triggers that have the list and on the bodies that have it. An exit also comes when the
// other one was destroyed or parked.
struct StatefulTriggerEvent : BufferElement {
    enum class Phase : int32_t { Enter, Stay, Exit };

    Entity Other;
    Phase State = Phase::Enter;
};

// Points and impulses are those of the world.
Vec3 CenterOfMass(const BodyMass& mass, const LocalTransform& place);
Vec3 AngularVelocityInWorld(const BodyVelocity& velocity, const BodyMass& mass, const Quat& rotation);
void SetAngularVelocityInWorld(BodyVelocity& velocity, const BodyMass& mass, const Quat& rotation, const Vec3& angular);
Vec3 VelocityAt(const BodyVelocity& velocity, const BodyMass& mass, const LocalTransform& place, const Vec3& point);
void ApplyImpulse(BodyVelocity& velocity, const BodyMass& mass, const LocalTransform& place, const Vec3& impulse,
                  const Vec3& point);
// This one is about the axes of the body's inertia.
void ApplyAngularImpulse(BodyVelocity& velocity, const BodyMass& mass, const Vec3& impulse);
// Where a body is after going on for a while with the same velocity.
RigidTransform Integrated(const RigidTransform& pose, const BodyVelocity& velocity, const BodyMass& mass, float seconds);

}  // namespace engine
