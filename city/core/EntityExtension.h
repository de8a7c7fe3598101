#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"

namespace city::EntityExtension {

// At once. Adding what is there and removing what is not changes nothing.
template <typename T>
void TryToAddComponent(EntityManager& entities, Entity entity) {
    entities.Add<T>(entity);
}
template <typename T>
void TryToRemoveComponent(EntityManager& entities, Entity entity) {
    entities.Remove<T>(entity);
}

}  // namespace city::EntityExtension
