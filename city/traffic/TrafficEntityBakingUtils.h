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

// Whether cars find those on foot, which need not be pedestrians: wherever people are filed by place, unless casts find them.
bool LooksForPeople(const EntityManager& entities);

// Lets it be dented, burn and explode, as the settings allow.
void FitDamage(EntityManager& entities, Entity car);

// These log what would keep casts from finding anything: a car's collider that they pass through, and the world's settings.
void CheckForPhysicsLayer(const EntityManager& entities, Entity car, std::string_view source, std::string_view description);
void SayWhatDoesNotFit(const EntityManager& entities);

}  // namespace city::TrafficEntityBakingUtils
