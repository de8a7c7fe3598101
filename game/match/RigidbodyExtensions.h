#pragma once

#include "engine/physics/RigidBody.h"
#include "game/Game.h"

namespace game::RigidbodyExtensions {

void RotateAround(RigidBody& body, const Vec3& point, const Vec3& axis, float degrees);
void Reset(RigidBody& body, bool resetCenterOfMass = false);  // it stands still

}  // namespace game::RigidbodyExtensions
