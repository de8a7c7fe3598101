#pragma once

#include "city/traffic/wayround/WayRoundQueues.h"

// Where there is no way round a car that was left, others take another way over the crossing.
namespace city {

// Before a crossing. A turn may be too short to get round a car in it, and another way be long enough. Whoever keeps to a route
// comes back to it by other streets.
void TakeOtherWay(const WayRoundRoad& road, const WayRoundQueue& queue);

// From the middle of a crossing. The car may have to back up to where the two ways part. False: none is free.
bool TakeOtherWayInCrossing(const WayRoundRoad& road, Entity car);

}  // namespace city
