#pragma once

#include "engine/base/Maths.h"

namespace engine {

// A place and a turn, without scale.
struct RigidTransform {
    Vec3 Position{0, 0, 0};
    Quat Rotation{1, 0, 0, 0};

    Vec3 ToWorld(const Vec3& localPoint) const { return Position + Rotation * localPoint; }
    friend bool operator==(const RigidTransform&, const RigidTransform&) = default;
};

struct SolidBounds {
    Vec3 Min{0, 0, 0};
    Vec3 Max{0, 0, 0};

    bool IsFinite() const {
        const Vec3 sum = Min + Max;
        return std::isfinite(sum.x + sum.y + sum.z);
    }
    bool Contains(const SolidBounds& other) const {
        return Min.x <= other.Min.x && Min.y <= other.Min.y && Min.z <= other.Min.z &&  //
               Max.x >= other.Max.x && Max.y >= other.Max.y && Max.z >= other.Max.z;
    }
    bool Touches(const SolidBounds& other) const {
        return Min.x <= other.Max.x && Min.y <= other.Max.y && Min.z <= other.Max.z &&  //
               Max.x >= other.Min.x && Max.y >= other.Min.y && Max.z >= other.Min.z;
    }
};

// A box whose surface is moved outwards by a radius. Without one it is a box, without a size a sphere, with a height only
// a capsule.
struct Solid {
    Vec3 Center{0, 0, 0};
    Quat Rotation{1, 0, 0, 0};
    Vec3 Half{0, 0, 0};
    float Radius = 0;

    SolidBounds GetBounds() const;  // with a centimetre of room for rounding
    friend bool operator==(const Solid&, const Solid&) = default;
};

}  // namespace engine
