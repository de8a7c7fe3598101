#pragma once

#include "city/core/GeneralSettings.h"
#include "city/core/RuntimeConfig.h"
#include "city/traffic/Configs.h"
#include "engine/base/Curve.h"

namespace city {

// How traffic cars drive. The fields are those of the records.
class TrafficCarSettingsConfig : public SettingsAsset,
                                 public TrafficSettingsConfigBlob,
                                 public TrafficCommonSettingsConfigBlob {
public:
    TrafficCarSettingsConfig() { EntityType = city::EntityType::PureEntitySimplePhysics; }

    float rotationSpeed = 8;                               // less, and long vehicles swing into other lanes
    Curve rotationSpeedCurve = Curve::Linear(0, 2, 1, 2);  // over the share of the greatest speed; at 0 no car ever turns
};

// How many there are.
class TrafficCarSpawnerConfig : public SettingsAsset, public TrafficSpawnerConfigBlob {};

// The traffic settings of a scene.
class TrafficSettings : public RuntimeEntityConfig {
public:
    Ref<TrafficCarSettingsConfig> trafficCarSettingsConfig;
    Ref<TrafficCarSpawnerConfig> trafficCarSpawnerConfig;

    void Construct(GeneralSettingDataSimulation& settings) { generalSettings_ = settings; }

    // While the game runs: another number of cars. Those that are too many may go at once, or stay until they get lost.
    void ChangeDensity(int count, bool destroyOnReduce);
    // All cars go, and others come in their place.
    void ClearCars();

    // The type of traffic cars in a world with these settings, whatever the designers wanted.
    static EntityType EntityTypeInForce(EntityType wanted, const GeneralSettingDataCore& world);

protected:
    void ConvertInternal(EntityManager& entities, Entity entity) override;

private:
    Ref<GeneralSettingDataSimulation> generalSettings_;
};

}  // namespace city
