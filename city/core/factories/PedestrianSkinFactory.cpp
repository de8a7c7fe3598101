/*
 * Hands out pedestrian skins from pools, by index or by name. InitPool makes one pool for each
 * dictionary entry and in the same order, so an index means the same skin in the data and in the
 * pools. Spawning fills the pools first if nobody has done so.
 */
#include "city/core/PedestrianSkinFactory.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"

namespace city {

using PedestrianData = PedestrianSkinFactoryData::PedestrianData;

RECORD(PedestrianData) {
    field("Skin", &PedestrianData::Skin);
    field("Ragdoll", &PedestrianData::Ragdoll);
}
ASSET(PedestrianSkinFactoryData) {
    field("ragdollPrefabDataDictionary", &PedestrianSkinFactoryData::ragdollPrefabDataDictionary);
}
COMPONENT(PedestrianSkinFactory) { field("pedestrianSkinFactoryData", &PedestrianSkinFactory::pedestrianSkinFactoryData); }

// Counts down through the dictionary: index 2 passes two entries and returns the third. A negative
// index or one past the end gives null.
const PedestrianData* PedestrianSkinFactoryData::GetEntry(int skinIndex) const {
    for (const auto& [name, entry] : ragdollPrefabDataDictionary)
        if (skinIndex-- == 0) return &entry;
    return nullptr;
}

// Compares the object itself, not its contents, and returns the name of the first entry that uses
// it.
std::optional<std::string> PedestrianSkinFactoryData::HasDuplicateSkin(const SceneObject& skin) const {
    for (const auto& [name, entry] : ragdollPrefabDataDictionary)
        if (entry.Skin == &skin) return name;
    return std::nullopt;
}

void PedestrianSkinFactory::InitPool(int poolSize) {
    if (!pedestrianSkinFactoryData) return;
    pools_.clear();
    for (const auto& [name, entry] : pedestrianSkinFactoryData->ragdollPrefabDataDictionary) {
        if (!entry.Skin) Log::Error("Skin Prefab '{}' is null", name);
        // An entry without a skin still takes its place, with a null pool. Skipping it would shift
        // the index of every skin after it.
        pools_.push_back({name, entry.Skin ? &PoolManager::Instance().PoolForObject(*entry.Skin, poolSize) : nullptr});
    }
}

SceneObject* PedestrianSkinFactory::SpawnSkin(int skinIndex) {
    if (pools_.empty()) InitPool(0);
    if (skinIndex < 0 || skinIndex >= std::ssize(pools_)) return nullptr;
    ObjectPool* pool = pools_[static_cast<size_t>(skinIndex)].Pool.Get();
    return pool ? pool->Pop() : nullptr;
}

SceneObject* PedestrianSkinFactory::SpawnSkin(const std::string& skinName) {
    // Must come before the search. In an empty list the search would give index 0, and the call
    // below would then fill the pools and spawn the first skin whatever the name. An unknown name
    // gives the number of pools, which is out of range, and so null.
    if (pools_.empty()) InitPool(0);
    return SpawnSkin(static_cast<int>(std::ranges::find(pools_, skinName, &NamedPool::Name) - pools_.begin()));
}

const PedestrianData* PedestrianSkinFactory::GetEntry(int skinIndex) const {
    return pedestrianSkinFactoryData ? pedestrianSkinFactoryData->GetEntry(skinIndex) : nullptr;
}

// Sorted by skin index; a skin without a ragdoll leaves a null in its place.
std::vector<PedestrianRagdoll*> PedestrianSkinFactory::GetPrefabs() const {
    std::vector<PedestrianRagdoll*> prefabs;
    for (int skin = 0; skin < SkinCount(); ++skin) prefabs.push_back(GetEntry(skin)->Ragdoll.Get());
    return prefabs;
}

int PedestrianSkinFactory::SkinCount() const {
    return pedestrianSkinFactoryData ? pedestrianSkinFactoryData->ragdollPrefabDataDictionary.Count() : 0;
}

}  // namespace city
