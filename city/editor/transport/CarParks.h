#pragma once

#include "city/road/ParkingLineBuilder.h"

namespace city {

// After a line was edited: its new places take the roles of those that went.
void RefillCarParks(const ParkingLineData& line);

}  // namespace city
