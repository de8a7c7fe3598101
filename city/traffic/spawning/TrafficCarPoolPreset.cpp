#include "city/traffic/spawning/TrafficCarPoolPreset.h"

#include "city/traffic/spawning/TrafficCarEntityAuthoring.h"
#include "city/utility/EnumMembers.h"
#include "city/vehicles/CarEntityAuthoringBase.h"
#include "city/vehicles/CarModel.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"

namespace city {

RECORD(CarPrefabPair) {
    field("EntityPrefab", &CarPrefabPair::EntityPrefab);
    field("HullPrefab", &CarPrefabPair::HullPrefab).Help("For the hybrid types: the scene object that shows the car");
    field("Weight", &CarPrefabPair::Weight).Range(0, 1).Help("How often it appears among the others");
}
ASSET(TrafficCarPoolPreset) {
    field("trafficEntityType", &TrafficCarPoolPreset::trafficEntityType);
    field("prefabDatas", &TrafficCarPoolPreset::prefabDatas);
    field("carsIn", &TrafficCarPoolPreset::carsIn).Help("A folder of the content, whose cars join the list");
    field("hull", &TrafficCarPoolPreset::hull).Help("For the hybrid types: the pattern of their hulls");
    field("sameCarsAs", &TrafficCarPoolPreset::sameCarsAs).Help("The list of that preset takes the place of its own");
}
COMPONENT(TrafficEntityPoolBakerRef) {
    field("vehicleDataCollection", &TrafficEntityPoolBakerRef::vehicleDataCollection);
    field("presets", &TrafficEntityPoolBakerRef::presets);
}

std::string_view CarPrefabPair::ID() const {
    const auto* car = EntityPrefab ? EntityPrefab->Get<CarEntityAuthoringBase>() : nullptr;
    return car ? car->ID() : std::string_view();
}

TrafficGroupType CarPrefabPair::TrafficGroup() const {
    const auto* car = EntityPrefab ? EntityPrefab->Get<TrafficCarEntityAuthoring>() : nullptr;
    return car ? car->trafficGroup : TrafficGroupType::Default;
}

// An unfinished car stays out, and the others drive.
bool TrafficCarPoolPreset::GiveHull(CarPrefabPair& car) const {
    if (!car.EntityPrefab || !car.HullPrefab || !car.HullPrefab->Get<HullPattern>()) return true;
    const std::string_view missing = MissingForHull(*car.HullPrefab, *car.EntityPrefab);
    if (missing.empty()) car.HullPrefab = MakeHull(*car.HullPrefab, *car.EntityPrefab);
    else {
        Log::Warning("{}: {} stays out of cities with cars of the type {}, because it has no {}", Name(),
                     car.EntityPrefab->Name(), EnumExtension::GetName(trafficEntityType), missing);
    }
    return missing.empty();
}

std::vector<CarPrefabPair>& TrafficCarPoolPreset::Cars() {
    if (sameCarsAs) return sameCarsAs->Cars();
    if (const std::string folder = std::exchange(carsIn, {}); !folder.empty()) {
        const std::vector<CarModel*> cars = CarModel::AllIn(folder);
        if (cars.empty()) Log::Error("{}: carsIn \"{}\" is no folder of the content with cars", Name(), folder);
        for (CarModel* car : cars) {
            const std::string_view missing = !car->Owner().GetInChildren<MeshRenderer>()   ? "MeshRenderer"
                                             : !car->Owner().Get<CarEntityAuthoringBase>() ? "TrafficCarEntityAuthoring"
                                                                                           : "";
            if (missing.empty()) AddEntry(car->Name(), {car->Owner(), car->weight, hull}, /*allowOverride=*/false);
            else if (!hull)
                Log::Warning("{}: {}/{} has no {}, and stays out of all cities", Name(), folder, car->Name(), missing);
        }
    }
    std::erase_if(prefabDatas, [&](CarPrefabPair& car) { return !GiveHull(car); });
    return prefabDatas;
}

CarPrefabPair* TrafficCarPoolPreset::GetPairByID(std::string_view id) {
    const auto found = std::ranges::find(prefabDatas, id, &CarPrefabPair::ID);
    return id.empty() || found == prefabDatas.end() ? nullptr : &*found;
}

void TrafficCarPoolPreset::AddEntry(std::string_view id, const CarPrefabPair& pair, bool allowOverride) {
    if (id.empty()) return;
    CarPrefabPair* present = GetPairByID(id);
    if (!present) prefabDatas.push_back(pair);
    else if (allowOverride) *present = pair;
}

void TrafficCarPoolPreset::RemoveEntry(size_t index) {
    if (index < prefabDatas.size()) prefabDatas.erase(prefabDatas.begin() + static_cast<std::ptrdiff_t>(index));
}

void TrafficCarPoolPreset::ClearNulls(bool showMessage) {
    const size_t cleared = std::erase_if(prefabDatas, [](const CarPrefabPair& pair) { return !pair.EntityPrefab; });
    if (showMessage) Log::Information("Cleared {} null vehicles", cleared);
}

BAKER(TrafficEntityPoolBakerRef) {
    if (!authoring.vehicleDataCollection) {
        Log::Error("TrafficEntityPoolBaker. {} has no collection of vehicles", authoring.Name());
        return;
    }
    const std::string& folder = authoring.vehicleDataCollection->carsIn;
    const bool isFolderWrong = !folder.empty() && CarModel::AllIn(folder).empty();  // VehicleDataHolder says so, once
    for (const auto& preset : authoring.presets) {
        if (!preset) {
            Log::Error("TrafficEntityPoolBaker. {} lists a preset that does not exist", authoring.Name());
            continue;
        }
        const std::vector<CarPrefabPair>& cars = preset->Cars();
        for (size_t i = 0; i < cars.size(); ++i) {
            const CarPrefabPair& pair = cars[i];
            const auto* car = pair.EntityPrefab ? pair.EntityPrefab->Get<CarEntityAuthoringBase>() : nullptr;
            if (!car) {
                Log::Error("TrafficEntityPoolBaker. Preset '{}', entry {} has no template of a car", preset->Name(), i);
                continue;
            }
            const int model = authoring.vehicleDataCollection->GetCarModelIndexByID(car->ID());
            if (model < 0 && !isFolderWrong) {
                Log::Error("TrafficEntityPoolBaker. Preset '{}', car '{}': its model '{}' is not in the collection of vehicles",
                           preset->Name(), pair.EntityPrefab->Name(), car->ID());
            }
            if (model < 0) continue;
            const Entity prefab = baker.Of(pair.EntityPrefab);
            baker.Add(prefab, CarModelComponent{model});
            baker.Add(baker.Extra(), TrafficPrefabData{prefab, preset->trafficEntityType, pair.Weight});
        }
    }
}

}  // namespace city
