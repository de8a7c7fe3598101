#pragma once

#include "city/traffic/lanes/WayRoundRoad.h"

// Who waits behind a car that was left, and where.
namespace city {

struct WayRoundQueue {
    Entity Left, First;
    int Path = -1;                          // where the car was left
    float Since = 0;                        // that the first one has stood there
    float HeldSince = 0, HeldLast = -1000;  // when oncoming cars stood for this queue
    bool HoldsCrossing = false;             // they stand back into the crossing behind them
    float LetsPassUntil = 0;                // it is the others' turn
    bool IsSeen = false;
};

// Finds who is first behind each car that was left, on each side of the street. Queues that are still there keep their turn.
void UpdateQueues(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues);

// The first one's casts would let it come nearer.
void KeepRoomToTurnOut(const WayRoundRoad& road, const WayRoundQueue& queue);

// How much too near the first one stands: to turn out itself, or for those who come round the same car from the other side.
float MetresTooNearToTurnOut(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);
float MetresInWayOfOthers(const WayRoundRoad& road, const StreetAhead& street, const WayRoundQueue& queue);

constexpr float FarthestBack = 4.5f;  // metres: from more, the one behind would move up meanwhile
// To where it can turn out. The one behind may have to do so first. Nobody backs up into a crossing.
void BackUp(const WayRoundRoad& road, Entity car, float metres);

// Whether it is free to leave its lane, or to back up.
bool MaySetOut(const EntityManager& entities, Entity car);

}  // namespace city
