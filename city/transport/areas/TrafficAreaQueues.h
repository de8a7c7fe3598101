#pragma once

#include "city/transport/Components.h"
#include "engine/entities/EntityManager.h"

// The two queues of an area. A car stands in at most one of them, and there once. Each change wakes the systems that it
// concerns.
namespace city::TrafficAreaQueues {

void JoinQueue(EntityManager& entities, Entity area, Entity car, bool atFront);
void GoIn(EntityManager& entities, Entity area, Entity car);
// Takes the car out of both. True when it was inside.
bool Drop(EntityManager& entities, Entity area, Entity car);

// How far a car is that has its driver and its turn.
enum class Leaving : uint8_t { No, WaitsForGap, PullsOut };
Leaving StateOf(const EntityManager& entities, Entity car);

}  // namespace city::TrafficAreaQueues
