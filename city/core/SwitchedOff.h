#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"

namespace city {

// For templates: what is there to be switched on later.
template <typename... Tags>
void AddSwitchedOff(EntityManager& entities, Entity entity) {
    static const ComponentSet tags = ComponentSet::Of<Tags...>();
    entities.Add(entity, tags);
    (entities.Switch<Tags>(entity, false), ...);
}

}  // namespace city
