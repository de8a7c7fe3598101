#pragma once

#include "city/traffic/Components.h"
#include "engine/scene/ObjectPool.h"

#include <map>

// The hulls of hybrid cars, in one pool for each model.
namespace city {

class TrafficCarPoolPreset;
class TrafficSettings;
class VehicleDataCollection;

// Those of one preset.
class TrafficCarPoolBase : public Component {
public:
    static constexpr int DefaultPoolSize = 100;

    Ref<TrafficSettings> trafficSettings;
    Ref<VehicleDataCollection> vehicleDataCollection;
    Ref<TrafficCarPoolPreset> trafficCarPoolPreset;

    virtual int PoolSize() const;         // hulls of each model that are made in advance: as many as there are cars
    SceneObject* GetCarGo(int carModel);  // an active hull; null, after a line in the log, for a model that has none

    void OnStart() override { InitPool(); }

protected:
    void InitPool();
    bool HasPools() const { return !carPools_.empty(); }

private:
    std::map<int, Ref<ObjectPool>> carPools_;
};

// Those of the city's traffic. It has pools only for the type of cars in force, if that is a hybrid one. It lies outside the
// SubScene, so it has its own list of the presets.
class TrafficCarPoolGlobal : public TrafficCarPoolBase {
public:
    std::vector<Ref<TrafficCarPoolPreset>> presets;

    TrafficCarPoolPreset* GetPreset(EntityType type) const;
    void SetPreset(TrafficCarPoolPreset& preset);  // in place of the one of its type

    void InitPool(EntityType type);
    int PoolSize() const override { return std::max(TrafficCarPoolBase::PoolSize(), DefaultPoolSize); }
    SceneObject* GetCarGo(EntityType type, int carModel);

    void OnStart() override {}  // the traffic's initializer knows the type
};

// On: the car has not been given its hull yet.
struct CarLoadHullTag : Switchable {
    EntityType TrafficEntityType = EntityType::HybridEntitySimplePhysics;
};

inline bool IsHybrid(EntityType type) {
    return type == EntityType::HybridEntitySimplePhysics || type == EntityType::HybridEntityCustomPhysics ||
           type == EntityType::HybridEntityScenePhysics;
}

}  // namespace city
