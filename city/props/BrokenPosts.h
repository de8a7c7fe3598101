#pragma once

#include "city/City.h"
#include "engine/entities/Transforms.h"

namespace engine {
class EntityManager;
class RigidBody;
}  // namespace engine

// What a car would carry along once it has knocked it over breaks off: it falls the way it was pushed, and then touches nothing
// but the ground. See PostFall.
namespace city::BrokenPosts {

void BreakOff(EntityManager& entities, Entity prop);
void BreakOff(const EntityManager& entities, Entity prop, RigidBody& body);
void Mend(RigidBody& body);  // PropsResetSystem does it for entities

}  // namespace city::BrokenPosts
