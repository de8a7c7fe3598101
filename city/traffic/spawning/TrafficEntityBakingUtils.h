#pragma once

#include "city/traffic/Components.h"
#include "engine/entities/EntityManager.h"

// What a traffic car is made of. All of it is on the car's template, so that a car that appears only gets its values.
namespace city::TrafficEntityBakingUtils {

// Makes a car one that drives in traffic, from node to node.
void AddTrafficComponents(EntityManager& entities, Entity car, TrafficGroupType group = TrafficGroupType::Default);
// Fits a template to the traffic settings of the world and to the features that it has. Can be done anew, but
// a body or springs that it took away do not come back.
void Bake(EntityManager& entities, Entity car);

}  // namespace city::TrafficEntityBakingUtils
