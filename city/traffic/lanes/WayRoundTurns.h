#pragma once

#include "city/traffic/lanes/WayRoundOncoming.h"
#include "city/traffic/lanes/WayRoundQueues.h"

// Who of those that wait behind a car that was left goes round it, and when.
namespace city {

// The way of the queue's first car, once it may set out: the oncoming lane is free, and it has a place to come back to. While
// it waits for too long, oncoming cars that can still stop let it through, and in their turn it lets them pass. It backs up
// if it stands too near.
std::optional<WayRound> FindTurn(const WayRoundRoad& road, std::span<const WayRoundQueue> queues, WayRoundQueue& queue);

// The way of the queue's first car round the one that was left, and round others that stand just behind that. It may have to
// back up first.
std::optional<WayRound> FindWayPast(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);

// Somebody on his way into a crossing may have had to stand for people, and lost his turn.
void KeepBeforeGate(const WayRoundRoad& road, Entity car, const TrafficWayRoundComponent& way,
                    TrafficObstacleComponent& obstacle);

// Whether somebody is let into a crossing from where he waits, to get round one that was left before it, or in it.
bool AskForAdmission(const WayRoundRoad& road, Entity car, Entity left, const TrafficNeedsExitComponent& need);
// Whether the light of a way over a crossing stays green until somebody who sets out now is over the line.
bool HasGreenToCross(const WayRoundRoad& road, int way);

// Whether somebody is about to come over the ground that a car needs in a crossing.
bool IsSomebodyOnWayInCrossing(const WayRoundRoad& road, Entity car, std::span<const Vec3> points);

// That oncoming cars stand for this queue.
void NoteHeld(const WayRoundRoad& road, WayRoundQueue& queue, Held held);

// The street of the first one, up to the next crossing and over that.
StreetAhead StreetOf(const WayRoundRoad& road, const WayRoundQueue& queue);

}  // namespace city
