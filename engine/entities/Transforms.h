#pragma once

#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

namespace engine {

// An entity's transform relative to its parent, or to the world if it has none.
struct LocalTransform {
    Vec3 Position{0, 0, 0};
    Quat Rotation{1, 0, 0, 0};
    float Scale = 1;

    Vec3 Forward() const { return Rotation * engine::Forward; }
    Vec3 Right() const { return Rotation * engine::Right; }
    Vec3 Up() const { return Rotation * engine::Up; }
    friend bool operator==(const LocalTransform&, const LocalTransform&) = default;
};

// An entity's transform in the world. TransformPhase computes it from LocalTransform and Parent.
struct LocalToWorld {
    Vec3 Position{0, 0, 0};
    Quat Rotation{1, 0, 0, 0};
    float Scale = 1;

    Vec3 Forward() const { return Rotation * engine::Forward; }
    Vec3 Right() const { return Rotation * engine::Right; }
    Vec3 Up() const { return Rotation * engine::Up; }
    Vec3 ToWorld(const Vec3& localPoint) const { return Position + Rotation * (localPoint * Scale); }
    Vec3 ToLocal(const Vec3& worldPoint) const { return Conjugate(Rotation) * (worldPoint - Position) / Scale; }
    Mat4 Matrix() const;
    friend bool operator==(const LocalToWorld&, const LocalToWorld&) = default;
};

// The entity's LocalTransform is relative to this parent. Once the parent is gone, it is relative to the world.
struct Parent {
    Entity Value;
};

// Composes two transforms: the world transform of `inner`, which is relative to `outer`.
LocalToWorld Combine(const LocalToWorld& outer, const LocalTransform& inner);

}  // namespace engine
