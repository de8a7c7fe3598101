#pragma once

#include "city/traffic/lanes/WayRoundRoad.h"

// Who waits behind a car that was left, and where.
namespace city {

struct WayRoundQueue {
    Entity Left, First;
    int Path = -1;                          // where the car was left
    int Street = -1;                        // the path from whose start the first one sees it: its own, or the next
    float Since = 0;                        // that the first one has stood there
    float HeldSince = 0, HeldLast = -1000;  // when oncoming cars stood for this queue
    bool HoldsCrossing = false;             // they stand back into the crossing behind them
    float LetsPassUntil = 0;                // it is the others' turn
    float AskedLast = -1000;                // when the first one had a way and a place to come back to
    bool IsSeen = false;
};

// Finds who is first behind each car that was left, on each side of the street. Queues that are still there keep their turn.
void UpdateQueues(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues);

// Whether two cars that were left in opposite lanes are so near each other that they are one narrow place, which has one turn.
bool AreTogether(const StretchTaken& one, const StretchTaken& other);

// The first one's casts would let it come nearer, or an open gate into the crossing.
void KeepRoomToTurnOut(const WayRoundRoad& road, const WayRoundQueue& queue);

// It stands before a crossing, which it may only enter to get round the car behind that at once.
bool IsBeforeCrossing(const WayRoundRoad& road, const WayRoundQueue& queue);

// How much too near the first one stands: to turn out itself, or for those who come round a car from the other side.
float MetresTooNearToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);
float MetresInWayOfOthers(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);

// Towards where it can turn out, or is in nobody's way. The one behind may have to do so first. Nobody backs up into a
// crossing.
void BackUp(const WayRoundRoad& road, Entity car, float metres);

// Whether it is free to leave its lane, or to back up.
bool MaySetOut(const EntityManager& entities, Entity car);

}  // namespace city
