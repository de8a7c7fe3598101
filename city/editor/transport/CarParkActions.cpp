// The buttons of car parks.
#include "city/editor/EditingView.h"
#include "city/editor/transport/CarParks.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/transport/StreetFittings.h"
#include "city/transport/TrafficAreaAuthoring.h"
#include "engine/base/Log.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

using Area = TrafficAreaAuthoring;

const ParkingLineData* LineOf(const TrafficNode& place) {
    const auto* creator = place.Owner().GetInParents<RoadSegmentCreator>();
    const auto* parking = creator ? creator->Owner().Get<ParkingLineBuilder>() : nullptr;
    const int line = parking ? parking->FindLine(place) : -1;
    return line < 0 ? nullptr : &parking->lineDatas[line];
}

Area* AreaOf(const TrafficNode& node) {
    for (Area* area : node.GetStage().FindAll<Area>()) {
        if (area->HasNode(node)) return area;
    }
    return nullptr;
}

bool LeadsElsewhere(const RoadSegmentCreator& segment, const TrafficNode& from, const TrafficNode& node) {
    return std::ranges::any_of(segment.createdTrafficNodes, [&](const Ref<TrafficNode>& other) {
        return other && other != &node && !segment.IsParkingPlace(*other) &&
               TrafficNodeExtension::GetOutermostPathTo(from, *other);
    });
}

// The last node on the way there that cars can still avoid: where the street leaves a crossing. Null: there is none.
TrafficNode* LastChoiceBefore(const TrafficNode& start) {
    std::set<const TrafficNode*> passed;
    for (const TrafficNode* node = &start; passed.insert(node).second;) {
        const std::vector<Path*> streets = TrafficNodeExtension::GetAllConnectedOuterPaths(*node, /*allowCrossroadPath=*/false);
        TrafficNode* before = streets.empty() ? nullptr : streets.front()->sourceTrafficNode.Get();
        const auto* segment = before ? before->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
        if (!segment) return before;
        std::vector<const TrafficNode*> from;
        for (const Ref<TrafficNode>& other : segment->createdTrafficNodes) {
            if (other && !segment->IsParkingPlace(*other) && TrafficNodeExtension::GetOutermostPathTo(*other, *before))
                from.push_back(other.Get());
        }
        if (from.size() != 1 || LeadsElsewhere(*segment, *from.front(), *before)) return before;
        node = from.front();
    }
    return nullptr;
}

bool CanBeCarPark(const TrafficNode& place) {
    const ParkingLineData* line = LineOf(place);
    return line && line->SourcePath && line->SourcePath->connectedTrafficNode && !AreaOf(place);
}

// Null: there is none whose cars queue at this node.
Area* AreaQueuingAt(const TrafficNode& start) {
    for (Area* area : start.GetStage().FindAll<Area>()) {
        if (std::ranges::count(area->TryToGetNodes(TrafficAreaNodeType::Queue), &start, &Ref<TrafficNode>::Get)) return area;
    }
    return nullptr;
}

Area& AddCarPark(TrafficNode& place, TrafficNode& start, TrafficNode& end) {
    SceneObject& object = place.GetStage().Create("Car park", &place.Owner().GetInParents<RoadSegmentCreator>()->Owner());
    object.SetPosition(place.Owner().Position());
    Area& area = object.Add<Area>();
    StreetFittings::SetUpCarPark(area, LastChoiceBefore(start), start, end);
    return area;
}

// A second row beside the same lane joins the car park that is there.
void MakeCarPark(TrafficNode& place) {
    const ParkingLineData& line = *LineOf(place);
    TrafficNode &start = *line.SourcePath->sourceTrafficNode, &end = *line.SourcePath->connectedTrafficNode;
    Area* present = AreaQueuingAt(start);
    Area& area = present ? *present : AddCarPark(place, start, end);
    for (const Ref<TrafficNode>& one : line.LineData) {
        if (one) area.AddNode(*one, TrafficAreaNodeType::Default);
    }
    EditingView::Current()->Pick(&area);
}

template <TrafficAreaNodeType Role>
void GiveRole(TrafficNode& node) {
    CarParkNear(node)->AddNode(node, Role);
}

template <TrafficAreaNodeType Role>
bool CanGetRole(const TrafficNode& node) {
    const Area* area = CarParkNear(node);
    return area && !std::ranges::count(area->TryToGetNodes(Role), &node, &Ref<TrafficNode>::Get);
}

EDIT_ACTION(TrafficNode, "Make a car park", MakeCarPark, CanBeCarPark);
EDIT_ACTION(TrafficNode, "Car park: enter", GiveRole<TrafficAreaNodeType::Enter>, CanGetRole<TrafficAreaNodeType::Enter>);
EDIT_ACTION(TrafficNode, "Car park: queue", GiveRole<TrafficAreaNodeType::Queue>, CanGetRole<TrafficAreaNodeType::Queue>);
EDIT_ACTION(TrafficNode, "Car park: leave", GiveRole<TrafficAreaNodeType::Exit>, CanGetRole<TrafficAreaNodeType::Exit>);
EDIT_ACTION(TrafficNode, "Car park: inside", GiveRole<TrafficAreaNodeType::Default>, CanGetRole<TrafficAreaNodeType::Default>);
EDIT_ACTION(
    TrafficNode, "Car park: no role", [](TrafficNode& node) { AreaOf(node)->RemoveNode(node); }, AreaOf);

}  // namespace

TrafficAreaAuthoring* CarParkNear(const TrafficNode& node) {
    constexpr float Reach = 400;
    if (Area* own = AreaOf(node)) return own;
    const auto distanceTo = [&](const Area* area) { return Distance(area->Owner().Position(), node.Owner().Position()); };
    const std::vector<Area*> areas = node.GetStage().FindAll<Area>();
    const auto nearest = std::ranges::min_element(areas, {}, distanceTo);
    return nearest != areas.end() && distanceTo(*nearest) < Reach ? *nearest : nullptr;
}

void RefillCarParks(const ParkingLineData& line) {
    const TrafficNode* start = line.SourcePath ? line.SourcePath->sourceTrafficNode.Get() : nullptr;
    for (Area* area : Stage::Current().FindAll<Area>()) {
        const std::span<const Ref<TrafficNode>> places = area->TryToGetNodes(TrafficAreaNodeType::Default);
        const bool hasLostThem = std::ranges::any_of(places, [](const Ref<TrafficNode>& place) { return !place; });
        if (!hasLostThem || !std::ranges::count(area->TryToGetNodes(TrafficAreaNodeType::Queue), start, &Ref<TrafficNode>::Get))
            continue;
        area->ClearNullNodes();
        for (const Ref<TrafficNode>& place : line.LineData) area->AddNode(*place, TrafficAreaNodeType::Default);
    }
}

void WarnOfCarParks(const Stage& stage) {
    for (const Area* area : stage.FindAll<Area>()) {
        const auto queue = area->TryToGetNodes(TrafficAreaNodeType::Queue);
        const TrafficNode* start = queue.empty() ? nullptr : queue.front().Get();
        if (!start || !TrafficNodeExtension::GetAllConnectedOuterPaths(*start, /*allowCrossroadPath=*/false).empty()) continue;
        const Vec3 place = start->Owner().Position();
        Log::Warning("No cars come to {}: no street leads to {:.0f}, {:.0f}, where they queue. Lead one there.",
                     PathInScene(*area), place.x, place.z);
    }
}

CarParksInChange::CarParksInChange(const Stage& stage) : stage_(stage) {
    for (Area* area : stage.FindAll<Area>()) {
        CarPark& carPark = before_.emplace_back(*area);
        for (const Ref<TrafficNode>& place : area->TryToGetNodes(TrafficAreaNodeType::Default))
            if (place) carPark.Places.push_back(place->Owner().Position());
    }
}

void CarParksInChange::FindPlacesAgain(const CarPark& carPark) const {
    using enum TrafficAreaNodeType;
    constexpr float Near = 0.5f;  // metres
    Area& area = *carPark.Area;
    const std::span<const Ref<TrafficNode>> places = area.TryToGetNodes(Default);
    if (std::ranges::all_of(places, [](const Ref<TrafficNode>& place) { return static_cast<bool>(place); })) return;
    const auto wasThere = [&](const TrafficNode& node) {
        return std::ranges::any_of(carPark.Places,
                                   [&](const Vec3& place) { return Distance(place, node.Owner().Position()) < Near; });
    };
    const auto isOnlyOne = [&](const TrafficNode& node, TrafficAreaNodeType role) {
        const auto nodes = area.TryToGetNodes(role);
        return nodes.size() == 1 && nodes.front() == &node;
    };
    for (TrafficNode* node : stage_.FindAll<TrafficNode>()) {
        const ParkingLineData* line =
            node->trafficNodeType == TrafficNodeType::Parking && wasThere(*node) ? LineOf(*node) : nullptr;
        if (!line || !line->SourcePath || area.HasNode(*node)) continue;
        area.AddNode(*node, Default);
        TrafficNode &start = *line->SourcePath->sourceTrafficNode, &end = *line->SourcePath->connectedTrafficNode;
        if (isOnlyOne(start, Queue) && isOnlyOne(end, Exit)) continue;
        for (const TrafficAreaNodeType role : {Enter, Queue, Exit}) area.nodeData[role].Nodes.clear();
        const int queue = area.maxQueueCount;
        StreetFittings::SetUpCarPark(area, LastChoiceBefore(start), start, end);
        area.maxQueueCount = queue;
    }
}

void CarParksInChange::Mend() {
    using enum TrafficAreaNodeType;
    const std::vector<ParkingLineBuilder*> rows = stage_.FindAll<ParkingLineBuilder>();
    if (std::ranges::any_of(rows, &ParkingLineBuilder::parkingBuilderMode)) return;  // the places of a draft will be back
    for (const CarPark& carPark : before_)
        if (carPark.Area) FindPlacesAgain(carPark);
    const auto isLost = [](const Ref<TrafficNode>& node) { return !node; };
    for (Area* area : stage_.FindAll<Area>()) {
        if (std::erase_if(area->nodeData[Default].Nodes, isLost) > 0 && area->TryToGetNodes(Default).empty()) {
            SceneObject& object = area->Owner();
            const bool isAlone = object.Components().size() == 1 && object.ChildCount() == 0;
            DestroyNow(isAlone ? static_cast<Object*>(&object) : area);
            continue;
        }
        // The junction before it was built anew or is gone. Until another one is joined, the gap stays.
        const auto queue = area->TryToGetNodes(Queue);
        if (queue.empty() || !queue.front() || std::ranges::none_of(area->TryToGetNodes(Enter), isLost)) continue;
        TrafficNode* before = LastChoiceBefore(*queue.front());
        if (!before) continue;
        area->ClearNullNodes();
        if (!area->HasNode(*before)) area->AddNode(*before, Enter);
    }
}

}  // namespace city
