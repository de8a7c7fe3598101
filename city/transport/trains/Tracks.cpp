/*
 * Answers questions of place for trains and other vehicles: which cars belong together, how far
 * along a path something is, and where it would be some metres ahead or back. Advance walks
 * forward over segments, and GoBack walks backward over whole paths of a fixed route.
 */
#include "city/transport/trains/Tracks.h"

namespace city::Tracks {

std::vector<Entity> CarsOf(const EntityManager& entities, Entity vehicle) {
    std::vector<Entity> cars{vehicle};
    for (const TrafficWagonElement& wagon : entities.TryGet<TrafficWagonElement>(vehicle))
        if (entities.Exists(wagon.Entity)) cars.push_back(wagon.Entity);
    return cars;
}

// The waypoint is the one ahead, so the count starts at the node before it. With nodes at 0, 10
// and 30 m, waypoint 2 and a place at 15 give 5 + 10 = 15. The path must have at least one node.
float DistanceAlong(const PathGraph& graph, int path, int waypoint, const Vec3& place) {
    const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(path);
    const int passed = std::clamp(waypoint - 1, 0, static_cast<int>(nodes.size()) - 1);
    float distance = Distance(nodes[passed].Position, place);
    for (int i = 0; i < passed; ++i) distance += Distance(nodes[i].Position, nodes[i + 1].Position);
    return distance;
}

bool HasPassed(const Vec3& from, const Vec3& to, const Vec3& position) {
    constexpr float Rounding = 0.0005f;  // a car that stands at the very end has come to it
    return Dot(to - position, NormalizedSafe(to - from)) <= Rounding;
}

std::optional<PositionOnRoad> Advance(const PathGraph& graph, const TrafficPathComponent& path, int nextPath,
                                      const Vec3& position, float move) {
    if (!graph.Exist(path.CurrentGlobalPathIndex)) return std::nullopt;
    std::optional<PositionOnRoad> place;
    bool isFound = false;  // the segment that the car is on
    // Skips the segments behind the car, then measures the move from the start of its own. On
    // segments of 10 and 20 m, a car at 4 that moves 8 has 12 to go, which ends 2 m into the
    // second. If the road runs out, the last end reached remains the result.
    const auto walk = [&](int index, int first) {
        const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(index);
        for (int i = first; i + 1 < std::ssize(nodes); ++i) {
            const Vec3 &from = nodes[i].Position, &to = nodes[i + 1].Position;
            const float length = Distance(from, to);
            if (length == 0) continue;
            const Vec3 along = (to - from) / length;
            place = {to, along, i};
            if (!isFound && HasPassed(from, to, position)) continue;
            if (!std::exchange(isFound, true)) move += Dot(position - from, along);
            place->Position = from + along * std::min(move, length);
            if (move <= length) return true;
            move -= length;
        }
        return false;
    };
    if (!walk(path.CurrentGlobalPathIndex, path.SourceLocalNodeIndex()) && graph.Exist(nextPath)) walk(nextPath, 0);
    return place;
}

// From 5 m along a path, 12 m back gives -7, and a preceding path of 20 m makes that 13. On
// failure the place is left partly moved, with a negative distance.
bool GoBack(const EntityManager& entities, Behind& place, float metres) {
    const PathGraph& graph = entities.Single<PathGraph>();
    const auto route = entities.TryGet<FixedRouteNodeElement>(place.Route.RouteEntity);
    const auto length = static_cast<int>(route.size());
    const auto before = [&](int index) { return (index + length - 1) % length; };
    for (place.Distance -= metres; place.Distance < 0; place.Distance += graph.GetPathData(place.Path).PathLength) {
        const std::span<const int> ways = graph.GetConnectedByPaths(place.Path);
        if (ways.empty() || route.empty()) return false;
        place.Route.RouteNodeIndex = before(place.Route.RouteNodeIndex);
        // The path that leads to a route node is stored with the node before it, hence the second
        // step back.
        const int own = route[before(place.Route.RouteNodeIndex)].PathKey;
        place.Path = std::ranges::count(ways, own) ? own : ways.front();
        if (graph.GetPathData(place.Path).PathLength <= 0) return false;  // a ring of such paths would never end
    }
    return true;
}

}  // namespace city::Tracks
