#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/sound/SoundData.h"
#include "city/vehicles/Configs.h"
#include "engine/base/Flags.h"
#include "engine/scene/SerializableDictionary.h"

namespace city {

using CarSoundDictionary = SerializableDictionary<CarSoundType, Ref<SoundData>>;

// What a model does not share with the others. Overwrite: it takes everything from another model.
enum class SettingsType : int32_t { None = 0, CustomEngine = 1, CustomSound = 2, CustomEngineAndSound = 3, Overwrite = 4 };
FLAGS(SettingsType);

struct VehicleData : BlobEngineSoundData {
    std::string ID;
    city::SettingsType SettingsType = SettingsType::None;
    std::string SourceVehicleID;      // with Overwrite
    CarSoundDictionary CarSoundData;  // a slot without a sound has the shared one
};

// Which models of cars there are, and how they sound. A model's place among all is its number wherever cars are told apart.
class VehicleDataCollection : public SettingsAsset, public BlobEngineSoundData {
public:
    CarSoundDictionary sharedCarSoundData;
    std::string carsIn;                 // a folder of the content, whose cars are models, too
    std::vector<VehicleData> vehicles;  // the others

    std::vector<VehicleData> Models() const;              // all, by number
    int GetCarModelIndexByID(std::string_view id) const;  // -1: there is none
    std::string GetName(int carModelIndex) const;         // its id, for the log
};

// Bakes the collection into CarSharedConfig.
class VehicleDataHolder : public SyncConfigBase {
public:
    Ref<VehicleDataCollection> vehicleDataCollection;
    void Bake(Baker& baker) override;
};

}  // namespace city
