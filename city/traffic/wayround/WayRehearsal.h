#pragma once

#include "city/traffic/wayround/WayRoundRoad.h"

namespace city {

// Whether a car on such a way steers for the next point now.
bool IsPast(const TrafficWayRoundComponent& way, const Vec3& point, const LocalTransform& at, float achieveDistanceSQ);

// A way of any length. The car's component knows only the next points of it.
struct LongWay {
    std::vector<Vec3> Points;  // the last one lies beyond, and is only steered for
    size_t Next = 1;

    const Vec3& End() const { return Points[Points.size() - 2]; }
    void Lead(TrafficWayRoundComponent& way);
};

// Where a car will be on its way round something, every few decimetres until it is back in its lane. Its middle cuts the
// corners, and its tail swings out.
std::vector<LocalTransform> RehearseWay(const WayRoundRoad& road, Entity car, const LongWay& way);
// The same while it backs up, until its rear is there. Its nose swings out.
std::vector<LocalTransform> RehearseBackingUp(const EntityManager& entities, Entity car, const Vec3& place);

}  // namespace city
