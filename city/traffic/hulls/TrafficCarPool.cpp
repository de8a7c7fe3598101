/*
 * Hands out scene objects for cars from pools keyed by model index. The global pool picks the
 * preset of one hybrid type, from which the base builds a pool for each usable model, and later
 * requests pop objects from those. Presets have to be set before InitPool, and InitPool has to run
 * before GetCarGo can return anything.
 */
#include "city/traffic/TrafficCarPool.h"

#include "city/traffic/TrafficSettings.h"
#include "city/traffic/spawning/TrafficCarPoolPreset.h"
#include "city/utility/EnumMembers.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"

namespace city {

COMPONENT(TrafficCarPoolBase) {
    field("trafficSettings", &TrafficCarPoolBase::trafficSettings);
    field("vehicleDataCollection", &TrafficCarPoolBase::vehicleDataCollection);
    field("trafficCarPoolPreset", &TrafficCarPoolBase::trafficCarPoolPreset);
}
COMPONENT(TrafficCarPoolGlobal) {
    field("trafficSettings", &TrafficCarPoolGlobal::trafficSettings);
    field("vehicleDataCollection", &TrafficCarPoolGlobal::vehicleDataCollection);
    field("presets", &TrafficCarPoolGlobal::presets).Help("One for each type of cars");
}

// Each model's pool gets this whole number, not a share of it: with a PreferableCount of 100 and
// three models, InitPool asks for three pools of 100.
int TrafficCarPoolBase::PoolSize() const {
    const bool knowsCount = trafficSettings && trafficSettings->trafficCarSpawnerConfig;
    return knowsCount ? trafficSettings->trafficCarSpawnerConfig->PreferableCount : DefaultPoolSize;
}

// Of two entries for one model the first counts.
void TrafficCarPoolBase::InitPool() {
    // Cleared before the checks, so that a failed start leaves no pools of an earlier preset
    // behind.
    carPools_.clear();
    if (!trafficCarPoolPreset) return Log::Error("{} preset is null.", Name());
    if (!vehicleDataCollection) return Log::Error("{} has no collection of vehicles", Name());
    for (const CarPrefabPair& pair : trafficCarPoolPreset->Cars()) {
        // An empty ID, like one that yields a negative index, is skipped without a message. An
        // entry without a prefab does not claim its model either, so a later entry can still
        // supply it.
        const int model = pair.ID().empty() ? -1 : vehicleDataCollection->GetCarModelIndexByID(pair.ID());
        if (pair.HullPrefab && model >= 0 && !carPools_.contains(model))
            carPools_[model] = PoolManager::Instance().PoolForObject(*pair.HullPrefab, PoolSize());
    }
}

SceneObject* TrafficCarPoolBase::GetCarGo(int carModel) {
    if (!HasPools()) return nullptr;
    // A missing model gets an empty entry on the first request. The error is therefore logged once
    // per model, and later requests quietly return null until InitPool clears the entries.
    const auto [entry, isNew] = carPools_.try_emplace(carModel);
    if (isNew)
        Log::Error("{} pool doesn't have '{}' Model {} model.", Name(), vehicleDataCollection->GetName(carModel), carModel);
    return entry->second ? entry->second->Pop() : nullptr;
}

TrafficCarPoolPreset* TrafficCarPoolGlobal::GetPreset(EntityType type) const {
    for (const Ref<TrafficCarPoolPreset>& preset : presets)
        if (preset && preset->trafficEntityType == type) return preset.Get();
    return nullptr;
}

// The old preset must go first, because GetPreset returns the first match and would go on finding
// it. Pools already built stay as they are until the next InitPool.
void TrafficCarPoolGlobal::SetPreset(TrafficCarPoolPreset& preset) {
    std::erase(presets, GetPreset(preset.trafficEntityType));
    presets.push_back(preset);
}

void TrafficCarPoolGlobal::InitPool(EntityType type) {
    if (!IsHybrid(type)) return;
    trafficCarPoolPreset = GetPreset(type);
    if (trafficCarPoolPreset) TrafficCarPoolBase::InitPool();
    if (!HasPools()) Log::Error("TrafficCarPoolGlobal. Pool {} not assigned", EnumExtension::GetName(type));
}

// Only one type has pools at a time. A request for another gets null, not a hull made for the
// wrong type.
SceneObject* TrafficCarPoolGlobal::GetCarGo(EntityType type, int carModel) {
    const bool hasType = trafficCarPoolPreset && trafficCarPoolPreset->trafficEntityType == type;
    return hasType ? TrafficCarPoolBase::GetCarGo(carModel) : nullptr;
}

}  // namespace city
