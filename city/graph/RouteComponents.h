#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

// Fixed routes: a vehicle with one drives from element to element of a list, and chooses nothing itself.
namespace city {

// One point of a route, in driving order.
struct FixedRouteNodeElement : BufferElement {
    Entity TrafficNodeEntity;  // the lane that the path leaves; none while its section is not loaded
    Vec3 Position{0, 0, 0};
    Quat Rotation{1, 0, 0, 0};                // of a vehicle that appears here
    int PathKey = -1;                         // the global index of the path towards the next element
    int CustomLocalTargetWaypointIndex = -1;  // where a lane change ends: the waypoint that follows on the new path
    bool IsAvailable = false;                 // a new vehicle may appear here now
    int IsChangeLaneNode = 0;                 // 1: a lane change towards the next element begins here
    float CustomSpeedLimit = 0;               // during that change
};

// On a vehicle that has TrafficFixedRouteTag in place of TrafficDefaultTag.
struct TrafficFixedRouteComponent {
    Entity RouteEntity;      // has the elements
    int RouteNodeIndex = 0;  // the element that the vehicle drives to
    bool LoopPath = false;   // the first element follows the last
    int RouteLength = 0;

    bool HasEnded() const { return !LoopPath && RouteNodeIndex + 1 >= RouteLength; }
};

// On a vehicle that gets past a blocked place by other streets. Until it is back on its route, it follows elements of its own.
struct TrafficDiversionComponent {
    TrafficFixedRouteComponent Route;  // as it will be then
};

// Lets a route count its vehicle off after that is gone.
struct TrafficFixedRouteLinkComponent : CleanUp {
    Entity RouteEntity;
};

enum class TrafficPublicType : int32_t { Bus, Train };

// On the entity of a bus or train line, beside its elements.
struct TrafficPublicRouteSettings {
    int MaxVehicleCount = 0;
    float PreferredIntervalDistanceSQ = 0;  // no vehicle appears nearer than this to another of the line
    bool IgnoreCamera = false;              // vehicles may appear in view if all of the line is
    city::TrafficPublicType TrafficPublicType = city::TrafficPublicType::Bus;
    int VehicleModel = 0;  // -1: none
};

struct TrafficPublicRouteCapacityComponent {
    int CurrentVehicleCount = 0;
};

}  // namespace city
