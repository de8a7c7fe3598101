#pragma once

#include "city/traffic/lanes/WayRoundRoad.h"

namespace city {

// Somebody on foot takes up little room. Whoever has stood for him for long, and got no other way, creeps past on whatever free
// ground there is, such as in a crossing, at whichever side.
void CreepPast(const WayRoundRoad& road, Entity person);

}  // namespace city
