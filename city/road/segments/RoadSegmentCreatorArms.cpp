#include "city/road/RoadSegmentCreator.h"

#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/splines/StreetPlan.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

// Junctions that change by hand: one more arm, and the arrow lights of their paths.
namespace city {

static constexpr float LeastLack = 0.5f;  // metres for which an arm moves out

static float YawOf(const Vec3& way) { return std::atan2(way.x, way.z) * RadiansToDegrees; }

std::vector<TrafficNode*> RoadSegmentCreator::Arms() const {
    std::vector<TrafficNode*> arms;
    for (const Ref<TrafficNode>& node : createdTrafficNodes) {
        if (node && !IsParkingPlace(*node)) arms.push_back(node.Get());
    }
    return arms;
}

// The next junction, if it lies so near that an arm can't be moved out by these metres. Its street gets shorter, or goes: then
// the two have to face each other. A street whose parking places lie too near stays, and is in the way itself.
static const TrafficNode* RoadInTheWayOf(const TrafficNode& arm, float metres) {
    constexpr float LeastStreet = 8, LeastGap = 10;  // metres: the latter for a car between both
    constexpr float BeforePlaces = 1;                // metre between the arm and a street with places
    constexpr float InLine = 0.99f;                  // a cosine
    const TrafficNode* next = NeighbourOf(arm);
    const std::optional<DrawnEnd> street = DrawnEnd::Of(next);
    if (const auto room = street && metres >= LeastLack ? street->RoomBeforePlaces() : std::nullopt) {
        const float ahead = Dot(next->Owner().Position() - arm.Owner().Position(), arm.Owner().Forward());
        return ahead + *room < metres + BeforePlaces ? next : nullptr;
    }
    if (metres < LeastLack || (street && PathHelper::LengthOf(street->LineTo()) > metres + LeastStreet)) return nullptr;
    if (street) next = NeighbourOf(street->Far().Node());
    if (!next) return nullptr;
    const Vec3 out = arm.Owner().Forward(), way = next->Owner().Position() - (arm.Owner().Position() + out * metres);
    const float gap = Length(way), ahead = std::min(Dot(way, out), -Dot(way, next->Owner().Forward()));
    return gap > LeastGap && ahead > InLine * gap ? nullptr : next;
}

// An arm has green together with the road that it goes on with. An arm that faces no other one gets green with the fewer arms:
// three streets that cross each other would have the time of one.
static TrafficLightHandler* HandlerForArm(const TrafficLightCrossroad& crossroad, const TrafficNode& arm,
                                          const std::vector<TrafficNode*>& others) {
    constexpr float GoesOn = 0.9f;  // a cosine
    const auto rank = [&](int index) {
        int count = 0;
        float along = 0;
        for (const TrafficNode* other : others) {
            if (other->trafficLightHandler != crossroad.GetTrafficLightHandler(index)) continue;
            ++count;
            along = std::max(along, std::abs(Dot(other->Owner().Forward(), arm.Owner().Forward())));
        }
        return std::tuple(along < GoesOn, count, -along);
    };
    return crossroad.GetTrafficLightHandler(rank(1) < rank(0) ? 1 : 0);
}

TrafficNode* RoadSegmentCreator::AddArm(const std::optional<Vec3>& towards) {
    const std::vector<TrafficNode*> others = Arms();
    const std::optional<float> gap = FindGap(others, towards);
    if (!gap) {
        Log::Information("No street fits between two arms of {}: the angle is too sharp. Lead it to another side.",
                         PathInScene(*this));
        return nullptr;
    }
    const auto before = std::tuple(roadSegmentType, customTrafficNodeSettings, crosswalks.customPedestrianNodesData);
    ConvertToCustom();
    TrafficNode* arm = AddTrafficNode();
    if (!arm) return nullptr;
    const Quat rotation = AngleAxis(*gap, Up);
    arm->Owner().SetPositionAndRotation(Owner().Position() + rotation * Forward * crossroadWidth, rotation);
    if (const TrafficNode* next = FindRoadInTheWay()) {
        const Vec3 place = next->Owner().Position();
        const bool hasPlaces = next->Owner().GetInParents<RoadSegmentCreator>()->HasParkingPlaces();
        Log::Information("No further street fits at {}: it needs more room than there is up to the next {} at {:.0f}, {:.0f}.",
                         PathInScene(*this), hasPlaces ? "street with parking places" : "junction", place.x, place.z);
        DestroyNode(*arm);
        std::tie(roadSegmentType, customTrafficNodeSettings, crosswalks.customPedestrianNodesData) = before;
        return nullptr;
    }
    SpreadArms();

    TrafficLightHandler* handler = FindCrossroad() ? HandlerForArm(*FindCrossroad(), *arm, others) : nullptr;
    if (handler && handler != arm->trafficLightHandler) {
        trafficLightCrossroad->RemoveNode(arm, /*includeRemoveFromAllNodes=*/false);
        handler->AddNode(*arm);
    }
    if (others.size() == 2) {  // now it is a junction
        crosswalks.customCrossWalksData.assign(crosswalks.customCrossWalksData.size(), true);
        if (trafficLightCrossroad) trafficLightCrossroad->hasLights = true;
    }
    RebuildJunction();
    return arm;
}

// The yaw of a new arm in the gap between two others, in degrees. Where there is more room than it needs, it looks `towards`
// there. None where its neighbours leave too little.
std::optional<float> RoadSegmentCreator::FindGap(const std::vector<TrafficNode*>& arms,
                                                 const std::optional<Vec3>& towards) const {
    // Degrees to its neighbours. Below the first, cars get stuck; below the second, they crawl through a wider junction.
    constexpr float Sharpest = 25, Enough = 40;
    const float wanted = towards ? YawOf(*towards - Owner().Position()) : 0;
    std::vector<float> yaws;
    for (const TrafficNode* arm : arms) yaws.push_back(YawOf(arm->Owner().Forward()));
    std::ranges::sort(yaws);
    float widest = 0, middle = 0;
    for (size_t i = 0; i < yaws.size(); ++i) {
        const float gap = (i + 1 < yaws.size() ? yaws[i + 1] : yaws.front() + 360) - yaws[i];
        const float aside = std::fmod(wanted - yaws[i] + 720, 360.0f), least = std::min(gap / 2, Enough);
        if (towards && aside < gap)
            return least < Sharpest ? std::nullopt : std::optional(yaws[i] + std::clamp(aside, least, gap - least));
        if (gap <= widest + 1) continue;  // of gaps that are alike the first one wins
        widest = gap;
        middle = yaws[i] + gap / 2;
    }
    return middle;
}

// How far ahead of an arm its middle line meets that of another one.
static float MetresToLineOf(const TrafficNode& other, const TrafficNode& arm) {
    const Vec3 outward = arm.Owner().Forward(), way = other.Owner().Forward();
    return Cross(other.Owner().Position() - arm.Owner().Position(), way).y / Cross(outward, way).y;
}

// Each arm begins where its neighbours leave room for a crosswalk and for the rounding of the kerb.
float RoadSegmentCreator::RoomThatLacksAt(const TrafficNode& arm, bool inBend) const {
    constexpr float Corner = 8, SharpestSine = 0.25f;  // metres; of the angle between two arms
    const Vec3 outward = arm.Owner().Forward();
    const float toMiddle = Dot(Owner().Position() - arm.Owner().Position(), outward);
    float lack = toMiddle;
    for (const TrafficNode* other : Arms()) {
        if (other == &arm) continue;
        const Vec3 way = other->Owner().Forward();
        const float cosine = Dot(outward, way), sine = Length(Cross(outward, way));
        const float side = other->CalculatedRouteWidth(), own = cosine > 0 ? arm.CalculatedRouteWidth() : side;
        const float share = inBend && sine > SharpestSine ? ShareOfCorner(cosine) : 0;
        const float toLine = share > 0 ? Lerp(toMiddle, std::max(MetresToLineOf(*other, arm), toMiddle), share) : toMiddle;
        lack = std::max(lack, toLine + Corner + (side + own * cosine) / std::max(sine, SharpestSine));  // where the kerbs meet
    }
    return lack;
}

const TrafficNode* RoadSegmentCreator::FindRoadInTheWay() const {
    for (const TrafficNode* arm : Arms())
        if (const TrafficNode* next = RoadInTheWayOf(*arm, RoomThatLacksAt(*arm))) return next;
    return nullptr;
}

void RoadSegmentCreator::SpreadArms() {
    for (TrafficNode* arm : Arms()) {
        const float lack = RoomThatLacksAt(*arm);
        if (lack > LeastLack)
            MoveTrafficNode(*arm, arm->Owner().Position() + arm->Owner().Forward() * lack, arm->Owner().Rotation());
    }
}

void RoadSegmentCreator::DestroyArm(TrafficNode& arm) {
    std::vector<TrafficNode*> others = Arms();
    std::erase_if(others, [&](const TrafficNode* other) { return other == &arm || other->lanes.empty(); });
    DestroyNode(arm);
    for (TrafficNode* other : others) other->lanes.resize(static_cast<size_t>(other->laneCount));
    JoinLanesLeftOver();
    for (TrafficNode* other : others) other->ForgetLostPaths();
}

void RoadSegmentCreator::OpenDeadEnds() {
    using enum TrafficNodeType;
    const std::vector<TrafficNode*> arms = Arms();
    for (TrafficNode* node : arms) {
        const bool leadsNowhere = node->HasLeftLanes() && !node->GetAnyPath(/*external=*/true);
        // Cars turn into no arm of a junction that has no street.
        if (leadsNowhere && arms.size() == 2 && node->trafficNodeType == Default) node->trafficNodeType = DestroyVehicle;
        if (!leadsNowhere && node->trafficNodeType == DestroyVehicle) node->trafficNodeType = Default;
    }
}

LaneLimits RoadSegmentCreator::UsualLimitsBetween(const TrafficNode& arm, const TrafficNode& other) const {
    bool isTurn = false;
    for (const auto& [from, to] : {std::pair(&arm, &other), {&other, &arm}}) {
        TrafficNodeExtension::IteratePaths(*from, /*external=*/false, [&, end = to](const Path& way) {
            isTurn |= way.connectedTrafficNode == end && way.pathRoadType == PathRoadType::TurnRoad;
        });
    }
    const bool givesWay = isTurn && !isOnRoundabout;  // a ring's own ways go first
    return {isTurn ? turnRoadPathSpeedLimit : straightRoadPathSpeedLimit, givesWay ? turnRoadPriority : straightRoadPriority};
}

std::vector<RoadSegmentCreator::WayRules> RoadSegmentCreator::RulesOfWays() const {
    std::vector<WayRules> rules;
    const std::vector<TrafficNode*> arms = Arms();
    for (size_t i = 0; i < arms.size(); ++i) {
        for (size_t j = 0; j < i; ++j) {
            rules.push_back({arms[i]->tempCreatorLocalIndex, arms[j]->tempCreatorLocalIndex, LaneRules(*arms[i], *arms[j]),
                             UsualLimitsBetween(*arms[i], *arms[j])});
        }
    }
    return rules;
}

void RoadSegmentCreator::GiveRules(const std::vector<WayRules>& rules) {
    for (const auto& [from, to, before, usual] : rules) {
        if (!FindNode(from) || !FindNode(to)) continue;
        const LaneRules ofLanes = roadSegmentType == RoadSegmentType::StraightRoad ? before.ForLanes(laneCount) : before;
        ofLanes.GiveGroupsTo({FindNode(from), FindNode(to)});
        ofLanes.GiveLimitsTo({FindNode(from), FindNode(to)}, usual);
    }
}

void RoadSegmentCreator::RebuildJunction() {
    const std::vector<WayRules> rules = RulesOfWays();
    const std::vector<SegmentLights::ArrowPlace> arrows = lights.TakeArrows();
    ClearAutoPaths();
    CreateAutoPaths(/*autoIndex=*/false);
    GiveRules(rules);
    for (TrafficNode* arm : Arms()) crosswalks.InitializeTrafficNodeCrosswalk(*arm);
    crosswalks.UpdateCrosswalk();
    lights.GiveArrows(arrows);
    lights.TryToAddLights();
}

}  // namespace city
