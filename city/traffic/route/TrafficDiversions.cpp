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
        const size_t element = (next + ahead) % count;
        const int path = route[element].PathKey;
        if (!graph.Exist(path)) continue;
        const auto changesLane = [&](size_t i) { return route[i % count].IsChangeLaneNode == 1; };
        if (!changesLane(element) && !changesLane(element + 1) && !changesLane(element + count - 1))
            entrances.try_emplace(path, Entrance{static_cast<int>(element), leftOut});
        leftOut += graph.GetPathData(path).PathLength;
    }
    return entrances;
}

bool IsThroughRoad(const PathData& path, TrafficGroupType group) {
    return path.PathConnectionType == PathConnectionType::TrafficNode && path.BayLane < 0 && path.IsAvailable(group) &&
           !path.HasOption(PathOptions::BehindBarrier);
}

constexpr float ChangeBegins = 4, ChangeEnds = 16;  // metres along the two lanes

FixedRouteNodeElement PointOn(const PathGraph& graph, int path, float along) {
    const PositionOnRoad at = graph.GetPositionOnRoad(path, along);
    return {.Position = at.Position, .PathKey = path, .CustomLocalTargetWaypointIndex = at.PathNodeIndex + 1};
}

}  // namespace

// Dijkstra's algorithm.
std::optional<Diversion> Find(const PathGraph& graph, std::span<const FixedRouteNodeElement> route, int nextElement, int path,
                              TrafficGroupType group, Blocked blocked, const std::function<bool(int path)>& admits) {
    constexpr float LeastForChange = 40, ForChange = 60;  // metres: of the street, and that one counts as long as
    struct Step {
        float Metres;
        int Path, Before;
        bool IsAside;
        bool operator>(const Step& other) const {
            return std::tie(Metres, Path, IsAside) > std::tie(other.Metres, other.Path, other.IsAside);
        }
    };
    const auto entrances = FindEntrances(graph, route, nextElement);
    std::priority_queue<Step, std::vector<Step>, std::greater<>> open;
    std::unordered_map<int, Step> before;
    std::optional<Diversion> best;
    float least = INFINITY;
    open.push({0, path, -1, false});
    while (!open.empty() && open.top().Metres < least) {
        const Step step = open.top();
        open.pop();
        if (!before.emplace(step.Path, step).second) continue;
        const auto goOn = [&](int next, bool isAside) {
            const PathData& data = graph.GetPathData(next);
            if (before.contains(next) || !IsThroughRoad(data, group) || !admits(next)) return;
            open.push({step.Metres + (isAside ? ForChange : data.PathLength), next, step.Path, isAside});
            const auto entrance = entrances.find(next);
            if (entrance == entrances.end() || (step.Path == path && !isAside)) return;
            const float metres = step.Metres + entrance->second.LeftOut + (isAside ? ForChange : 0);
            if (metres >= least) return;
            least = metres;
            best = {.Element = entrance->second.Element};
            if (isAside) {
                best->Pieces.push_back({next, isAside});
                best->Element = (best->Element + 1) % static_cast<int>(route.size());
            }
            for (int way = step.Path; way != path; way = before.at(way).Before)
                best->Pieces.insert(best->Pieces.begin(), {way, before.at(way).IsAside});
        };
        const bool isOwn = step.Path == path;
        if (!isOwn || blocked == Blocked::WayOn)
            for (const int next : graph.GetConnectedPaths(step.Path)) goOn(next, /*isAside=*/false);
        const bool isLong = graph.GetPathData(step.Path).PathLength > LeastForChange;
        if (isOwn ? blocked == Blocked::Lane : isLong && !step.IsAside)
            for (const int lane : graph.GetParallelPaths(step.Path)) goOn(lane, /*isAside=*/true);
    }
    return best;
}

bool Take(EntityManager& entities, Entity vehicle, Blocked blocked, const std::function<bool(int path)>& admits) {
    const auto* place = entities.TryGet<const TrafficFixedRouteComponent>(vehicle);
    const auto* diversion = entities.TryGet<const TrafficDiversionComponent>(vehicle);  // another one
    if (!place || !(place->LoopPath || diversion) || entities.Has<TrafficRailMovementTag>(vehicle)) return false;
    TrafficFixedRouteComponent later = diversion ? diversion->Route : *place;
    const PathGraph& graph = entities.Single<PathGraph>();
    const auto route = entities.Get<const FixedRouteNodeElement>(later.RouteEntity);
    const int own = entities.Get<const TrafficPathComponent>(vehicle).CurrentGlobalPathIndex;
    const auto found = Find(graph, route, later.RouteNodeIndex, own,
                            entities.Get<const TrafficTypeComponent>(vehicle).TrafficGroup, blocked, admits);
    if (!found) return false;

    const Vec3 position = entities.Get<const LocalTransform>(vehicle).Position;
    std::vector<FixedRouteNodeElement> elements;
    int before = own;
    for (const Piece& piece : found->Pieces) {
        if (piece.IsAside) {
            const float from = before == own ? graph.GetDistanceAlong(own, position) : 0;
            elements.push_back(PointOn(graph, before, before == own ? from : ChangeBegins));
            elements.back().IsChangeLaneNode = 1;
        }
        const float beside = graph.GetDistanceAlong(piece.Path, position);
        elements.push_back(PointOn(graph, piece.Path, !piece.IsAside ? 0 : (before == own ? beside : 0) + ChangeEnds));
        if (!piece.IsAside) elements.back().CustomLocalTargetWaypointIndex = -1;
        before = piece.Path;
    }
    elements.push_back(route[found->Element]);
    later.RouteNodeIndex = found->Element;
    entities.AddBuffer<FixedRouteNodeElement>(vehicle).Assign(elements);
    entities.Add(vehicle, TrafficDiversionComponent{later});
    entities.Add(vehicle, TrafficFixedRouteComponent{.RouteEntity = vehicle, .RouteLength = static_cast<int>(elements.size())});
    TrafficPathEntry::PlanByRoute(entities, vehicle);
    if (blocked == Blocked::Lane) entities.Switch<TrafficSwitchTargetNodeRequestTag>(vehicle, true);  // it changes lanes here
    return true;
}

}  // namespace city::TrafficDiversions
