#pragma once

#include "city/graph/PathGraph.h"
#include "city/graph/RouteComponents.h"
#include "city/transport/Components.h"
#include "engine/entities/EntityManager.h"

#include <optional>

// Where the cars of a train are on their paths.
namespace city::Tracks {

// A vehicle, and its wagons if it has any.
std::vector<Entity> CarsOf(const EntityManager& entities, Entity vehicle);

// From the start of a path to a place on the segment that leads to the waypoint.
float DistanceAlong(const PathGraph& graph, int path, int waypoint, const Vec3& place);

// Whether a car on the segment has come to its end. One without length is passed at once.
bool HasPassed(const Vec3& from, const Vec3& to, const Vec3& position);

// The place on the line that lies `move` metres ahead of a car, on its path or on the next one; at their end it is the end. A
// frame may have several steps, so the car may be some waypoints further than its record says. None without a path.
std::optional<PositionOnRoad> Advance(const PathGraph& graph, const TrafficPathComponent& path, int nextPath,
                                      const Vec3& position, float move);

// A place on the way that the head has come.
struct Behind {
    int Path;
    float Distance;
    TrafficFixedRouteComponent Route;
};
// False when the graph ends before. Where tracks join, the line's own comes first.
bool GoBack(const EntityManager& entities, Behind& place, float metres);

}  // namespace city::Tracks
