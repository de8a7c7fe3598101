#pragma once

#include "city/traffic/wayround/WayRoundQueues.h"

// Where those who wait behind a car that was left stand, so that everybody gets round it.
namespace city {

// Where a car waits until it may go round that one. It may be before another one that stands in the oncoming lane.
float FindPlaceToWait(const WayRoundRoad& road, const StreetAhead& street, const Vec3& size, const StretchTaken& taken);

// Whether there is such a place behind the crossing.
bool HasPlaceToWait(const StreetAhead& street, const Vec3& size, const StretchTaken& taken);

// The first one's casts would let it come nearer, or an open gate into the crossing.
void KeepRoomToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);

// Nobody in the queue stops where those on the other side get round a car that was left in their lane. As at a crossing, one
// drives on when there is room behind. Whoever stands there backs up.
void KeepWaysClear(const WayRoundRoad& road, WayRoundQueue& queue);

// How much too near the first one stands to turn out, and how far from where it waits.
float MetresTooNearToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);
float MetresPastPlaceToWait(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);

}  // namespace city
