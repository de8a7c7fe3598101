#pragma once

#include "city/road/RoadTypes.h"

#include <optional>

namespace city {

class RoadSegmentCreator;
class RoadSegmentPlacer;

// Where a drawn street lies across another road at its height, and no junction fits: too near a bend, an end or another
// junction, or at a sharp angle.
std::optional<Vec3> FindCrossingWithoutRoom(RoadSegmentCreator& street);

// A drawn street gets a junction with each street that it crosses. Where none fits, they stay as they are, and baking names
// the place. Gives the number of junctions, which are joined to their streets.
int LayJunctionsAlong(RoadSegmentCreator& street, RoadSegmentPlacer& placer);

}  // namespace city
