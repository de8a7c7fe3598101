#pragma once

#include "city/traffic/wayround/BlockedRoad.h"
#include "city/traffic/wayround/SweptGround.h"

#include <optional>

namespace city {

// A driver's way past something that stands in his lane, and back into that.
struct WayPast {
    TrafficWayRoundComponent Points;
    int From = -1;      // the path on which it begins
    int Crossing = -1;  // the way over a crossing that it takes; -1: none
};

// Whether a driver waits for something that stands in the road, with nobody between the two.
bool IsFirstBehind(const BlockedRoad& road, const CarHashEntityComponent& left, const CarHashEntityComponent& car);

// From a place of the car, as little aside of its lane as will do: where need be in the oncoming lane, or over the kerb. None:
// nothing is free.
std::optional<WayPast> FindWayPast(const BlockedRoad& road, const CarHashEntityComponent& left, Entity car,
                                   const LocalTransform& from);

// The swept path of a car on its way from there.
SweptGround GroundOf(const BlockedRoad& road, Entity car, const LocalTransform& from, const TrafficWayRoundComponent& way);

}  // namespace city
