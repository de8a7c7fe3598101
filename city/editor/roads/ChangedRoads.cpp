// What follows a change of fields, such as the lanes of a street.
#include "city/editor/roads/DrawnRing.h"
#include "city/editor/roads/PickedRoads.h"
#include "city/editor/transport/LinePen.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

// Nobody leaves a junction by the beginning of a one-way street, or enters one by its end. A parking place has its own ways.
static void RemovePathsAgainst(const TrafficNode& node) {
    if (node.lockPathAutoCreation) return;
    for (const Ref<Path> path : node.GetStage().FindAll<Path>()) {
        if (path && path->connectedTrafficNode == &node && !(path->IsExternal() ? node.HasRightLanes() : node.HasLeftLanes()))
            PathHelper::RemovePath(*path);
    }
}

// Lanes that are laid anew keep the priority that they had. So all lanes of a drawn street get what is set for it.
static void GivePriority(const RoadSegmentCreator& street) {
    for (const int end : {0, 1}) {
        const TrafficNode* node = street.drawnStreet.CustomPath() ? street.TryToGetNode(end) : nullptr;
        const auto give = [&](Path& lane) {
            const TrafficNode* next = lane.connectedTrafficNode.Get();
            if (next && !street.IsParkingPlace(*next)) lane.priority = street.straightRoadPriority;
        };
        if (node) TrafficNodeExtension::IteratePaths(*node, /*external=*/false, give);
    }
}

static void TakeLaneChangeBack(TrafficNode& node, std::string_view field) {
    if (field == "laneCount")
        node.laneCount = std::max(static_cast<int>(std::max(node.lanes.size(), node.externalLanes.size())), 1);
    else if (field == "isOneWay") node.isOneWay = !node.isOneWay;
    else node.isEndOfOneWay = !node.isEndOfOneWay;
}

static void SayThatPlacesKeepLanes(const RoadSegmentCreator& street) {
    Log::Warning("{} has parking places, so its lanes stay as they are. Remove the places first.", PathInScene(street));
}

static void KeepToLanesOfEnd(Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    const int lanes = end ? end->GetLaneCount(path.EndsInExternalLane()) : 0;
    const int typed = path.connectedLaneIndex;
    if (lanes == 0 || path.pathConnectionType == PathConnectionType::PathPoint) return;
    path.connectedLaneIndex = std::clamp(typed, 0, lanes - 1);
    if (path.connectedLaneIndex == typed) return;
    if (lanes == 1) Log::Information("{} has only the lane 0.", PathInScene(*end));
    else Log::Information("{} has the lanes 0 to {}.", PathInScene(*end), lanes - 1);
}

void RoadTools::AfterChange(Component& component, std::string_view field) {
    Use(component);
    RoadSegmentCreator* creator = CreatorOf(component);
    if (&component == creator) {
        if (field == "shouldRevertDirection" && creator->HasParkingPlaces()) {
            creator->shouldRevertDirection = !creator->shouldRevertDirection;
            return SayThatPlacesKeepLanes(*creator);
        }
        creator->drawnStreet.joinsLanes = false;
        if (field == "straightRoadPriority") GivePriority(*creator);
        if (field == "oneWay" || field == "shouldRevertDirection") RebuildOtherWay(*creator);
        else if (!field.starts_with("autoSnap") && field != "roundAngle") Rebuild(*creator);
    } else if (auto* node = dynamic_cast<TrafficNode*>(&component)) {
        const bool hasOtherLanes = creator && (field == "laneCount" || field == "isOneWay" || field == "isEndOfOneWay");
        if (hasOtherLanes && creator->HasParkingPlaces()) {
            TakeLaneChangeBack(*node, field);
            return SayThatPlacesKeepLanes(*creator);
        }
        node->Resize();
        RemovePathsAgainst(*node);
        if (creator) creator->UpdatePaths(*node);
        if (hasOtherLanes) AfterLaneChange(*creator, *node);
        else if (field == "lockPathAutoCreation") Connect();
    } else if (auto* path = dynamic_cast<Path*>(&component)) {
        if (field == "connectedLaneIndex") KeepToLanesOfEnd(*path);
        PathHelper::PutEndsOnLanes(*path);
        if (field == "pathSpeedLimit") path->ResetSpeedLimit();
    } else if (auto* line = dynamic_cast<TrafficPublicRoute*>(&component)) {
        LinePen::AfterChange(*line, field);
    }
}

void RoadTools::AfterLaneChange(RoadSegmentCreator& segment, const TrafficNode& node) {
    if (segment.drawnStreet.CustomPath()) {  // all of it has the same lanes
        segment.laneCount = node.laneCount;
        segment.drawnStreet.oneWay = node.isOneWay;
        if (node.isOneWay) segment.shouldRevertDirection = (segment.GetNodeIndex(node) == 0) == node.isEndOfOneWay;
        segment.drawnStreet.joinsLanes = false;
        return RebuildOtherWay(segment);
    }
    MakeRoomForLanes(segment);
}

// A ring has the same lanes all round. All of its streets change before anything between them is laid anew, since an end that
// makes room for merging lanes stays where it went.
static void RecalculateWithRing(RoadSegmentCreator& street) {
    const std::vector<DrawnEnd> rest = RestOfRing(street);
    street.Recalculate();
    for (const DrawnEnd& end : rest) {
        RoadSegmentCreator& part = end.Street();
        const bool reverts = street.shouldRevertDirection == end.IsFirst();  // it may run the other way round
        const auto wanted =
            std::tuple(street.laneCount, street.customLaneWidth, street.dividerWidth, street.drawnStreet.oneWay, reverts);
        if (part.LaneSettings() == wanted) continue;
        part.LaneSettings() = wanted;
        part.Recalculate();
    }
}

// When a drawn street gets another direction, so do the arms before its ends, or cars would turn into it from its end.
void RoadTools::RebuildOtherWay(RoadSegmentCreator& street) {
    std::array<Ref<TrafficNode>, 2> arms;
    for (const int end : {0, 1}) {
        const TrafficNode* node = street.drawnStreet.CustomPath() ? street.TryToGetNode(end) : nullptr;
        TrafficNode* arm = node ? NeighbourOf(*node) : nullptr;
        const RoadSegmentCreator* junction = arm ? CreatorOf(*arm) : nullptr;
        if (junction && junction->Arms().size() > 2 && !junction->HasParkingPlaces()) arms[end] = arm;
    }
    KeepNeighbours(street, [&] {
        RecalculateWithRing(street);
        for (const int end : {0, 1}) {
            if (!arms[end]) continue;
            const TrafficNode& node = *street.TryToGetNode(end);
            arms[end]->isOneWay = node.isOneWay;
            arms[end]->isEndOfOneWay = node.isOneWay && !node.isEndOfOneWay;
            arms[end]->Resize();
            RemovePathsAgainst(*arms[end]);
            CreatorOf(*arms[end])->ConvertToCustom();
            CreatorOf(*arms[end])->RebuildJunction();
        }
    });
}

void RoadTools::MakeRoomForLanes(RoadSegmentCreator& junction) {
    const TrafficNode* next = junction.FindRoadInTheWay();
    const auto* street = next ? next->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
    if (street && street->HasParkingPlaces()) {
        throw ChangeRefused(
            fmt::format("{} has no room for these lanes: the parking places of {} lie too near. Remove them first.",
                        PathInScene(junction), PathInScene(*street)));
    }
    KeepNeighbours(junction, [&] {
        junction.ConvertToCustom();
        junction.SpreadArms();
        junction.RebuildJunction();
    });
}

void RoadTools::Rebuild(RoadSegmentCreator& creator) {
    KeepNeighbours(creator, [&] { RecalculateWithRing(creator); });
}

TrafficNode* BeyondJoiningStreet(const TrafficNode& neighbour) {
    const std::optional<DrawnEnd> end = DrawnEnd::Of(&neighbour);
    return end && end->Street().drawnStreet.joinsLanes ? NeighbourOf(end->Far().Node()) : nullptr;
}

// Joins the segment to its neighbours again after the work. The rays that connect segments miss those that were dragged aside.
void RoadTools::KeepNeighbours(RoadSegmentCreator& segment, const std::function<void()>& work) {
    struct Way {
        int Arm;  // its local index
        Ref<TrafficNode> Neighbour, Beyond;
    };
    std::vector<Way> ways;
    for (const TrafficNode* arm : segment.Arms()) {
        if (TrafficNode* neighbour = NeighbourOf(*arm))
            ways.push_back({arm->tempCreatorLocalIndex, neighbour, BeyondJoiningStreet(*neighbour)});
    }
    work();
    auto* roads = segment.Owner().GetInParents<RoadParent>();
    for (const auto& [index, neighbour, beyond] : ways) {
        TrafficNode* arm = segment.FindNode(index);
        if (!arm || !neighbour || !roads) continue;
        roads->Join(*arm, *neighbour);
        if (beyond && !NeighbourOf(*arm)) roads->Join(*arm, *beyond);  // the segment has grown over the end between them
    }
    if (ways.empty()) return segment.OpenDeadEnds();  // the other end than before, once it is one-way
    // A junction with more lanes may have grown over the ends of its streets, which would then be cut from it.
    if (roads) MakeRoomToMerge(*roads);
    Connect();
}

void RoadTools::ConnectAndBake() {
    Connect();
    for (RoadParent* roads : GetStage().FindAll<RoadParent>()) {
        roads->BakePathData();
        roads->WarnOfTraps();
    }
}

}  // namespace city
