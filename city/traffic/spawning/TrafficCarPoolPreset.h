#pragma once

#include "city/traffic/Components.h"
#include "city/vehicles/VehicleDataCollection.h"
#include "engine/scene/Component.h"

namespace city {

struct CarPrefabPair {
    Ref<SceneObject> EntityPrefab;  // a template with a TrafficCarEntityAuthoring
    float Weight = 1;               // 0 to 1: how often it appears among the others
};

// The cars of a city, for one way of moving them.
class TrafficCarPoolPreset : public SettingsAsset {
public:
    EntityType trafficEntityType = EntityType::PureEntitySimplePhysics;
    std::vector<CarPrefabPair> prefabDatas;
    Ref<TrafficCarPoolPreset> sameCarsAs;  // the list of that one takes the place of its own
};

// Brings the cars of its presets into the scene, as templates.
class TrafficEntityPoolBakerRef : public Component {
public:
    Ref<VehicleDataCollection> vehicleDataCollection;
    std::vector<Ref<TrafficCarPoolPreset>> presets;  // one for each type
};

// A car that may appear. On an entity of its own, for each car of each preset.
struct TrafficPrefabData {
    Entity PrefabEntity;  // its template
    EntityType TrafficEntityType{};
    float Weight = 0;
};

}  // namespace city
