#include "city/road/faults/Faults.h"

#include "city/road/ParkingLineBuilder.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

// Places lie beside a road. A car that parks on it holds up all the others.
void WarnOfParkingOnRoad(const TrafficNode& node) {
    if (node.trafficNodeType != TrafficNodeType::Parking || !node.GetAnyPath(/*external=*/true)) return;
    Log::Warning(
        "Cars park in the middle of the road at {}, and others wait behind them. Give it another type, and the street "
        "a row of parking places.",
        PathInScene(node));
}

// Only a place for parking is kept free for one car. At others, two get in each other's way, unless they vanish there.
static void WarnOfOtherPlaces(const RoadSegmentCreator& street) {
    for (const Ref<TrafficNode>& node : street.createdTrafficNodes) {
        if (!node || !street.IsParkingPlace(*node) || node->trafficNodeType == TrafficNodeType::Parking ||
            node->trafficNodeType == TrafficNodeType::DestroyVehicle)
            continue;
        const Vec3 place = node->Owner().Position();
        Log::Warning(
            "{} at {:.0f}, {:.0f} is a parking place of another type, where cars block each other and then the street. Choose "
            "\"Parking\".",
            PathInScene(*node), place.x, place.z);
    }
}

// The editing view lays no such rows, but a scene may have some, also after its street was changed.
static void WarnOfPlacesInOthers(const ParkingLineBuilder& parking) {
    const TrafficNode* place = parking.FindPlaceInOtherRow();
    if (!place) return;
    const Vec3 at = place->Owner().Position();
    Log::Warning(
        "{} at {:.0f}, {:.0f} lies in another row of parking places, and cars touch. \"Remove the line\" of one of them.",
        PathInScene(*place), at.x, at.z);
}

bool JoinsClosedLane(const Path& path) {
    const Path* lane = path.pathConnectionType == PathConnectionType::PathPoint ? path.connectedPath.Get() : nullptr;
    return lane && !HasAny(lane->TrafficGroup(), TrafficGroupType::Default);
}

static bool IsBesideClosedLane(const TrafficNode& place) {
    bool found = false;
    const auto look = [&](const Path& wayOut) {
        found |= HasAny(wayOut.TrafficGroup(), TrafficGroupType::Default) && JoinsClosedLane(wayOut);
    };
    TrafficNodeExtension::IterateAllPaths(place, look, /*includeExternal=*/true);
    return found;
}

static void WarnOfClosedPlaces(const RoadSegmentCreator& street) {
    const auto isClosed = [&](const Ref<TrafficNode>& node) {
        return node && street.IsParkingPlace(*node) && IsBesideClosedLane(*node);
    };
    const auto place = std::ranges::find_if(street.createdTrafficNodes, isClosed);
    if (place == street.createdTrafficNodes.end()) return;
    const Vec3 at = (*place)->Owner().Position();
    Log::Warning(
        "No cars park at {:.0f}, {:.0f} ({}), since the lane beside is closed to them. Open that, or pick a place and \"Remove the "
        "line\".",
        at.x, at.z, PathInScene(street));
}

void WarnOfParkingPlaces(const RoadSegmentCreator& street) {
    WarnOfClosedPlaces(street);
    WarnOfOtherPlaces(street);
    if (const auto* parking = street.Owner().Get<ParkingLineBuilder>()) WarnOfPlacesInOthers(*parking);
}

}  // namespace city
