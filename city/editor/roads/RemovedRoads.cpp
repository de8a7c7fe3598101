// What is removed, and what becomes of the streets around it.
#include "city/editor/roads/PickedRoads.h"
#include "city/editor/roads/RoadFaults.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/DrawnEnd.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/StreetJunctions.h"
#include "city/road/StreetSeam.h"
#include "city/run/CityBuilder.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

Object* RoadTools::Delete(Object& picked) {
    SceneObject& object = ObjectOf(picked);
    if (ParkingLineBuilder* draft = DraftOf(picked)) draft->DiscardDraft();
    else if (const auto control = ControlNodeOf(picked)) return DeleteControlNode(picked, *control->Line, control->Index);
    else if (auto* node = object.Get<TrafficNode>(); node && CreatorOf(picked)) return DeleteArm(*node, *CreatorOf(picked));
    else if (auto* walked = object.Get<PedestrianNode>()) DeletePedestrianNode(*walked);
    else if (auto* segment = object.Get<RoadSegment>()) DeleteSegment(*segment);
    else if (auto* path = object.Get<Path>()) return DeletePath(*path);
    else DestroyNow(&object);
    return nullptr;  // so that a second press does not take the whole segment
}

Object* RoadTools::DeleteControlNode(Object& picked, Path& line, int index) {
    if (line.pathCurveType != PathCurveType::StraightLine || index == 0 || index + 1 == std::ssize(line.nodes)) {
        Log::Information("This line cannot do without that control node.");
        return &picked;
    }
    RoadSegmentCreator* creator = CreatorOf(line);
    line.RemoveNodeAt(index);
    if (creator && creator->drawnStreet.CustomPath() == &line)
        creator->drawnStreet.RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/false);
    if (auto* parking = creator ? creator->Owner().Get<ParkingLineBuilder>() : nullptr)
        parking->ParkingRemovePathNode(line, index);
    return line.Owner().IsActive() ? static_cast<Object*>(&line) : creator;
}

static std::vector<Ref<RoadSegmentCreator>> StreetsBeyond(const std::vector<TrafficNode*>& arms) {
    std::vector<Ref<RoadSegmentCreator>> streets;
    for (const TrafficNode* arm : arms)
        if (const auto end = DrawnEnd::WithoutPlaces(NeighbourOf(*arm))) streets.emplace_back(end->Street());
    return streets;
}

static std::vector<MovedEnd> StreetEndsBeyond(const std::vector<TrafficNode*>& arms) {
    std::vector<MovedEnd> ends;
    for (const TrafficNode* arm : arms) {
        TrafficNode* end = NeighbourOf(*arm);
        if (auto* street = end ? CreatorOf(*end) : nullptr; street && street->Arms().size() == 2)
            ends.push_back({*end, end->Owner().Position(), end->Owner().Rotation()});
    }
    return ends;
}

// Destroys those that no longer lead anywhere and are so short that people could only walk up and down beside them. It has to
// come after Connect(), which may join a short end to the rest of its street. False when none had to go.
static bool DestroyStumps(const std::vector<Ref<RoadSegmentCreator>>& streets, RoadSegmentPlacer& placer) {
    constexpr float Longest = 24;  // metres
    bool hasDestroyed = false;
    for (const Ref<RoadSegmentCreator>& street : streets) {
        if (!street || street->HasParkingPlaces() || street->drawnStreet.CustomPath()->GetPathLength() > Longest) continue;
        if (std::ranges::any_of(street->Arms(), [](const TrafficNode* end) { return NeighbourOf(*end); })) continue;
        placer.DestroySegment(*street->Owner().Get<RoadSegment>());
        hasDestroyed = true;
    }
    return hasDestroyed;
}

// The arms of other junctions to which streets from these arms have led.
static std::vector<Ref<TrafficNode>> ArmsBeyond(const std::vector<TrafficNode*>& arms) {
    std::vector<Ref<TrafficNode>> beyond;
    for (const TrafficNode* arm : arms) {
        TrafficNode* end = NeighbourOf(*arm);
        if (const auto* junction = end ? CreatorOf(*end) : nullptr; junction && junction->Arms().size() > 2)
            beyond.emplace_back(*end);
    }
    return beyond;
}

// Arms that have joined no other street get a warning until they lead on again.
static void RememberLostStreets(const std::vector<Ref<TrafficNode>>& arms) {
    for (const Ref<TrafficNode>& arm : arms)
        if (arm && !NeighbourOf(*arm)) arm->hasLostStreet = true;
}

// A street that has lost the junction at its end, and joined no other one. Where two became one, an end is that of both now.
static void TellOfOpenEnds(const std::vector<MovedEnd>& ends) {
    constexpr float SamePlace = 10;  // metres
    for (const auto& [end, before, rotation] : ends) {
        // At a stop, a line says that no street leads on.
        if (!end || IsStop(end.Get()) || NeighbourOf(*end) || Distance(end->Owner().Position(), before) > SamePlace) continue;
        TellOfOpenEnd(*end);
    }
}

// Two streets that led to a segment which is gone.
struct JoinOverGap {
    TrafficNode *From, *To;

    float Length() const { return Distance(From->Owner().Position(), To->Owner().Position()); }
    int Lanes() const { return std::min(From->laneCount, To->laneCount); }
    bool Crosses(const JoinOverGap& other) const {
        return VectorExtensions::FindSegmentCrossing(From->Owner().Position(), To->Owner().Position(),
                                                     other.From->Owner().Position(), other.To->Owner().Position())
            .has_value();
    }
};

// The streets that face each other across such a gap are one again. Of two that would cross there, the one with more lanes
// counts, the one with the shorter way, or the older one.
static void JoinStreetsOverGap(const Stage& stage, const std::vector<MovedEnd>& ends) {
    constexpr float Farthest = 100, Opposite = -0.5f, Alike = 1;  // metres; a cosine; metres
    std::vector<JoinOverGap> gaps;
    const auto isOpenEnd = [&](const TrafficNode* node) {
        return std::ranges::any_of(ends, [&](const MovedEnd& one) { return one.Node == node; }) && !NeighbourOf(*node);
    };
    // A ray misses one that lies aside, such as a corner that was dragged.
    const auto findAside = [&](const TrafficNode& end) {
        const auto found = std::ranges::find_if(
            ends, [&](const MovedEnd& one) { return isOpenEnd(one.Node.Get()) && CanBendBetween(end, *one.Node); });
        return found != ends.end() ? found->Node.Get() : nullptr;
    };
    for (TrafficNode* end : stage.FindAll<TrafficNode>()) {
        TrafficNode* next = isOpenEnd(end) ? end->CastConnectedNode({.MaxConnectionLength = Farthest}) : nullptr;
        if (!next && isOpenEnd(end)) next = findAside(*end);
        const auto isKnown = [&](const JoinOverGap& gap) { return gap.To == end; };
        if (next && isOpenEnd(next) && Dot(next->Owner().Forward(), end->Owner().Forward()) < Opposite &&
            std::ranges::none_of(gaps, isKnown))
            gaps.push_back({end, next});
    }
    for (auto gap = gaps.begin(); gap != gaps.end(); ++gap) {
        bool gives = false;
        for (auto other = gaps.begin(); other != gaps.end(); ++other) {
            if (other == gap || !gap->Crosses(*other)) continue;
            const float longer = gap->Length() - other->Length();
            const bool isLess = longer > Alike || (other < gap && longer > -Alike);
            gives |= gap->Lanes() != other->Lanes() ? gap->Lanes() < other->Lanes() : isLess;
        }
        if (!gives) gap->From->Owner().GetInParents<RoadParent>()->Join(*gap->From, *gap->To);
    }
}

// A street to a junction that may be about to go.
struct StreetToJunction {
    Ref<TrafficNode> End;  // at the next segment
    LaneRules Lanes;       // from there
    float Length;
};

// With this segment, or with the side street that it is.
static std::vector<StreetToJunction> StreetsThatMayJoinWithout(const std::vector<TrafficNode*>& ends, bool isStreet) {
    std::vector<TrafficNode*> arms = isStreet ? std::vector<TrafficNode*>() : ends;
    for (const TrafficNode* end : ends) {
        TrafficNode* arm = isStreet ? NeighbourOf(*end) : nullptr;
        const RoadSegmentCreator* junction = arm && arm->goesWithStreet ? CreatorOf(*arm) : nullptr;
        if (junction) std::ranges::copy(junction->Arms(), std::back_inserter(arms));
    }
    std::vector<StreetToJunction> streets;
    for (const TrafficNode* arm : arms) {
        if (TrafficNode* end = NextSegmentFrom(*arm)) {
            streets.push_back(
                {end, LaneRules(*NeighbourOf(*arm), *arm), Distance(end->Owner().Position(), arm->Owner().Position())});
        }
    }
    return streets;
}

// Two that have become one are like the longer of them. Drawn streets stay two, and know the gap between them.
static void KeepLaneRules(const std::vector<StreetToJunction>& streets) {
    for (const auto& [end, lanes, length] : streets) {
        const TrafficNode* next = end ? NextSegmentFrom(*end) : nullptr;
        const auto other = std::ranges::find(streets, next, [](const StreetToJunction& one) { return one.End.Get(); });
        if (!next || other == streets.end() || other->Length > length || (DrawnEnd::Of(end.Get()) && DrawnEnd::Of(next)))
            continue;
        std::vector<const TrafficNode*> nodes{end.Get(), NeighbourOf(*end)};
        if (nodes.back() != next) {  // a street that joins their lanes lies between them
            nodes.push_back(&DrawnEnd::Of(nodes.back())->Far().Node());
            nodes.push_back(next);
        }
        lanes.GiveTo(nodes);
    }
}

static void TakeStopFrom(TrafficNode& node) {
    if (!IsStop(&node)) return;
    node.trafficNodeType = TrafficNodeType::Default;
    node.customAchieveDistance = 0;
}

// Where a street goes on as another one, the two become one again. The stop there goes, but a stop on the other side stays.
bool RoadTools::DeleteStop(TrafficNode& node, RoadSegmentCreator& segment) {
    std::optional<StreetSeam> seam = StreetSeam::At(node);
    if (!seam && !IsStop(&node)) return false;
    if (!seam && IsPieceWithStop(segment)) {
        if (std::ranges::count_if(segment.Arms(), IsStop) > 1) TakeStopFrom(node);
        else DeleteSegment(*segment.Owner().Get<RoadSegment>());
        return true;
    }
    TrafficNode* next = NeighbourOf(node);
    TrafficNode& stop = IsStop(&node) || !IsStop(next) ? node : *next;
    const bool staysCut = IsStop(&node) && IsStop(next);
    TakeStopFrom(stop);
    if (!seam || staysCut) return true;
    seam->Close(Placer());
    Connect();
    return true;
}

Object* RoadTools::DeleteArm(TrafficNode& arm, RoadSegmentCreator& segment) {
    if (DeleteStop(arm, segment)) return nullptr;
    if (!segment.IsParkingPlace(arm) && !segment.drawnStreet.Line().empty()) {
        Log::Information("A street needs both of its ends.");
        return &arm;
    }
    const bool wasConnected = NeighbourOf(arm) != nullptr;
    const std::vector<Ref<RoadSegmentCreator>> beyond = StreetsBeyond({&arm});
    const std::vector<MovedEnd> ends = StreetEndsBeyond({&arm});
    const std::vector<Ref<TrafficNode>> others = ArmsBeyond({&arm});
    segment.ConvertToCustom();
    segment.DestroyArm(arm);
    if (wasConnected) Connect();
    if (DestroyStumps(beyond, Placer())) Connect();
    RememberLostStreets(others);
    TellOfOpenEnds(ends);
    return nullptr;
}

void RoadTools::DeletePedestrianNode(PedestrianNode& node) {
    if (Footpaths().selectionMode == PedestrianNodeCreator::SelectionMode::Multiple)
        Footpaths().HandleSelectedNodeButton(&node);
    else Footpaths().Delete(node);
}

// Whoever deletes a drawn street wants a gap there.
static void KeepGap(const std::vector<Ref<TrafficNode>>& neighbours) {
    for (const Ref<TrafficNode>& node : neighbours) {
        if (!node) continue;
        node->hasLostStreet = true;
        TakeStopFrom(*node);
    }
}

// A stop lies at an end of the street, or at the next one before that.
static void TellOfLostStops(const std::vector<TrafficNode*>& ends) {
    long count = std::ranges::count_if(ends, IsStop);
    for (const TrafficNode* end : ends) count += IsStop(NeighbourOf(*end));
    if (count == 1) Log::Information("The stop beside this street went with it.");
    if (count > 1) Log::Information("The {} stops beside this street went with it.", count);
}

// A drawn street with parking places has no path of its own, only lanes.
static bool IsStreet(const RoadSegmentCreator& creator) {
    return creator.drawnStreet.CustomPath() || creator.HasParkingPlaces();
}

// The scene of a city that has no RoadParent gets the streets of its plan, and an empty one would leave it without any.
static void LeaveRoadsToPlan(const Scene& scene) {
    auto* roads = Stage::Current().FindFirst<RoadParent>();
    if (roads && CityBuilder::Of(scene) && roads->Owner().Children().empty() && roads->Owner().Components().size() == 1)
        DestroyNow(&roads->Owner());
}

// The arms that junctions only had for a street go with it.
void RoadTools::DeleteSegment(RoadSegment& segment) {
    RoadSegmentCreator* creator = CreatorOf(segment);
    const bool wasConnected = IsConnected(segment.Owner());
    const bool isStreet = creator && IsStreet(*creator);
    std::vector<Ref<TrafficNode>> neighbours;
    for (const TrafficNode* end : isStreet ? creator->Arms() : std::vector<TrafficNode*>())
        if (TrafficNode* neighbour = NeighbourOf(*end)) neighbours.push_back(neighbour);
    const std::vector<TrafficNode*> own = creator ? creator->Arms() : std::vector<TrafficNode*>();
    const std::vector<Ref<RoadSegmentCreator>> beyond = StreetsBeyond(own);
    const std::vector<MovedEnd> ends = StreetEndsBeyond(own);
    const std::vector<Ref<TrafficNode>> others = ArmsBeyond(own);
    const std::vector<StreetToJunction> streets = StreetsThatMayJoinWithout(own, isStreet);
    if (isStreet) TellOfLostStops(own);
    if (isStreet || !creator || !ReplaceByBend(*creator, Placer())) {
        Placer().DestroySegment(segment);
        if (!isStreet) JoinStreetsOverGap(GetStage(), ends);
    }
    for (const Ref<TrafficNode>& arm : neighbours)
        if (arm && arm->goesWithStreet) RemoveArm(*arm, Placer());
    KeepGap(neighbours);
    if (wasConnected) Connect();  // the streets on both sides may face each other now
    KeepLaneRules(streets);
    if (DestroyStumps(beyond, Placer())) Connect();
    RememberLostStreets(others);
    TellOfOpenEnds(ends);
    LeaveRoadsToPlan(*scene_);
}

// Whether the path's lane would lead nowhere without it, while others of its node still do.
static bool IsOnlyWayOfItsLane(const Path& path) {
    const TrafficNode* node = path.sourceTrafficNode.Get();
    const LaneArray* lane = node ? node->TryToGetLaneData(path.SourceLaneIndex(), path.IsExternal()) : nullptr;
    return lane && lane->paths.size() == 1 && node->Lanes(path.IsExternal()).size() > 1;
}

// Two segments get all lanes between them by themselves, and would get a single one back. So the whole street goes.
void RoadTools::DeleteStreetFrom(TrafficNode& node) {
    TrafficNode& end = *EndOfStreet(node);
    if (RoadSegmentCreator* street = CreatorOf(end); street && IsStreet(*street))
        return DeleteSegment(*street->Owner().Get<RoadSegment>());
    const std::vector<MovedEnd> ends = StreetEndsBeyond({&node, &end});
    TellOfLostStops({&node});
    node.LeaveNeighbour();
    KeepGap({node, end});
    Connect();
    TellOfOpenEnds(ends);
}

Object* RoadTools::DeletePath(Path& path) {
    RoadSegmentCreator* creator = CreatorOf(path);
    const auto isPlace = [&](const Ref<TrafficNode>& node) { return node && creator->IsParkingPlace(*node); };
    if (creator && IsStreet(*creator) && !isPlace(path.sourceTrafficNode) && !isPlace(path.connectedTrafficNode))
        return Delete(*creator);  // a click on a street picks one of its lanes
    if (path.IsExternal() && !path.sourceTrafficNode->lockPathAutoCreation && EndOfStreet(*path.sourceTrafficNode)) {
        DeleteStreetFrom(*path.sourceTrafficNode);
        return nullptr;
    }
    if (IsOnlyWayOfItsLane(path)) {
        Log::Information("Its lane has no other way. Cars would stand there.");
        return &path;
    }
    if (creator && path.HasCustomLight()) creator->lights.RemoveArrow(path);
    PathHelper::RemovePath(path);
    return nullptr;
}

}  // namespace city
