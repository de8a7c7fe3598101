#include "city/vehicles/VehicleDataCollection.h"

#include "city/vehicles/CarModel.h"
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
    const std::vector<VehicleData> models = collection.Models();
    for (const VehicleData& model : models) {
        config.Names.push_back(model.ID);
        BlobCarData& data = config.CarDatas.emplace_back();
        if (HasAny(model.SettingsType, SettingsType::Overwrite)) continue;
        if (HasAny(model.SettingsType, SettingsType::CustomSound))
            data.SoundConfigIndex = Append(config.SoundConfigs, Overlay(config.SoundConfigs.front(), model.CarSoundData));
        if (HasAny(model.SettingsType, SettingsType::CustomEngine))
            data.SoundEngineIndex = Append(config.SoundEngineConfigs, model);
    }
    for (size_t i = 0; i < models.size(); ++i) {
        const VehicleData& model = models[i];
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
    field("carsIn", &VehicleDataCollection::carsIn).Help("A folder of the content, whose cars are models, too");
    field("vehicles", &VehicleDataCollection::vehicles)
        .Help("Further models. Others are known by their place, so add at the end");
}
COMPONENT(VehicleDataHolder) { field("vehicleDataCollection", &VehicleDataHolder::vehicleDataCollection); }

std::vector<VehicleData> VehicleDataCollection::Models() const {
    std::vector<VehicleData> models = vehicles;
    for (const CarModel* car : carsIn.empty() ? std::vector<CarModel*>() : CarModel::AllIn(carsIn)) {
        const bool hasPlace = car->number >= 0 && car->number < std::ssize(models);
        const auto added = models.insert(hasPlace ? models.begin() + car->number : models.end(), car->sound);
        added->ID = car->Name();
    }
    return models;
}

int VehicleDataCollection::GetCarModelIndexByID(std::string_view id) const {
    const std::vector<VehicleData> models = Models();
    const auto found = std::ranges::find(models, id, &VehicleData::ID);
    return found == models.end() ? -1 : static_cast<int>(found - models.begin());
}

std::string VehicleDataCollection::GetName(int carModelIndex) const {
    const std::vector<VehicleData> models = Models();
    return carModelIndex >= 0 && carModelIndex < std::ssize(models) ? models[carModelIndex].ID : "NaN";
}

// A copied template brings the name and the number of its model along.
static void CheckCarsIn(std::string_view folder) {
    const std::vector<CarModel*> cars = CarModel::AllIn(folder);
    if (cars.empty()) Log::Error("The collection of vehicles: carsIn \"{}\" is no folder of the content with cars", folder);
    for (const CarModel* car : cars) {
        for (const CarModel* other : cars) {
            if (other == car) break;
            if (car->Name() == other->Name())
                Log::Warning("{}: two cars are called {}. Give the object of one another name", folder, car->Name());
            else if (car->number >= 0 && car->number == other->number) {
                Log::Warning("{}: {} and {} have the same number. Take it out of the newer one", folder, other->Name(),
                             car->Name());
            }
        }
    }
}

void VehicleDataHolder::Bake(Baker& baker) {
    if (!vehicleDataCollection) return;
    if (!vehicleDataCollection->carsIn.empty()) CheckCarsIn(vehicleDataCollection->carsIn);
    baker.Add(baker.Extra(), CarSharedDataConfigReference{baker.Record(SharedConfigOf(*vehicleDataCollection))});
}

}  // namespace city
