#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"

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

// The child moves along with the parent, starting at its place, and goes with it.
inline void AssignChild(EntityManager& entities, Entity parent, Entity child) {
    Elements<LinkedEntityGroup> group = entities.AddBuffer<LinkedEntityGroup>(parent);
    if (group.empty()) group.Add({.Value = parent});
    group.Add({.Value = child});
    entities.Add(child, Parent{.Value = parent});
    entities.Add(child, LocalTransform());
}

}  // namespace city::EntityExtension
