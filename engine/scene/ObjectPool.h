#pragma once

#include "engine/scene/SceneObject.h"

#include <functional>
#include <vector>

namespace engine {

class ObjectPool;

// For components that want to know when their object is taken from a pool and given back.
class IPoolCallback {
public:
    virtual ~IPoolCallback() = default;
    // On the object and everything active below it ...
    virtual void OnCreateFromPool() {}
    virtual void OnReturnToPool() {}
    // ... and after that on the object itself.
    virtual void OnPop() {}
    virtual void OnPush() {}
};

// Inactive copies of one template, ready to be used again. Get one from `PoolManager::PoolForObject`.
class ObjectPool : public Component {
public:
    // Far from everything that could notice parked copies.
    static constexpr Vec3 GO_POOL_POSITION{0, 0, -1000};

    Ref<SceneObject> prefab;
    Ref<SceneObject> Parent;  // of parked copies; none: the pool's own object, once it has started
    int preInstantiateCount = 0;
    bool autoExtend = false;

    void Push(SceneObject& copy);
    // The copy parked last, active again, still where it was parked: place it in `preAction`, which runs before its
    // callbacks. Null when none is left and the pool may not grow.
    SceneObject* Pop(const std::function<void(SceneObject&)>& preAction = {});
    int GetObjectsCount() const;
    // Throws when the template is gone.
    SceneObject& CreateNewObject();

    void OnStart() override;

private:
    std::vector<Ref<SceneObject>> stack_;
};

// On every copy that a pool made.
class PoolableObjectInfo : public Component {
public:
    Ref<ObjectPool> poolReference;
    bool inPool = false;

    void ReturnToPool();    // does nothing the second time
    ObjectPool& GetPool();  // without one, the object becomes the template of its own
};

namespace ObjectPoolHelper {

// Objects that no pool made are destroyed at the end of the frame.
void ReturnToPool(SceneObject& target);
// From the template's pool, if it has one or may get one; else a plain copy, for which `preAction` is not called.
SceneObject& Clone(SceneObject& prefab, bool autocreatepool = false, const std::function<void(SceneObject&)>& preAction = {});

}  // namespace ObjectPoolHelper

}  // namespace engine
