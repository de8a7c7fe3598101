#pragma once

#include "city/traffic/lanes/WayRoundQueues.h"

// Where there is no way round a car that was left, others take another way over the crossing.
namespace city {

// Before a crossing. A turn may be too short to get round a car in it, and another way be long enough. Whoever keeps to a route
// comes back to it by other streets.
void TakeOtherWay(const WayRoundRoad& road, const WayRoundQueue& queue);

// From the middle of a crossing. The car may have to back up to where the two ways part. False: none is free.
bool TakeOtherWayInCrossing(const WayRoundRoad& road, Entity car);

// Whether a car that was left stands in the way of those who keep to a path.
bool StandsOn(const PathGraph& graph, const LeftCar& left, int path);
// Whether one of them does so on a way over a crossing.
bool IsBlocked(const WayRoundRoad& road, int way);

// Whether somebody is on a way that crosses this one, or is about to be.
bool IsCrossed(const WayRoundRoad& road, int way);

// Whether a car that takes this way over a crossing finds room behind that.
bool HasRoomOn(const WayRoundRoad& road, int way, Entity car);

}  // namespace city
