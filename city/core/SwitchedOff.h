#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"

namespace city {

// For templates: what is there to be switched on later.
template <typename... Tags>
void AddSwitchedOff(EntityManager& entities, Entity entity) {
    ((entities.Add<Tags>(entity), entities.Switch<Tags>(entity, false)), ...);
}

}  // namespace city
