#pragma once

#include "city/road/LaneRules.h"
#include "engine/base/Maths.h"
#include "engine/scene/Object.h"

#include <tuple>
#include <vector>

namespace city {

// A street between two junctions, one of which was dragged so near to the other that it had no room. It is there again once it
// has.
struct LostStreet {
    Ref<TrafficNode> First, Last;                      // the arms before its ends
    Vec3 PlaceOfFirst{0, 0, 0}, PlaceOfLast{0, 0, 0};  // when it was drawn
    std::vector<Vec3> Drawn;
    int LaneCount = 1, Priority = 0;
    float LaneWidth = 0, DividerWidth = 0, SpeedLimit = 0, FootpathOffset = 0;
    bool IsOneWay = false, RunsBack = false, HasFootpaths = false;
    LaneRules Lanes, LanesInPlace;  // the latter between the arms, which have joined

    // As those of its segment.
    auto LaneSettings() { return std::tie(LaneCount, LaneWidth, DividerWidth, IsOneWay, RunsBack); }
    auto LimitsAndFootpaths() { return std::tie(SpeedLimit, Priority, HasFootpaths, FootpathOffset); }
};

}  // namespace city
