#pragma once

#include "city/road/ParkingLineBuilder.h"

namespace city {

class TrafficAreaAuthoring;

// That of the node, or else the nearest one. Null: there is none within 400 m.
TrafficAreaAuthoring* CarParkNear(const TrafficNode& node);
// After a line was edited: its new places take the roles of those that went.
void RefillCarParks(const ParkingLineData& line);
// After a change of the roads: each finds its entrance again, and goes with its last place.
void MendCarParks(const Stage& stage);

}  // namespace city
