#pragma once

#include "engine/render/Mesh.h"

namespace engine {

class SceneObject;

// Where a mesh's axes and its origin lie in the world. It may be stretched, sheared and mirrored.
struct Placement {
    Vec3 X = Right, Y = Up, Z = Forward, Position = Zero;

    static Placement Of(const Vec3& position, const Quat& q = Identity, const Vec3& scale = Vec3(1)) {
        return {Vec3(1 - 2 * (q.y * q.y + q.z * q.z), 2 * (q.x * q.y + q.w * q.z), 2 * (q.x * q.z - q.w * q.y)) * scale.x,
                Vec3(2 * (q.x * q.y - q.w * q.z), 1 - 2 * (q.x * q.x + q.z * q.z), 2 * (q.y * q.z + q.w * q.x)) * scale.y,
                Vec3(2 * (q.x * q.z + q.w * q.y), 2 * (q.y * q.z - q.w * q.x), 1 - 2 * (q.x * q.x + q.y * q.y)) * scale.z,
                position};
    }
    // Of an object in the world, or in an object above it.
    static Placement Of(const SceneObject& object, const SceneObject* within = nullptr);

    Vec3 Along(const Vec3& way) const { return X * way.x + Y * way.y + Z * way.z; }
    Vec3 ToWorld(const Vec3& point) const { return Position + Along(point); }
    Placement ToWorld(const Placement& inner) const {
        return {Along(inner.X), Along(inner.Y), Along(inner.Z), ToWorld(inner.Position)};
    }
    MeshBounds ToWorld(const MeshBounds& bounds) const {
        const Vec3 size = glm::abs(X) * bounds.Size.x + glm::abs(Y) * bounds.Size.y + glm::abs(Z) * bounds.Size.z;
        return {ToWorld(bounds.Center), std::min(bounds.Radius * LargestScale(), Length(size) / 2), size};
    }

    // Takes the world to where the mesh is. Not a number for what is squashed flat.
    Placement Inverse() const {
        const float share = 1 / Dot(Cross(X, Y), Z);
        const Vec3 x = Cross(Y, Z) * share, y = Cross(Z, X) * share, z = Cross(X, Y) * share;
        return {{x.x, y.x, z.x}, {x.y, y.y, z.y}, {x.z, y.z, z.z}, -Vec3(Dot(x, Position), Dot(y, Position), Dot(z, Position))};
    }

    bool IsMirrored() const { return Dot(Cross(X, Y), Z) < 0; }
    // No length grows by more than this; it is exact without shear.
    float LargestScale() const {
        const float shear = std::abs(Dot(X, Y)) + std::abs(Dot(Y, Z)) + std::abs(Dot(Z, X));
        return std::sqrt(std::max({LengthSquared(X), LengthSquared(Y), LengthSquared(Z)}) + shear);
    }
};

}  // namespace engine
