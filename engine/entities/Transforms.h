#pragma once

#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

namespace engine {

// Where an entity is: in its parent, or in the world if it has none.
struct LocalTransform {
    Vec3 Position{0, 0, 0};
    Quat Rotation{1, 0, 0, 0};
    float Scale = 1;

    Vec3 Forward() const { return Rotation * engine::Forward; }
    Vec3 Right() const { return Rotation * engine::Right; }
    Vec3 Up() const { return Rotation * engine::Up; }
    friend bool operator==(const LocalTransform&, const LocalTransform&) = default;
};

// Where it is in the world. TransformPhase works it out from LocalTransform and Parent, for entities that have this.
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

// The entity moves along with another. It lies in the world by itself once that one is gone.
struct Parent {
    Entity Value;
};

// The place of something that lies at `inner` in `outer`.
LocalToWorld Combine(const LocalToWorld& outer, const LocalTransform& inner);

}  // namespace engine
