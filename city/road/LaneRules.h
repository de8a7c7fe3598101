#pragma once

#include "city/road/TrafficGroupMask.h"

#include <optional>
#include <vector>

namespace city {

class Path;
class TrafficNode;

// What a designer has said of the lanes between two nodes. Lanes that are laid in their place, or in pieces of that street,
// keep it, and those that are added are like the others.
class LaneRules {
public:
    LaneRules(const TrafficNode& from, const TrafficNode& to);
    void GiveTo(Path& path, bool isForward) const;
    void GiveTo(const std::vector<const TrafficNode*>& nodes) const;  // in the order in which they lie along the street now
    void GiveGroupsTo(const std::vector<const TrafficNode*>& nodes) const;  // only who may drive there
    // Trams aside, whose rails are laid again with their line.
    bool AreForSame(const LaneRules& other) const;
    bool HaveSameLimits(const LaneRules& other) const;  // and priorities
    bool LetThrough(const LaneRules& street) const;     // all who may use that

private:
    struct Rule {
        bool IsForward;
        int Lane;
        bool Rail;
        TrafficGroupMask Mask;
        int Priority;
        float SpeedLimit;
    };
    std::optional<Rule> Find(bool isForward, int lane) const;

    std::vector<Rule> rules_;
};

// The lanes between the ends of two drawn streets that are for the same vehicles are for those, too.
void CloseGapToOthers(const TrafficNode& end, const TrafficNode& next);

}  // namespace city
