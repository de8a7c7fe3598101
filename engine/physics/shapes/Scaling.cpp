/*
 * Bakes a scale into a shape's geometry: vertices follow it exactly, while a turned solid cannot
 * shear and merely stretches along its own axes.
 */
#include "engine/physics/shapes/Scaling.h"

#include <algorithm>

namespace engine::physics {

PhysicsShape ScaledMesh(CollisionMesh mesh, const RigidTransform& inner, const Vec3& scale, const RigidTransform& outer) {
    for (Vec3& vertex : mesh.Vertices) vertex = outer.ToWorld(inner.ToWorld(vertex) * scale);
    return PhysicsShape::Mesh(std::move(mesh));
}

PhysicsShape ScaledSolids(std::vector<Solid> solids, const RigidTransform& inner, const Vec3& scale,
                          const RigidTransform& outer) {
    for (Solid& solid : solids) {
        const Quat rotation = inner.Rotation * solid.Rotation;
        // Measured along the solid's turned axes: after a quarter turn about z, scale (2, 1, 1)
        // gives (1, 2, 1).
        const Vec3 along = ScaleAlong(rotation, scale);
        solid = {outer.ToWorld(inner.ToWorld(solid.Center) * scale), outer.Rotation * rotation, solid.Half * along,
                 solid.Radius * std::max(along.x, along.z)};
    }
    return PhysicsShape::Solids(std::move(solids));
}

}  // namespace engine::physics
