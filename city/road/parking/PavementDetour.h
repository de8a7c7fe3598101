#pragma once

#include "city/road/ParkingLineBuilder.h"

namespace city {

// Leads the segment's nearest pavement over a row of nodes, which runs from `first` to `last` along `direction`. The detour
// is empty when no pavement is near.
PavementDetour MakeDetour(RoadSegmentCreator& segment, PedestrianNode& first, PedestrianNode& last, const Vec3& direction);
// The pavement runs as it did before. The other rows keep the nodes that they need.
void CloseDetour(RoadSegmentCreator& segment, const PavementDetour& detour, std::span<const ParkingLineData> others);

}  // namespace city
