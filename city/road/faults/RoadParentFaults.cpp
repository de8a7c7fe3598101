#include "city/road/faults/Faults.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathLines.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"

#include <set>

namespace city {

void RoadParent::WarnOfTraps() const {
    for (const std::string& street : missingStreets) Log::Warning("{}", street);
    WarnOfClosedLoops(*this);
    WarnOfFullRoundabouts(*this);
    WarnOfStreetsTooClose(Owner().GetAllInChildren<RoadSegment>());
    WarnOfOpposedStreets(Owner().GetAllInChildren<TrafficNode>());
    WarnOfSteepRoads(Owner().GetAllInChildren<TrafficNode>());
    std::set<const TrafficNode*> named;
    for (const TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) {
        const TrafficNode* end = EndOfStreet(*node);
        const bool isNamed = end && EndOfStreet(*end) == node && named.contains(end);  // a street of both ways
        if (!isNamed && WarnOfBends(*node)) named.insert(node);
        WarnOfLostLanes(*node);
        WarnOfParkingOnRoad(*node);
        WarnOfPathsWithoutWayOn(*node);
    }
    for (const auto* creator : Owner().GetAllInChildren<RoadSegmentCreator>()) {
        creator->drawnStreet.WarnOfTraps();
        WarnOfJunction(*creator);
        WarnOfParkingPlaces(*creator);
    }
}

void RoadParent::WarnOfCrossings() const {
    std::vector<SegmentLines> streets = SegmentLinesOf(Owner().GetAllInChildren<RoadSegment>());
    WarnOfStreetCrossings(FindStreetCrossings(streets));
}

}  // namespace city
