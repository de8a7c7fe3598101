#pragma once

#include "city/road/Path.h"

namespace city {

// Names the paths from which cars have no way on, or come to oncoming ones. Paths that the road model laid have no such fault,
// but each of their fields can be set.
void WarnOfPathsWithoutWayOn(const TrafficNode& node);

}  // namespace city
