/*
 * Runs the checks for faults over a whole road network. RoadParent::WarnOfTraps begins with those
 * that compare many streets, then goes node by node, and last segment by segment. WarnOfCrossings
 * is not part of that run, and has to be called by itself.
 */
#include "city/road/faults/Faults.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathLines.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

#include <set>

namespace city {

static void WarnOfMissingStreet(const MissingStreet& street) {
    // A warning has to name all three nodes, so none is given if one of them is unset.
    if (!street.From || !street.To || !street.Taken) return;
    Log::Warning("No street joins {} to {}, since that leads to {}. The end at {:.0f}, {:.0f} stays open.",
                 PathInScene(*street.From), PathInScene(*street.To), PathInScene(*street.Taken), street.Place.x,
                 street.Place.z);
}

void RoadParent::WarnOfTraps() const {
    for (const MissingStreet& street : missingStreets) WarnOfMissingStreet(street);
    WarnOfClosedLoops(*this);
    WarnOfFullRoundabouts(*this);
    WarnOfStreetsTooClose(Owner().GetAllInChildren<RoadSegment>());
    WarnOfOpposedStreets(Owner().GetAllInChildren<TrafficNode>());
    WarnOfSteepRoads(Owner().GetAllInChildren<TrafficNode>());
    std::set<const TrafficNode*> named;
    for (const TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) {
        const TrafficNode* end = EndOfStreet(*node);
        // A two-way street is met twice, once from each node. If its first node was named, the
        // second is not tested again. In a one-way street the end does not lead back, so nothing
        // is skipped.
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
