#pragma once

#include "city/traffic/wayround/BlockedRoad.h"
#include "city/traffic/wayround/SweptGround.h"

namespace city {

// Keeps all other drivers off the swept path of a car that overtakes. False: one of them can't stop any more. Before the car
// has set out, that driver goes on.
bool KeepOthersOff(const BlockedRoad& road, Entity car, const SweptGround& ground, bool hasSetOut);

}  // namespace city
