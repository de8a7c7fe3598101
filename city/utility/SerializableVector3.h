/*
 * Plain float copies of vectors and quaternions that convert implicitly both ways and print as
 * bracketed lists. Code can therefore pass engine values in and out without naming these types.
 */
#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <fmt/core.h>

#include <string>

// Places as saved games write them.
namespace city {

struct SerializableVector3 {
    float x = 0, y = 0, z = 0;

    SerializableVector3() = default;
    SerializableVector3(float rX, float rY, float rZ) : x(rX), y(rY), z(rZ) {}
    SerializableVector3(const Vec3& value) : x(value.x), y(value.y), z(value.z) {}
    operator Vec3() const { return {x, y, z}; }
    std::string ToString() const { return fmt::format("[{}, {}, {}]", x, y, z); }
};

struct SerializableQuaternion {
    // A default one is all zeros, which is not the identity rotation; that would need w = 1.
    float x = 0, y = 0, z = 0, w = 0;

    SerializableQuaternion() = default;
    SerializableQuaternion(float rX, float rY, float rZ, float rW) : x(rX), y(rY), z(rZ), w(rW) {}
    SerializableQuaternion(const Quat& value) : x(value.x), y(value.y), z(value.z), w(value.w) {}
    // Quat takes w first, while the fields, the constructor and the text here have it last.
    operator Quat() const { return {w, x, y, z}; }
    std::string ToString() const { return fmt::format("[{}, {}, {}, {}]", x, y, z, w); }
};

}  // namespace city
