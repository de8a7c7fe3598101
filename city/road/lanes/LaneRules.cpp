#include "city/road/LaneRules.h"

#include "city/road/DrawnEnd.h"
#include "city/road/DrawnStreet.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/Path.h"
#include "city/road/TrafficNode.h"
#include "city/road/segments/StreetBend.h"
#include "engine/scene/Describe.h"

#include <bit>

namespace city {

RECORD(LaneRule) {
    field("IsForward", &LaneRule::IsForward);
    field("Lane", &LaneRule::Lane);
    field("Rail", &LaneRule::Rail);
    field("Mask", &LaneRule::Mask);
    field("Priority", &LaneRule::Priority);
    field("SpeedLimit", &LaneRule::SpeedLimit);
}

RECORD(LaneRules) { field("Rules", &LaneRules::rules_); }

// Turns at a junction, and the ways into parking places, have one limit for all of their bends.
static bool LeadsAlongStreet(const Path& lane) {
    return lane.IsExternal() || (DrawnEnd::Of(lane.sourceTrafficNode.Get()) && DrawnEnd::Of(lane.connectedTrafficNode.Get()));
}

void LimitSpeed(Path& lane, float limit) {
    lane.pathSpeedLimit = limit;
    lane.ResetSpeedLimit();
    if (LeadsAlongStreet(lane)) StreetBend::SlowDown(lane);
    if (auto* parking = lane.Owner().GetInParents<ParkingLineBuilder>()) parking->FollowSpeedOf(lane);
}

// Each path from one of the nodes to the next one or back.
static void VisitLanes(const std::vector<const TrafficNode*>& nodes, auto&& visit) {
    for (size_t i = 1; i < nodes.size(); ++i) {
        for (const bool isForward : {true, false}) {
            const TrafficNode &from = *nodes[isForward ? i - 1 : i], &to = *nodes[isForward ? i : i - 1];
            for (const auto* lanes : {&from.lanes, &from.externalLanes}) {
                for (const LaneArray& lane : *lanes) {
                    for (const Ref<Path>& path : lane.paths)
                        if (path && path->connectedTrafficNode == &to) visit(*path, isForward);
                }
            }
        }
    }
}

LaneRules::LaneRules(const TrafficNode& from, const TrafficNode& to) {
    VisitLanes({&from, &to}, [&](const Path& path, bool isForward) {
        rules_.push_back(
            {isForward, path.SourceLaneIndex(), path.rail, path.trafficGroupMask, path.priority, path.pathSpeedLimit});
    });
}

static int CountVehicles(const TrafficGroupMask& mask) { return std::popcount(static_cast<unsigned>(mask.GetValue())); }

std::optional<LaneRules> LaneRules::OfGap(const TrafficNode& end, const TrafficNode& next) {
    const std::optional<DrawnEnd> street = DrawnEnd::Of(&end), other = DrawnEnd::Of(&next);
    const LaneRules before = street ? LaneRules(street->Far().Node(), end) : LaneRules();
    const LaneRules behind = other ? LaneRules(next, other->Far().Node()) : LaneRules();
    if (!street || !other) {
        constexpr float Short = 2 * DrawnStreet::Gap;
        const bool belongsToStreet = (street || other) && Distance(end.Owner().Position(), next.Owner().Position()) > Short;
        return belongsToStreet ? std::optional(street ? before : behind) : std::nullopt;
    }
    LaneRules rules;
    for (const bool isForward : {true, false}) {
        for (int lane = 0; lane < std::max(end.laneCount, next.laneCount); ++lane) {
            const std::optional<LaneRule> one = before.Find(isForward, lane), two = behind.Find(isForward, lane);
            if (!one || !two) continue;
            LaneRule rule = CountVehicles(two->Mask) < CountVehicles(one->Mask) ? *two : *one;
            rule.IsForward = isForward;
            rule.Lane = lane;
            rule.Priority = std::min(one->Priority, two->Priority);
            rule.SpeedLimit = std::min(one->SpeedLimit, two->SpeedLimit);
            rules.rules_.push_back(rule);
        }
    }
    return rules;
}

// In a street, a tram line lays its rails itself. A lane beside a track is a track, too, or it would be closed to all.
static void TakeUpRails(LaneRule& rule) {
    const bool isTrack = rule.Mask.GetValue() == TrafficGroupType::Tram;
    if (!isTrack && std::exchange(rule.Rail, false)) rule.Mask = rule.Mask.WithoutTrams();
}

LaneRules LaneRules::ForLanes(int count) const {
    LaneRules rules = *this;
    for (const bool isForward : {true, false}) {
        const auto lane = [&](const LaneRule& rule) { return rule.IsForward == isForward ? rule.Lane : 0; };
        if (rules.rules_.empty() || count < 2) continue;
        const int outermost = lane(std::ranges::max(rules.rules_, {}, lane));
        if (outermost == 0 || outermost == count - 1) continue;
        std::erase_if(rules.rules_, [&](const LaneRule& rule) { return lane(rule) >= count - 1 && lane(rule) < outermost; });
        LaneRule& atKerb = *std::ranges::find(rules.rules_, outermost, lane);
        atKerb.Lane = count - 1;
        TakeUpRails(atKerb);
    }
    return rules;
}

// A new lane is like most others of its direction, and a new direction like the opposite one. So one lane that differs, such as
// one for buses, stays the only one. Of two that are as common, the one with the more vehicles counts.
std::optional<LaneRule> LaneRules::Find(bool isForward, int lane) const {
    const auto runsThere = [&](const LaneRule& rule) { return rule.IsForward == isForward; };
    const bool isNewDirection = std::ranges::none_of(rules_, runsThere);
    const auto rank = [&](const LaneRule& rule) {
        const auto isAlike = [&](const LaneRule& other) {
            return std::tie(other.IsForward, other.Mask, other.Priority, other.SpeedLimit) ==
                   std::tie(rule.IsForward, rule.Mask, rule.Priority, rule.SpeedLimit);
        };
        const bool isOfDirection = isNewDirection || runsThere(rule);
        return std::tuple(isOfDirection, isOfDirection && rule.Lane == lane, std::ranges::count_if(rules_, isAlike),
                          CountVehicles(rule.Mask), rule.Lane);
    };
    if (rules_.empty()) return std::nullopt;
    LaneRule rule = std::ranges::max(rules_, {}, rank);
    if (!runsThere(rule) || rule.Lane != lane) TakeUpRails(rule);
    return rule;
}

void LaneRules::GiveTo(Path& path, bool isForward) const {
    const std::optional<LaneRule> rule = Find(isForward, path.SourceLaneIndex());
    if (!rule) return;
    path.rail = rule->Rail;
    path.trafficGroupMask = rule->Mask;
    path.priority = rule->Priority;
    if (path.pathSpeedLimit != rule->SpeedLimit) LimitSpeed(path, rule->SpeedLimit);
}

void LaneRules::GiveTo(const std::vector<const TrafficNode*>& nodes) const {
    VisitLanes(nodes, [this](Path& path, bool isForward) { GiveTo(path, isForward); });
}

void LaneRules::GiveGroupsTo(const std::vector<const TrafficNode*>& nodes) const {
    VisitLanes(nodes, [&](Path& path, bool isForward) {
        if (const auto rule = Find(isForward, path.SourceLaneIndex())) path.trafficGroupMask = rule->Mask;
    });
}

void LaneRules::GiveLimitsTo(const std::vector<const TrafficNode*>& nodes, const std::optional<LaneLimits>& usual) const {
    VisitLanes(nodes, [&](Path& path, bool isForward) {
        const std::optional<LaneRule> rule = Find(isForward, path.SourceLaneIndex());
        if (rule && !(usual && rule->SpeedLimit == usual->Speed)) LimitSpeed(path, rule->SpeedLimit);
        if (rule && !(usual && rule->Priority == usual->Priority)) path.priority = rule->Priority;
    });
}

static TrafficGroupType GroupsWithoutTrams(const TrafficGroupMask& mask) { return mask.GetValue() & ~TrafficGroupType::Tram; }

bool LaneRules::AreForSame(const LaneRules& other) const {
    const auto groups = [](const LaneRule& rule) {
        return std::tuple(rule.IsForward, rule.Lane, GroupsWithoutTrams(rule.Mask));
    };
    return std::ranges::equal(rules_, other.rules_, {}, groups, groups);
}

bool LaneRules::HaveSameLimits(const LaneRules& other) const {
    const auto limits = [](const LaneRule& rule) {
        return std::tuple(rule.IsForward, rule.Lane, rule.SpeedLimit, rule.Priority);
    };
    return std::ranges::equal(rules_, other.rules_, {}, limits, limits);
}

bool LaneRules::LetThrough(const LaneRules& street) const {
    return std::ranges::all_of(rules_, [&](const LaneRule& rule) {
        const std::optional<LaneRule> before = street.Find(rule.IsForward, rule.Lane);
        return !before || (GroupsWithoutTrams(before->Mask) & ~rule.Mask.GetValue()) == TrafficGroupType{};
    });
}

}  // namespace city
