#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"
#include "engine/scene/Component.h"
#include "engine/scene/SerializableDictionary.h"

// The cars of traffic as bodies on wheels, without any traffic: for scenes that drive them themselves.
namespace city {

class TrafficCarPoolPreset;
class VehicleDataHolder;

enum class VehicleOwnerType : int32_t { Traffic, Player };

// A car that such a scene may copy. On an entity of its own, one for each car of each preset.
struct PrefabContainer {
    city::Entity Entity;  // the template
    VehicleOwnerType OwnerType = VehicleOwnerType::Traffic;
};

// Brings the sprung cars of its presets into the scene.
class VehicleCollectionBakerRef : public Component {
public:
    Ref<VehicleDataHolder> vehicleDataHolder;  // may be missing: the cars then have no model
    SerializableDictionary<VehicleOwnerType, Ref<TrafficCarPoolPreset>> presets;
    bool hasInput = false;  // the player drives them
    bool cleanSound = true;
    bool addPoolable = true;
};

namespace VehicleComponentCleaner {

// Takes away all by which traffic steers, counts and culls a car. It keeps its body, its wheels, its looks and its driver.
void Clean(EntityManager& entities, Entity car, bool cleanSound);
// The player sits in it, and the engine runs.
void AddInputComponents(EntityManager& entities, Entity car);

}  // namespace VehicleComponentCleaner

}  // namespace city
