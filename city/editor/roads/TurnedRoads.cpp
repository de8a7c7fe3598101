// What is turned.
#include "city/editor/roads/ArmDirection.h"
#include "city/editor/roads/JunctionRoom.h"
#include "city/editor/roads/PickedRoads.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

float RoadTools::TurnStepOf(Object& picked) {
    const RoadSegmentCreator* creator = CreatorOf(picked);
    return creator && !PartOf<RoadSegment>(picked) ? static_cast<float>(creator->roundAngle) : 90;
}

static constexpr float PastArm = 0.7f;  // the cosine between a street and an arm that would lead past it

struct StreetToTurn {
    Ref<TrafficNode> End;  // at the next segment
    Vec3 Way;              // from the junction
    LaneRules Lanes;       // in that direction
};

// After a quarter turn, a street goes to the arm that now lies where its own was. After any other one, it goes to the arm that
// looks at it most.
static std::vector<StreetToTurn> StreetsBeforeTurn(const RoadSegmentCreator& junction, bool isQuarter) {
    std::vector<StreetToTurn> streets;
    for (const TrafficNode* arm : junction.Arms()) {
        TrafficNode* end = NextSegmentFrom(*arm);
        if (!end) continue;
        const Vec3 toEnd = Normalized(end->Owner().Position() - junction.Owner().Position());
        streets.push_back({end, isQuarter ? arm->Owner().Forward() : toEnd, LaneRules(*arm, *NeighbourOf(*arm))});
    }
    return streets;
}

static auto LanesOf(const TrafficNode& node) { return std::tuple(node.laneCount, node.laneWidth, node.DividerWidth()); }

// The arms of a junction that have the same lanes as their streets. A designer may have given other arms lanes of their own,
// which turn with the junction.
static std::vector<TrafficNode*> ArmsLikeTheirStreets(const RoadSegmentCreator& junction) {
    std::vector<TrafficNode*> alike;
    if (junction.Arms().size() < 3 || junction.HasParkingPlaces()) return alike;
    for (TrafficNode* arm : junction.Arms()) {
        const TrafficNode* end = NeighbourOf(*arm);
        if (end && LanesOf(*end) == LanesOf(*arm)) alike.push_back(arm);
    }
    return alike;
}

struct ArmAndEnd {
    TrafficNode *Arm, *End;
    LaneRules Lanes;  // of the street between them
};

// The pairs that face each other best come first, so that no street takes the arm right before another street.
static std::vector<ArmAndEnd> PairAsTheyLook(const RoadSegmentCreator& junction, const std::vector<StreetToTurn>& streets,
                                             float leastCosine) {
    std::vector<std::pair<float, ArmAndEnd>> candidates;
    for (const StreetToTurn& street : streets) {
        for (TrafficNode* arm : junction.Arms()) {
            const float facing = Dot(arm->Owner().Forward(), street.Way);
            if (facing >= leastCosine) candidates.push_back({facing, {arm, street.End.Get(), street.Lanes}});
        }
    }
    std::ranges::stable_sort(candidates, std::greater(), &std::pair<float, ArmAndEnd>::first);
    std::vector<ArmAndEnd> pairs;
    for (const auto& [facing, candidate] : candidates) {
        const auto isTaken = [&](const ArmAndEnd& pair) { return pair.Arm == candidate.Arm || pair.End == candidate.End; };
        if (std::ranges::none_of(pairs, isTaken)) pairs.push_back(candidate);
    }
    return pairs;
}

// The arms lead on as the streets that they meet now, and both ways where they have lost theirs. `alike` are those that had as
// many lanes as their streets before.
static void LeadOnAsStreets(RoadSegmentCreator& junction, const std::vector<ArmAndEnd>& pairs,
                            const std::vector<TrafficNode*>& alike) {
    bool haveOtherLanes = false;
    for (const auto& [arm, end, lanes] : pairs) {
        if (std::ranges::count(alike, arm) == 0 || LanesOf(*arm) == LanesOf(*end)) continue;
        std::tie(arm->laneCount, arm->laneWidth, arm->dividerWidth) = LanesOf(*end);
        arm->Resize();
        haveOtherLanes = true;
    }
    for (const auto& [arm, end, lanes] : pairs) TakeDirection(*arm, end);
    for (TrafficNode* arm : alike)
        if (std::ranges::count(pairs, arm, &ArmAndEnd::Arm) == 0) TakeDirection(*arm, nullptr);
    if (!haveOtherLanes) return;
    junction.ConvertToCustom();
    junction.SpreadArms();
    junction.RebuildJunction();
}

void RoadTools::TurnJunction(RoadSegmentCreator& junction, float degrees) {
    const bool isQuarter = std::abs(std::remainder(degrees, 90.0f)) < 1;
    if (isQuarter && junction.drawnStreet.CustomPath() && IsConnected(junction.Owner()))
        return Log::Information("A street that is joined to others can't be turned. Drag its points, or its ends.");
    if (isQuarter && junction.isOnRoundabout) {
        return Log::Information(
            "A junction of a roundabout can't be turned: its ring would be open. Drag it, or its side street.");
    }
    const std::vector<Ref<TrafficNode>> cuts = FindCuts(junction);
    if (!isQuarter) {
        for (TrafficNode* arm : junction.Arms()) StraightenToJunction(*arm);
    }
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    std::vector<StreetToTurn> streets = StreetsBeforeTurn(junction, isQuarter);
    const std::vector<TrafficNode*> alike = ArmsLikeTheirStreets(junction);
    std::vector<ArmAndEnd> pairs;
    ChangeWithRoom(junction, [&] {
        Placer().RotateSegment(*junction.Owner().Get<RoadSegment>(), {0, degrees, 0});
        for (TrafficNode* arm : junction.Arms()) arm->LeaveNeighbour();
        pairs = PairAsTheyLook(junction, streets, isQuarter ? PastArm : -1);
        LeadOnAsStreets(junction, pairs, alike);
    });
    for (const StreetToTurn& street : streets) street.End->hasLostStreet = true;  // what finds no arm sees no other street
    for (const auto& [arm, end, lanes] : pairs) {
        ShortenBefore(*arm, *end);  // the arm that lay there was nearer to the middle, beside a narrower street
        if (roads) roads->Join(*arm, *end);
        lanes.GiveTo({arm, end});
    }
    LeadParkedStreetsAnew(junction);
    LeadStreetsAnew(junction, Placer());  // where they are connected first, their ends give way to lanes that lie aside
    if (!streets.empty()) ConnectMoved(junction);

    std::erase_if(streets, [&](const StreetToTurn& street) {
        const auto leadsThere = [&](const TrafficNode* arm) { return NextSegmentFrom(*arm) == street.End.Get(); };
        return !street.End || std::ranges::any_of(junction.Arms(), leadsThere);
    });
    if (!isQuarter && (!streets.empty() || FindCutOff(cuts)))
        throw ChangeRefused("The streets of this junction have no room to follow it there, so nothing was turned.");
    for (const StreetToTurn& street : streets) {
        const Vec3 place = street.End->Owner().Position();
        Log::Warning("Turned so, {} has no arm for its street from {:.0f}, {:.0f}. Turn it again, or draw that anew.",
                     PathInScene(junction), place.x, place.z);
    }
}

// Turned farther, the lanes of a drawn street would change sides before its end.
static bool LooksAlongStreet(const TrafficNode& node, const Quat& rotation) {
    constexpr float LeastCosine = 0.8f;
    const std::optional<DrawnEnd> end = DrawnEnd::Of(&node);
    return !end || Dot(NormalizedSafe(Flat(end->LastStretch())), rotation * Forward) > LeastCosine;
}

void RoadTools::Turn(Object& picked, float degrees) {
    SceneObject& object = ObjectOf(picked);
    RoadSegmentCreator* creator = CreatorOf(picked);
    const Quat rotation = AngleAxis(degrees, Up) * object.Rotation();
    if (ParkingLineBuilder* draft = DraftOf(picked)) return draft->TurnLine(degrees);
    if (auto* node = object.Get<TrafficNode>(); node && creator) {
        if (LooksAlongStreet(*node, rotation)) creator->MoveTrafficNode(*node, object.Position(), rotation);
        else Log::Information("The end of a street looks along it. Drag its points, or the end, to turn it.");
        return;
    }
    if (auto* post = object.Get<TrafficLightObject>(); post && creator && creator->lights.TurnLight(*post, degrees)) return;
    if (auto* segment = object.Get<RoadSegment>()) {
        if (creator) return TurnJunction(*creator, degrees);
        const bool wasConnected = IsConnected(object);
        Placer().RotateSegment(*segment, {0, degrees, 0});
        if (wasConnected) ConnectMoved(picked);
    } else if (CanMove(picked)) {
        object.SetRotation(rotation);
    }
}

}  // namespace city
