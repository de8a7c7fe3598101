#pragma once

#include "city/graph/PathGraph.h"
#include "city/graph/RouteComponents.h"
#include "engine/entities/EntityManager.h"

#include <functional>
#include <optional>
#include <vector>

// A bus cannot choose another way as a car does. Where its own stays blocked, it drives round by other streets, and comes back
// to its route.
namespace city::TrafficDiversions {

struct Piece {
    int Path = -1;
    bool IsAside = false;  // the vehicle comes onto it by a lane change
};
struct Diversion {
    std::vector<Piece> Pieces;  // from the vehicle's own path to the route
    int Element = 0;            // of the route: that it drives to then
};
// Where the abandoned car stands.
enum class Blocked { WayOn, Lane };

// The shortest diversion, counting what it leaves out of the route. `admits` may refuse paths.
std::optional<Diversion> Find(const PathGraph& graph, std::span<const FixedRouteNodeElement> route, int nextElement, int path,
                              TrafficGroupType group, Blocked blocked, const std::function<bool(int path)>& admits);

// Sends the vehicle there. False: there is no diversion.
bool Take(EntityManager& entities, Entity vehicle, Blocked blocked, const std::function<bool(int path)>& admits);

}  // namespace city::TrafficDiversions
