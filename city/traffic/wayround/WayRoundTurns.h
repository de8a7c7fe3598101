#pragma once

#include "city/traffic/wayround/WayRoundOncoming.h"
#include "city/traffic/wayround/WayRoundQueues.h"

// Who of those that wait behind a car that was left goes round it, and when.
namespace city {

// The way of the queue's first car, once it may set out: the oncoming lane is free, and it has a place to come back to. While
// it waits for too long, oncoming cars that can still stop let it through, and in their turn it lets them pass. It backs up
// if it stands too near.
std::optional<WayRound> FindTurn(const WayRoundRoad& road, std::span<const WayRoundQueue> queues, WayRoundQueue& queue);

// The way of the queue's first car round the one that was left, and round others that stand just behind that. It may have to
// back up first.
std::optional<WayRound> FindWayPast(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);

// That oncoming cars stand for this queue.
void NoteHeld(const WayRoundRoad& road, WayRoundQueue& queue, Held held);

// The street of the first one, up to the next crossing and over that.
StreetAhead StreetOf(const WayRoundRoad& road, const WayRoundQueue& queue);

}  // namespace city
