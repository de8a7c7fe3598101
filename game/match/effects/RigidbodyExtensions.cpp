/*
 * Small helpers that turn a rigid body about a point or bring it to rest.
 */
#include "game/match/RigidbodyExtensions.h"

namespace game {

void RigidbodyExtensions::RotateAround(RigidBody& body, const Vec3& point, const Vec3& axis, float degrees) {
    const Quat turn = AngleAxis(degrees, axis);
    // Turns the offset from the point, so the distance to it stays the same.
    body.MovePosition(point + turn * (body.Position() - point));
    body.MoveRotation(body.Rotation() * turn);
}

void RigidbodyExtensions::Reset(RigidBody& body, bool resetCenterOfMass) {
    body.SetVelocity(Zero);
    body.SetAngularVelocity(Zero);
    if (resetCenterOfMass) body.SetCenterOfMass(std::nullopt);
}

}  // namespace game
