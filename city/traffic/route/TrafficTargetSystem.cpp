#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/TrafficTargetUtils.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {
namespace {

// What a car is measured against.
struct Road {
    const EntityManager& Entities;
    const PathGraph& Graph;
    const TrafficDestinationConfig& Config;
    const TrafficObstacles* Traffic;  // null: nobody waits at crossings
    float DefaultLaneSpeed;
    bool CanChangeLane;
};

// What a car looks at and changes.
struct Tracked {
    Entity Self;
    const LocalTransform& At;
    const TrafficWayAheadComponent& Way;
    TrafficGroupType Group;
    bool OnRails;
    SpeedComponent& Speed;
    TrafficDestinationComponent& Destination;
    TrafficPathComponent& Path;
    Touch<TrafficAchievedTag> Achieved;
    Touch<TrafficSwitchTargetNodeRequestTag> SwitchRequest;
    Touch<TrafficNextTrafficNodeRequestTag> NextRequest;

    void Report(AchieveState state) {
        Achieved.Switch(true);
        Destination.AchieveState = state;
    }
};

// Whether the waypoint is behind a car that strayed from its path. Reports the car if that is wanted.
bool CheckOutOfPath(const Road& road, Tracked& car, float toWaypoint) {
    const TrafficDestinationConfig& config = road.Config;
    if (toWaypoint <= config.MinDistanceToOutOfPath || toWaypoint >= config.MaxDistanceToOutOfPath) return false;
    const bool isForward = car.Path.PathDirection == PathForwardType::Forward;
    switch (config.OutOfPathMethod) {
        case OutOfPathResolveMethod::Disabled:
            return false;
        case OutOfPathResolveMethod::Cull:
            car.Report(AchieveState::Cull);
            return false;
        case OutOfPathResolveMethod::Backward:
            if (isForward) car.Report(AchieveState::Backward);
            return false;
        case OutOfPathResolveMethod::SwitchNode: {
            const float ahead = Dot(Flat(car.Path.DestinationWayPoint - car.At.Position), car.At.Forward());
            return isForward ? ahead < 0 : ahead > 0;
        }
    }
    return false;
}

bool HasPassedWaypoint(const Tracked& car) {
    const Vec3& waypoint = car.Path.DestinationWayPoint;
    return car.Path.PreviousDestination != Zero && Dot(waypoint - car.Path.PreviousDestination, waypoint - car.At.Position) < 0;
}

// Nobody hits a point exactly. Once a car is past a node or a waypoint, it counts as reached from so many metres, however near
// the settings want cars to come.
constexpr float PassedNodeReach = 3.2f, PassedWaypointReach = 2;

bool IsPastWaypoint(const Road& road, const Tracked& car) {
    const std::span<const RouteNodeData> nodes = road.Graph.GetRouteNodes(car.Path.CurrentGlobalPathIndex);
    const size_t at = std::min<size_t>(car.Path.LocalPathNodeIndex, nodes.size() - 1), from = at > 0 ? at - 1 : 0;
    return Dot(nodes[from + 1].Position - nodes[from].Position, car.At.Position - nodes[at].Position) > 0;
}

bool AsksForMore(const EntityManager& entities, Entity node, const TrafficNodeSettingsComponent& settings) {
    return settings.TrafficNodeType != TrafficNodeType::Default || entities.Has<TrafficAreaNode>(node);
}

void AdvanceWaypoint(const Road& road, Tracked& car) {
    const PathData& path = road.Graph.GetPathData(car.Path.CurrentGlobalPathIndex);
    const std::span<const RouteNodeData> nodes = road.Graph.GetRouteNodes(path);
    const int next = std::clamp(car.Path.LocalPathNodeIndex + 1, 0, static_cast<int>(nodes.size()) - 1);
    const RouteNodeData& passed = nodes[std::max(next - 1, 0)];
    car.Speed.LaneLimit = passed.SpeedLimit;
    car.Path.PathDirection = passed.ForwardNodeDirectionType();

    if (road.CanChangeLane && path.HasOption(PathOptions::HasCustomNode) && !passed.IsAvailable(car.Group)) {
        for (const int parallel : road.Graph.GetParallelPaths(path))
            if (road.Graph.GetPathData(parallel).IsAvailable(car.Group)) return car.Report(AchieveState::ChangeLane);
    }

    car.Path.LocalPathNodeIndex = next;
    if (car.Path.DestinationWayPoint != Zero) car.Path.PreviousDestination = car.Path.DestinationWayPoint;
    car.Path.DestinationWayPoint = nodes[next].Position;
}

float DistanceToEnd(const PathGraph& graph, const Tracked& car) {
    const int path = car.Path.CurrentGlobalPathIndex, waypoint = car.Path.LocalPathNodeIndex;
    const TrafficWayAheadComponent& way = car.Way;
    if (way.Path != path || way.Waypoint != waypoint) return graph.GetDistanceToEnd(path, waypoint, car.At.Position);
    return Distance(car.At.Position, way.WaypointPosition) + way.FromWaypoint;
}

// Whether the car has to stop before a crossing. Then it keeps to its path, from however far away it reaches the node: on the
// next one it would count as admitted.
bool WaitsForTurn(const Road& road, const Tracked& car) {
    constexpr float AtLine = 2;  // metres from its front: nearer than that nobody waits
    const int path = car.Path.CurrentGlobalPathIndex;
    if (!road.Traffic || path >= road.Traffic->Crossroads->PathCount()) return false;
    const TrafficCrossroads::Gate* gate = road.Traffic->Crossroads->GateOf(path);
    if (!gate || gate->Car != car.Self || gate->IsOpen) return false;
    const CarHashData* self = road.Traffic->Cars->Find(path, car.Self);
    return self && TrafficCrossroads::DistanceToLine(*self) > AtLine;
}

void Track(const Road& road, Tracked& car, const TrafficDestinationSharedConfig* own) {
    const int path = car.Path.CurrentGlobalPathIndex;
    if (!road.Graph.Exist(path)) return;
    const TrafficDestinationConfig& config = road.Config;
    TrafficDestinationComponent& destination = car.Destination;
    const Vec3& position = car.At.Position;

    if (destination.CurrentNode && destination.CurrentNode == car.Way.PassedNode)
        TrafficTargetUtils::LetGoOfPassedNode(config, own, car.Way.PassedPosition, car.At, destination);
    const bool joinsPath = destination.PathConnectionType == PathConnectionType::PathPoint;
    const float toDestination = Distance(position, destination.Destination);
    destination.DistanceToEndOfPath = DistanceToEnd(road.Graph, car);
    destination.DistanceToWaypoint = Distance(position, car.Path.DestinationWayPoint);

    float reach = own ? own->MinDistanceToTarget : config.MinDistanceToTarget;
    if (joinsPath) reach = own ? own->MinDistanceToPathPointTarget : config.MinDistanceToPathPointTarget;
    else if (car.Way.CustomAchieveDistance != 0) reach = car.Way.CustomAchieveDistance;
    const auto isOnLastSegment = [&] { return car.Path.LocalPathNodeIndex >= road.Graph.GetPathData(path).NodeCount - 1; };
    const auto isLaneChangePoint = [&] { return !joinsPath && destination.Destination != road.Graph.GetEndPosition(path); };
    const bool isThere =
        toDestination < reach || (toDestination < PassedNodeReach && isOnLastSegment() && IsPastWaypoint(road, car));
    const bool hasArrived = isThere && (joinsPath ? isOnLastSegment() : isLaneChangePoint() || !WaitsForTurn(road, car));

    // The node is looked up only when the car is there: that costs more than all the rest.
    const auto findNode = [&] { return road.Entities.TryGet<const TrafficNodeSettingsComponent>(destination.DestinationNode); };
    const float toNewLight = own ? own->MinDistanceToNewLight : config.MinDistanceToNewLight;
    // A car that arrives from further away than that has to obey the light, too.
    if (!joinsPath && destination.CurrentNode != destination.DestinationNode &&
        (destination.DistanceToEndOfPath < toNewLight || (hasArrived && !isLaneChangePoint()))) {
        destination.CurrentNode = destination.DestinationNode;
        if (!findNode()) return car.Report(AchieveState::NoTarget);
        if (!road.Entities.Exists(destination.NextDestinationNode)) car.NextRequest.Switch(true);
    }

    if (hasArrived) {
        const TrafficNodeSettingsComponent* node = findNode();
        if (!node) car.Report(AchieveState::NoTarget);
        else if (isLaneChangePoint() || !AsksForMore(road.Entities, destination.DestinationNode, *node))
            car.SwitchRequest.Switch(true);
        else car.Report(AchieveState::Success);
        return;
    }

    float toPass = own ? own->MinDistanceToTargetRouteNode : config.MinDistanceToTargetRouteNode;
    if (car.OnRails) toPass = own ? own->MinDistanceToTargetRailRouteNode : config.MinDistanceToTargetRailRouteNode;
    // A rail does not lead back to a waypoint that a long frame has carried the car over.
    const bool isBehind = CheckOutOfPath(road, car, destination.DistanceToWaypoint) ||
                          (destination.DistanceToWaypoint < PassedWaypointReach && IsPastWaypoint(road, car)) ||
                          (car.OnRails && HasPassedWaypoint(car));
    if (config.HighSpeedRouteNodeCalc && road.DefaultLaneSpeed > 0 && car.Speed.Value > road.DefaultLaneSpeed)
        toPass *= car.Speed.Value / road.DefaultLaneSpeed * config.HighSpeedRouteNodeMult;
    if (destination.DistanceToWaypoint >= toPass && !isBehind) return;
    AdvanceWaypoint(road, car);
    // A designer may want more waypoints than a car passes frames.
    const float veryNear = std::min(toPass, 1.0f);
    for (int before = -1; std::exchange(before, car.Path.LocalPathNodeIndex) != car.Path.LocalPathNodeIndex &&
                          !isOnLastSegment() && Distance(position, car.Path.DestinationWayPoint) < veryNear;)
        AdvanceWaypoint(road, car);
}

}  // namespace

// Measures every car against its route: moves its waypoint on, and reports or requests what the start of the next frame
// has to deal with.
struct TrafficTargetSystem : System {
    Query<const LocalTransform, const TrafficWayAheadComponent, const TrafficTypeComponent, SpeedComponent,
          TrafficDestinationComponent, TrafficPathComponent, Touch<TrafficAchievedTag>,
          Touch<TrafficSwitchTargetNodeRequestTag>, Touch<TrafficNextTrafficNodeRequestTag>,
          Maybe<const TrafficDestinationSharedConfig>, Maybe<const TrafficRailMovementTag>,
          On<TrafficTag, HasDriverTag, AliveTag>, Off<TrafficAchievedTag>, Off<TrafficSwitchTargetNodeRequestTag>,
          Absent<TrafficCustomDestinationComponent>, Absent<TrafficNoTargetTag>, NotOn<TrafficChangingLaneEventTag>,
          Absent<TrainTag>>
        cars_{Required};
    Singleton<RuntimePathDataRef> pathNodes_;
    Singleton<PathGraph> graph_;
    Setting<TrafficDestinationConfigReference> config_;
    Setting<TrafficCommonSettingsConfigBlobReference> common_;
    Setting<TrafficGeneralSettingsReference> features_;
    MaybeSingleton<TrafficObstacles> traffic_;

    void OnUpdate() override {
        const EntityManager& entities = Entities();
        const Road road{entities,
                        *graph_,
                        *config_,
                        traffic_ ? &*traffic_ : nullptr,
                        common_->DefaultLaneSpeed,
                        features_->ChangeLaneSupport};
        cars_.Parallel([&](Entity self, const LocalTransform& at, const TrafficWayAheadComponent& way,
                           const TrafficTypeComponent& type, SpeedComponent& speed, TrafficDestinationComponent& destination,
                           TrafficPathComponent& path, Touch<TrafficAchievedTag> achieved,
                           Touch<TrafficSwitchTargetNodeRequestTag> switchRequest,
                           Touch<TrafficNextTrafficNodeRequestTag> nextRequest, const TrafficDestinationSharedConfig* own,
                           const TrafficRailMovementTag* rails) {
            Tracked car{self,        at,   way,      type.TrafficGroup, rails != nullptr, speed,
                        destination, path, achieved, switchRequest,     nextRequest};
            Track(road, car, own);
        });
    }
};
SYSTEM(TrafficTargetSystem).In<TrafficLateSimulationGroup>().WithWorld();

}  // namespace city
