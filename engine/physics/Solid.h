#pragma once

#include "engine/base/Maths.h"

#include <optional>

namespace engine {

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

// Every shape there is: a box whose surface is moved outwards by a radius. Without one it is a box, without a size a
// sphere, with a height only a capsule. So one piece of geometry answers for all of them.
struct Solid {
    Vec3 Center{0, 0, 0};
    Quat Rotation{1, 0, 0, 0};
    Vec3 Half{0, 0, 0};
    float Radius = 0;

    SolidBounds GetBounds() const;
};

// What moves through the world: the points around a line (a capsule), around a point (a sphere), or a point.
struct Probe {
    Vec3 End1{0, 0, 0};
    Vec3 End2{0, 0, 0};
    float Radius = 0;
};

struct Contact {
    Vec3 Point{0, 0, 0};   // on the solid
    Vec3 Normal{0, 0, 0};  // away from it
    float Distance = 0;    // that the probe went
};

bool Overlap(const Solid& solid, const Probe& probe);
// The first touch of a probe that moves along a direction of length 1. One that touches from the start gives distance
// 0.
std::optional<Contact> Sweep(const Solid& solid, const Probe& probe, const Vec3& direction, float length);

}  // namespace engine
