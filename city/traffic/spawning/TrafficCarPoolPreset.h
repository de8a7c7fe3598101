#pragma once

#include "city/traffic/Components.h"
#include "city/vehicles/VehicleDataCollection.h"
#include "engine/scene/Component.h"

namespace city {

struct CarPrefabPair {
    Ref<SceneObject> EntityPrefab;  // a template with a TrafficCarEntityAuthoring
    float Weight = 1;               // 0 to 1: how often it appears among the others
    Ref<SceneObject> HullPrefab;    // for the hybrid types: the scene object that shows the car, or a HullPattern for it

    std::string_view ID() const;            // of its model; empty without a template of a car
    TrafficGroupType TrafficGroup() const;  // as which it drives
};

// The cars of a city, for one way of moving them.
class TrafficCarPoolPreset : public SettingsAsset {
public:
    EntityType trafficEntityType = EntityType::PureEntitySimplePhysics;
    std::vector<CarPrefabPair> prefabDatas;
    std::string carsIn;                    // a folder of the content, whose cars join the list ...
    Ref<SceneObject> hull;                 // ... with hulls after this pattern, for the hybrid types
    Ref<TrafficCarPoolPreset> sameCarsAs;  // the list of that one takes the place of its own

    std::vector<CarPrefabPair>& Cars();  // complete, with their hulls

    // For tools, which edit its own list.
    CarPrefabPair* GetPairByID(std::string_view id);
    bool HasEntry(std::string_view id) { return GetPairByID(id) != nullptr; }
    void AddEntry(std::string_view id, const CarPrefabPair& pair, bool allowOverride);
    void RemoveEntry(size_t index);
    void ClearNulls(bool showMessage);  // the entries without an EntityPrefab

private:
    bool GiveHull(CarPrefabPair& car) const;  // false, and a line in the log, for a car that can have none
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
