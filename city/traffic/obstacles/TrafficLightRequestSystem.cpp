#include "city/core/Groups.h"
#include "city/graph/LightTriggers.h"
#include "city/traffic/Components.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficLightStateSystem;

// A red light holds a car before it has reached its node. Where that node's trigger would turn the light green, the car sets
// it off from where it waits.
struct TrafficLightRequestSystem : System {
    Query<On<LightTrigger>, Off<LightTriggerEnabledTag>> idleTriggers_{Required};
    Query<const TrafficDestinationComponent, const TrafficLightDataComponent, On<TrafficIdleTag, HasDriverTag>> waiting_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        waiting_.Each([&](Entity car, const TrafficDestinationComponent& to, const TrafficLightDataComponent& light) {
            const auto* trigger = light.CurrentLightEntity ? entities.TryGet<LightTrigger>(to.CurrentNode) : nullptr;
            if (!trigger || trigger->SourceLightEntity != light.CurrentLightEntity) return;
            if (entities.IsOn<LightTriggerEnabledTag>(to.CurrentNode)) return;
            entities.Switch<LightTriggerEnabledTag>(to.CurrentNode, true);
            entities.Set(to.CurrentNode, LightTriggerBinding{car});
        });
    }
};
SYSTEM(TrafficLightRequestSystem).In<PreEarlyJobGroup>().After<TrafficLightStateSystem>();

}  // namespace city
