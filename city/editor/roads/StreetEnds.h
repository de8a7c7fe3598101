#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <vector>

namespace city {

class RoadSegmentCreator;
class RoadSegmentPlacer;
class TrafficNode;

inline constexpr float RoomToMerge = 20;  // metres between two roads that differ in their lanes

// How a drawn street leaves the node of a segment, on its way to the next point.
bool LiesAhead(const TrafficNode& node, const Vec3& point);
std::vector<Vec3> LeadAway(const TrafficNode& node, const Vec3& next);

// After a junction was moved or turned. The drawn streets that end before it have stretched; where cars could not follow one
// any more, it is led to the junction anew. One without any room left goes, and the junction joins the next segment. Gives
// whether there were any, which are still to be connected.
bool LeadStreetsAnew(RoadSegmentCreator& junction, RoadSegmentPlacer& placer);

}  // namespace city
