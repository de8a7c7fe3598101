#pragma once

#include "city/graph/Components.h"
#include "engine/entities/Query.h"

namespace city {

// All lights show this from then on.
inline void HoldAllLights(EntityManager& entities, LightState state) {
    for (const Entity light : Query<On<LightHandlerComponent>>(entities).Snapshot()) {
        entities.Add<LightHandlerOverrideStateTag>(light);
        entities.Switch<LightHandlerInitTag>(light, false);
        entities.Edit<LightHandlerComponent>(light).State = state;
    }
}

}  // namespace city
