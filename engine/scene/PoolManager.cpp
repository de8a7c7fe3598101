/*
 * Maps templates to their pools by InstanceId. OnCreate registers the pools that already lie below
 * the manager; PoolForObject looks a pool up with FindPool and builds one when there is none.
 */
#include "engine/scene/PoolManager.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(PoolManager) { field.Order(-10000); }

PoolManager& PoolManager::Instance() {
    if (!*instance_) *instance_ = Stage::Current().Create("PoolManager").Add<PoolManager>();
    return **instance_;
}

void PoolManager::OnCreate() {
    // A manager that is already alive keeps its role.
    if (!*instance_) *instance_ = this;
    for (ObjectPool* pool : Owner().GetAllInChildren<ObjectPool>()) {
        if (!pool->prefab) Log::Warning("The pool {} has no prefab, and stays empty", pool->Name());
        else if (FindPool(*pool->prefab))
            Log::Warning("The pool {} is for {}, which has one already", pool->Name(), pool->prefab->Name());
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
    // Assignment, not insertion: an entry left by a destroyed template or pool with this id is
    // replaced.
    poolMap_[prefab.InstanceId()] = pool;
    return pool;
}

ObjectPool& PoolManager::PoolForObject(SceneObject& prefab, int preInstantiateCount, SceneObject* parent) {
    ObjectPool& pool = PoolForObject(prefab);
    // Just the pool's OnStart reads the count, so a pool that has started makes no further copies
    // for it. A new parent applies to copies pushed from then on.
    pool.preInstantiateCount = preInstantiateCount;
    if (parent) pool.Parent = parent;
    return pool;
}

void PoolManager::RemoveObjectPool(ObjectPool& pool) {
    // The pool itself lives on with its copies; the next PoolForObject for its template makes
    // another.
    std::erase_if(poolMap_, [&](const auto& entry) { return entry.second == &pool; });
}

SceneObject& PoolManager::PoolObjectsRoot() {
    if (!poolObjectsRoot_) poolObjectsRoot_ = GetStage().Create("PoolObjectsRoot");
    return *poolObjectsRoot_;
}

}  // namespace engine
