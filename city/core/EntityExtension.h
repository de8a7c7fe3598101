#pragma once

#include "city/City.h"
#include "engine/entities/CommandBuffer.h"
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

// The same when the commands are played. The child may be a stand-in of theirs.
inline void AssignChild(CommandBuffer& commands, std::span<const LinkedEntityGroup> parentGroup, Entity parent, Entity child) {
    if (parentGroup.empty()) commands.Append(parent, LinkedEntityGroup{.Value = parent});
    commands.Append(parent, LinkedEntityGroup{.Value = child});
    commands.Add(child, Parent{.Value = parent});
    commands.Add(child, LocalTransform());
}

}  // namespace city::EntityExtension
