#pragma once

#include "city/traffic/wayround/WayRoundRoad.h"

namespace city {

// Somebody on foot takes up little room, so drivers don't get round him in turns, as they do behind a car that was left. Once
// he has stood in the road for long, each one before him creeps past on whatever free ground there is, at whichever side.
void CreepPast(const WayRoundRoad& road, Entity person);

}  // namespace city
