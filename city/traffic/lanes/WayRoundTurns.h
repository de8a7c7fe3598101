#pragma once

#include "city/traffic/lanes/WayRoundOncoming.h"
#include "city/traffic/lanes/WayRoundQueues.h"

// Who of those that wait behind a car that was left goes round it, and when.
namespace city {

// The way of the queue's first car, once it may set out: the oncoming lane is free, and it has a place to come back to. While
// it waits for too long, oncoming cars that can still stop let it through, and in their turn it lets them pass. It backs up
// if it stands too near.
std::optional<WayRound> FindTurn(const WayRoundRoad& road, std::span<const WayRoundQueue> queues, WayRoundQueue& queue);

// A turn may be too short to get round a car in the crossing, and another way be long enough. Who keeps to a route comes back
// to it by other streets.
void TakeOtherWay(const WayRoundRoad& road, const WayRoundQueue& queue);

// Who finds no way on in a crossing takes another one from there. He may have to back up to where the two part. False: none is
// free.
bool TakeOtherWayInCrossing(const WayRoundRoad& road, Entity car);
bool StandsInCrossing(const WayRoundRoad& road, Entity car);
// Whether somebody is on a way that crosses this one, or is about to be.
bool IsCrossed(const WayRoundRoad& road, int way);

// That oncoming cars stand for this queue.
void NoteHeld(const WayRoundRoad& road, WayRoundQueue& queue, Held held);

// The street of the first one, up to the next crossing and over that.
StreetAhead StreetOf(const WayRoundRoad& road, const WayRoundQueue& queue);

// Whether it is about to turn into a parking place or a stop.
bool IsBoundForBay(const WayRoundRoad& road, Entity car);

}  // namespace city
