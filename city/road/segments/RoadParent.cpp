/*
 * Runs the work that concerns the road network as a whole: it joins the nodes of road segments by
 * streets, resets them, bakes their data and removes stray paths. Connecting goes through the
 * segments and nodes below the owner and then prunes and mends the result in several passes.
 * Baking reads the paths that connecting left, so it has to be run again once the streets change.
 * The mending of ids, the baking of pedestrian nodes and the removal of loose paths reach beyond
 * the owner to the whole stage.
 */
#include "city/road/RoadParent.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/Roundabouts.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNode.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/UniqueIdUtils.h"
#include "city/road/footpaths/PedestrianNodeUtils.h"
#include "city/road/splines/RSBindings.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

#include <unordered_set>

namespace city {

RECORD(MissingStreet) {
    field("From", &MissingStreet::From);
    field("To", &MissingStreet::To);
    field("Taken", &MissingStreet::Taken);
    field("Place", &MissingStreet::Place);
}

COMPONENT(RoadParent) {
    field("trafficLightCrossroads", &RoadParent::trafficLightCrossroads);
    field("connectionWaypointOffset", &RoadParent::connectionWaypointOffset).Range(0, 1000).Unit("m");
    field("externalSubNodes", &RoadParent::externalSubNodes);
    field("castDistance", &RoadParent::castDistance).Range(0, 10000).Unit("m");
    field("multiAngleRaycast", &RoadParent::multiAngleRaycast);
    field("pedestrianSubNodeDistance", &RoadParent::pedestrianSubNodeDistance).Range(0, 1000).Unit("m");
    field("connectCrosswalks", &RoadParent::connectCrosswalks);
    // A result rather than a setting: each run of ConnectSegments that gets past the layer check
    // replaces the list.
    field("missingStreets", &RoadParent::missingStreets).Hidden();
}

void RoadParent::ConnectSegments() { ConnectSegments(connectionWaypointOffset, multiAngleRaycast, castDistance); }

// The passes build on each other. Each segment first looks for neighbours by itself, JoinBothWays
// then adds the ways back, and the later passes take away streets that lead to taken nodes or
// cross others. Roundabouts come last, when the set of streets no longer changes here.
void RoadParent::ConnectSegments(float waypointOffset, bool multiAngle, float maxConnectionLength) {
    // Leaves before a node has been touched, so the existing streets survive a project without the
    // layer.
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
    // Must be filled before the nodes connect anew: it holds which node each street led to until
    // now, and RemoveStreetsThatCross receives it further down to compare with.
    JoinedNodes before;
    for (TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) {
        node->ForgetLostPaths();  // earlier versions destroyed only the paths, and the lanes still list them
        if (const TrafficNode* end = EndOfStreet(*node)) before.emplace(node, end);
    }
    for (RSSceneBinding* binding : Owner().GetAllInChildren<RSSceneBinding>()) binding->OpenDeadEnds();
    for (RoadSegment* segment : Owner().GetAllInChildren<RoadSegment>()) segment->ConnectNodes(settings);
    JoinBothWays(settings);
    missingStreets = RemoveStreetsToTakenNodes(Owner().GetAllInChildren<TrafficNode>());
    RemoveStreetsThatCross(Owner().GetAllInChildren<RoadSegment>(), before);
    LeadPavementsRoundBends(Owner().GetAllInChildren<TrafficNode>());
    for (auto* creator : Owner().GetAllInChildren<RoadSegmentCreator>()) {
        creator->JoinLanesLeftOver();  // earlier versions saved junctions with lanes that had lost their only way
        creator->OpenDeadEnds();
    }
    UpdateRoundabouts(*this);
}

// Where two roads meet at an angle, only one of them may see the other.
void RoadParent::JoinBothWays(AutoConnectionSettings settings) {
    // If A has a street to B but B has none at all, B is connected once more with A named as its
    // neighbour. A node that is locked or has no right lanes starts no such repair. The settings
    // come by value because Neighbour changes with each pair.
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
    // Each node is reset and then told its partner, once in either direction. Angle raycast and
    // maximum length are not passed, so the defaults of the settings apply here and not the fields
    // of this component.
    for (const auto& [from, to] : {std::pair(&node, &other), {&other, &node}}) {
        from->ResetNode();
        from->ConnectSegments({.WaypointStepOffset = connectionWaypointOffset,
                               .ConnectCrosswalks = connectCrosswalks,
                               .ExternalSubNodes = externalSubNodes,
                               .Neighbour = to});
    }
    LeadPavementsRoundBends({&node, &other});
}

void RoadParent::ResetSegments() {
    for (RoadSegment* segment : Owner().GetAllInChildren<RoadSegment>()) segment->ResetNodes();
}

// Scene objects find lanes, spawn nodes and pedestrian nodes by their ids, which are hashes and may collide in a large city.
// The first holder of an id keeps it. The new ids take none of the random numbers by which the city lives.
static void MakeIdsUnique(Stage& stage) {
    // The generator is copied here and written back at the end. A return in between would leave
    // the city with a shifted random sequence.
    const RandomGenerator before = SharedRandom();
    std::unordered_set<int> ids;
    // Asking also registers the id, so ask once per holder: a second question about the same
    // holder would call its own id taken. Zero means no id and may occur many times. With 7, 0, 7
    // the first 7 is entered, 0 passes and the last 7 is reported. Lanes, waypoints and pedestrian
    // nodes share the one set.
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
        // Nodes whose id was free drop out, and their ids are now entered. Those left hold
        // duplicates, get new ids together and are tested again in the next round, until the list
        // is empty.
        std::erase_if(nodes, [&](const PedestrianNode* node) { return !isTaken(node->uniqueId); });
        if (!nodes.empty()) PedestrianNodeUtils::RegenerateIds(nodes, all);
    }
    SharedRandom() = before;
}

// Baking goes from the paths to the ids to the pedestrian links, and each stage expects the one
// before it to be finished.
void RoadParent::BakePathData() {
    const std::vector<RoadSegment*> segments = Owner().GetAllInChildren<RoadSegment>();
    // One job for each segment. The jobs run side by side, so BakeIntersections may write only to
    // paths of its own segment.
    Workers::Shared().Run(static_cast<int>(segments.size()),
                          [&](int i) { segments[static_cast<size_t>(i)]->BakeIntersections(); });
    // Has to wait for the jobs above: they clear the intersection lists, also those of the streets
    // between segments, and would wipe out what was entered earlier.
    BakeStreetCrossings(segments);

    std::unordered_set<int> crossroadIds;
    for (RoadSegment* segment : segments) {
        segment->BakeObjects();
        auto* crossroad = segment->Owner().Get<TrafficLightCrossroad>();
        // The insertion both tests and registers. Of two crossroads with id 5 the first one
        // passes, and the second goes on to get new ids.
        if (!crossroad || crossroadIds.insert(crossroad->UniqueId()).second) continue;
        // Somebody copied a segment.
        Log::Information("RoadSegment '{}' all ids have been regenerated", segment->Name());
        // The whole segment gets new ids, not just its crossroad, because a copy repeats the ids
        // of its lanes and waypoints too. The condition enters the new id as soon as it is free.
        do segment->RegenerateIds();
        while (!crossroadIds.insert(crossroad->UniqueId()).second);
    }

    // A city's scene keeps road objects that belong to no segment in the branch beside the roads.
    const SceneObject* parent = Owner().Parent();
    // The branch is found by its place alone: it is the second child of the owner's grandparent.
    // Reordering those children changes what is baked here.
    const SceneObject* city = parent ? parent->Parent() : nullptr;
    if (city && city->ChildCount() > 1) {
        for (IBakeRoad* object : city->Child(1)->GetAllInChildren<IBakeRoad>()) object->Bake();
    }
    // Runs after the segments have renewed their ids, since a fresh random id can hit one that is
    // in use as well.
    MakeIdsUnique(GetStage());
    ProcessPedestrianNodes();
    Log::Detail("Baking complete.");
}

void RoadParent::ProcessPedestrianNodes() {
    for (PedestrianNode* node : GetStage().FindAll<PedestrianNode>()) node->BakeConnections(pedestrianSubNodeDistance);
}

void RoadParent::ConnectPedestrianNodes() {
    for (PedestrianNode* node : Owner().GetAllInChildren<PedestrianNode>()) node->ConnectButton();
}

// Works on the whole stage, while only creators below the owner get their lanes rejoined. The
// number reported is that of the paths found without a connection.
void RoadParent::ClearUnattachedPaths(bool reportResult) {
    std::vector<Ref<Path>> unattached;
    for (Path* path : GetStage().FindAll<Path>()) {
        if (!path->HasConnection()) unattached.push_back(path);
    }
    // Removal waits until the search is over, and each reference is tested again in case an
    // earlier removal took that path along.
    for (const Ref<Path>& path : unattached) {
        if (path) PathHelper::RemovePath(*path);
    }
    // Lanes drop their references to the removed paths first, so that JoinLanesLeftOver sees which
    // lanes have really lost their ways.
    for (TrafficNode* node : GetStage().FindAll<TrafficNode>()) node->ForgetLostPaths();
    for (auto* creator : Owner().GetAllInChildren<RoadSegmentCreator>()) creator->JoinLanesLeftOver();
    if (reportResult) Log::Information("Deleted {0} paths", unattached.size());
}

void RoadParent::AddCrossroads() {
    const auto found = Owner().GetAllInChildren<TrafficLightCrossroad>();
    // Replaces the list, so crossroads that were added by hand from outside this branch are gone
    // afterwards.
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
