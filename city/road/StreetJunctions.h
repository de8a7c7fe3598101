#pragma once

#include "city/road/RoadTypes.h"

namespace city {

class RoadSegmentCreator;
class RoadSegmentPlacer;

// A drawn street gets a junction with each street that it crosses. Where that is not possible, since they meet at a sharp
// angle, for example, or too near another junction, they stay as they are, and baking names the place. Gives the number of
// junctions, which are joined to their streets.
int LayJunctionsAlong(RoadSegmentCreator& street, RoadSegmentPlacer& placer);

}  // namespace city
