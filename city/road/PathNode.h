#pragma once

#include "city/road/TrafficGroupMask.h"
#include "engine/scene/Component.h"

namespace city {

// A waypoint of a path.
class PathNode : public Component {
public:
    float speedLimit = 0;            // km/h; 0: none of its own
    bool backwardDirection = false;  // cars pass it backwards
    bool customGroup = false;        // its mask replaces the path's
    TrafficGroupMask trafficGroupMask;
    bool spawnNode = false;  // cars may be created here
    int uniqueId = 0;        // of a spawn node; 0 until baked

    float SpeedLimitMs() const { return speedLimit / 3.6f; }
    TrafficGroupType CustomGroupType() const { return trafficGroupMask.GetValue(); }
    void GenerateId();                  // for a spawn node that has none
    void Copy(const PathNode& source);  // all but its id and `customGroup`
};

}  // namespace city
