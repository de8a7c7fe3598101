#pragma once

#include "engine/physics/PhysicsShape.h"

// Shapes on scaled objects.
namespace engine::physics {

// How much a scale stretches the three axes of something that is turned.
inline Vec3 ScaleAlong(const Quat& rotation, const Vec3& scale) {
    return {Length(rotation * Right * scale), Length(rotation * Up * scale), Length(rotation * Forward * scale)};
}

// Put to `inner`, then scaled, then put to `outer`.
PhysicsShape ScaledMesh(CollisionMesh mesh, const RigidTransform& inner, const Vec3& scale, const RigidTransform& outer = {});
PhysicsShape ScaledSolids(std::vector<Solid> solids, const RigidTransform& inner, const Vec3& scale,
                          const RigidTransform& outer = {});

}  // namespace engine::physics
