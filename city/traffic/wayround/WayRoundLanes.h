#pragma once

#include "city/traffic/wayround/WayRoundRoad.h"

namespace city {

// Where there is another lane, cars change over to it by themselves. Long vehicles behind one that was left are sent there. A
// bus comes back to its line later. Who can't change lanes in a crossing takes another way from there.
void SendToLaneBeside(const WayRoundRoad& road, const LeftCar& left);
// Sends one of them, in a street, onto the lane where it has the most room to get past.
void ChangeLanesBehind(const WayRoundRoad& road, const LeftCar& left, Entity car);

// Whether a car may come onto a lane beside its own there, so that all who drive on that can stop.
bool IsLaneFree(const WayRoundRoad& road, Entity car, int lane, const Vec3& point);

// The next one on that lane who can still stop lets it in. Until then it stays where it has room to turn out.
void AskForGap(const WayRoundRoad& road, Entity left, Entity car, int lane);

}  // namespace city
