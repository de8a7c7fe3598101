#include "city/core/GeneralSettings.h"
#include "city/core/Groups.h"
#include "city/graph/RouteComponents.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficEnteringLinkedNodeEventSystem;
struct TrafficStandstillSystem;
struct TrafficTargetAchievedSystem;

namespace {

// From the element that a vehicle drives to, to the one after it.
struct Leg {
    const FixedRouteNodeElement& From;
    const FixedRouteNodeElement& To;
    int ToIndex;
};

// None at the end of the route.
std::optional<Leg> NextLeg(const EntityManager& entities, const TrafficFixedRouteComponent& place) {
    const std::span<const FixedRouteNodeElement> route = entities.TryGet<FixedRouteNodeElement>(place.RouteEntity);
    const auto from = static_cast<size_t>(place.RouteNodeIndex);
    if (from >= route.size() || (from + 1 == route.size() && !place.LoopPath)) return std::nullopt;
    const size_t to = (from + 1) % route.size();
    if (!entities.Single<PathGraph>().Exist(route[from].PathKey)) return std::nullopt;
    return Leg{route[from], route[to], static_cast<int>(to)};
}

// None while it is not loaded. A lane that was loaded after the route was written is found by the path that leads to it.
Entity EndOf(const EntityManager& entities, const Leg& leg) {
    if (entities.Has<TrafficNodeSettingsComponent>(leg.To.TrafficNodeEntity)) return leg.To.TrafficNodeEntity;
    const RuntimePathDataRef& lanes = entities.Single<RuntimePathDataRef>();
    const bool changesLane = leg.From.IsChangeLaneNode == 1 || leg.To.IsChangeLaneNode == 1;
    return changesLane ? lanes.TryToGetSourceNode(leg.To.PathKey) : lanes.TryToGetConnectedNode(leg.From.PathKey);
}

// The vehicle drives only as far as the point where its next lane change begins. That borrows the node at the end of its path.
void HeadForLaneChange(EntityManager& entities, Entity car, const Vec3& point) {
    entities.Edit<TrafficDestinationComponent>(car).Destination = point;
    entities.Switch<TrafficEnteringTriggerNodeTag>(car, false);
}

// It is back at its route now, if the one that has ended was a diversion.
void EndDiversion(const EntityManager& entities, CommandBuffer& commands, Entity car, TrafficFixedRouteComponent& place) {
    const auto* diversion = entities.TryGet<const TrafficDiversionComponent>(car);
    if (!diversion || !place.HasEnded()) return;
    place = diversion->Route;
    commands.Remove<TrafficDiversionComponent>(car);
    commands.Remove<FixedRouteNodeElement>(car);
}

}  // namespace

void TrafficPathEntry::PlanByRoute(EntityManager& entities, Entity car) {
    const std::optional<Leg> leg = NextLeg(entities, entities.Get<TrafficFixedRouteComponent>(car));
    TrafficDestinationComponent& to = entities.Edit<TrafficDestinationComponent>(car);
    to.NextDestinationNode = leg ? EndOf(entities, *leg) : Entity();
    to.NextGlobalPathIndex = to.NextChangeLanePathIndex = -1;
    entities.Switch<TrafficNextTrafficNodeRequestTag>(car, leg && !to.NextDestinationNode);
    if (to.NextDestinationNode) SetNext(entities, car, to.NextDestinationNode, leg->From.PathKey);
}

// Does for vehicles on a fixed route what choosing the next path and switching to it do for all others.
struct TrafficFixedRouteSwitchTargetNodeSystem : System {
    Query<TrafficFixedRouteComponent, TrafficStateComponent, Touch<TrafficIdleTag>, On<TrafficFixedRouteTag>,
          Any<TrafficSwitchTargetNodeRequestTag, TrafficNextTrafficNodeRequestTag>, Absent<TrafficNoTargetTag>>
        vehicles_{Required};
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    Setting<TrafficRoadConfigReference> roadConfig_;
    Setting<TrafficGeneralSettingsReference> features_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        vehicles_.Each([&](Entity car, TrafficFixedRouteComponent& place, TrafficStateComponent& state,
                           Touch<TrafficIdleTag> idle) {
            TrafficPathEntry::PlanByRoute(entities, car);
            const auto& to = entities.Get<TrafficDestinationComponent>(car);
            const bool hasArrived = entities.IsOn<TrafficSwitchTargetNodeRequestTag>(car);
            // Where the road ahead is not loaded it waits before the line, like any car.
            const bool isAtLine = to.CurrentNode == to.DestinationNode && !place.HasEnded();
            if (!to.NextDestinationNode && (hasArrived || isAtLine))
                TrafficStateExtension::AddIdleState<TrafficNoTargetTag>(commands, car, state, idle, TrafficIdleState::NoTarget);
            if (!to.NextDestinationNode || !hasArrived) return;

            const Leg leg = *NextLeg(entities, place);
            EnterLeg(commands, car, leg);
            if (leg.From.IsChangeLaneNode == 1) {
                TrafficStateExtension::AddIdleState<TrafficWaitForChangeLaneTag>(commands, car, state, idle,
                                                                                 TrafficIdleState::WaitForChangeLane);
            }
            place.RouteNodeIndex = leg.ToIndex;
            EndDiversion(entities, commands, car, place);
            TrafficPathEntry::PlanByRoute(entities, car);
        });
    }

    void EnterLeg(CommandBuffer& commands, Entity car, const Leg& leg) const {
        EntityManager& entities = Entities();
        TrafficDestinationComponent& to = entities.Edit<TrafficDestinationComponent>(car);
        entities.Switch<TrafficSwitchTargetNodeRequestTag>(car, false);
        to.PreviousNode = to.CurrentNode = to.DestinationNode;
        if (leg.From.IsChangeLaneNode == 1) return AskForLaneChange(commands, car, leg, to);

        TrafficPathEntry::DriveOn(entities, commands, {*graph_, *roadConfig_, features_->RailSupport}, car);
        if (leg.To.IsChangeLaneNode == 1) HeadForLaneChange(entities, car, leg.To.Position);
    }

    // The vehicle stays on its path while it waits for a gap.
    void AskForLaneChange(CommandBuffer& commands, Entity car, const Leg& leg, TrafficDestinationComponent& to) const {
        constexpr int GivesWayToAll = -5;
        commands.Add(car, TrafficChangeLaneRequestedPositionComponent{
                              .Destination = leg.To.Position,
                              .TargetPathKey = leg.To.PathKey,
                              .TargetPathNodeIndex = std::max(leg.To.CustomLocalTargetWaypointIndex, 1),
                              .TargetSourceLaneEntity = to.NextDestinationNode});
        to.DestinationNode = pathNodes_->TryToGetConnectedNode(leg.From.PathKey);
        to.Destination = graph_->GetEndPosition(leg.From.PathKey);
        TrafficPathComponent& path = Entities().Edit<TrafficPathComponent>(car);
        path.PreviousDestination = Zero;
        path.LocalPathNodeIndex = std::max(path.LocalPathNodeIndex, 1);
        path.DestinationWayPoint = graph_->GetPathNodeData(leg.From.PathKey, path.LocalPathNodeIndex).Position;
        path.Priority = GivesWayToAll;
        Entities().Edit<SpeedComponent>(car).LaneLimit = leg.From.CustomSpeedLimit;
    }
};
SYSTEM(TrafficFixedRouteSwitchTargetNodeSystem)
    .In<TrafficProcessNodeGroup>()
    .After<TrafficTargetAchievedSystem, TrafficEnteringLinkedNodeEventSystem>();

// Puts a vehicle that has changed lanes onto its new path. The route element at which it joined the path lies behind it then.
struct TrafficFixedRouteChangeLaneReachedSystem : System {
    Query<TrafficFixedRouteComponent, TrafficChangeLaneComponent, TrafficDestinationComponent, TrafficPathComponent,
          TrafficTargetDirectionComponent, SpeedComponent, const LocalTransform,
          On<TrafficFixedRouteTag, TrafficChangingLaneEventTag>, Absent<TrafficWayRoundComponent>>
        vehicles_{Required};
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    Setting<TrafficRoadConfigReference> roadConfig_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        vehicles_.Each([&](Entity car, TrafficFixedRouteComponent& place, TrafficChangeLaneComponent& change,
                           TrafficDestinationComponent& to, TrafficPathComponent& path,
                           TrafficTargetDirectionComponent& direction, SpeedComponent& speed, const LocalTransform& at) {
            if (!change.ReachedTarget) return;
            TrafficChangeLaneUtils::Finish(*graph_, *pathNodes_, at, to, path, change, direction, speed);
            entities.Switch<TrafficChangingLaneEventTag>(car, false);
            place.RouteNodeIndex = (place.RouteNodeIndex + 1) % std::max(place.RouteLength, 1);
            EndDiversion(entities, Commands(CommandPoint::BeginSimulation), car, place);
            TrafficPathEntry::PlanByRoute(entities, car);
            const std::optional<Leg> next = NextLeg(entities, place);
            if (next && next->From.IsChangeLaneNode == 1) HeadForLaneChange(entities, car, next->From.Position);
            else TrafficPathEntry::AskForPlace(entities, *roadConfig_, car);
        });
    }
};
SYSTEM(TrafficFixedRouteChangeLaneReachedSystem).In<EarlyJobGroup>().After<TrafficStandstillSystem>();

}  // namespace city
