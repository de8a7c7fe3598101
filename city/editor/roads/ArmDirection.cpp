/*
 * Makes the arms of junctions follow the one-way streets before them. Each end that was open is
 * compared with the arm found there, which takes its direction if it may and is then joined to it.
 * Paths that run against the new direction go before the junction is rebuilt.
 */
#include "city/editor/roads/ArmDirection.h"

#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/scene/Stage.h"

namespace city {

void RemovePathsAgainst(const TrafficNode& node) {
    if (node.lockPathAutoCreation) return;
    for (const Ref<Path> path : node.GetStage().FindAll<Path>()) {
        // An external path to this node needs right lanes there, any other one left lanes.
        if (path && path->connectedTrafficNode == &node && !(path->IsExternal() ? node.HasRightLanes() : node.HasLeftLanes()))
            PathHelper::RemovePath(*path);
    }
}

void TakeDirection(TrafficNode& arm, const TrafficNode* endOfStreet) {
    auto* junction = arm.Owner().GetInParents<RoadSegmentCreator>();
    // The arm mirrors the street's end: where that has isEndOfOneWay set, the arm gets false, and
    // the other way round.
    const bool isOneWay = endOfStreet && endOfStreet->isOneWay, isEnd = isOneWay && !endOfStreet->isEndOfOneWay;
    const bool leadsOn = arm.isOneWay == isOneWay && (!isOneWay || arm.isEndOfOneWay == isEnd);
    const bool isFixed =
        !junction || junction->HasParkingPlaces() || DrawnEnd::Of(&arm) || (junction->Arms().size() < 3 && !arm.isOneWay);
    if (leadsOn || isFixed) return;
    arm.isOneWay = isOneWay;
    arm.isEndOfOneWay = isEnd;
    arm.Resize();
    RemovePathsAgainst(arm);
    junction->ConvertToCustom();
    junction->RebuildJunction();
}

void GiveDirectionToNewArms(std::span<const Ref<TrafficNode>> wereOpen, RoadParent& roads) {
    for (const Ref<TrafficNode>& end : wereOpen) {
        TrafficNode* arm = end ? NeighbourOf(*end) : nullptr;
        if (!arm || arm->isOneWay == end->isOneWay) continue;  // two one-way streets against each other were not joined
        TakeDirection(*arm, end.Get());
        roads.Join(*arm, *end);
    }
}

}  // namespace city
