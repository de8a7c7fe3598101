#pragma once

#include "city/traffic/lanes/WayRoundRoad.h"

namespace city {

// Where there is another lane, cars change over to it by themselves. Long vehicles behind one that was left are sent there. A
// bus comes back to its line later. Who can't change lanes in a crossing takes another way from there.
void SendToLaneBeside(const WayRoundRoad& road, const LeftCar& left);

}  // namespace city
