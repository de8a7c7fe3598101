#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

namespace city {

// The ground that a car covers. Heights only tell the levels of a bridge apart.
struct ObstacleLayout {
    // Seen from the car: its front is the top.
    Vec3 LeftBottomPoint;
    Vec3 LeftTopPoint;
    Vec3 RightBottomPoint;
    Vec3 RightTopPoint;
    Vec4 Limits;  // smallest x, largest x, smallest z, largest z

    // Of a car with this half size, `offset` metres wider on every side.
    ObstacleLayout(const Vec3& position, const Quat& rotation, const Vec3& extents, float offset = 0);
    // From its middle to a side and to its front.
    ObstacleLayout(const Vec3& position, const Vec3& side, const Vec3& ahead);

    bool Intersects(const ObstacleLayout& other) const;
};

}  // namespace city
