#pragma once

#include "city/utility/ObjectPool.h"
#include "city/utility/SingletonSceneComponent.h"

#include <unordered_map>

namespace city {

// Knows the pool of each template, and makes it when it is missing.
class PoolManager : public SingletonSceneComponent<PoolManager> {
public:
    static PoolManager& Instance();

    ObjectPool* FindPool(const SceneObject& prefab) const;
    // A new one may grow, and makes its first copies when it starts: set `preInstantiateCount` right after this call.
    ObjectPool& PoolForObject(SceneObject& prefab);
    // The same for a factory, which also says where idle copies lie.
    ObjectPool& PoolForObject(SceneObject& prefab, int preInstantiateCount, SceneObject* parent = nullptr);
    void RemoveObjectPool(ObjectPool& pool);
    SceneObject& PoolObjectsRoot();  // where copies are parked whose pool has not started

    void OnCreate() override;

private:
    std::unordered_map<int, Ref<ObjectPool>> poolMap_;  // by the template's InstanceId
    Ref<SceneObject> poolObjectsRoot_;
};

}  // namespace city
