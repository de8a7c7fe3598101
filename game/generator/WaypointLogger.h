#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <span>
#include <vector>

namespace game {

class TrafficLightSystem;

// A point of the footpaths that civilians stroll along. Blocks have theirs below a child "PathPoints".
class WaypointLogger final : public Component {
public:
    std::vector<Ref<WaypointLogger>> waypoints;  // where one can go on
    bool IsRoadCrossPoint = false;               // it stands at a kerb, and looks for its counterparts across the street
    float searchRadius = 20;                     // how far away those may be
    float axisThreshold = 5;                     // how far beside its axes, and how near to each other
    float trafficLightSearchRadius = 50;
    Ref<TrafficLightSystem> NearestTrafficLight;

    // Joins a kerb point with those across the streets, both ways, and finds its light. Blocks may meet in any way, so this is
    // due when the city stands.
    void InitializeWaypoints(std::span<WaypointLogger* const> all, std::span<TrafficLightSystem* const> lights);
    void LinkToWaypoint(WaypointLogger& other);

private:
    bool IsOnSameAxis(const Vec3& place) const;
    bool IsDirectionCovered(const Vec3& place) const;
};

}  // namespace game
