#include "city/core/Groups.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficStateExtension.h"
#include "engine/entities/System.h"

namespace city {

static LightState StateOf(const EntityManager& entities, Entity light) {
    const LightHandlerComponent* handler = entities.TryGet<LightHandlerComponent>(light);
    return handler ? handler->State : LightState::Uninitialized;
}

static LightState StateAt(const EntityManager& entities, Entity node) {
    const TrafficNodeComponent* lane = entities.TryGet<TrafficNodeComponent>(node);
    return lane ? StateOf(entities, lane->LightEntity) : LightState::Uninitialized;
}

// Some ways on from a lane have a light of their own.
static Entity FindLight(const EntityManager& entities, Entity node, Entity next) {
    for (const PathConnectionElement& way : entities.TryGet<PathConnectionElement>(node)) {
        if (way.ConnectedNodeEntity != next) continue;
        if (way.CustomLightEntity) return way.CustomLightEntity;
        break;
    }
    return entities.Get<TrafficNodeComponent>(node).LightEntity;
}

// Yellow is for those who are so near that they would stop on the line. They must have passed it before red.
static bool MayPass(const LightHandlerComponent& light, double now, float distance, float speed) {
    if (light.State != LightState::Yellow) return light.State == LightState::Green || light.State == LightState::Uninitialized;
    constexpr float secondsToStart = 1;
    return distance < (static_cast<float>(light.NextSwitchTime - now) - secondsToStart) * speed;
}

// Tells cars what the lights ahead show, and holds them at red.
struct TrafficLightStateSystem : System {
    Query<const TrafficDestinationComponent, const TrafficObstacleComponent, TrafficLightDataComponent, TrafficStateComponent,
          Touch<TrafficIdleTag>, On<TrafficTag, HasDriverTag>, NotOn<TrafficChangingLaneEventTag>,
          Absent<TrafficWagonComponent>>
        cars_{Required};
    Setting<TrafficApproachConfigReference> config_;

    void OnUpdate() override {
        const EntityManager& entities = Entities();
        const double now = Time().Elapsed;
        const float speed = config_->OnComingToRedLightSpeed;
        cars_.Parallel([&](const TrafficDestinationComponent& to, const TrafficObstacleComponent& obstacle,
                           TrafficLightDataComponent& light, TrafficStateComponent& state, Touch<TrafficIdleTag> idle) {
            const bool isPassing = state.TrafficLightCarState == TrafficLightCarState::InRangeAndInitialized &&
                                   state.TrafficState == TrafficState::Default && !obstacle.ObstacleEntity;
            light.LightStateOfTargetNode = StateAt(entities, to.DestinationNode);
            light.NextNodeState = light.LightStateOfTargetNode == LightState::Uninitialized && to.NextShortPath &&
                                  StateAt(entities, to.NextDestinationNode) != LightState::Uninitialized;
            if (light.NextNodeState) light.LightStateOfTargetNode = StateAt(entities, to.NextDestinationNode);

            // Who is past the line clears the crossing, whatever the light shows by now.
            const bool isNear = to.CurrentNode && to.CurrentNode == to.DestinationNode;
            const bool knowsWay = entities.Has<TrafficNodeComponent>(to.CurrentNode) &&
                                  entities.Has<TrafficNodeComponent>(to.NextDestinationNode);
            light.CurrentLightEntity =
                isNear && knowsWay ? FindLight(entities, to.CurrentNode, to.NextDestinationNode) : Entity();
            if (!isNear) state.TrafficLightCarState = TrafficLightCarState::FarFromLight;
            else if (!knowsWay) state.TrafficLightCarState = TrafficLightCarState::InRange;
            else state.TrafficLightCarState = TrafficLightCarState::InRangeAndInitialized;

            const auto* handler = entities.TryGet<LightHandlerComponent>(light.CurrentLightEntity);
            const bool mayGo = !handler || ((isPassing || handler->State != LightState::Yellow) &&
                                            MayPass(*handler, now, to.DistanceToEndOfPath, speed));
            state.TrafficState = mayGo ? TrafficState::Default : TrafficState::IsWaitingForGreenLight;
            if (mayGo) TrafficStateExtension::RemoveIdleState(state, idle, TrafficIdleState::IsWaitingForGreenLight);
            else TrafficStateExtension::AddIdleState(state, idle, TrafficIdleState::IsWaitingForGreenLight);
        });
    }
};
SYSTEM(TrafficLightStateSystem).In<PreEarlyJobGroup>();

}  // namespace city
