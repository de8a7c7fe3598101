/*
 * Keeps heads and wagons up to date with their place on the path. For each car the waypoint is
 * first moved on and the distances are then measured from it. When the car comes near its node,
 * and again at the end of its path, Report decides what follows. Report answers by switching tags
 * on, and two of them keep the car out of the query until they are off again.
 */
#include "city/core/Groups.h"
#include "city/traffic/TrafficTargetUtils.h"
#include "city/transport/TrainStation.h"
#include "city/transport/trains/Tracks.h"
#include "engine/entities/System.h"

namespace city {

namespace {

// Moves the waypoint on until it lies ahead. True when the car has passed the last one.
bool PassWaypoints(std::span<const RouteNodeData> nodes, const Vec3& position, TrafficPathComponent& path,
                   SpeedComponent& speed) {
    int& next = path.LocalPathNodeIndex;
    // Index 0 has no segment before it, so it is left without a test, and nodes[-1] is never read.
    // With three nodes the index goes from 0 to 1, then to 2 once node 1 is passed. Past node 2
    // the result is true and the index stays 2, inside the array.
    while (next == 0 || Tracks::HasPassed(nodes[next - 1].Position, nodes[next].Position, position)) {
        if (next + 1 >= std::ssize(nodes)) return true;
        // The node just passed holds the limit and direction of the segment that starts there, so
        // it is read before the index goes up.
        speed.LaneLimit = nodes[next].SpeedLimit;
        path.PathDirection = nodes[next].ForwardNodeDirectionType();
        path.PreviousDestination = nodes[next].Position;
        path.DestinationWayPoint = nodes[++next].Position;
    }
    return false;
}

}  // namespace

// Does for heads and wagons what TrafficTargetSystem does for cars. A train cuts no corner: it has reached a waypoint or a node
// only when it is there.
struct TrafficTrainTargetSystem : System {
    Query<const LocalTransform, const TrainComponent, SpeedComponent, TrafficDestinationComponent, TrafficPathComponent,
          Maybe<const TrafficDestinationSharedConfig>, On<TrafficTag, HasDriverTag, TrainTag>, Off<TrafficAchievedTag>,
          Off<TrafficSwitchTargetNodeRequestTag>, Absent<TrafficCustomDestinationComponent>, Absent<TrafficNoTargetTag>>
        cars_{Required};
    Singleton<RuntimePathDataRef> pathNodes_;
    Singleton<PathGraph> graph_;
    Setting<TrafficDestinationConfigReference> config_;

    void OnUpdate() override {
        cars_.Each([&](Entity car, const LocalTransform& at, const TrainComponent& train, SpeedComponent& speed,
                       TrafficDestinationComponent& to, TrafficPathComponent& path, const TrafficDestinationSharedConfig* own) {
            if (!graph_->Exist(path.CurrentGlobalPathIndex)) return;
            const std::span<const RouteNodeData> nodes = graph_->GetRouteNodes(path.CurrentGlobalPathIndex);
            const bool isAtEnd = PassWaypoints(nodes, at.Position, path, speed);
            if (const auto* passed = Entities().TryGet<LocalToWorld>(to.CurrentNode);
                passed && to.CurrentNode == to.PreviousNode)
                TrafficTargetUtils::LetGoOfPassedNode(*config_, own, passed->Position, at, to);
            // Both distances depend on the waypoint that PassWaypoints has chosen, so they come
            // after it.
            to.DistanceToEndOfPath =
                graph_->GetDistanceToEnd(path.CurrentGlobalPathIndex, path.LocalPathNodeIndex, at.Position);
            to.DistanceToWaypoint = Distance(at.Position, path.DestinationWayPoint);

            const bool isNear = to.DistanceToEndOfPath < (own ? own->MinDistanceToNewLight : config_->MinDistanceToNewLight);
            // The exchange marks the destination as reached in the first near frame, so later
            // frames compare equal and do not report it again. It stands last because it must not
            // run before the car is near.
            const bool comesNear = isNear && to.PathConnectionType == PathConnectionType::TrafficNode &&
                                   std::exchange(to.CurrentNode, to.DestinationNode) != to.DestinationNode;
            if (comesNear || isAtEnd) Report(car, to, train.IsParent, isAtEnd);
        });
    }

    void Report(Entity car, TrafficDestinationComponent& to, bool isHead, bool isAtEnd) const {
        EntityManager& entities = Entities();
        const auto achieve = [&](AchieveState state) {
            to.AchieveState = state;
            entities.Switch<TrafficAchievedTag>(car, true);
        };
        const auto* node = entities.TryGet<const TrafficNodeSettingsComponent>(to.DestinationNode);
        if (!node) return achieve(AchieveState::NoTarget);
        if (!entities.Exists(to.NextDestinationNode)) entities.Switch<TrafficNextTrafficNodeRequestTag>(car, true);
        if (!isAtEnd) return;

        // A station that the train stops at by contact runs the stop itself, so the head drives on
        // here instead of stopping twice.
        const bool hasStopped = node->TrafficNodeType == TrafficNodeType::TrafficPublicStop &&
                                entities.Has<TrainStopsByContactTag>(car) && TrainStation::IsAt(to.DestinationNode);
        if (isHead && node->TrafficNodeType != TrafficNodeType::Default && !hasStopped) achieve(AchieveState::Success);
        else entities.Switch<TrafficSwitchTargetNodeRequestTag>(car, true);
    }
};
SYSTEM(TrafficTrainTargetSystem).In<LateInitGroup>();

}  // namespace city
