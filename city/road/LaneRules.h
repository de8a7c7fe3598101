#pragma once

#include "city/road/TrafficGroupMask.h"

#include <vector>

namespace city {

class TrafficNode;

// What a designer has said of the lanes between two nodes. Lanes that are laid in their place, or in pieces of that street,
// keep it.
class LaneRules {
public:
    LaneRules(const TrafficNode& from, const TrafficNode& to);
    void GiveTo(const std::vector<const TrafficNode*>& nodes) const;  // in the order in which they lie along the street now

private:
    struct Rule {
        bool IsForward;
        int Lane;
        bool Rail;
        TrafficGroupMask Mask;
        int Priority;
    };
    std::vector<Rule> rules_;
};

}  // namespace city
