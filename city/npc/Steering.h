#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

namespace city {

// For InputComponent. Zero when the point lies under the feet.
inline Vec2 InputTowards(const Vec3& from, const Vec3& point) {
    const Vec3 way = NormalizedSafe(Flat(point - from));
    return {way.x, way.z};
}

}  // namespace city
