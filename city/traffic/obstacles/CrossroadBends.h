#pragma once

#include "city/graph/PathGraph.h"
#include "city/traffic/obstacles/TrafficObstacles.h"

#include <optional>

namespace city {

// A street that bends where it meets a crossing. In other bends the lanes of a drawn street lie farther apart, but here they
// have to meet those of the crossing. So the ends of a long vehicle swing out over the oncoming lane.
struct BendAtCrossroad {
    static constexpr float Reach = 8;  // metres from where a lane meets the crossing; farther away, the lanes are apart

    int Crossing = -1;
    int Entry = -1, Exit = -1;            // the lane that leads onto the crossing, and the one beside it that leads away
    float Distance = 0;                   // between the two, in metres
    float EntrySwing = 0, ExitSwing = 0;  // how much nearer the ends of a bus come on either lane

    // None where the lanes are straight, or have room enough.
    static std::optional<BendAtCrossroad> Find(const PathGraph& graph, int entry, int exit);

    bool WouldTouch(const CarHashData& coming, const CarHashData& leaving) const;
};

}  // namespace city
