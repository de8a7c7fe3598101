/*
 * Finds the nearest point on a segment by projecting onto its line and clamping to both ends.
 */
#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <algorithm>

namespace city::Math3d {

// The nearest point of a segment.
inline Vec3 ProjectPointOnLineSegment(const Vec3& linePoint1, const Vec3& linePoint2, const Vec3& point) {
    const Vec3 line = linePoint2 - linePoint1;
    const float length = Length(line);
    if (length <= 1e-5f) return linePoint1;
    // A distance, not a fraction: for (0,0,0) to (4,0,0) and (3,2,0) it is 12 / 4 = 3.
    const float along = Dot(point - linePoint1, line) / length;
    return along >= length ? linePoint2 : linePoint1 + line * (std::max(along, 0.0f) / length);
}

}  // namespace city::Math3d
