#pragma once

#include "city/City.h"
#include "engine/entities/Transforms.h"

namespace engine {
class EntityManager;
class RigidBody;
}  // namespace engine

// A car would carry along what it has knocked over: a post on its bonnet, a bench or a bin before its bumper. So that breaks
// off: it falls the way it was pushed, and then touches nothing but the ground. See PostFall.
namespace city::BrokenPosts {

void BreakOff(EntityManager& entities, Entity prop);
void BreakOff(RigidBody& body);
void Stand(RigidBody& body);  // new, or put back. PropsResetSystem does it for entities

}  // namespace city::BrokenPosts
