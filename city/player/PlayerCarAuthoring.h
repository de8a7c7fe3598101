#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/vehicles/CarEntityAuthoringBase.h"
#include "city/vehicles/VehicleDataCollection.h"

namespace city {

class CitySettingsInitializer;
class TrafficCarPoolPreset;

// Makes its object a car of the player.
class PlayerCarEntityAuthoring : public CarEntityAuthoringBase {
public:
    PlayerCarEntityAuthoring() {
        carType = CarType::Player;
        factionType = FactionType::Player;
    }
    void Bake(Baker& baker) override;
};

// A player's car whose physics runs on its hull.
class PlayerCarHybridSceneAuthoring : public PlayerCarEntityAuthoring {
public:
    PlayerCarHybridSceneAuthoring() { hybridScene = true; }
};

// Lets the player drive its car from the start, as in a scene for tests.
class PlayerCarInputAuthoring : public Component {};

// Brings the cars of the player's pool into the scene, as templates.
class PlayerCarPrefabAuthoring : public SyncConfigBase {
public:
    Ref<CitySettingsInitializer> citySettingsInitializer;
    Ref<VehicleDataHolder> vehicleDataHolder;
    Ref<TrafficCarPoolPreset> playerCarPoolPreset;

    bool HasPlayer() const;
    void Sync() override;  // takes the preset of the scene's PlayerCarPool
    void Bake(Baker& baker) override;
};

}  // namespace city
