#include "city/vehicles/VehicleDataCollection.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

template <typename Owner>
void DescribeEngine(FieldList<Owner>& field) {
    using T = BlobEngineSoundData;
    field("minPitch", &T::MinPitch).Range(0, 5).Help("Of the engine at rest");
    field("maxPitch", &T::MaxPitch).Range(0, 5);
    field("maxLoadSpeed", &T::MaxLoadSpeed).Range(0, 100).Unit("m/s").Help("From here on it has its highest pitch");
    field("maxVolumeSpeed", &T::MaxVolumeSpeed).Range(0, 100).Unit("m/s").Help("From here on it has its full volume");
    field("minVolume", &T::MinVolume).Range(0, 1).Help("Of the engine at rest");
}

std::span<const std::string_view> SlotNames() {
    return engine::detail::FieldTypeOf<CarSoundType>().Choices().first(static_cast<size_t>(CarSoundType::ExitCar) + 1);
}

// What the dictionary names takes the place of what is in the set.
CarSoundConfig Overlay(CarSoundConfig set, const CarSoundDictionary& sounds) {
    for (const auto& [slot, sound] : sounds)
        if (const auto at = static_cast<size_t>(slot); sound && at < set.Sounds.size()) set.Sounds[at] = sound->Id;
    return set;
}

CarSoundConfig SharedSounds(const VehicleDataCollection& collection) {
    const CarSoundConfig set = Overlay({std::vector(SlotNames().size(), NoSound)}, collection.sharedCarSoundData);
    for (size_t slot = 0; slot < set.Sounds.size(); ++slot)
        if (set.Sounds[slot] == NoSound) Log::Information("VehicleDataHolderBaker. {0} sound is missing", SlotNames()[slot]);
    return set;
}

template <typename T>
int Append(std::vector<T>& list, std::type_identity_t<T> value) {
    list.push_back(std::move(value));
    return static_cast<int>(list.size()) - 1;
}

CarSharedConfig SharedConfigOf(const VehicleDataCollection& collection) {
    CarSharedConfig config{.SoundConfigs = {SharedSounds(collection)}, .SoundEngineConfigs = {collection}};
    for (const VehicleData& model : collection.vehicles) {
        BlobCarData& data = config.CarDatas.emplace_back();
        if (HasAny(model.SettingsType, SettingsType::Overwrite)) continue;
        if (HasAny(model.SettingsType, SettingsType::CustomSound))
            data.SoundConfigIndex = Append(config.SoundConfigs, Overlay(config.SoundConfigs.front(), model.CarSoundData));
        if (HasAny(model.SettingsType, SettingsType::CustomEngine))
            data.SoundEngineIndex = Append(config.SoundEngineConfigs, model);
    }
    for (size_t i = 0; i < collection.vehicles.size(); ++i) {
        const VehicleData& model = collection.vehicles[i];
        const int source = collection.GetCarModelIndexByID(model.SourceVehicleID);
        if (HasAny(model.SettingsType, SettingsType::Overwrite) && source >= 0) config.CarDatas[i] = config.CarDatas[source];
    }
    return config;
}

}  // namespace

RECORD(VehicleData) {
    field("id", &VehicleData::ID);
    field("settingsType", &VehicleData::SettingsType).Help("Which of the following count, in place of the shared ones");
    field("sourceVehicleID", &VehicleData::SourceVehicleID).Help("With Overwrite: the model that it sounds like");
    DescribeEngine(field);
    field("carSoundData", &VehicleData::CarSoundData);
}
ASSET(VehicleDataCollection) {
    DescribeEngine(field);
    field("sharedCarSoundData", &VehicleDataCollection::sharedCarSoundData);
    field("vehicles", &VehicleDataCollection::vehicles)
        .Help("All models. Add new ones at the end: others are known by their place");
}
COMPONENT(VehicleDataHolder) { field("vehicleDataCollection", &VehicleDataHolder::vehicleDataCollection); }

int VehicleDataCollection::GetCarModelIndexByID(std::string_view id) const {
    const auto found = std::ranges::find(vehicles, id, &VehicleData::ID);
    return found == vehicles.end() ? -1 : static_cast<int>(found - vehicles.begin());
}

std::string_view VehicleDataCollection::GetName(int carModelIndex) const {
    if (carModelIndex < 0 || carModelIndex >= std::ssize(vehicles)) return "NaN";
    return vehicles[carModelIndex].ID;
}

void VehicleDataHolder::Bake(Baker& baker) {
    if (vehicleDataCollection)
        baker.Add(baker.Extra(), CarSharedDataConfigReference{baker.Record(SharedConfigOf(*vehicleDataCollection))});
}

}  // namespace city
