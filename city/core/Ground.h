#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

// The ground at a place, which may lie some metres above or below it. In a scene without ground it is level, at height 0. Main
// thread only.
namespace city {

struct GroundPoint {
    Vec3 Position{0, 0, 0};
    Vec3 Normal{0, 1, 0};
};
GroundPoint FindGround(const Vec3& place);
inline Vec3 OnGround(const Vec3& place) { return FindGround(place).Position; }

}  // namespace city
