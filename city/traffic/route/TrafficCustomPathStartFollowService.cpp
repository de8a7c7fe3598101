#include "city/traffic/TrafficCustomPathStartFollowService.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/graph/RouteComponents.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficCustomPathStartFollowService) {}

namespace {

bool LeadsTo(const PathGraph& graph, int path, int next) {
    return graph.HasRelatedPath(path, next, RelationType::Connected) || graph.GetPathData(path).ConnectedPathIndex == next;
}

// Whether the car is on the path, or can be put onto it where it stands.
bool IsAt(const EntityManager& entities, Entity car, int path) {
    constexpr float AtTheStart = 1;
    const PathGraph& graph = entities.Single<PathGraph>();
    const int current = entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex;
    return current == path || (graph.Exist(current) && graph.HasRelatedPath(current, path, RelationType::Neighbour)) ||
           Distance(entities.Get<LocalTransform>(car).Position, graph.GetStartPosition(path)) < AtTheStart;
}

// Whether it gets there by itself, perhaps from the lane that it is changing to.
bool ComesTo(const EntityManager& entities, Entity car, int path) {
    const PathGraph& graph = entities.Single<PathGraph>();
    const int current = entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex;
    if (IsAt(entities, car, path) || (graph.Exist(current) && LeadsTo(graph, current, path))) return true;
    const auto* change = entities.TryGet<TrafficChangeLaneComponent>(car);
    const int target = change && entities.IsOn<TrafficChangingLaneEventTag>(car) ? change->TargetPathGlobalIndex : -1;
    return graph.Exist(target) && (target == path || LeadsTo(graph, target, path));
}

std::optional<std::string> WhyRefused(const EntityManager& entities, Entity car, std::span<const int> paths) {
    const PathGraph* graph = entities.TrySingle<PathGraph>();
    if (!graph || !entities.HasSingle<RuntimePathDataRef>()) return "the roads are not ready";
    if (!entities.Has<TrafficPathComponent>(car)) return "it is no traffic car";
    if (paths.empty()) return "the list of paths is empty";
    for (const int path : paths)
        if (!graph->Exist(path)) return fmt::format("there is no path {}", path);
    const auto gap = std::ranges::adjacent_find(paths, [&](int path, int next) { return !LeadsTo(*graph, path, next); });
    if (gap != paths.end()) return fmt::format("path {} does not lead to path {}", gap[0], gap[1]);
    if (!ComesTo(entities, car, paths.front())) return fmt::format("its own does not lead to path {}", paths.front());
    return std::nullopt;
}

template <typename Companion>
void RemoveIdleState(EntityManager& entities, Entity car, TrafficIdleState reason) {
    TrafficStateExtension::SetIdleState(entities, car, reason, false);
    entities.Remove<Companion>(car);
}

// The car goes on along the path from the place that is nearest to it.
void PutOnto(EntityManager& entities, Entity car, int path) {
    const PathGraph& graph = entities.Single<PathGraph>();
    const Vec3 position = entities.Get<LocalTransform>(car).Position;
    int waypoint = graph.GetTargetWaypointIndexByPoint(path, position);
    if (waypoint < 0) waypoint = graph.GetTargetWaypointIndexByPoint(path, graph.GetClosestPoint(path, position));
    const PathData& data = graph.GetPathData(path);
    waypoint = std::min(std::max(waypoint, 1), data.NodeCount - 1);
    const RouteNodeData& passed = graph.GetPathNodeData(data, std::max(waypoint - 1, 0));

    TrafficPathComponent& on = entities.Edit<TrafficPathComponent>(car);
    on.DestinationWayPoint = graph.GetPathNodeData(data, waypoint).Position;
    on.PreviousDestination = passed.Position;
    on.LocalPathNodeIndex = waypoint;
    on.CurrentGlobalPathIndex = path;
    on.Priority = data.Priority;
    entities.Edit<SpeedComponent>(car).LaneLimit = passed.SpeedLimit;

    TrafficDestinationComponent& to = entities.Edit<TrafficDestinationComponent>(car);
    to.Destination = graph.GetEndPosition(data);
    to.DestinationNode = entities.Single<RuntimePathDataRef>().TryToGetConnectedNode(path);
    to.PathConnectionType = data.PathConnectionType;
    to.DistanceToEndOfPath = graph.GetDistanceToEnd(path, waypoint, position);
    entities.Switch<TrafficSwitchTargetNodeRequestTag>(car, false);  // it was for the node that it drove to before
}

// Nobody would end a lane change that the route knows nothing of. The car takes the lane on which the route begins.
void BreakOffLaneChange(EntityManager& entities, Entity car, int firstPath) {
    const bool isChanging = entities.IsOn<TrafficChangingLaneEventTag>(car);
    if (!isChanging && !entities.Has<TrafficWaitForChangeLaneTag>(car)) return;
    RemoveIdleState<TrafficWaitForChangeLaneTag>(entities, car, TrafficIdleState::WaitForChangeLane);
    entities.Remove<TrafficChangeLaneRequestedPositionComponent>(car);
    entities.Switch<TrafficChangingLaneEventTag>(car, false);
    entities.Edit<TrafficTargetDirectionComponent>(car).Direction = 0;
    TrafficChangeLaneComponent& change = entities.Edit<TrafficChangeLaneComponent>(car);
    change.ReachedTarget = false;
    const int target = change.TargetPathGlobalIndex;
    const bool goesOver = isChanging && (target == firstPath || entities.Single<PathGraph>().HasRelatedPath(
                                                                    target, firstPath, RelationType::Connected));
    PutOnto(entities, car, goesOver ? target : entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex);
}

// True when the car is on the path afterwards.
bool TryToJoin(EntityManager& entities, Entity car, int path) {
    if (!IsAt(entities, car, path)) return false;
    if (entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex != path) PutOnto(entities, car, path);
    return true;
}

// An element for the start of each path that lies ahead, and one for the end of the last.
void WriteRoute(EntityManager& entities, Entity car, std::span<const int> ahead, int last) {
    Elements<FixedRouteNodeElement> route = entities.AddBuffer<FixedRouteNodeElement>(car);
    const PathGraph& graph = entities.Single<PathGraph>();
    const RuntimePathDataRef& lanes = entities.Single<RuntimePathDataRef>();
    route.Clear();
    for (const int path : ahead) {
        route.Add(
            {.TrafficNodeEntity = lanes.TryToGetSourceNode(path), .Position = graph.GetStartPosition(path), .PathKey = path});
    }
    route.Add(
        {.TrafficNodeEntity = lanes.TryToGetConnectedNode(last), .Position = graph.GetEndPosition(last), .PathKey = last});
    entities.Add(car, TrafficFixedRouteComponent{.RouteEntity = car, .RouteLength = static_cast<int>(ahead.size()) + 1});
}

}  // namespace

bool TrafficCustomPathStartFollowService::SetFollowPath(Entity car, std::span<const int> paths) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (const std::optional<std::string> reason = WhyRefused(entities, car, paths)) {
        Log::Error("TrafficCustomPathStartFollowService. Entity {} cannot follow the paths: {}", car.Index, *reason);
        return false;
    }
    BreakOffLaneChange(entities, car, paths.front());
    const std::span<const int> ahead = paths.subspan(TryToJoin(entities, car, paths.front()) ? 1 : 0);
    WriteRoute(entities, car, ahead, paths.back());
    entities.Remove<TrafficDefaultTag>(car);
    entities.Add<TrafficFixedRouteTag>(car);
    TrafficPathEntry::PlanByRoute(entities, car);
    return true;
}

void TrafficCustomPathStartFollowService::RemoveFollowPath(Entity car) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (!entities.Has<TrafficFixedRouteTag>(car)) return;
    entities.Add<TrafficDefaultTag>(car);
    entities.Remove<TrafficFixedRouteTag>(car);
    entities.Remove<TrafficFixedRouteComponent>(car);
    entities.Remove<FixedRouteNodeElement>(car);
    RemoveIdleState<TrafficNoTargetTag>(entities, car, TrafficIdleState::NoTarget);
    // The car keeps the next path that it has chosen, since a gate may have admitted it for that path.
    entities.Switch<TrafficNextTrafficNodeRequestTag>(car, !entities.Get<TrafficDestinationComponent>(car).NextDestinationNode);
}

}  // namespace city
