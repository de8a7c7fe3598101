/*
 * Keeps one pool for each named template and hands out copies by name or by index. GeneratePool
 * fills the table of pools, at once or on the first Get. An index is turned into a name first, so
 * both ways end at the same pool.
 */
#include "city/core/SimpleTypedFactoryBase.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"

namespace city {

COMPONENT(KeyedFactory) {
    field("poolParent", &KeyedFactory::poolParent).Help("Of idle copies; none: the factory's own object");
    field("poolSize", &KeyedFactory::poolSize).Range(0, 1000).Help("Copies of each template that are made in advance");
}
COMPONENT(SimpleCustomTypedFactoryBase) {
    field.Base<KeyedFactory>();
    field("autoGeneratePool", &SimpleCustomTypedFactoryBase::autoGeneratePool)
        .Help("Makes the pools at once, not when it is first asked");
    field("prefabData", &SimpleCustomTypedFactoryBase::prefabData);
}

// Logs and returns null for a missing template, and for one that is the factory's object or lies
// above it, since each copy would hold a factory again.
ObjectPool* KeyedFactory::MakePool(SceneObject* prefab, std::string_view key) {
    const bool holdsItself = prefab && (prefab == &Owner() || Owner().IsBelow(*prefab));
    if (holdsItself) Log::Error("{}: the template {} of its {} holds the factory itself", Name(), key, Type().Name);
    else if (!prefab) Log::Error("{} Entry is null {}", Name(), key);
    if (!prefab || holdsItself) return nullptr;
    return &PoolManager::Instance().PoolForObject(*prefab, poolSize, poolParent ? poolParent.Get() : &Owner());
}

std::string SimpleCustomTypedFactoryBase::GetName(int index) const {
    return index >= 0 && index < prefabData.Count() ? Options()[static_cast<size_t>(index)] : "NaN";
}

void SimpleCustomTypedFactoryBase::OnCreate() {
    if (autoGeneratePool) GeneratePool();
}

void SimpleCustomTypedFactoryBase::GeneratePool() {
    // Pools that exist are kept, so a second call adds only new names. A null pool counts as
    // existing too: its error is logged once, and its template is not tried again.
    for (const auto& [name, prefab] : prefabData)
        if (!pools_.contains(name)) pools_[name] = MakePool(prefab.Get(), name);
}

SceneObject* SimpleCustomTypedFactoryBase::Get(const std::string& name) {
    if (pools_.empty()) GeneratePool();
    const auto found = pools_.find(name);
    // Unknown names and templates that were refused both give null.
    return found != pools_.end() && found->second ? found->second->Pop() : nullptr;
}

SceneObject* SimpleCustomTypedFactoryBase::Get(int index) {
    // The range is checked here so that the "NaN" of GetName is never looked up as a name.
    return index >= 0 && index < prefabData.Count() ? Get(GetName(index)) : nullptr;
}

}  // namespace city
