#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/route/TrafficNoTargetUtils.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

void TrafficNoTargetUtils::AddNoTarget(CommandBuffer& commands, Entity car, TrafficStateComponent& state,
                                       Touch<TrafficIdleTag> idle, NoDestinationReactType react) {
    if (react == NoDestinationReactType::DestroyVehicle) commands.Switch<PooledEventTag>(car, true);
    else TrafficStateExtension::AddIdleState<TrafficNoTargetTag>(commands, car, state, idle, TrafficIdleState::NoTarget);
}

// Deals with what the tracking of targets reported, at the start of the next frame.
struct TrafficTargetAchievedSystem : System {
    Query<TrafficDestinationComponent, TrafficPathComponent, TrafficStateComponent, const TrafficTypeComponent,
          const LocalTransform, Touch<TrafficAchievedTag>, Touch<TrafficSwitchTargetNodeRequestTag>,
          Touch<TrafficEnteredTriggerNodeTag>, Touch<TrafficIdleTag>, On<TrafficTag, HasDriverTag, TrafficAchievedTag>,
          Off<TrafficSwitchTargetNodeRequestTag>, Absent<TrafficCustomDestinationComponent>, Absent<TrafficNoTargetTag>,
          NotOn<TrafficChangingLaneEventTag>>
        cars_{Required};
    Singleton<RuntimePathDataRef> pathNodes_;
    Singleton<PathGraph> graph_;
    Setting<TrafficDestinationConfigReference> config_;
    MaybeSetting<TrafficParkingConfigReference> parking_;

    struct Car {
        Entity Self;
        TrafficDestinationComponent& Destination;
        TrafficPathComponent& Path;
        TrafficStateComponent& State;
        TrafficGroupType Group;
        const LocalTransform& At;
        Touch<TrafficSwitchTargetNodeRequestTag> SwitchRequest;
        Touch<TrafficEnteredTriggerNodeTag> Entered;
        Touch<TrafficIdleTag> Idle;
    };

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity self, TrafficDestinationComponent& destination, TrafficPathComponent& path,
                       TrafficStateComponent& state, const TrafficTypeComponent& type, const LocalTransform& at,
                       Touch<TrafficAchievedTag> achieved, Touch<TrafficSwitchTargetNodeRequestTag> switchRequest,
                       Touch<TrafficEnteredTriggerNodeTag> entered, Touch<TrafficIdleTag> idle) {
            Car car{self, destination, path, state, type.TrafficGroup, at, switchRequest, entered, idle};
            achieved.Switch(false);
            switch (std::exchange(destination.AchieveState, AchieveState::Default)) {
                case AchieveState::Default:
                    break;
                case AchieveState::Success:
                    Arrive(commands, car);
                    break;
                case AchieveState::NoTarget:
                    TrafficNoTargetUtils::AddNoTarget(commands, self, state, idle, config_->NoDestinationReact);
                    break;
                case AchieveState::ChangeLane:
                    LeaveClosedLane(commands, car);
                    break;
                case AchieveState::Backward:
                    BackUp(commands, car);
                    break;
                case AchieveState::Cull:
                    GoUnseen(commands, car);
                    break;
            }
        });
    }

    // At a node of a kind that asks for more than driving on.
    void Arrive(CommandBuffer& commands, Car& car) {
        const EntityManager& entities = Entities();
        const Entity node = car.Destination.CurrentNode;
        const auto* settings = entities.TryGet<const TrafficNodeSettingsComponent>(node);
        if (car.Destination.PathConnectionType != PathConnectionType::TrafficNode || !settings)
            return car.SwitchRequest.Switch(true);

        const auto takePlace = [&](bool aligns = true) {
            if (!TrafficPlaces::Take(Entities(), commands, car.Self, node)) return false;
            if (aligns && parking_) commands.Add<TrafficAccurateAligmentCustomMovementTag>(car.Self);
            else car.Entered.Switch(true);
            return true;
        };
        switch (settings->TrafficNodeType) {
            case TrafficNodeType::Default:
            case TrafficNodeType::TrafficArea:
                break;
            case TrafficNodeType::Parking:
                if (takePlace()) TrafficStateExtension::AddIdleState(car.State, car.Idle, TrafficIdleState::Parking);
                break;
            case TrafficNodeType::TrafficPublicStop:
                takePlace(/*aligns=*/car.Group != TrafficGroupType::Tram);
                break;
            case TrafficNodeType::DestroyVehicle:
                commands.Switch<PooledEventTag>(car.Self, true);
                break;
            case TrafficNodeType::Idle:
                commands.Add<TrafficIdleNodeProcessComponent>(car.Self);
                break;
            case TrafficNodeType::TriggerLight:
                if (!entities.Has<LightTriggerBinding>(node)) break;  // the lanes that lead away have none
                commands.Switch<LightTriggerEnabledTag>(node, true);
                commands.Set(node, LightTriggerBinding{car.Self});
                break;
        }
        TrafficPlaces::ReportToArea(entities, commands, car.Self, node);
        if (settings->TrafficNodeType != TrafficNodeType::DestroyVehicle) car.SwitchRequest.Switch(true);
    }

    // The lane ahead is closed to the car, so it is ordered onto one beside.
    void LeaveClosedLane(CommandBuffer& commands, Car& car) {
        const PathGraph& graph = *graph_;
        if (!graph.Exist(car.Path.CurrentGlobalPathIndex)) return;
        const PathData& path = graph.GetPathData(car.Path.CurrentGlobalPathIndex);
        const int passed = std::clamp(car.Path.LocalPathNodeIndex, 0, std::max(path.NodeCount - 2, 0));
        if (graph.GetPathNodeData(path, passed).IsAvailable(car.Group)) return;
        for (const int parallel : graph.GetParallelPaths(path)) {
            if (!graph.GetPathData(parallel).IsAvailable(car.Group)) continue;
            const Entity lane = pathNodes_->TryToGetSourceNode(parallel);
            TrafficChangeLaneUtils::SetWaitForChangeLane(Entities(), commands, car.Self,
                                                         {car.Path.CurrentGlobalPathIndex, parallel, passed, lane});
            return;
        }
    }

    // The car stands beside its waypoint, and backs up to a place from where it can reach that.
    void BackUp(CommandBuffer& commands, Car& car) {
        const PathGraph& graph = *graph_;
        if (car.Path.PathDirection != PathForwardType::Forward || !graph.Exist(car.Path.CurrentGlobalPathIndex)) return;
        const Vec3& waypoint = car.Path.DestinationWayPoint;
        const Vec3 toWaypoint = NormalizedSafe(waypoint - car.At.Position);
        constexpr float Beside = 0.1f;
        if (std::abs(Dot(Flat(toWaypoint), car.At.Forward())) >= Beside) return;

        const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(car.Path.CurrentGlobalPathIndex);
        const int before = std::min(car.Path.LocalPathNodeIndex, static_cast<int>(nodes.size())) - 1;
        if (before < 0) return;
        const Vec3 back = NormalizedSafe(nodes[before].Position - waypoint);
        if (back == Zero) return;
        commands.Add(car.Self,
                     TrafficCustomDestinationComponent{.Destination = waypoint + back * car.Destination.DistanceToWaypoint});
    }

    // The car strayed from its path, and nobody would see it go.
    void GoUnseen(CommandBuffer& commands, const Car& car) {
        if (Entities().IsOn<InViewOfCameraTag>(car.Self)) return;
        const float ahead = Dot(Flat(car.Path.DestinationWayPoint - car.At.Position), car.At.Forward());
        if (car.Path.PathDirection == PathForwardType::Forward ? ahead < 0 : ahead > 0)
            commands.Switch<PooledEventTag>(car.Self, true);
    }
};
SYSTEM(TrafficTargetAchievedSystem).In<TrafficProcessNodeGroup>().WithWorld();

}  // namespace city
