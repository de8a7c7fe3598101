#pragma once

#include "city/traffic/lanes/WayRoundRoad.h"

namespace city {

// Where there is another lane, cars change over to it by themselves. Long vehicles behind one that was left are sent there. A
// bus comes back to its line later.
void SendToLaneBeside(const WayRoundRoad& road, const LeftCar& left);

}  // namespace city
