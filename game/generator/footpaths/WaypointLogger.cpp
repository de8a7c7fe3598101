/*
 * Links kerb points with those across the street and gives each the nearest traffic light.
 * InitializeWaypoints works for one point, over all points and lights, and passes by those that
 * are not at a kerb. A new link is entered on both sides, so the other point already finds it when
 * its turn comes.
 */
#include "game/generator/WaypointLogger.h"

#include "engine/scene/Describe.h"
#include "game/generator/TrafficLightSystem.h"

namespace game {

COMPONENT(WaypointLogger) {
    using T = WaypointLogger;
    field("waypoints", &T::waypoints).Help("Where one can go on");
    field("IsRoadCrossPoint", &T::IsRoadCrossPoint).Help("It stands at a kerb, and finds those across the street by itself");
    field("searchRadius", &T::searchRadius).Range(0, 100).Unit("m").ShowIf("IsRoadCrossPoint");
    field("axisThreshold", &T::axisThreshold).Range(0, 100).Unit("m").ShowIf("IsRoadCrossPoint");
    field("trafficLightSearchRadius", &T::trafficLightSearchRadius).Range(0, 500).Unit("m").ShowIf("IsRoadCrossPoint");
}

namespace {

float WayBetween(const Vec3& a, const Vec3& b) { return Length(Flat(a - b)); }

}  // namespace

// One of the two offsets has to be small: with a threshold of 1, 12 m by 0.3 passes and 12 by 5
// does not.
bool WaypointLogger::IsOnSameAxis(const Vec3& place) const {
    const Vec3 way = glm::abs(place - Owner().Position());
    return std::min(way.x, way.z) <= axisThreshold;
}

// Kerb points at nearly the same place count as one, so only the first of them gets a link.
bool WaypointLogger::IsDirectionCovered(const Vec3& place) const {
    return std::ranges::any_of(waypoints, [&](const Ref<WaypointLogger>& linked) {
        return linked && WayBetween(linked->Owner().Position(), place) < axisThreshold;
    });
}

// Looks for a duplicate only in the other list; the caller makes sure that this one does not hold
// it yet.
void WaypointLogger::LinkToWaypoint(WaypointLogger& other) {
    waypoints.emplace_back(other);
    if (std::ranges::find(other.waypoints, Ref(this)) == other.waypoints.end()) other.waypoints.emplace_back(this);
}

void WaypointLogger::InitializeWaypoints(std::span<WaypointLogger* const> all, std::span<TrafficLightSystem* const> lights) {
    if (!IsRoadCrossPoint) return;
    const Vec3 own = Owner().Position();
    for (WaypointLogger* other : all) {
        if (other == this || !other->IsRoadCrossPoint) continue;
        const Vec3 place = other->Owner().Position();
        const bool isLinked = std::ranges::find(waypoints, Ref(other)) != waypoints.end();
        if (!isLinked && WayBetween(own, place) <= searchRadius && IsOnSameAxis(place) && !IsDirectionCovered(place))
            LinkToWaypoint(*other);
    }
    float nearest = trafficLightSearchRadius;
    for (TrafficLightSystem* light : lights) {
        const float distance = WayBetween(own, light->Owner().Position());
        // A light exactly at the search radius still counts, and of two equally near the first
        // stays.
        if (distance > nearest || (distance == nearest && NearestTrafficLight)) continue;
        nearest = distance;
        NearestTrafficLight = light;
    }
}

}  // namespace game
