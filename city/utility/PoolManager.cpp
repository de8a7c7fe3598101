/*
 * Keeps one pool per template, keyed by the template's instance id. Pools placed among the
 * manager's children are registered when it is created, and PoolForObject makes others on demand.
 * Every lookup goes through FindPool, which also checks that the entry still belongs to the
 * template asked for.
 */
#include "city/utility/PoolManager.h"

#include "city/utility/CustomDebug.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(PoolManager) { field.Order(-10000); }

PoolManager& PoolManager::Instance() {
    // Asking for the instance creates a manager in the current stage when there is none;
    // InstanceIfExist is the way to ask without that.
    if (PoolManager* manager = InstanceIfExist()) return *manager;
    return Stage::Current().Create("PoolManager").Add<PoolManager>();
}

void PoolManager::OnCreate() {
    SingletonSceneComponent::OnCreate();
    for (ObjectPool* pool : Owner().GetAllInChildren<ObjectPool>()) {
        if (!pool->prefab) CustomDebug::LogError("Missing prefab in pool : {}", pool->Name());
        else if (FindPool(*pool->prefab)) CustomDebug::LogError("Duplicate : {}", pool->prefab->Name());
        else poolMap_[pool->prefab->InstanceId()] = pool;
    }
}

ObjectPool* PoolManager::FindPool(const SceneObject& prefab) const {
    const auto found = poolMap_.find(prefab.InstanceId());
    // The id may have belonged to another template, which is gone.
    const bool fits = found != poolMap_.end() && found->second && found->second->prefab == &prefab;
    return fits ? found->second.Get() : nullptr;
}

ObjectPool& PoolManager::PoolForObject(SceneObject& prefab) {
    if (ObjectPool* pool = FindPool(prefab)) return *pool;
    SceneObject& home = GetStage().Create(prefab.Name() + "Pool");
    home.SetParent(&Owner());
    auto& pool = home.Add<ObjectPool>();
    pool.prefab = prefab;
    pool.autoExtend = true;
    // Assignment replaces a stale entry under a reused id, which an insertion would leave in
    // place.
    poolMap_[prefab.InstanceId()] = pool;
    return pool;
}

ObjectPool& PoolManager::PoolForObject(SceneObject& prefab, int preInstantiateCount, SceneObject* parent) {
    ObjectPool& pool = PoolForObject(prefab);
    // This also overwrites the count of a pool that already existed, while its parent stays unless
    // one is given.
    pool.preInstantiateCount = preInstantiateCount;
    if (parent) pool.Parent = parent;
    return pool;
}

void PoolManager::RemoveObjectPool(ObjectPool& pool) {
    // Searches by pool rather than by template id, so it does not need the pool's prefab.
    std::erase_if(poolMap_, [&](const auto& entry) { return entry.second == &pool; });
}

SceneObject& PoolManager::PoolObjectsRoot() {
    if (!poolObjectsRoot_) poolObjectsRoot_ = GetStage().Create("PoolObjectsRoot");
    return *poolObjectsRoot_;
}

}  // namespace city
