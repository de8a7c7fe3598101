#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "engine/entities/System.h"

namespace city {

// Who looks for a free lane asks for TrafficNodeAvailableTag alone.
struct TrafficNodeAvailableSystem : System {
    Query<const TrafficNodeAvailableComponent, const TrafficNodeCapacityComponent, Touch<TrafficNodeAvailableTag>,
          Changed<TrafficNodeAvailableComponent, TrafficNodeCapacityComponent>>
        nodes_;

    void OnUpdate() override {
        nodes_.Parallel([](const TrafficNodeAvailableComponent& available, const TrafficNodeCapacityComponent& capacity,
                           Touch<TrafficNodeAvailableTag> tag) { tag.Switch(available.IsAvailable && capacity.HasSlots()); });
    }
};
SYSTEM(TrafficNodeAvailableSystem).In<MainThreadEventGroup>().Last().WithWorld();

}  // namespace city
