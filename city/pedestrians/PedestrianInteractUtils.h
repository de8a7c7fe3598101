#pragma once

#include "city/City.h"
#include "engine/entities/CommandBuffer.h"

#include <span>

// Game code takes a pedestrian over for a while, such as when a player talks to it. It stops where it is, its skin stays, and
// its rig leads it in place of following it; a rig that comes only on request comes now. A seat or a talk waits for its return.
namespace city::PedestrianInteractUtils {

// False when there was nothing to do: it is no pedestrian, or has been taken over or handed back already. These take effect
// when the commands are played ...
bool Activate(CommandBuffer& commands, const EntityManager& entities, Entity pedestrian);
bool Deactivate(CommandBuffer& commands, const EntityManager& entities, Entity pedestrian);
// ... and these, in the default world, at once.
bool Activate(Entity pedestrian);
bool Deactivate(Entity pedestrian);
void Activate(std::span<const Entity> pedestrians);
void Deactivate(std::span<const Entity> pedestrians);

}  // namespace city::PedestrianInteractUtils
