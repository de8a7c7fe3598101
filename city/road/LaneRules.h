#pragma once

#include "city/road/TrafficGroupMask.h"
#include "engine/scene/Component.h"

#include <optional>
#include <vector>

namespace city {

class Path;
class TrafficNode;

void LimitSpeed(Path& lane, float limit);  // in km/h. It is lower in the bends of a street

struct LaneRule {
    bool IsForward = true;
    int Lane = 0;
    bool Rail = false;
    TrafficGroupMask Mask;
    int Priority = 0;
    float SpeedLimit = 0;
};

struct LaneLimits {
    float Speed = 0;  // km/h
    int Priority = 0;
};

// What a designer has said of the lanes between two nodes. Lanes that are laid in their place, or in pieces of that street,
// keep it, and those that are added are like the others.
class LaneRules {
public:
    LaneRules() = default;  // nothing
    LaneRules(const TrafficNode& from, const TrafficNode& to);
    // The gap between two drawn streets is like both: where they differ, for the fewer vehicles and the lower speed. One in
    // which lanes merge before a junction is like its street. None for the few metres into any other, and between two of them.
    static std::optional<LaneRules> OfGap(const TrafficNode& end, const TrafficNode& next);
    // The same for a street that has so many lanes each way now. What held at the kerb, such as a bus lane, stays there.
    LaneRules ForLanes(int count) const;
    void GiveTo(Path& path, bool isForward) const;
    void GiveTo(const std::vector<const TrafficNode*>& nodes) const;  // in the order in which they lie along the street now
    void GiveGroupsTo(const std::vector<const TrafficNode*>& nodes) const;  // only who may drive there
    // Speed limits and priorities. Where some are usual, only the others, which somebody gave single lanes.
    void GiveLimitsTo(const std::vector<const TrafficNode*>& nodes, const std::optional<LaneLimits>& usual = {}) const;
    // Trams aside, whose rails are laid again with their line.
    bool AreForSame(const LaneRules& other) const;
    bool HaveSameLimits(const LaneRules& other) const;  // and priorities
    bool LetThrough(const LaneRules& street) const;     // all who may use that

private:
    std::optional<LaneRule> Find(bool isForward, int lane) const;
    friend void DescribeFields(engine::FieldList<LaneRules>& field);

    std::vector<LaneRule> rules_;
};

}  // namespace city
