#pragma once

#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "city/traffic/obstacles/TrafficLights.h"
#include "city/traffic/wayround/WayRoundRoad.h"

// What somebody who gets round a car that was left has to know about the crossing before him, or around him. `way`: a path over
// it.
namespace city {

// The gate at the end of a street, if it is open for this car. Null: it is not.
const TrafficCrossroads::Gate* FindOpenGate(const WayRoundRoad& road, Entity car, int street);
// Whether somebody is let into a crossing from where he waits, to get round one that was left before it, or in it.
bool AskForAdmission(const WayRoundRoad& road, Entity car, Entity left, const TrafficNeedsExitComponent& need);
TrafficLights::Signal ReadLight(const WayRoundRoad& road, int way);
// Whether the light of a way stays green until somebody who sets out now is over the line.
bool HasGreenToCross(const WayRoundRoad& road, int way, float secondsToLine = 0);
// Somebody on his way into a crossing may have had to stand for people, and lost his turn.
void KeepBeforeGate(const WayRoundRoad& road, Entity car, const TrafficWayRoundComponent& way,
                    TrafficObstacleComponent& obstacle);

// Whether somebody has been let into the crossing on the way to this lane, and is not in it yet.
bool IsSomebodyLetInto(const WayRoundRoad& road, int lane);
// Whether somebody is on a way that crosses this one, or is about to be.
bool IsCrossed(const WayRoundRoad& road, int way);
// Whether somebody is about to come over the ground that a car needs in a crossing.
bool IsSomebodyOnWayInCrossing(const WayRoundRoad& road, Entity car, std::span<const Vec3> points);

// Whether a car that was left stands in the way of those who keep to a path.
bool StandsOn(const PathGraph& graph, const LeftCar& left, int path);
// Whether one of them does so on a way.
bool IsBlocked(const WayRoundRoad& road, int way);
// Whether a car that takes this way finds room behind the crossing.
bool HasRoomOn(const WayRoundRoad& road, int way, Entity car);

}  // namespace city
