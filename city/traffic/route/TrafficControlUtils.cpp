#include "city/traffic/TrafficControlUtils.h"

#include "city/core/GeneralSettings.h"
#include "city/core/Groups.h"
#include "city/traffic/Braking.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/obstacles/TrafficLights.h"
#include "city/traffic/route/TrafficNodeChoice.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficTargetAchievedSystem;

void TrafficControlUtils::TakeControl(EntityManager& entities, Entity car) {
    entities.Remove<TrafficDefaultTag>(car);
    entities.Add<TrafficPlayerControlTag>(car);
    entities.Add<TrafficCustomTargetControlTag>(car);
}

void TrafficControlUtils::GiveBack(EntityManager& entities, Entity car) {
    if (!entities.Has<TrafficTag>(car)) return;
    entities.Add<TrafficDefaultTag>(car);
    entities.Remove<TrafficPlayerControlTag>(car);
    entities.Remove<TrafficCustomTargetControlTag>(car);
    entities.Switch<TrafficNextTrafficNodeRequestTag>(car, !entities.Get<TrafficDestinationComponent>(car).NextDestinationNode);
}

std::vector<PathConnectionElement> TrafficControlUtils::GetWaysOn(const EntityManager& entities, Entity car) {
    const auto* to = entities.TryGet<TrafficDestinationComponent>(car);
    if (!to) return {};
    const auto& graph = entities.Single<PathGraph>();
    const TrafficGroupType group = entities.Get<TrafficTypeComponent>(car).TrafficGroup;
    const int own = entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex;
    const int joined = to->PathConnectionType == PathConnectionType::PathPoint && graph.Exist(own)
                           ? graph.GetPathData(own).ConnectedPathIndex
                           : -1;
    std::vector<PathConnectionElement> ways;
    for (const PathConnectionElement& way : entities.TryGet<PathConnectionElement>(to->DestinationNode)) {
        if (way.ConnectedNodeEntity && graph.GetPathData(way.GlobalPathIndex).IsAvailable(group) &&
            (joined == -1 || way.GlobalPathIndex == joined))
            ways.push_back(way);
    }
    return ways;
}

std::optional<PathConnectionElement> TrafficControlUtils::GetDriversWay(const EntityManager& entities, Entity car, double now) {
    const auto* to = entities.TryGet<TrafficDestinationComponent>(car);
    if (!to || to->NextDestinationNode || IsChangingLane(entities, car)) return std::nullopt;
    const Braking braking(entities.Get<TrafficSettingsComponent>(car).BrakePower, /*frame=*/0);
    const float reach = std::max(entities.Single<TrafficApproachConfigReference>().Config->StoppingDistanceToLight,
                                 braking.Horizon(entities.Get<SpeedComponent>(car).Value) +
                                     entities.Single<TrafficDestinationConfigReference>().Config->MinDistanceToNewLight);
    if (to->DistanceToEndOfPath > reach) return std::nullopt;
    // The ways of one lane may have lights of their own.
    const auto isOpen = [&](const PathConnectionElement& way) {
        const Entity light = TrafficLights::FindLight(entities, to->DestinationNode, way.ConnectedNodeEntity);
        const LightState state = TrafficLights::Read(entities, light, now).State;
        return state != LightState::Red && state != LightState::Yellow;
    };
    const PathConnectionElement* way =
        ChooseNextNode(entities, entities.Single<PathGraph>(), to->DestinationNode,
                       {car.Index, static_cast<float>(now), entities.Get<TrafficTypeComponent>(car).TrafficGroup}, isOpen);
    return way ? std::optional(*way) : std::nullopt;
}

bool TrafficControlUtils::TakeWay(EntityManager& entities, Entity car, const PathConnectionElement& way) {
    const auto* to = entities.TryGet<TrafficDestinationComponent>(car);
    if (!to || to->NextDestinationNode) return false;
    TrafficPathEntry::SetNext(entities, car, way.ConnectedNodeEntity, way.GlobalPathIndex);
    return true;
}

// A car that has to wait for a gap brakes straight ahead, and needs the rest of its lane to change over.
static bool CanWaitForGap(const PathGraph& graph, const TrafficChangeLaneConfig& config, const TrafficPathComponent& path,
                          const LocalTransform& at, float toEnd, float stop) {
    constexpr float Aside = 1;  // metres
    if (toEnd < stop + config.MinChangeLaneOffset + config.MaxDistanceToEndOfPath) return false;
    const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(path.CurrentGlobalPathIndex);
    for (size_t i = std::max(path.LocalPathNodeIndex, 1); i < nodes.size(); ++i) {
        const Vec3 from = nodes[i - 1].Position, along = NormalizedSafe(nodes[i].Position - from);
        const Vec3 end = at.Position + at.Forward() * stop - from;
        if (Length(Flat(end - along * Dot(end, along))) > Aside) return false;
        if (Distance(at.Position, nodes[i].Position) > stop) break;
    }
    return true;
}

std::optional<Vec3> TrafficControlUtils::GetLanePoint(const EntityManager& entities, Entity car, int lane) {
    const auto& graph = entities.Single<PathGraph>();
    const auto& config = *entities.Single<TrafficChangeLaneConfigReference>().Config;
    const auto* to = entities.TryGet<TrafficDestinationComponent>(car);
    if (!to || IsChangingLane(entities, car) ||
        !graph.GetPathData(lane).IsAvailable(entities.Get<TrafficTypeComponent>(car).TrafficGroup))
        return std::nullopt;
    const LocalTransform& at = entities.Get<LocalTransform>(car);
    const float speed = entities.Get<SpeedComponent>(car).Value;
    const Braking braking(entities.Get<TrafficSettingsComponent>(car).BrakePower, /*frame=*/0);
    if (!CanWaitForGap(graph, config, entities.Get<TrafficPathComponent>(car), at, to->DistanceToEndOfPath,
                       braking.ShortestStop(speed)))
        return std::nullopt;
    const float laneSpeed = entities.Single<TrafficCommonSettingsConfigBlobReference>().Reference->DefaultLaneSpeed;
    const auto point =
        TrafficChangeLaneUtils::GetTargetLanePositionAndIndex(graph, config, laneSpeed, at.Position, speed, lane);
    return point ? std::optional(point->Position) : std::nullopt;
}

bool TrafficControlUtils::ChangeLane(EntityManager& entities, Entity car, int lane) {
    return GetLanePoint(entities, car, lane) && TrafficChangeLaneUtils::SendOnto(entities, car, lane);
}

bool TrafficControlUtils::IsChangingLane(const EntityManager& entities, Entity car) {
    return entities.Has<TrafficWaitForChangeLaneTag>(car) || entities.IsOn<TrafficChangingLaneEventTag>(car);
}

// Switches the player's car to the way that was chosen for it. Until there is one, the car stands before the line.
struct PlayerTrafficSwitchTargetNodeSystem : System {
    Query<TrafficDestinationComponent, TrafficStateComponent, Touch<TrafficIdleTag>, Touch<TrafficSwitchTargetNodeRequestTag>,
          On<TrafficPlayerControlTag, HasDriverTag>>
        cars_{Required};
    Singleton<PathGraph> graph_;
    Setting<TrafficRoadConfigReference> roadConfig_;
    Setting<TrafficGeneralSettingsReference> features_;

    void OnUpdate() override {
        using namespace TrafficStateExtension;
        EntityManager& entities = Entities();
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, TrafficDestinationComponent& to, TrafficStateComponent& state, Touch<TrafficIdleTag> idle,
                       Touch<TrafficSwitchTargetNodeRequestTag> request) {
            if (HasIdleState(state, TrafficIdleState::WaitForChangeLane)) return request.Switch(false);
            if (!to.NextDestinationNode) {
                const bool isAtLine = request.IsOn() || (to.DestinationNode && to.CurrentNode == to.DestinationNode);
                if (isAtLine) AddIdleState<TrafficNoTargetTag>(commands, car, state, idle, TrafficIdleState::NoTarget);
                return;
            }
            RemoveIdleState<TrafficNoTargetTag>(commands, car, state, idle, TrafficIdleState::NoTarget);
            if (!request.IsOn() || !entities.Has<TrafficNodeSettingsComponent>(to.DestinationNode)) return;
            request.Switch(false);
            to.PreviousNode = to.DestinationNode;
            TrafficPathEntry::DriveOn(entities, commands, {*graph_, *roadConfig_, features_->RailSupport}, car);
        });
    }
};
SYSTEM(PlayerTrafficSwitchTargetNodeSystem).In<TrafficProcessNodeGroup>().After<TrafficTargetAchievedSystem>();

}  // namespace city
