/*
 * Turns the traffic lights into the light and idle state of cars that have a driver and aren't
 * changing lanes. Two lights matter: the one ahead is only reported in LightStateOfTargetNode,
 * while the one of the lane that the car has reached decides whether it waits. Cars are handled in
 * parallel, so the job writes only to the car's own components and reads lanes and lights through
 * a const EntityManager.
 */
#include "city/core/Groups.h"
#include "city/traffic/TrafficStateExtension.h"
#include "engine/entities/System.h"

namespace city {

static LightState StateOf(const EntityManager& entities, Entity light) {
    // A light without a handler reads as Uninitialized, which OnUpdate treats like green.
    const LightHandlerComponent* handler = entities.TryGet<LightHandlerComponent>(light);
    return handler ? handler->State : LightState::Uninitialized;
}

static LightState StateAt(const EntityManager& entities, Entity node) {
    const TrafficNodeComponent* lane = entities.TryGet<TrafficNodeComponent>(node);
    return lane ? StateOf(entities, lane->LightEntity) : LightState::Uninitialized;
}

// Some ways on from a lane have a light of their own.
static Entity FindLight(const EntityManager& entities, Entity node, Entity next) {
    // The first way to `next` settles it: a light of its own goes before the lane's. The node must
    // have a TrafficNodeComponent, which knowsWay makes sure of.
    for (const PathConnectionElement& way : entities.TryGet<PathConnectionElement>(node)) {
        if (way.ConnectedNodeEntity != next) continue;
        if (way.CustomLightEntity) return way.CustomLightEntity;
        break;
    }
    return entities.Get<TrafficNodeComponent>(node).LightEntity;
}

// Tells cars what the lights ahead show, and holds them at red.
struct TrafficLightStateSystem : System {
    Query<const TrafficDestinationComponent, TrafficLightDataComponent, TrafficStateComponent, Touch<TrafficIdleTag>,
          On<TrafficTag, HasDriverTag>, NotOn<TrafficChangingLaneEventTag>, Absent<TrafficWagonComponent>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([&entities = std::as_const(Entities())](const TrafficDestinationComponent& to,
                                                               TrafficLightDataComponent& light, TrafficStateComponent& state,
                                                               Touch<TrafficIdleTag> idle) {
            light.LightStateOfTargetNode = StateAt(entities, to.DestinationNode);
            // Looks one lane further only if the lane ahead shows no light and NextShortPath is
            // set. This tests the state of the lane ahead, so it has to come before that is
            // replaced.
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

            const LightState shown = StateOf(entities, light.CurrentLightEntity);
            // Any state but these two holds the car. It is decided anew at each update, so a
            // waiting car is released once its light turns green.
            const bool mayGo = shown == LightState::Green || shown == LightState::Uninitialized;
            state.TrafficState = mayGo ? TrafficState::Default : TrafficState::IsWaitingForGreenLight;
            if (mayGo) TrafficStateExtension::RemoveIdleState(state, idle, TrafficIdleState::IsWaitingForGreenLight);
            else TrafficStateExtension::AddIdleState(state, idle, TrafficIdleState::IsWaitingForGreenLight);
        });
    }
};
SYSTEM(TrafficLightStateSystem).In<PreEarlyJobGroup>();

}  // namespace city
