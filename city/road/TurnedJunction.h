#pragma once

#include "city/road/LaneRules.h"
#include "engine/base/Maths.h"
#include "engine/scene/Object.h"

#include <vector>

namespace city {

class RoadSegmentCreator;

// Of a junction that is turned.
struct StreetToTurn {
    Ref<TrafficNode> End;  // at the next segment
    Vec3 Way{0, 0, 0};     // from the junction
    LaneRules Lanes;       // in that direction
};

// The last one that was turned, and not dragged since. Its streets and gaps stay where they are, and its arms go round. So
// what lies where it has no arm now has to be kept until it has one there again.
struct TurnedJunction {
    Ref<RoadSegmentCreator> Junction;
    std::vector<StreetToTurn> Streets;
    std::vector<Vec3> Gaps;  // the ways on which it had lost its streets before
};

}  // namespace city
