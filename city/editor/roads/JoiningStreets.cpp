// What lies between two segments: which of them join, and the drawn streets that are laid where their lanes differ.
#include "city/editor/roads/ArmDirection.h"
#include "city/editor/roads/RoadTools.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/DrawnEnd.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

bool HasOutdatedStreet(const TrafficNode& node, const RoadParent& roads) {
    const TrafficNode* end = EndOfStreet(node);
    if (!end) return false;
    int paths = 0;
    TrafficNodeExtension::IterateExternalPaths(node, [&](const Path&) { ++paths; });
    const TrafficNode* facing = node.CastConnectedNode({.MaxConnectionLength = roads.castDistance});
    const auto distanceTo = [&](const TrafficNode& other) {
        return Distance(other.Owner().Position(), node.Owner().Position());
    };
    return paths != std::max(node.laneCount, end->laneCount) || (facing && distanceTo(*facing) < distanceTo(*end));
}

// Where a road loses lanes, its cars would drift together over its whole length, and touch. This is the line on which all of
// them keep side by side, until lanes merge as before the end of a drawn street. One that bends gets such a street, too.
struct JoiningStreet {
    TrafficNode &From, &To;
    const TrafficNode& Wide;  // the one with more lanes
    std::vector<Vec3> Line;
    LaneRules Rules;
};

// Of the middle of a street in which long vehicles pass each other, up to its ends.
float LeastRadius(const TrafficNode& node) {
    constexpr float Innermost = 10;
    return Innermost + node.CalculatedRouteWidth();
}

// Metres in which the street can bend to a neighbour that lies aside.
float RoomToBend(const TrafficNode& node, const TrafficNode& next) {
    constexpr float Aside = 1;
    if (TightestRadius(LineBetween(node, next)) >= LeastRadius(node)) return 0;
    const Vec3 way = next.Owner().Position() - node.Owner().Position(), ahead = node.Owner().Forward();
    const float aside = Length(way - ahead * Dot(way, ahead));
    return aside > Aside ? std::sqrt(6 * LeastRadius(node) * aside) : 0;
}

// Its lanes run side by side as its designer wanted them.
bool IsShapedByHand(const TrafficNode& from, const TrafficNode& to) {
    return from.laneCount == to.laneCount && from.GetAnyPath(/*external=*/true)->nodes.size() != LineBetween(from, to).size();
}

std::optional<JoiningStreet> PlanJoiningStreet(TrafficNode& from, TrafficNode& to) {
    constexpr float WideGap = DrawnStreet::Gap, Shortest = 5;  // metres
    const bool isAlike = from.laneCount == to.laneCount, narrows = from.laneCount > to.laneCount;
    if ((isAlike && AreInLine(from, to)) || from.isOneWay != to.isOneWay || from.lockPathAutoCreation ||
        to.lockPathAutoCreation)
        return std::nullopt;
    const float gap = isAlike ? WideGap : RoomToMerge;
    const float behind = narrows ? WideGap : gap, before = narrows ? gap : WideGap;
    if (Distance(from.Owner().Position(), to.Owner().Position()) < behind + before + Shortest) return std::nullopt;
    const TrafficNode& wide = narrows ? from : to;
    const auto planAlong = [&](std::vector<Vec3> line, float leastRadius) {
        return TightestRadius(line) < leastRadius
                   ? std::nullopt
                   : std::optional(JoiningStreet{from, to, wide, std::move(line), LaneRules(from, to)});
    };
    const auto plan = planAlong(LineBetween(from, to, behind, before), LeastRadius(wide));
    if (plan || isAlike) return plan;
    // Cars do better in a narrow bend, and where lanes merge in it, than beside each other in lanes that merge all along.
    constexpr float Innermost = 2;  // metres
    return planAlong(BendWithMerges(from, to, behind, before), wide.CalculatedRouteWidth() + Innermost);
}

bool HaveSameLanes(const TrafficNode& node, const TrafficNode& next) {
    const auto lanesOf = [](const TrafficNode& node) { return std::tuple(node.laneCount, node.isOneWay, node.DividerWidth()); };
    return lanesOf(next) == lanesOf(node);
}

// Metres in which lanes merge, and the street bends.
float RoomBetween(const TrafficNode& node, const TrafficNode& next) {
    return std::max(HaveSameLanes(node, next) ? 0 : RoomToMerge, RoomToBend(node, next));
}

// A junction that got wider lanes or one more arm may have grown over the end of a street.
bool HasGrownOver(const TrafficNode& node, const TrafficNode& next) {
    constexpr float Touching = 1, Farthest = 60;  // metres
    const Vec3 way = node.Owner().Position() - next.Owner().Position(), out = next.Owner().Forward();
    const float ahead = Dot(way, out);
    return ahead < Touching && ahead > -Farthest && Length(way - out * ahead) < next.CalculatedRouteWidth();
}

// Metres that a street's end lacks before the next segment.
float LackOfRoom(const TrafficNode& node, const TrafficNode& next) {
    const Vec3 way = node.Owner().Position() - next.Owner().Position();
    const float lack = RoomBetween(node, next) - Length(way);
    return HasGrownOver(node, next) ? std::max(lack, DrawnStreet::Gap - Dot(way, next.Owner().Forward())) : lack;
}

// The metres by which each end of a straight street can give way, where it is too short for all that they lack.
float MostForEachEnd(RoadSegmentCreator& street, float shortest) {
    constexpr float Spare = 0.1f;
    const Path* line = street.drawnStreet.CustomPath();
    if (!line || line->GetPathLength() > Distance(line->StartPosition(), line->EndPosition()) + 1) return INFINITY;
    float lacks = 0, count = 0;
    for (const DrawnEnd& end : DrawnEnd::BothOf(street)) {
        const TrafficNode* next = NeighbourOf(end.Node());
        const float lack = next ? LackOfRoom(end.Node(), *next) : 0;
        if (lack <= 0) continue;
        if (HasGrownOver(end.Node(), *next)) return INFINITY;
        lacks += lack;
        ++count;
    }
    const float room = line->GetPathLength() - shortest - Spare;
    return lacks > room ? std::max(room / count, 0.0f) : INFINITY;
}

}  // namespace

bool CanBendBetween(const TrafficNode& from, const TrafficNode& to) {
    constexpr float Opposite = -0.9f, Ahead = 0.9f;  // cosines between both directions, and to the way there
    const Vec3 out = from.Owner().Forward(), way = NormalizedSafe(Flat(to.Owner().Position() - from.Owner().Position()));
    return Dot(out, to.Owner().Forward()) < Opposite && Dot(out, way) > Ahead && from.isOneWay == to.isOneWay &&
           TightestRadius(LineBetween(from, to)) >= std::max(LeastRadius(from), LeastRadius(to));
}

void RoadTools::Connect() {
    for (RoadParent* roads : GetStage().FindAll<RoadParent>()) {
        const auto connect = [roads] {
            for (TrafficNode* node : roads->Owner().GetAllInChildren<TrafficNode>()) {
                if (HasOutdatedStreet(*node, *roads)) node->ResetNode();
            }
            roads->AddCrossroads();
            roads->ConnectSegments();
        };
        RemoveStreetsThatJoined(*roads);
        const std::vector<Ref<TrafficNode>> open = OpenEndsOfStreets(*roads);
        connect();
        GiveDirectionToNewArms(open, *roads);
        if (LayStreetsThatJoinLanes(*roads)) connect();
        if (MakeRoomToMerge(*roads)) roads->ConnectSegments();  // an end that has moved may see its neighbour now
    }
}

// Two streets may lie so close together that lanes could neither merge nor move over between them.
bool RoadTools::MakeRoomToMerge(RoadParent& roads) {
    // A stop stays where it is, as long as the next street has room for both.
    const bool hasMoved = MakeRoomAtEnds(roads, /*withStops=*/false);
    return MakeRoomAtEnds(roads, /*withStops=*/true) || hasMoved;
}

bool RoadTools::MakeRoomAtEnds(RoadParent& roads, bool withStops) {
    bool hasMoved = false;
    constexpr float Shortest = 8;  // metres that are left of a street's last stretch
    auto streets = roads.Owner().GetAllInChildren<RoadSegmentCreator>();
    // Beside parking places, a street gives only the metres that the next one can't.
    std::ranges::stable_partition(streets, [](const RoadSegmentCreator* street) { return !street->HasParkingPlaces(); });
    for (RoadSegmentCreator* street : streets) {
        if (street->drawnStreet.Line().empty()) continue;
        const Ref held = *street;
        std::optional<float> most;
        for (const DrawnEnd& end : DrawnEnd::BothOf(*street)) {
            if (IsStop(&end.Node()) != withStops) continue;
            const Path* line = street->drawnStreet.CustomPath();  // null beside parking places, too
            TrafficNode* next = NeighbourOf(end.Node());
            float lack = next ? LackOfRoom(end.Node(), *next) : 0;
            if (lack > 1 && !most) most = MostForEachEnd(*street, Shortest);
            if (lack > 1) lack = std::min(lack, *most);
            const std::optional<float> room = lack > 1 ? end.RoomBeforePlaces() : std::nullopt;
            if (room) lack = std::min(lack, *room);
            if (lack <= 1) continue;
            hasMoved = true;
            TrafficNode& node = end.Node();
            const Vec3 out = end.LastStretch(), place = node.Owner().Position();
            if (room) {  // its lanes are laid anew, since the end may pass some of their points
                if (end.Shorten(lack)) roads.Join(node, *next);
            } else if (!line) {  // somebody shaped its lanes by hand
                MoveArm(node, *street, node.Owner().Position() - Normalized(out) * lack);
            } else if (Length(out) > lack + Shortest) {
                street->MoveTrafficNode(node, node.Owner().Position() - Normalized(out) * lack, node.Owner().Rotation());
            } else if (line->GetPathLength() > lack + Shortest) {  // it ends in a bend
                // The designer will mostly make the other one one-way next. Led anew, a short street could lose its bend.
                if (node.isOneWay != next->isOneWay && node.laneCount == next->laneCount) continue;
                end.SetLineTo(PathHelper::Shortened(end.LineTo(), lack));
                roads.Join(node, *next);
                if (!HaveSameLanes(node, *next) && !AreInLine(node, *next)) LeadStreetAnew(*next, Placer());
            } else if (HasGrownOver(node, *next)) {
                LeadStreetAnew(*next, Placer());
            }
            if (!held) break;  // it had no room
            if (const float moved = Distance(node.Owner().Position(), place); withStops && moved > 1) {
                Log::Information("The stop at {:.0f}, {:.0f} has moved by {:.0f} m, or lanes could not merge beside it.",
                                 place.x, place.z, moved);
            }
            GiveRulesToGap(end);
        }
    }
    return hasMoved;
}

// Gives whether there were any, which are still to be connected.
bool RoadTools::LayStreetsThatJoinLanes(RoadParent& roads) {
    std::vector<JoiningStreet> plans;
    for (TrafficNode* node : roads.Owner().GetAllInChildren<TrafficNode>()) {
        TrafficNode* end = EndOfStreet(*node);
        const auto plan = end && !IsShapedByHand(*node, *end) ? PlanJoiningStreet(*node, *end) : std::nullopt;
        // A road of both ways is seen from either end.
        const auto isSame = [&](const JoiningStreet& other) { return Distance(other.Line.front(), plan->Line.back()) < 0.1f; };
        if (plan && std::ranges::none_of(plans, isSame)) plans.push_back(*plan);
    }
    for (const JoiningStreet& plan : plans) {
        RoadSegmentCreator* street = AddStreet(plan.Line, &plan.Wide);
        if (!street) return false;
        street->drawnStreet.joinsLanes = true;
        street->Recalculate();
        TrafficNode &first = *street->TryToGetNode(0), &last = *street->TryToGetNode(1);
        roads.Join(plan.From, first);  // the rays that connect segments miss an end that looks along its bend
        roads.Join(last, plan.To);
        plan.Rules.GiveTo({&plan.From, &first, &last, &plan.To});
    }
    return !plans.empty();
}

void RoadTools::RemoveStreetsThatJoined(RoadParent& roads) {
    for (RoadSegmentCreator* street : roads.Owner().GetAllInChildren<RoadSegmentCreator>()) {
        const Path* line = street->drawnStreet.joinsLanes ? street->drawnStreet.CustomPath() : nullptr;
        if (!line) continue;
        TrafficNode *from = NeighbourOf(*street->TryToGetNode(0)), *to = NeighbourOf(*street->TryToGetNode(1));
        const auto plan = from && to ? PlanJoiningStreet(*from, *to) : std::nullopt;
        const bool isUpToDate =
            plan && plan->Wide.laneCount == street->laneCount &&
            Distance(plan->Line.front(), line->StartPosition()) + Distance(plan->Line.back(), line->EndPosition()) < 0.1f;
        if (isUpToDate) continue;
        const LaneRules rules(*street->TryToGetNode(0), *street->TryToGetNode(1));
        Placer().DestroySegment(*street->Owner().Get<RoadSegment>());
        if (!from || !to) continue;
        roads.Join(*from, *to);
        rules.GiveTo({from, to});
    }
}

}  // namespace city
