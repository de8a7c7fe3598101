#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/route/TrafficNoTargetUtils.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct TrafficTargetAchievedSystem;

namespace {

// 1 when a curve ends on the right of the car, -1 on the left, 0 when the path is straight.
int TurnOf(const PathData& path, const Vec3& end, const LocalTransform& car) {
    if (path.PathCurveType == PathCurveType::StraightLine) return 0;
    return Cross(car.Forward(), end - car.Position).y > 0 ? 1 : -1;
}

// The segment of a path on which another one joins it.
int SegmentOf(std::span<const RouteNodeData> nodes, const Vec3& place) {
    const int last = std::max(static_cast<int>(nodes.size()) - 2, 0);
    for (int i = 0; i < last; ++i) {
        const Vec3 along = Flat(nodes[i + 1].Position - nodes[i].Position), to = Flat(place - nodes[i].Position);
        if (Dot(along, to) > 0 && LengthSquared(along) >= LengthSquared(to)) return i;
    }
    return last;
}

}  // namespace

// Puts cars that reached their node onto the path that was chosen for them.
struct TrafficSwitchTargetNodeSystem : System {
    Query<TrafficDestinationComponent, TrafficPathComponent, TrafficStateComponent, SpeedComponent,
          TrafficTargetDirectionComponent, const LocalTransform, Touch<TrafficSwitchTargetNodeRequestTag>,
          Touch<TrafficNextTrafficNodeRequestTag>, Touch<TrafficEnteringTriggerNodeTag>, Touch<TrafficIdleTag>,
          On<TrafficSwitchTargetNodeRequestTag, TrafficDefaultTag, HasDriverTag>, Off<TrafficNextTrafficNodeRequestTag>>
        cars_{Required};
    Singleton<PathGraph> graph_;
    Setting<TrafficRoadConfigReference> roadConfig_;
    Setting<TrafficDestinationConfigReference> config_;
    Setting<TrafficCommonSettingsConfigBlobReference> common_;
    Setting<TrafficGeneralSettingsReference> features_;
    Setting<TrafficChangeLaneConfigReference> laneChange_;

    void OnUpdate() override {
        const EntityManager& entities = Entities();
        const PathGraph& graph = *graph_;
        const int linkedNodes = roadConfig_->LinkedNodeFlags;
        const bool hasRails = features_->RailSupport;
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);

        cars_.Each([&](Entity car, TrafficDestinationComponent& destination, TrafficPathComponent& path,
                       TrafficStateComponent& state, SpeedComponent& speed, TrafficTargetDirectionComponent& direction,
                       const LocalTransform& at, Touch<TrafficSwitchTargetNodeRequestTag> request,
                       Touch<TrafficNextTrafficNodeRequestTag> nextRequest, Touch<TrafficEnteringTriggerNodeTag> entering,
                       Touch<TrafficIdleTag> idle) {
            if (!destination.NextDestinationNode || !graph.Exist(destination.NextGlobalPathIndex) ||
                destination.NextDestinationNode == destination.DestinationNode)
                return nextRequest.Switch(true);
            if (!entities.Has<TrafficNodeSettingsComponent>(destination.DestinationNode)) return;

            request.Switch(false);
            destination.PreviousNode = destination.DestinationNode;
            destination.ChangeLanePathIndex = destination.NextChangeLanePathIndex;
            if (destination.NextChangeLanePathIndex > 0) {
                const TrafficChangeLaneUtils::LaneChangeOrder order{
                    destination.NextGlobalPathIndex, destination.NextChangeLanePathIndex, 0, destination.PreviousNode};
                if (!TrafficChangeLaneUtils::SetWaitForChangeLane(commands, car, order, at, speed.Value, path, destination,
                                                                  state, idle, graph, *laneChange_, common_->DefaultLaneSpeed))
                    TrafficNoTargetUtils::AddNoTarget(commands, car, state, idle, config_->NoDestinationReact);
                return;
            }

            destination.DestinationNode = destination.NextDestinationNode;
            const auto* settings = entities.TryGet<const TrafficNodeSettingsComponent>(destination.DestinationNode);
            if (settings && (settings->TrafficNodeTypeFlag() & linkedNodes)) entering.Switch(true);

            const int nextIndex = destination.NextGlobalPathIndex;
            const PathData& next = graph.GetPathData(nextIndex);
            const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(next);
            const Vec3 end = nodes.back().Position;
            direction.Direction = TurnOf(next, end, at);

            if (destination.PathConnectionType == PathConnectionType::PathPoint) {
                destination.NextDestinationNode = {};
                const int from = SegmentOf(nodes, destination.Destination);
                path.LocalPathNodeIndex = std::min(from + 1, static_cast<int>(nodes.size()) - 1);
                path.PreviousDestination = nodes[from].Position;
                speed.LaneLimit = nodes[from].SpeedLimit;
            } else {
                nextRequest.Switch(true);
                path.LocalPathNodeIndex = 0;
                path.PreviousDestination = path.DestinationWayPoint;
                speed.LaneLimit = nodes.front().SpeedLimit;
            }
            path.DestinationWayPoint = nodes[path.LocalPathNodeIndex].Position;
            path.CurrentGlobalPathIndex = nextIndex;
            path.PathDirection = PathForwardType::Forward;
            path.Priority = next.Priority;
            destination.Destination = end;
            destination.DistanceToEndOfPath = Distance(at.Position, end);  // others look before it is measured again
            destination.PathConnectionType = destination.NextPathConnectionType;

            const bool isOnRails = entities.Has<TrafficRailMovementTag>(car);
            if (!hasRails || next.HasOption(PathOptions::Rail) == isOnRails) return;
            if (isOnRails) commands.Remove<TrafficRailMovementTag>(car);
            else commands.Add<TrafficRailMovementTag>(car);
        });
    }
};
SYSTEM(TrafficSwitchTargetNodeSystem).In<TrafficProcessNodeGroup>().After<TrafficTargetAchievedSystem>().WithWorld();

}  // namespace city
