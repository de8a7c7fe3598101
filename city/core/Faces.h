#pragma once

#include "city/City.h"
#include "engine/entities/Transforms.h"

namespace city {

// Stands upright and looks along a direction of unit length, as nearly as anybody could see. Most cars and people do at any
// time, and turning those who don't takes much longer than asking.
inline bool Faces(const LocalTransform& at, const Vec3& direction) {
    constexpr float Slack = 1e-3f;  // radians
    return DistanceSquared(at.Forward(), direction) < Slack * Slack && std::abs(at.Right().y) < Slack;
}

}  // namespace city
