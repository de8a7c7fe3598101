#pragma once

#include "city/graph/Components.h"
#include "engine/entities/EntityManager.h"

#include <span>

namespace city {

// On the handlers of arrow lights, where lights are scene objects: their lamps have no yellow either, as those for people.
struct ArrowLightTag {};

}  // namespace city

// All light cycles count from time 0 of the world. So handlers with cycles of the same length keep in step, whenever each of
// them was loaded.
namespace city::LightCycle {

using Steps = std::span<const LightHandlerStateElement>;

double Duration(Steps cycle);
// Puts the handler where its cycle is now. False when the cycle has no duration: then it keeps its state.
bool Join(LightHandlerComponent& handler, Steps cycle, double now);
// Goes on to the next state if the current one is over. At most one state each time, so that nobody misses one.
bool Advance(LightHandlerComponent& handler, Steps cycle, double now);
// Whether people no longer set out to cross. Short states leave them their first half.
bool IsEnding(const LightHandlerComponent& handler, Steps cycle, double now);
// What people see: their green ends earlier than that of the cars. Uninitialized: there is no light.
LightState StateForPeople(const EntityManager& entities, Entity light);

}  // namespace city::LightCycle
