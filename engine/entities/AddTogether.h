#pragma once

#include "engine/entities/EntityManager.h"

namespace engine {

// Adds several components at once: the entity moves to another table one time, not once for each of them.
void AddTogether(EntityManager& entities, Entity entity, const ComponentSet& set);

// The same with their values, which replace those that are there.
template <typename... Ts>
void AddTogether(EntityManager& entities, Entity entity, const Ts&... values) {
    static_assert(((KindOf<Ts> != ComponentKind::Buffer) && ...), "add the buffer, then its elements");
    static const ComponentSet set = ComponentSet::Of<Ts...>();
    AddTogether(entities, entity, set);
    (entities.Set(entity, TypeOf<Ts>(), &values), ...);
}

}  // namespace engine
