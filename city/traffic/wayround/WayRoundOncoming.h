#pragma once

#include "city/traffic/wayround/WayRoundRoad.h"

// The cars that come towards somebody who wants to use their lane. Places are metres along his street.
namespace city {

constexpr float WayRoundPace = 3.5f;  // m/s, on the way round

// Whether nobody comes within so many seconds, or all who come can still stop.
bool IsWayFree(const WayRoundRoad& road, const StreetAhead& street, const Passer& passer, const WayRound& way, float seconds);

// Also those who have just been held: they stand, or are still slow, but they are about to come.
bool SomebodyWaitsOpposite(const WayRoundRoad& road, const StreetAhead& street, const WayRound& way);

// Who stands for that.
enum class Held { Nobody, Somebody, SomebodyInCrossing };
// Keeps oncoming cars before the place where the car is clear of their lane, if they can still stop there.
Held HoldOncoming(const WayRoundRoad& road, const StreetAhead& street, Entity car, float clear);

}  // namespace city
