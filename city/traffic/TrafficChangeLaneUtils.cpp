#include "city/traffic/TrafficChangeLaneUtils.h"

#include "city/traffic/TrafficStateExtension.h"

namespace city::TrafficChangeLaneUtils {

static float ShareOf(float speed, float defaultLaneSpeed) {
    return defaultLaneSpeed > 0 ? std::clamp(speed / defaultLaneSpeed, 0.0f, 1.0f) : 0;
}

std::optional<LanePoint> GetTargetLanePositionAndIndex(const PathGraph& graph, const TrafficChangeLaneConfig& config,
                                                       float defaultLaneSpeed, const Vec3& position, float speed,
                                                       int sourcePath, int sourceNode, int targetPath) {
    const auto source = graph.GetRouteNodes(sourcePath), target = graph.GetRouteNodes(targetPath);
    const size_t passed = std::clamp<int>(sourceNode, 0, static_cast<int>(source.size()) - 1);
    float distance = Lerp(config.MinChangeLaneOffset, config.MaxChangeLaneOffset, ShareOf(speed, defaultLaneSpeed)) +
                     Distance(position, source[passed].Position);

    // Lanes of one road have their route nodes side by side, unless they differ in number.
    size_t node = 0;
    if (source.size() == target.size()) {
        node = passed;
    } else {
        for (size_t i = 0; i < passed; ++i) distance += Distance(source[i].Position, source[i + 1].Position);
    }
    for (; node + 1 < target.size(); ++node) {
        const Vec3 along = target[node + 1].Position - target[node].Position;
        const float length = Length(along);
        if (length >= distance && length > 0)
            return LanePoint{target[node].Position + along * (distance / length), static_cast<int>(node) + 1};
        distance -= length;
    }
    return std::nullopt;
}

bool IsFree(const CarsOnPaths& cars, const TrafficChangeLaneConfig& config, float defaultLaneSpeed, Entity car, int targetPath,
            const Vec3& point) {
    for (const CarHashData& other : cars.On(targetPath)) {
        if (other.Entity == car) continue;
        const Vec3 offset = point - other.Position;
        float gap = config.MinTargetLaneCarDistance;
        if (Dot(offset, other.Forward) > 0)
            gap = Lerp(gap, config.MaxTargetLaneCarDistance, ShareOf(other.Speed, defaultLaneSpeed));
        if (LengthSquared(offset) < gap * gap) return false;
    }
    return true;
}

void Start(const LaneChange& change, const LocalTransform& car, TrafficDestinationComponent& destination,
           TrafficPathComponent& path, TrafficChangeLaneComponent& changeLane, TrafficTargetDirectionComponent& direction) {
    destination.Destination = path.DestinationWayPoint = change.Point.Position;
    changeLane.TargetSourceLaneNodeEntity = change.TargetSourceNode;
    changeLane.TargetPathGlobalIndex = change.TargetPath;
    changeLane.TargetLocalNodeIndex = change.Point.NodeIndex;
    changeLane.Destination = change.Point.Position;
    direction.Direction = Cross(car.Forward(), Flat(change.Point.Position - car.Position)).y < 0 ? -1 : 1;
}

bool SetWaitForChangeLane(CommandBuffer& commands, Entity car, const LaneChangeOrder& order, const LocalTransform& transform,
                          float speed, TrafficPathComponent& path, TrafficDestinationComponent& destination,
                          TrafficStateComponent& state, Touch<TrafficIdleTag> idle, const PathGraph& graph,
                          const TrafficChangeLaneConfig& config, float defaultLaneSpeed) {
    const auto point = GetTargetLanePositionAndIndex(graph, config, defaultLaneSpeed, transform.Position, speed,
                                                     order.SourceLane, order.SourceNodeIndex, order.ChangeLane);
    if (!point) return false;
    path.PreviousDestination = path.DestinationWayPoint;
    path.DestinationWayPoint = destination.Destination = point->Position;
    path.LocalPathNodeIndex = order.SourceNodeIndex;
    path.CurrentGlobalPathIndex = order.SourceLane;
    path.PathDirection = PathForwardType::Forward;
    path.Priority = -2;

    commands.Add(car, TrafficChangeLaneRequestedPositionComponent{.Destination = point->Position,
                                                                  .TargetPathKey = order.ChangeLane,
                                                                  .TargetPathNodeIndex = point->NodeIndex,
                                                                  .TargetSourceLaneEntity = order.PathEntity});
    TrafficStateExtension::AddIdleState<TrafficWaitForChangeLaneTag>(commands, car, state, idle,
                                                                     TrafficIdleState::WaitForChangeLane);
    return true;
}

}  // namespace city::TrafficChangeLaneUtils
