// What follows a change of fields, such as the lanes of a street.
#include "city/editor/roads/ArmDirection.h"
#include "city/editor/roads/DrawnRing.h"
#include "city/editor/roads/JunctionRoom.h"
#include "city/editor/roads/PickedRoads.h"
#include "city/editor/roads/RoadFaults.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/editor/transport/LinePen.h"
#include "city/road/DrawnEnd.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/FieldEditing.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <ranges>

namespace city {

// Lanes that are laid anew keep the priority and the speed limit that they had, and a junction of drawn streets keeps its
// lanes. So all of them get what is set for their segment.
static void GiveToLanes(RoadSegmentCreator& segment, std::string_view field) {
    const bool isLimit = field.ends_with("RoadPathSpeedLimit"), isForTurns = field.starts_with("turnRoad");
    if (!isLimit && !field.ends_with("RoadPriority")) return;
    for (const TrafficNode* arm : segment.Arms()) {
        TrafficNodeExtension::IteratePaths(*arm, /*external=*/false, [&](Path& lane) {
            const bool isTurn = lane.pathRoadType == PathRoadType::TurnRoad;
            if (isTurn != isForTurns || IsParkingPlace(lane.connectedTrafficNode.Get())) return;
            if (isLimit) LimitSpeed(lane, isTurn ? segment.turnRoadPathSpeedLimit : segment.straightRoadPathSpeedLimit);
            else lane.priority = isTurn ? segment.turnRoadPriority : segment.straightRoadPriority;
        });
    }
    GiveRulesToGaps(segment);
}

static bool IsLaneField(const TrafficNode& node, std::string_view field) {
    if (field == "laneWidth" || field == "dividerWidth")
        return DrawnEnd::Of(&node).has_value();  // a junction's arm has its own
    return field == "laneCount" || field == "isOneWay" || field == "isEndOfOneWay";
}

static void TakeLaneChangeBack(TrafficNode& node, const RoadSegmentCreator& street, std::string_view field) {
    if (field == "laneCount")
        node.laneCount = std::max(static_cast<int>(std::max(node.lanes.size(), node.externalLanes.size())), 1);
    else if (field == "laneWidth") node.laneWidth = street.customLaneWidth;
    else if (field == "dividerWidth") node.dividerWidth = street.dividerWidth;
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

static bool IsDrawnOneWay(const RoadSegmentCreator& street) {
    return street.drawnStreet.CustomPath() && street.drawnStreet.oneWay;
}

// A street that becomes one-way runs on in the direction of the one-way streets that it joins.
static void RunOnFromNeighbours(RoadSegmentCreator& street) {
    if (!IsDrawnOneWay(street)) return;
    for (const DrawnEnd& end : DrawnEnd::BothOf(street)) {
        const TrafficNode* next = NeighbourOf(end.Node());
        if (next && next->isOneWay) street.shouldRevertDirection = next->isEndOfOneWay != end.IsFirst();
    }
}

// A one-way street that was turned takes those along as which it goes on, up to the next junctions. Gives all of them.
static std::vector<RoadSegmentCreator*> TurnContinuations(RoadSegmentCreator& street) {
    std::vector<RoadSegmentCreator*> streets{&street};
    for (const int first : {0, 1}) {
        const TrafficNode* end = IsDrawnOneWay(street) ? street.TryToGetNode(first) : nullptr;
        while (end) {
            const std::optional<DrawnEnd> next = DrawnEnd::Of(NeighbourOf(*end));
            if (!next || !IsDrawnOneWay(next->Street()) || std::ranges::count(streets, &next->Street()) > 0) break;
            next->Street().shouldRevertDirection = !next->Street().shouldRevertDirection;
            streets.push_back(&next->Street());
            end = &next->Far().Node();
        }
    }
    return streets;
}

static bool HasEmptyEntry(const FieldType& type, void* value) {
    const FieldType* element = FieldEditing::ElementOf(type);
    const size_t count = element ? FieldEditing::CountOf(type, value) : 0;
    for (size_t i = 0; i < count; ++i)
        if (element->IsNull(FieldEditing::ElementAt(type, value, i))) return true;
    return type.IsNull(value);
}

// The road sets these references of its parts. Where one is empty, cars get stuck or lose a way.
static void KeepLinkOfRoad(Component& component, std::string_view field) {
    constexpr std::string_view Links[] = {
        "trafficLightCrossroad", "trafficNodeCrosswalk", "pathPrefab", "sourceTrafficNode", "nodes", "wayPoints"};
    const bool isPart = dynamic_cast<TrafficNode*>(&component) || dynamic_cast<Path*>(&component) ||
                        dynamic_cast<TrafficLightHandler*>(&component);
    if (!isPart || std::ranges::count(Links, field) == 0) return;
    const Field& link = *component.Type().FindField(field);
    if (HasEmptyEntry(*link.Type, link.In(&component)))
        throw ChangeRefused(fmt::format("{} needs its \"{}\", so that stays as it was.", PathInScene(component), link.Title()));
}

static TrafficNode* OtherEndOfCorner(const TrafficNode& node) {
    const std::vector<TrafficNode*> arms = node.Owner().GetInParents<RoadSegmentCreator>()->Arms();
    return arms.size() == 2 ? arms[arms[0] == &node ? 1 : 0] : nullptr;
}

// A street between two junctions has one direction all along, also round its corners. So its other nodes follow the given one.
// Gives the segments of all of them, which still have the old ways.
static std::vector<RoadSegmentCreator*> GiveDirectionAlong(TrafficNode& node, RoadSegmentCreator& own) {
    std::vector<RoadSegmentCreator*> segments{&own};
    for (const bool beginsOutwards : {true, false}) {
        TrafficNode* from = &node;
        for (bool isOutwards = beginsOutwards;; isOutwards = !isOutwards) {
            TrafficNode* next = isOutwards ? NeighbourOf(*from) : OtherEndOfCorner(*from);
            auto* segment = next ? next->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
            if (!segment || DrawnEnd::Of(next) || segment->HasParkingPlaces()) break;
            next->isOneWay = from->isOneWay;
            next->isEndOfOneWay = from->isOneWay && !from->isEndOfOneWay;
            next->Resize();
            if (isOutwards && std::ranges::count(segments, segment) > 0) break;
            if (isOutwards) segments.push_back(segment);
            from = next;
        }
    }
    return segments;
}

void RoadTools::AfterChange(Component& component, std::string_view field) {
    KeepLinkOfRoad(component, field);
    Use(component);
    RoadSegmentCreator* creator = CreatorOf(component);
    if (&component == creator) {
        if (field == "shouldRevertDirection" && creator->HasParkingPlaces()) {
            creator->shouldRevertDirection = !creator->shouldRevertDirection;
            return SayThatPlacesKeepLanes(*creator);
        }
        creator->drawnStreet.joinsLanes = false;
        GiveToLanes(*creator, field);
        if (field == "oneWay") {
            RunOnFromNeighbours(*creator);
            RebuildOtherWay({creator});
        } else if (field == "shouldRevertDirection") RebuildOtherWay(TurnContinuations(*creator));
        else if (!field.starts_with("autoSnap") && field != "roundAngle") Rebuild(*creator);
    } else if (auto* node = dynamic_cast<TrafficNode*>(&component)) {
        const bool hasOtherLanes = creator && IsLaneField(*node, field);
        if (hasOtherLanes && creator->HasParkingPlaces()) {
            TakeLaneChangeBack(*node, *creator, field);
            return SayThatPlacesKeepLanes(*creator);
        }
        // While its old ways are there, the junctions at its ends are still known, and follow.
        if (hasOtherLanes && creator->drawnStreet.CustomPath()) return AfterLaneChange(*creator, *node, field);
        const Ref<TrafficNode> neighbour = NeighbourOf(*node);
        std::vector<RoadSegmentCreator*> changed{creator};
        if (hasOtherLanes && field != "laneCount") {
            // A street that was one-way at its other end only keeps that direction.
            if (field == "isOneWay" && neighbour && neighbour->isOneWay) node->isEndOfOneWay = !neighbour->isEndOfOneWay;
            changed = GiveDirectionAlong(*node, *creator);
        }
        node->Resize();
        RemovePathsAgainst(*node);
        if (creator) creator->UpdatePaths(*node);
        // Connected again later, its street would give it back the direction that was just changed.
        auto* roads = node->Owner().GetInParents<RoadParent>();
        if (roads && neighbour && !NeighbourOf(*node)) roads->Join(*node, *neighbour);
        if (hasOtherLanes) MakeRoomForLanes(changed);
        else if (field == "lockPathAutoCreation") Connect();
    } else if (auto* path = dynamic_cast<Path*>(&component)) {
        if (field == "connectedLaneIndex") KeepToLanesOfEnd(*path);
        PathHelper::PutEndsOnLanes(*path);
        if (field == "pathSpeedLimit") LimitSpeed(*path, path->pathSpeedLimit);
        if (creator && !path->IsExternal()) {
            if (field.starts_with("trafficGroupMask")) GiveGroupsOn(*creator);
            else if (field == "pathSpeedLimit" || field == "priority") GiveRulesToGaps(*creator);
        }
    } else if (auto* line = dynamic_cast<TrafficPublicRoute*>(&component)) {
        LinePen::AfterChange(*line, field);
    }
}

// All of a drawn street has the same lanes.
void RoadTools::AfterLaneChange(RoadSegmentCreator& street, const TrafficNode& node, std::string_view field) {
    street.laneCount = node.laneCount;
    street.drawnStreet.oneWay = node.isOneWay;
    if (node.isOneWay) street.shouldRevertDirection = (street.GetNodeIndex(node) == 0) == node.isEndOfOneWay;
    if (field == "laneWidth") street.customLaneWidth = node.laneWidth;
    if (field == "dividerWidth") street.dividerWidth = node.dividerWidth;
    AfterChange(street, field == "isOneWay" ? "oneWay" : field == "isEndOfOneWay" ? "shouldRevertDirection" : field);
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

// When drawn streets get another direction, so do the arms before their ends, or cars would turn into them from there. The
// others follow the first one if that is part of a ring.
void RoadTools::RebuildOtherWay(const std::vector<RoadSegmentCreator*>& streets) {
    std::vector<std::pair<Ref<TrafficNode>, Ref<TrafficNode>>> armsAndEnds;
    for (const RoadSegmentCreator* street : streets) {
        for (const int end : {0, 1}) {
            TrafficNode* node = street->drawnStreet.CustomPath() ? street->TryToGetNode(end) : nullptr;
            TrafficNode* arm = node ? NeighbourOf(*node) : nullptr;
            if (arm) armsAndEnds.emplace_back(arm, node);
        }
    }
    KeepNeighbours(streets, [&] {
        RecalculateWithRing(*streets.front());
        for (RoadSegmentCreator* street : streets | std::views::drop(1)) street->Recalculate();
        for (const auto& [arm, end] : armsAndEnds) TakeDirection(*arm, end.Get());
    });
}

void RoadTools::MakeRoomForLanes(const std::vector<RoadSegmentCreator*>& junctions) {
    for (const RoadSegmentCreator* junction : junctions) {
        const TrafficNode* next = junction->FindRoadInTheWay();
        const auto* street = next ? next->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
        if (!street || !street->HasParkingPlaces()) continue;
        throw ChangeRefused(
            fmt::format("{} has no room for these lanes: the parking places of {} lie too near. Remove them first.",
                        PathInScene(*junction), PathInScene(*street)));
    }
    KeepNeighbours(junctions, [&] {
        for (RoadSegmentCreator* junction : junctions) {
            junction->ConvertToCustom();
            junction->SpreadArms();
            junction->RebuildJunction();
        }
    });
}

void RoadTools::Rebuild(RoadSegmentCreator& creator) {
    KeepNeighbours({&creator}, [&] { RecalculateWithRing(creator); });
}

TrafficNode* NextSegmentFrom(const TrafficNode& arm) {
    TrafficNode* neighbour = NeighbourOf(arm);
    const std::optional<DrawnEnd> end = DrawnEnd::Of(neighbour);
    TrafficNode* beyond = end && end->Street().drawnStreet.joinsLanes ? NeighbourOf(end->Far().Node()) : nullptr;
    return beyond ? beyond : neighbour;
}

// Joins the segments to their neighbours again after the work. The rays that connect segments miss those that were dragged
// aside.
void RoadTools::KeepNeighbours(const std::vector<RoadSegmentCreator*>& segments, const std::function<void()>& work) {
    struct Way {
        RoadSegmentCreator* Segment;
        int Arm;  // its local index
        Ref<TrafficNode> Neighbour;
        LaneRules Rules;  // of the street between them
    };
    std::vector<Way> ways;
    for (RoadSegmentCreator* segment : segments) {
        for (const TrafficNode* arm : segment->Arms()) {
            TrafficNode* neighbour = NeighbourOf(*arm);
            if (!neighbour) neighbour = OpposedEnd(*arm);  // one of the two may be about to turn
            if (!neighbour) continue;
            ways.push_back({segment, arm->tempCreatorLocalIndex, neighbour, LaneRules(*arm, *neighbour)});
        }
    }
    ChangeWithRoom(*segments.front(), work);  // only streets change together
    auto* roads = segments.front()->Owner().GetInParents<RoadParent>();
    for (const auto& [segment, index, neighbour, rules] : ways) {
        TrafficNode* arm = segment->FindNode(index);
        if (!arm || !neighbour || !roads) continue;
        if (!segment->drawnStreet.CustomPath()) ShortenBefore(*arm, *neighbour);  // the segment has grown over its end
        roads->Join(*arm, *neighbour);
        rules.GiveTo({arm, neighbour.Get()});
    }
    if (ways.empty()) return segments.front()->OpenDeadEnds();  // the other end than before, once it is one-way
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
    WarnOfJunctionsWithoutStreets(GetStage());
}

}  // namespace city
