#include "city/editor/roads/JunctionRoom.h"

#include "city/editor/roads/PickedRoads.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <algorithm>

namespace city {

// Metres of street between two segments: a car has room between junctions, and one corner may begin right behind another.
static float LeastGap(const RoadSegmentCreator& one, const RoadSegmentCreator& other) {
    constexpr float BetweenJunctions = 8, BeforeCorner = 2;
    const bool isJunction = one.Arms().size() > 2, isOtherJunction = other.Arms().size() > 2;
    if (isJunction && isOtherJunction) return BetweenJunctions;
    return isJunction || isOtherJunction ? BeforeCorner : 0;
}

// Whether a street joins these arms that would have to swing aside at once if they were too near.
static bool JoinsFacingArms(const TrafficNode& one, const TrafficNode& other) {
    constexpr float Opposite = -0.9f;  // a cosine
    return (EndOfStreet(one) == &other || EndOfStreet(other) == &one) &&
           Dot(one.Owner().Forward(), other.Owner().Forward()) < Opposite;
}

// Whether the lanes between the middle and an arm of one segment reach those of the other, or the gap ahead of them.
static bool AreTooNear(const RoadSegmentCreator& one, const RoadSegmentCreator& other) {
    constexpr float Tolerance = 0.5f, Nearby = 40;  // metres
    const std::vector<TrafficNode*> arms = one.Arms(), otherArms = other.Arms();
    const float gap = LeastGap(one, other) - Tolerance;
    return std::ranges::any_of(arms, [&](const TrafficNode* arm) {
        const Vec3 end = arm->Owner().Position() + arm->Owner().Forward() * gap;
        return std::ranges::any_of(otherArms, [&](const TrafficNode* otherArm) {
            const float width =
                JoinsFacingArms(*arm, *otherArm) ? Nearby : arm->CalculatedRouteWidth() + otherArm->CalculatedRouteWidth();
            return FindPieceWithin(one.Owner().Position(), end, width, Headroom, other.Owner().Position(),
                                   otherArm->Owner().Position())
                .has_value();
        });
    });
}

static const RoadSegmentCreator* FindJunctionTooNear(const RoadSegmentCreator& segment) {
    const auto isStreet = [](const RoadSegmentCreator& one) { return one.drawnStreet.CustomPath() || one.HasParkingPlaces(); };
    if (isStreet(segment)) return nullptr;
    for (const auto* other : segment.GetStage().FindAll<RoadSegmentCreator>())
        if (other != &segment && !isStreet(*other) && AreTooNear(segment, *other)) return other;
    return nullptr;
}

void RefuseWithoutRoom(const RoadSegmentCreator& segment) {
    const RoadSegmentCreator* other = FindJunctionTooNear(segment);
    if (!other) return;
    // The segment may have been placed just now, and be gone again.
    throw ChangeRefused(
        fmt::format("There is no room for that beside {}, so nothing was changed. Leave {} m or more of street before it.",
                    PathInScene(*other), std::max(LeastGap(segment, *other), 1.0f)));
}

// Null: the street of this arm leads to the next junction in one piece, and as wide as both.
static TrafficNode* FindCutBehind(const TrafficNode& arm) {
    TrafficNode* next = NextSegmentFrom(arm);
    if (const std::optional<DrawnEnd> end = DrawnEnd::WithoutPlaces(next)) {
        const TrafficNode& last = end->Far().Node();
        TrafficNode* behind = NeighbourOf(last);
        const bool merges = behind && std::max(GapBetween(arm, *next), GapBetween(last, *behind)) == RoomToMerge;
        return merges || DrawnEnd::Of(behind) ? behind : nullptr;
    }
    const RoadSegmentCreator* piece = next ? CreatorOf(*next) : nullptr;
    return piece && IsPieceWithStop(*piece) ? next : nullptr;
}

static bool IsCutOff(const TrafficNode& cut) {
    const TrafficNode* before = NeighbourOf(cut);
    if (!before || HasKinkBefore(cut)) return true;
    const std::optional<DrawnEnd> piece = DrawnEnd::WithoutPlaces(before);
    return piece && (HasKinkBefore(piece->Far().Node()) || !piece->Street().drawnStreet.FindSharpBends().empty());
}

std::vector<Ref<TrafficNode>> FindCuts(const RoadSegmentCreator& segment) {
    std::vector<Ref<TrafficNode>> cuts;
    for (const TrafficNode* arm : segment.Arms())
        if (TrafficNode* cut = FindCutBehind(*arm); cut && !IsCutOff(*cut)) cuts.emplace_back(cut);
    return cuts;
}

const TrafficNode* FindCutOff(const std::vector<Ref<TrafficNode>>& cuts) {
    const auto cut = std::ranges::find_if(cuts, [](const Ref<TrafficNode>& one) { return one && IsCutOff(*one); });
    return cut != cuts.end() ? cut->Get() : nullptr;
}

std::vector<StreetBefore> FindStreetsAround(const RoadSegmentCreator& segment) {
    std::vector<StreetBefore> streets;
    for (TrafficNode* node : segment.GetStage().FindAll<TrafficNode>()) {
        TrafficNode* next = node->Owner().IsBelow(segment.Owner()) ? nullptr : NextSegmentFrom(*node);
        if (next) streets.push_back({*node, *next, next->Owner().IsBelow(segment.Owner())});
    }
    return streets;
}

static bool DoCross(const StreetBefore& one, const StreetBefore& other) {
    const auto place = [](const Ref<TrafficNode>& node) { return node->Owner().Position(); };
    return other.First && other.Last && FindMeeting(place(one.First), place(one.Last), place(other.First), place(other.Last));
}

// A street that came along with its junction is lost because it would cross another one, which is then in the way. A street
// that stayed is in the way itself.
static const StreetBefore* FindInWay(const StreetBefore& lost, const std::vector<StreetBefore>& streets) {
    if (!lost.ComesAlong) return &lost;
    const auto found =
        std::ranges::find_if(streets, [&](const StreetBefore& other) { return &other != &lost && DoCross(lost, other); });
    return found != streets.end() ? &*found : nullptr;
}

void RefuseAcross(const std::vector<StreetBefore>& streets) {
    for (const StreetBefore& lost : streets) {
        if (!lost.First || !lost.Last || NeighbourOf(*lost.First)) continue;
        const StreetBefore* inWay = FindInWay(lost, streets);
        if (!inWay) continue;
        const Vec3 place = (inWay->First->Owner().Position() + inWay->Last->Owner().Position()) / 2.0f;
        throw ChangeRefused(
            fmt::format("The street from {} to {} lies in the way at {:.0f}, {:.0f}, so nothing was moved. Drag less far.",
                        PathInScene(*inWay->First), PathInScene(*inWay->Last), place.x, place.z));
    }
}

void ChangeWithRoom(const RoadSegmentCreator& segment, const std::function<void()>& change) {
    const bool hadRoom = !FindJunctionTooNear(segment);
    change();
    if (hadRoom) RefuseWithoutRoom(segment);
}

}  // namespace city
