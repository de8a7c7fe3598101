#pragma once

#include "engine/base/Maths.h"

#include <algorithm>

namespace engine {

// How near a point lies to any point of a straight way.
inline float DistanceToSegment(const Vec3& point, const Vec3& from, const Vec3& to) {
    const Vec3 way = to - from;
    const float lengthSQ = LengthSquared(way), share = lengthSQ > 0 ? Dot(point - from, way) / lengthSQ : 0;
    return Distance(point, from + way * std::clamp(share, 0.0f, 1.0f));
}

}  // namespace engine
