/*
 * Hands out copies of one template from a pool. The pool is made on creation if autoPopulate is
 * set and the template is there, otherwise by the first Pop.
 */
#include "city/core/SimpleFactoryBase.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"

namespace city {

COMPONENT(PooledFactory) {
    field("parent", &PooledFactory::parent).Help("Of idle copies; none: the factory's own object");
    field("poolSize", &PooledFactory::poolSize).Range(0, 10000).Help("Copies that are made in advance");
    field("autoPopulate", &PooledFactory::autoPopulate).Help("Makes the pool at once, not when it is first asked");
}

// A factory that code has just added does not have its template yet.
void PooledFactory::OnCreate() {
    if (autoPopulate && PrefabObject()) Populate();
}

void PooledFactory::Populate() {
    SceneObject* pattern = PrefabObject();
    if (!pattern) return Log::Error("{}: its {} has no template. Give it a prefab.", Name(), Type().Name);
    // A template that is the factory's object, or lies above it, would put a factory into every
    // copy.
    if (pattern == &Owner() || Owner().IsBelow(*pattern))
        return Log::Error("{}: the template of its {} holds the factory itself", Name(), Type().Name);
    objectPool_ = PoolManager::Instance().PoolForObject(*pattern, poolSize, parent ? parent.Get() : &Owner());
}

// While there is no pool, each call tries again, so a template that is set later still works.
// Until then the result is null.
SceneObject* PooledFactory::Pop() {
    if (!objectPool_) Populate();
    return objectPool_ ? objectPool_->Pop() : nullptr;
}

}  // namespace city
