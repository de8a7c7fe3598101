#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/traffic/CustomTrafficCars.h"
#include "city/transport/Configs.h"

// What makes a car a bus, a tram or a wagon that carries people.
namespace city {

struct TrafficPublicVehicleSettings {
    Vec2 minMaxIdleTime{5, 10};   // seconds for which the doors are open
    float idleTimeAfterStop = 1;  // ... and before they open
    Int2 minMaxPedestrianExitCount{1, 15};
    Vec2 enterExitDelayDuration{0.7f, 1.2f};

    void AddTo(EntityManager& entities, Entity vehicle) const;
};

// On a template, beside a CarCapacityAuthoring.
class TrafficPublicEntityAuthoring : public Component, public TrafficPublicVehicleSettings, public ICustomTrafficCar {
public:
    bool predefinedRoad = false;  // it appears only on a line, never in ordinary traffic

    bool CustomHandling() const override { return predefinedRoad; }
};

// On a scene object with a HybridEntityRuntimeAuthoring, a TrafficCarRuntimeAuthoring and a CarCapacityRuntimeAuthoring.
class TrafficPublicRuntimeEntityAuthoring : public Component,
                                            public TrafficPublicVehicleSettings,
                                            public IRuntimeEntityComponentSetProvider,
                                            public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject&, Entity entity) override { AddTo(entities, entity); }
};

class TrafficPublicSpawnerSettingsAuthoring
    : public RecordConfig<TrafficPublicSpawnerSettingsReference, TrafficPublicSpawnerSettings> {};

}  // namespace city
