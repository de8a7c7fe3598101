#pragma once

#include "city/road/RoadTypes.h"

#include <vector>

// What traffic could not cope with. Each function names it in the log, with its place and what helps. RoadParent::WarnOfTraps
// calls them all.
namespace city {

class Path;
class RoadSegmentCreator;
struct StreetCrossing;

// Streets that cars get into and never out of, such as a loop that comes back to its crossing beside itself: no turn is as
// sharp as that. And those that cars don't drive in, since every way on is closed to them. The roads have to be baked.
void WarnOfClosedLoops(const RoadParent& roads);
void WarnOfFullRoundabouts(const RoadParent& roads);

void WarnOfStreetCrossings(const std::vector<StreetCrossing>& crossings);
void WarnOfStreetsTooClose(const std::vector<RoadSegment*>& segments);
void WarnOfOpposedStreets(const std::vector<TrafficNode*>& nodes);  // one-way ones
void WarnOfSteepRoads(const std::vector<TrafficNode*>& nodes);

// The street from a segment to the next one.
bool WarnOfBends(const TrafficNode& node);  // false: there was nothing to say
void WarnOfLostLanes(const TrafficNode& node);

void WarnOfJunction(const RoadSegmentCreator& segment);

bool JoinsClosedLane(const Path& path);  // as from a parking place beside a bus lane
void WarnOfParkingOnRoad(const TrafficNode& node);
void WarnOfParkingPlaces(const RoadSegmentCreator& street);

// Paths from which cars have no way on, or come to oncoming ones. Those that the road model laid have no such fault, but each
// of their fields can be set.
void WarnOfPathsWithoutWayOn(const TrafficNode& node);

}  // namespace city
