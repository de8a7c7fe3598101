#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <vector>

// What streets do while one of their ends is moved.
namespace city {

class RoadSegmentCreator;
class TrafficNode;

// The end of a hand-made street takes the street near it along, less and less with the distance (a soft selection). Alone, it
// would pass the control nodes of the next bend and leave a zigzag. The other end and the parking places stay where they are.
// A street that rose evenly still does.
void PullEndTo(RoadSegmentCreator& street, TrafficNode& end, const Vec3& place);

void MoveWhole(RoadSegmentCreator& segment, const Vec3& offset);

// Raises these ends of drawn streets. Behind each of them the height is spread over the whole way to the next junction, or to
// parking places, which stay where they are. The ends may follow a segment that was raised already, and then a loop that leads
// back to it rises as a whole, with its places.
void LiftStreets(const std::vector<TrafficNode*>& ends, float metres, const RoadSegmentCreator* segment = nullptr);

}  // namespace city
