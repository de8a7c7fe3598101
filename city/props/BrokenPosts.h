#pragma once

#include "city/City.h"
#include "engine/entities/Transforms.h"

namespace engine {
class EntityManager;
class RigidBody;
}  // namespace engine

// A car meets a post far below its middle, which tips the post onto the bonnet, where it would ride along. So what has been
// knocked over and is that tall breaks off: it falls the way it was pushed, and then touches nothing but the ground.
namespace city::BrokenPosts {

void BreakOff(EntityManager& entities, Entity prop);
void BreakOff(RigidBody& body);
void Mend(RigidBody& body);  // PropsResetSystem does it for entities

}  // namespace city::BrokenPosts
