#include "city/traffic/route/TrafficDiversions.h"

#include "city/traffic/route/TrafficPathEntry.h"

#include <queue>
#include <unordered_map>

namespace city::TrafficDiversions {

namespace {

// Where the route can be joined, by path.
struct Entrance {
    int Element;
    float LeftOut;  // metres of the route
};

// Not where the route only changes lanes.
std::unordered_map<int, Entrance> FindEntrances(const PathGraph& graph, std::span<const FixedRouteNodeElement> route,
                                                int next) {
    std::unordered_map<int, Entrance> entrances;
    const size_t count = route.size();
    float leftOut = 0;
    for (size_t ahead = 0; ahead < count; ++ahead) {
        const size_t element = (next + ahead) % count, before = (element + count - 1) % count;
        const int path = route[element].PathKey;
        if (!graph.Exist(path)) continue;
        const bool changesLane = route[element].IsChangeLaneNode == 1 || route[before].IsChangeLaneNode == 1;
        if (!changesLane) entrances.try_emplace(path, Entrance{static_cast<int>(element), leftOut});
        leftOut += graph.GetPathData(path).PathLength;
    }
    return entrances;
}

bool IsThroughRoad(const PathData& path, TrafficGroupType group) {
    return path.PathConnectionType == PathConnectionType::TrafficNode && path.BayLane < 0 && path.IsAvailable(group) &&
           !path.HasOption(PathOptions::BehindBarrier);
}

}  // namespace

// Dijkstra's algorithm.
std::optional<Diversion> Find(const PathGraph& graph, std::span<const FixedRouteNodeElement> route, int nextElement, int path,
                              TrafficGroupType group, const std::function<bool(int path)>& admits) {
    struct Step {
        float Metres;
        int Path, Before;
        bool operator>(const Step& other) const { return std::tie(Metres, Path) > std::tie(other.Metres, other.Path); }
    };
    const auto entrances = FindEntrances(graph, route, nextElement);
    std::priority_queue<Step, std::vector<Step>, std::greater<>> open;
    std::unordered_map<int, int> before;
    std::optional<Diversion> best;
    float least = INFINITY;
    open.push({0, path, -1});
    while (!open.empty() && open.top().Metres < least) {
        const Step step = open.top();
        open.pop();
        if (!before.emplace(step.Path, step.Before).second) continue;
        for (const int next : graph.GetConnectedPaths(step.Path)) {
            const PathData& data = graph.GetPathData(next);
            if (before.contains(next) || !IsThroughRoad(data, group) || !admits(next)) continue;
            open.push({step.Metres + data.PathLength, next, step.Path});
            const auto entrance = entrances.find(next);
            if (entrance == entrances.end() || step.Path == path || step.Metres + entrance->second.LeftOut >= least) continue;
            least = step.Metres + entrance->second.LeftOut;
            best = {.Element = entrance->second.Element};
            for (int way = step.Path; way != path; way = before[way]) best->Paths.insert(best->Paths.begin(), way);
        }
    }
    return best;
}

bool Take(EntityManager& entities, Entity vehicle, const std::function<bool(int path)>& admits) {
    const auto* place = entities.TryGet<const TrafficFixedRouteComponent>(vehicle);
    const auto* diversion = entities.TryGet<const TrafficDiversionComponent>(vehicle);  // another one
    if (!place || !(place->LoopPath || diversion) || entities.Has<TrafficRailMovementTag>(vehicle)) return false;
    TrafficFixedRouteComponent later = diversion ? diversion->Route : *place;
    const PathGraph& graph = entities.Single<PathGraph>();
    const auto route = entities.Get<const FixedRouteNodeElement>(later.RouteEntity);
    const auto found =
        Find(graph, route, later.RouteNodeIndex, entities.Get<const TrafficPathComponent>(vehicle).CurrentGlobalPathIndex,
             entities.Get<const TrafficTypeComponent>(vehicle).TrafficGroup, admits);
    if (!found) return false;
    std::vector<FixedRouteNodeElement> elements;
    for (const int path : found->Paths) elements.push_back({.Position = graph.GetStartPosition(path), .PathKey = path});
    elements.push_back(route[found->Element]);
    later.RouteNodeIndex = found->Element;
    entities.AddBuffer<FixedRouteNodeElement>(vehicle).Assign(elements);
    entities.Add(vehicle, TrafficDiversionComponent{later});
    entities.Add(vehicle, TrafficFixedRouteComponent{.RouteEntity = vehicle, .RouteLength = static_cast<int>(elements.size())});
    TrafficPathEntry::PlanByRoute(entities, vehicle);
    return true;
}

}  // namespace city::TrafficDiversions
