#pragma once

#include "city/road/LaneRules.h"
#include "city/road/TrafficNode.h"
#include "engine/base/Maths.h"
#include "engine/scene/Object.h"

namespace city {

// An end of a drawn street while that is laid anew. Another node may take its place, and gets what a designer set there.
struct KeptEnd {
    explicit KeptEnd(TrafficNode& end);
    void GiveTo(TrafficNode& end) const;  // and joins it to the neighbour again

    Ref<TrafficNode> Neighbour;

private:
    TrafficNode::KeptRole role_;
    Quat look_;
    std::optional<LaneRules> lanesBetween_;  // the end and its neighbour
    bool isLocked_, leadsOn_, neighbourLeadsHere_;
};

}  // namespace city
