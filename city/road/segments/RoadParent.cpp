#include "city/road/RoadParent.h"

#include "city/road/ClosedLoops.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNode.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/UniqueIdUtils.h"
#include "city/road/footpaths/PedestrianNodeUtils.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/road/lanes/PathFaults.h"
#include "city/road/segments/PathLines.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <set>
#include <unordered_set>

namespace city {

COMPONENT(RoadParent) {
    field("trafficLightCrossroads", &RoadParent::trafficLightCrossroads);
    field("connectionWaypointOffset", &RoadParent::connectionWaypointOffset).Range(0, 1000).Unit("m");
    field("externalSubNodes", &RoadParent::externalSubNodes);
    field("castDistance", &RoadParent::castDistance).Range(0, 10000).Unit("m");
    field("multiAngleRaycast", &RoadParent::multiAngleRaycast);
    field("pedestrianSubNodeDistance", &RoadParent::pedestrianSubNodeDistance).Range(0, 1000).Unit("m");
    field("connectCrosswalks", &RoadParent::connectCrosswalks);
}

void RoadParent::ConnectSegments() { ConnectSegments(connectionWaypointOffset, multiAngleRaycast, castDistance); }

void RoadParent::ConnectSegments(float waypointOffset, bool multiAngle, float maxConnectionLength) {
    if (Layers::IndexOf("TrafficNode") < 0) {
        return Log::Error(
            "RoadParent. Road segments cannot be connected: name a layer 'TrafficNode' in "
            "Settings/PhysicsLayers.asset");
    }
    const AutoConnectionSettings settings{
        .WaypointStepOffset = waypointOffset,
        .MultiAngleRaycast = multiAngle,
        .MaxConnectionLength = maxConnectionLength,
        .ConnectCrosswalks = connectCrosswalks,
        .ExternalSubNodes = externalSubNodes,
    };
    // Earlier versions destroyed only the paths, and the lanes still list them.
    for (TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) node->ForgetLostPaths();
    for (RoadSegment* segment : Owner().GetAllInChildren<RoadSegment>()) segment->ConnectNodes(settings);
    JoinBothWays(settings);
    missingStreets_ = RemoveStreetsToTakenNodes(Owner().GetAllInChildren<TrafficNode>());
    std::ranges::move(RemoveStreetsThatCross(Owner().GetAllInChildren<RoadSegment>()), std::back_inserter(missingStreets_));
    RemoveWalkwaysOnStreets(Owner().GetAllInChildren<TrafficNode>());
    for (auto* creator : Owner().GetAllInChildren<RoadSegmentCreator>()) creator->OpenDeadEnds();
    UpdateRoundabouts(*this);
}

// Where two roads meet at an angle, only one of them may see the other.
void RoadParent::JoinBothWays(AutoConnectionSettings settings) {
    for (TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) {
        TrafficNode* end = node->lockPathAutoCreation || !node->HasRightLanes() ? nullptr : EndOfStreet(*node);
        if (!end || EndOfStreet(*end)) continue;
        settings.Neighbour = node;
        end->ConnectSegments(settings);
    }
}

void RoadParent::ForceConnectSegments() {
    ResetSegments();
    ConnectSegments();
}

void RoadParent::Join(TrafficNode& node, TrafficNode& other) {
    for (const auto& [from, to] : {std::pair(&node, &other), {&other, &node}}) {
        from->ResetNode();
        from->ConnectSegments({.WaypointStepOffset = connectionWaypointOffset,
                               .ConnectCrosswalks = connectCrosswalks,
                               .ExternalSubNodes = externalSubNodes,
                               .Neighbour = to});
    }
    RemoveWalkwaysOnStreets({&node, &other});
}

void RoadParent::ResetSegments() {
    for (RoadSegment* segment : Owner().GetAllInChildren<RoadSegment>()) segment->ResetNodes();
}

// Scene objects find lanes, spawn nodes and pedestrian nodes by their ids, which are hashes and may collide in a large city.
// The first holder of an id keeps it. The new ids take none of the random numbers by which the city lives.
static void MakeIdsUnique(Stage& stage) {
    const RandomGenerator before = SharedRandom();
    std::unordered_set<int> ids;
    const auto isTaken = [&](int id) { return id != 0 && !ids.insert(id).second; };
    const auto mend = [&](int& id, const Component& holder) {
        while (isTaken(id)) id = UniqueIdUtils::GetRandomID(holder);
    };
    for (TrafficNode* node : stage.FindAll<TrafficNode>()) {
        for (const bool external : {false, true})
            for (LaneArray& lane : node->Lanes(external)) mend(lane.UniqueID, *node);
        if (!node->HasSubNodes()) continue;
        const auto mendWaypoint = [&](PathNode& waypoint) { mend(waypoint.uniqueId, waypoint); };
        TrafficNodeExtension::IterateAllPaths(
            *node, [&](Path& path) { path.IterateWaypoints(mendWaypoint); }, /*includeExternal=*/true);
    }
    const std::vector<PedestrianNode*> all = stage.FindAll<PedestrianNode>();
    for (std::vector<PedestrianNode*> nodes = all; !nodes.empty();) {
        std::erase_if(nodes, [&](const PedestrianNode* node) { return !isTaken(node->uniqueId); });
        if (!nodes.empty()) PedestrianNodeUtils::RegenerateIds(nodes, all);
    }
    SharedRandom() = before;
}

void RoadParent::BakePathData() {
    const std::vector<RoadSegment*> segments = Owner().GetAllInChildren<RoadSegment>();
    Workers::Shared().Run(static_cast<int>(segments.size()),
                          [&](int i) { segments[static_cast<size_t>(i)]->BakeIntersections(); });
    BakeStreetCrossings(segments);

    std::unordered_set<int> crossroadIds;
    for (RoadSegment* segment : segments) {
        segment->BakeObjects();
        auto* crossroad = segment->Owner().Get<TrafficLightCrossroad>();
        if (!crossroad || crossroadIds.insert(crossroad->UniqueId()).second) continue;
        // Somebody copied a segment.
        Log::Information("RoadSegment '{}' all ids have been regenerated", segment->Name());
        do segment->RegenerateIds();
        while (!crossroadIds.insert(crossroad->UniqueId()).second);
    }

    // A city's scene keeps road objects that belong to no segment in the branch beside the roads.
    const SceneObject* parent = Owner().Parent();
    const SceneObject* city = parent ? parent->Parent() : nullptr;
    if (city && city->ChildCount() > 1) {
        for (IBakeRoad* object : city->Child(1)->GetAllInChildren<IBakeRoad>()) object->Bake();
    }
    MakeIdsUnique(GetStage());
    ProcessPedestrianNodes();
    Log::Detail("Baking complete.");
}

static bool WarnOfKink(const TrafficNode& node) {
    const Path* street = node.GetAnyPath(/*external=*/true);
    if (!street || !HasKink(*street)) return false;
    const Vec3 place = street->StartPosition();
    const bool merges = AreInLine(node, *street->connectedTrafficNode);
    Log::Warning("The street from {} {} at {:.0f}, {:.0f}{}", PathInScene(node),
                 merges ? "is too short for its lanes to merge" : "has a kink", place.x, place.z,
                 merges ? ": cars touch there. Give both its ends as many lanes, or move them apart and \"Connect and bake\"."
                        : " that cars cannot follow. Move its ends into line.");
    return true;
}

// The direction in which the road comes to the node. A drawn street whose end was dragged may slant behind it.
static Vec3 WayTo(const TrafficNode& node) {
    const auto* street = node.Owner().GetInParents<RoadSegmentCreator>();
    const std::vector<Vec3> line = street && !street->IsParkingPlace(node) ? street->drawnStreet.Line() : std::vector<Vec3>();
    if (line.empty()) return node.Owner().Forward();
    return Normalized(street->GetNodeIndex(node) == 0 ? line[0] - line[1] : line.back() - line[line.size() - 2]);
}

// Metres, of its lanes between these two nodes, also where they leave the one and reach the other.
static float TightestRadiusBetween(const TrafficNode& node, const TrafficNode& end) {
    constexpr float Lead = 4;  // metres that are straight in either segment
    const Vec3 before = WayTo(node) * Lead, behind = WayTo(end) * Lead;
    float tightest = std::numeric_limits<float>::max();
    TrafficNodeExtension::IterateExternalPaths(node, [&](const Path& lane) {
        std::vector<Vec3> points = lane.WaypointPositions();
        points.insert(points.begin(), points.front() - before);
        points.push_back(points.back() - behind);
        tightest = std::min(tightest, TightestRadius(points));
    });
    return tightest;
}

// Long vehicles swing out there, and its lanes merge as they like.
static bool WarnOfTightBend(const TrafficNode& node) {
    constexpr float Least = 10, LeastToMerge = 20;  // metres: in wider bends, cars and buses keep to their lanes
    const TrafficNode* end = EndOfStreet(node);
    if (!end || AreInLine(node, *end)) return false;
    if (TightestRadiusBetween(node, *end) > (node.laneCount == end->laneCount ? Least : LeastToMerge)) return false;
    const Vec3 first = node.Owner().Position(), last = end->Owner().Position();
    Log::Warning(
        "The street from {} has no room for its bends at {:.0f}, {:.0f} and at {:.0f}, {:.0f}: cars touch there, and nobody walks "
        "along it. Move its ends into line, or farther apart.",
        PathInScene(node), first.x, first.z, last.x, last.z);
    return true;
}

// Earlier versions of the editing view let two lanes become one on the whole way between two junctions.
static void WarnOfLongMerge(const TrafficNode& node) {
    constexpr float Longest = 60;  // metres
    const TrafficNode* end = EndOfStreet(node);
    if (!end || node.laneCount <= end->laneCount || node.isOneWay != end->isOneWay || node.lockPathAutoCreation ||
        end->lockPathAutoCreation || Distance(node.Owner().Position(), end->Owner().Position()) < Longest)
        return;
    const Vec3 place = end->Owner().Position();
    Log::Warning(
        "The street from {} loses lanes all along to its end at {:.0f}, {:.0f}, and cars touch. \"Connect and bake\" mends it.",
        PathInScene(node), place.x, place.z);
}

// Nothing leads on for those who come to its end.
static void WarnOfStreetAgainst(const TrafficNode& node) {
    const bool isOpen = node.HasLeftLanes() && !node.lockPathAutoCreation && !EndOfStreet(node);
    if (!isOpen || !NeighbourOf(node)) return;
    const Vec3 place = node.Owner().Position();
    Log::Warning(
        "Cars that come to {} at {:.0f}, {:.0f} find a one-way street against them, and vanish. Make their street one-way, too, or "
        "put a junction there.",
        PathInScene(node), place.x, place.z);
}

// All other arms of the junction are one-way streets that lead to it.
static void WarnOfNoWayOn(const TrafficNode& node) {
    const TrafficNode* before = NeighbourOf(node);
    const bool isEmpty = node.HasRightLanes() && !node.GetAnyPath(/*external=*/false) && !node.IgnoreEmptyLanes();
    if (!isEmpty || !before || !before->GetAnyPath(/*external=*/true)) return;
    const Vec3 place = node.Owner().Position();
    Log::Warning(
        "Cars that come to {} at {:.0f}, {:.0f} find no street that leads on, and vanish. Turn one of the one-way streets there.",
        PathInScene(node), place.x, place.z);
}

static void WarnOfNarrowLanes(const RoadSegmentCreator& segment) {
    constexpr float NarrowestLane = 2.5f;  // metres: a bus between its mirrors
    const std::vector<TrafficNode*> arms = segment.Arms();
    const auto narrow = std::ranges::find_if(arms, [](const TrafficNode* arm) { return arm->laneWidth < NarrowestLane; });
    if (narrow == arms.end()) return;
    Log::Warning("{} has lanes of {:.1f} m, in which cars touch. Give them {} m or more.", PathInScene(**narrow),
                 (*narrow)->laneWidth, NarrowestLane);
}

// Its crosswalks and turning lanes lie upon each other.
static void WarnOfSmallJunction(const RoadSegmentCreator& segment) {
    constexpr float Most = 2, MostInBend = 4.5f;  // metres; in a bend, crosswalks keep clear of the lanes up to there
    const std::vector<TrafficNode*> arms = segment.Arms();
    const auto lacksRoom = [&](const TrafficNode* arm) {
        return segment.RoomThatLacksAt(*arm, /*inBend=*/false) > Most || segment.RoomThatLacksAt(*arm) > MostInBend;
    };
    if (arms.size() < 3 || std::ranges::none_of(arms, lacksRoom)) return;
    const Vec3 place = segment.Owner().Position();
    Log::Warning(
        "{} is too small for its lanes at {:.0f}, {:.0f}, and cars get stuck there. Pick it, and \"Make room for lanes\".",
        PathInScene(segment), place.x, place.z);
}

// People wait on top of each other in the corner between its arms, and the ways of crossing streets run side by side.
static void WarnOfSharpCorner(const RoadSegmentCreator& segment) {
    constexpr float Opposite = -0.95f, Least = 25, LeastToCross = 30;  // a cosine; degrees
    const std::vector<TrafficNode*> arms = segment.Arms();
    if (arms.size() < 3) return;
    const auto between = [](const TrafficNode* arm, const TrafficNode* other) {
        return Dot(arm->Owner().Forward(), other->Owner().Forward());
    };
    const auto leadsAcross = [&](const TrafficNode* arm) {
        return std::ranges::any_of(arms, [&](const TrafficNode* other) { return between(arm, other) < Opposite; });
    };
    float degrees = 180;
    for (size_t i = 1; i < arms.size(); ++i) {
        for (size_t j = 0; j < i; ++j) {
            const float angle = std::acos(std::clamp(between(arms[i], arms[j]), -1.0f, 1.0f)) * RadiansToDegrees;
            const float least = leadsAcross(arms[i]) && leadsAcross(arms[j]) ? LeastToCross : Least;
            if (angle < least) degrees = std::min(degrees, angle);
        }
    }
    if (degrees == 180) return;
    const Vec3 place = segment.Owner().Position();
    Log::Warning(
        "Two streets meet at only {:.0f} degrees at {:.0f}, {:.0f}, and cars touch or get stuck there. Lead one of them there "
        "more steeply.",
        degrees, place.x, place.z);
}

static std::optional<Vec3> FindSteepStretch(const TrafficNode& node) {
    constexpr float Steepest = 0.25f;  // metres up or down for each metre along: beyond, cars hang on its edges
    std::optional<Vec3> found;
    const auto look = [&](const Path& lane) {
        const std::vector<Vec3> points = lane.WaypointPositions();
        for (size_t i = 1; i < points.size() && !found; ++i) {
            const Vec3 way = points[i] - points[i - 1];
            if (std::abs(way.y) > Steepest * Length(Flat(way)) + 0.1f) found = (points[i] + points[i - 1]) * 0.5f;
        }
    };
    TrafficNodeExtension::IterateAllPaths(node, look, /*includeExternal=*/true);
    return found;
}

// Seen from each lane, but named once.
static void WarnOfSteepRoads(const std::vector<TrafficNode*>& nodes) {
    constexpr float Nearby = 30;  // metres
    std::vector<Vec3> named;
    for (const TrafficNode* node : nodes) {
        const std::optional<Vec3> place = FindSteepStretch(*node);
        const auto isThere = [&](const Vec3& other) { return Distance(*place, other) < Nearby; };
        if (!place || std::ranges::any_of(named, isThere)) continue;
        named.push_back(*place);
        constexpr float Level = DrawnStreet::RoomBesidePlaces - DrawnStreet::Gap;  // behind parking places
        const auto* street = node->Owner().GetInParents<RoadSegmentCreator>();
        const bool hasPlaces = street && street->HasParkingPlaces();
        Log::Warning(
            "The road from {} is too steep at {:.0f}, {:.0f}, and cars can get stuck there. Give each metre of height "
            "four metres of road{}.",
            PathInScene(*node), place->x, place->z,
            hasPlaces ? fmt::format(", and {:.0f} more up to the parking places, beside which it is level", Level) : "");
    }
}

// Places lie beside a road. Who parks on it holds up everybody behind.
static void WarnOfParkingOnRoad(const TrafficNode& node) {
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

// Named once for a segment, whose crosswalks are usually alike.
static void WarnOfPeopleOnLanes(const RoadSegmentCreator& segment) {
    const auto endsOnLanes = [](const TrafficNode* arm) {
        const TrafficNodeCrosswalk* crosswalk = arm->trafficNodeCrosswalk.Get();
        return crosswalk && crosswalk->pedestrianNode1 && crosswalk->crossWalkOffset.x < 0;
    };
    const std::vector<TrafficNode*> arms = segment.Arms();
    const auto found = std::ranges::find_if(arms, endsOnLanes);
    if (found == arms.end()) return;
    const Vec3 place = (*found)->Owner().Position();
    Log::Warning(
        "The crosswalk of {} ends on the lanes at {:.0f}, {:.0f}, where people and cars get stuck. The first number of its offset "
        "has to be 0 or more.",
        PathInScene(**found), place.x, place.z);
}

static void WarnOfPausesInJunction(const RoadSegmentCreator& junction) {
    const std::vector<TrafficNode*> arms = junction.Arms();
    if (arms.size() < 3) return;
    for (const TrafficNode* arm : arms) {
        if (arm->trafficNodeType != TrafficNodeType::Idle) continue;
        const Vec3 place = arm->Owner().Position();
        Log::Warning(
            "Cars that leave the junction pause at {} at {:.0f}, {:.0f}, and others touch them. Give the end of the street behind "
            "it the type \"Idle\" instead.",
            PathInScene(*arm), place.x, place.z);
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

void RoadParent::WarnOfTraps() const {
    for (const std::string& street : missingStreets_) Log::Warning("{}", street);
    WarnOfClosedLoops(*this);
    WarnOfFullRoundabouts(*this);
    WarnOfStreetsTooClose(Owner().GetAllInChildren<RoadSegment>());
    WarnOfSteepRoads(Owner().GetAllInChildren<TrafficNode>());
    std::set<const TrafficNode*> named;
    for (const TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) {
        const TrafficNode* end = EndOfStreet(*node);
        const bool isNamed = end && EndOfStreet(*end) == node && named.contains(end);  // a street of both ways
        if (!isNamed && (WarnOfKink(*node) || WarnOfTightBend(*node))) named.insert(node);
        WarnOfLongMerge(*node);
        WarnOfStreetAgainst(*node);
        WarnOfNoWayOn(*node);
        WarnOfParkingOnRoad(*node);
        WarnOfPathsWithoutWayOn(*node);
    }
    for (const auto* creator : Owner().GetAllInChildren<RoadSegmentCreator>()) {
        creator->drawnStreet.WarnOfTraps();
        WarnOfNarrowLanes(*creator);
        WarnOfSmallJunction(*creator);
        WarnOfSharpCorner(*creator);
        WarnOfOtherPlaces(*creator);
        WarnOfPausesInJunction(*creator);
        WarnOfPeopleOnLanes(*creator);
        if (const auto* parking = creator->Owner().Get<ParkingLineBuilder>()) WarnOfPlacesInOthers(*parking);
    }
}

void RoadParent::WarnOfCrossings() const { WarnOfStreetCrossings(Owner().GetAllInChildren<RoadSegment>()); }

void RoadParent::ProcessPedestrianNodes() {
    for (PedestrianNode* node : GetStage().FindAll<PedestrianNode>()) node->BakeConnections(pedestrianSubNodeDistance);
}

void RoadParent::ConnectPedestrianNodes() {
    for (PedestrianNode* node : Owner().GetAllInChildren<PedestrianNode>()) node->ConnectButton();
}

void RoadParent::ClearUnattachedPaths(bool reportResult) {
    std::vector<Ref<Path>> unattached;
    for (Path* path : GetStage().FindAll<Path>()) {
        if (!path->HasConnection()) unattached.push_back(path);
    }
    for (const Ref<Path>& path : unattached) {
        if (path) PathHelper::RemovePath(*path);
    }
    for (TrafficNode* node : GetStage().FindAll<TrafficNode>()) node->ForgetLostPaths();
    for (auto* creator : Owner().GetAllInChildren<RoadSegmentCreator>()) creator->JoinLanesLeftOver();
    if (reportResult) Log::Information("Deleted {0} paths", unattached.size());
}

void RoadParent::AddCrossroads() {
    const auto found = Owner().GetAllInChildren<TrafficLightCrossroad>();
    trafficLightCrossroads.assign(found.begin(), found.end());
}

void RoadParent::AddCrossRoad(TrafficLightCrossroad* crossroad) {
    CollectionExtension::TryToAdd(trafficLightCrossroads, crossroad);
}

void RoadParent::RemoveCrossRoad(TrafficLightCrossroad* crossroad) {
    CollectionExtension::TryToRemove(trafficLightCrossroads, crossroad);
}

void RoadParent::OnValidate() { CollectionExtension::ClearNullObjects(trafficLightCrossroads); }

}  // namespace city
