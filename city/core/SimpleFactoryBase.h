#pragma once

#include "city/City.h"
#include "engine/scene/ObjectPool.h"

namespace city {

// What all factories of one template have, whatever they hand out.
class PooledFactory : public Component {
public:
    Ref<SceneObject> parent;  // of idle copies; none: the factory's own object
    int poolSize = 0;         // copies that are made in advance
    bool autoPopulate = true;

    void Populate();
    void OnCreate() override;

protected:
    virtual SceneObject* PrefabObject() const = 0;
    SceneObject* Pop();

private:
    Ref<ObjectPool> objectPool_;
};

// Hands out the T of pooled copies of one template. A copy is given back with ObjectPoolHelper::ReturnToPool.
//
//     class BulletFactory : public SimpleFactoryBase<Bullet> {};
//     COMPONENT(BulletFactory) {
//         field.Base<PooledFactory>();
//         field("prefab", &BulletFactory::prefab);
//     }
template <typename T>
class SimpleFactoryBase : public PooledFactory {
public:
    Ref<T> prefab;

    // Makes the pool when it is first asked. Null, after a line in the log, without a template.
    T* Get() {
        SceneObject* copy = Pop();
        return copy ? copy->Get<T>() : nullptr;
    }

private:
    SceneObject* PrefabObject() const final { return prefab ? &prefab->Owner() : nullptr; }
};

}  // namespace city
