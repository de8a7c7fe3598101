#pragma once

#include "city/traffic/wayround/WayRoundRoad.h"

// Who waits behind a car that was left, and where.
namespace city {

struct WayRoundQueue {
    Entity Left, First;
    int Path = -1;                          // where the car was left
    bool IsOnLaneBeside = false;            // of several lanes: it waits on an outer one, and has to cross the inner one
    int Street = -1;                        // the path from whose start the first one sees it: its own, or the next
    float Since = 0;                        // that the first one has stood there
    float HeldSince = 0, HeldLast = -1000;  // when oncoming cars stood for this queue
    bool HoldsCrossing = false;             // they stand back into the crossing behind them
    float LetsPassUntil = 0;                // it is the others' turn
    float AskedLast = -1000;                // when the first one had a way and a place to come back to
    bool IsBarred = false;                  // the first one is not let into the crossing, since the car stands there or behind
    bool KeepsWayClear = false;             // the first one stands so far back that others can get by
    bool IsSeen = false;
};

// Finds who is first behind each car that was left, on each side of the street. Queues that are still there keep their turn.
void UpdateQueues(const WayRoundRoad& road, std::vector<WayRoundQueue>& queues);

// In a turn, a car may also have to stop for one that stands just beside its way.
bool IsHeldBy(const WayRoundRoad& road, Entity left, Entity car);

// The car that was left at the head of a queue, if nobody has got past it for long. Null: there is none, or the queue gets on.
Entity FindWhatClosesStreet(const WayRoundRoad& road, std::span<const WayRoundQueue> queues, Entity lastInQueue);

// It stands before a crossing, which it may only enter to get round the car behind that at once.
bool IsBeforeCrossing(const WayRoundRoad& road, const WayRoundQueue& queue);

}  // namespace city
