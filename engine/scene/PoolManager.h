#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/ObjectPool.h"

#include <unordered_map>

namespace engine {

// Knows the pool of each template, and makes it when it is missing.
class PoolManager final : public Component {
public:
    static PoolManager& Instance();  // the scene's own, or a new one

    ObjectPool* FindPool(const SceneObject& prefab) const;
    // A new one may grow, and makes its first copies when it starts: set `preInstantiateCount` right after this call.
    ObjectPool& PoolForObject(SceneObject& prefab);
    // The same for a factory, which also says where idle copies lie.
    ObjectPool& PoolForObject(SceneObject& prefab, int preInstantiateCount, SceneObject* parent = nullptr);
    void RemoveObjectPool(ObjectPool& pool);
    SceneObject& PoolObjectsRoot();  // where copies are parked whose pool has not started

    void OnCreate() override;

private:
    static inline PerPeer<Ref<PoolManager>> instance_;

    std::unordered_map<int, Ref<ObjectPool>> poolMap_;  // by the template's InstanceId
    Ref<SceneObject> poolObjectsRoot_;
};

}  // namespace engine
