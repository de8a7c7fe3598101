/*
 * Converts between how a body's motion is stored and how the world sees it. Linear velocity is
 * that of the centre of mass. Angular velocity is kept about the axes of the mass frame, so that
 * inertia is one number per axis and an impulse is scaled component by component.
 */
#include "engine/physics/Components.h"

namespace engine {

Vec3 CenterOfMass(const BodyMass& mass, const LocalTransform& place) {
    return place.Position + place.Rotation * mass.Frame.Position;
}

Vec3 AngularVelocityInWorld(const BodyVelocity& velocity, const BodyMass& mass, const Quat& rotation) {
    return rotation * (mass.Frame.Rotation * velocity.Angular);
}

void SetAngularVelocityInWorld(BodyVelocity& velocity, const BodyMass& mass, const Quat& rotation, const Vec3& angular) {
    velocity.Angular = Conjugate(rotation * mass.Frame.Rotation) * angular;
}

Vec3 VelocityAt(const BodyVelocity& velocity, const BodyMass& mass, const LocalTransform& place, const Vec3& point) {
    return velocity.Linear + Cross(AngularVelocityInWorld(velocity, mass, place.Rotation), point - CenterOfMass(mass, place));
}

void ApplyImpulse(BodyVelocity& velocity, const BodyMass& mass, const LocalTransform& place, const Vec3& impulse,
                  const Vec3& point) {
    velocity.Linear += impulse * mass.InverseMass;
    ApplyAngularImpulse(velocity, mass,
                        Conjugate(place.Rotation * mass.Frame.Rotation) * Cross(point - CenterOfMass(mass, place), impulse));
}

void ApplyAngularImpulse(BodyVelocity& velocity, const BodyMass& mass, const Vec3& impulse) {
    velocity.Angular += impulse * mass.InverseInertia;
}

// Moves the centre of mass straight on, turns the body about it, then finds the origin that fits.
// With the centre at (1, 0, 0) from an origin at 0, no linear velocity and half a turn about z,
// the origin ends at (2, 0, 0).
RigidTransform Integrated(const RigidTransform& pose, const BodyVelocity& velocity, const BodyMass& mass, float seconds) {
    const Vec3 angular = AngularVelocityInWorld(velocity, mass, pose.Rotation), axis = Normalized(angular);
    const Quat turn = axis == Zero ? Identity : AngleAxis(Length(angular) * seconds * RadiansToDegrees, axis);
    const Quat rotation = Normalized(turn * pose.Rotation);
    return {pose.ToWorld(mass.Frame.Position) + velocity.Linear * seconds - rotation * mass.Frame.Position, rotation};
}

}  // namespace engine
