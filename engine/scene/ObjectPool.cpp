/*
 * Parks inactive copies of a template on a stack and hands them out again. Clone gets one from the
 * template's pool through Pop, and ReturnToPool leads back to Push. PoolableObjectInfo ties both
 * ends: poolReference says where a copy goes back to, inPool whether it is parked.
 */
#include "engine/scene/ObjectPool.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"
#include "engine/scene/Stage.h"

#include <algorithm>
#include <stdexcept>

namespace engine {

COMPONENT(ObjectPool) {
    field("prefab", &ObjectPool::prefab);
    field("Parent", &ObjectPool::Parent);
    field("preInstantiateCount", &ObjectPool::preInstantiateCount).Range(0, 10000);
    field("autoExtend", &ObjectPool::autoExtend).Help("Makes a new copy when none is left");
}
COMPONENT(PoolableObjectInfo) {}

void ObjectPool::Push(SceneObject& copy) {
    auto* info = copy.Get<PoolableObjectInfo>();
    if (!info) {
        Log::Error("{}: {} was not made by a pool and cannot go into one", Name(), copy.Name());
        return;
    }
    // Set before the callbacks run, so that one of them calling ReturnToPool again has no effect.
    info->inPool = true;
    stack_.push_back(copy);
    // Callbacks come while the copy is still active and in its place, since the search below it
    // covers active objects.
    for (IPoolCallback* callback : copy.GetAllInChildren<IPoolCallback>()) callback->OnReturnToPool();
    for (IPoolCallback* callback : copy.GetAll<IPoolCallback>()) callback->OnPush();
    copy.SetPosition(GO_POOL_POSITION);
    SceneObject* parent = Parent ? Parent.Get() : &PoolManager::Instance().PoolObjectsRoot();
    if (copy.Parent() != parent) copy.SetParent(parent);
    copy.SetActive(false);
}

SceneObject* ObjectPool::Pop(const std::function<void(SceneObject&)>& preAction) {
    SceneObject* copy = nullptr;
    // With A, B and a destroyed C on the stack, C reads as null and is dropped, and B is returned.
    while (!copy && !stack_.empty()) {  // parked copies may have been destroyed by others
        copy = stack_.back().Get();
        stack_.pop_back();
    }
    if (!copy) {
        if (!autoExtend) return nullptr;
        copy = &CreateNewObject();
    }
    copy->SetActive(true);
    copy->Get<PoolableObjectInfo>()->inPool = false;
    if (preAction) preAction(*copy);
    for (IPoolCallback* callback : copy->GetAllInChildren<IPoolCallback>()) callback->OnCreateFromPool();
    for (IPoolCallback* callback : copy->GetAll<IPoolCallback>()) callback->OnPop();
    return copy;
}

// Destroyed copies stay on the stack until Pop meets them, so the size of the stack may be larger
// than this.
int ObjectPool::GetObjectsCount() const {
    return static_cast<int>(std::count_if(stack_.begin(), stack_.end(), [](const auto& copy) { return bool(copy); }));
}

SceneObject& ObjectPool::CreateNewObject() {
    if (!prefab) throw std::runtime_error("Missing prefab in pool : " + Name());
    SceneObject& copy = GetStage().Copy(*prefab);
    auto* info = copy.Get<PoolableObjectInfo>();
    if (!info) info = &copy.Add<PoolableObjectInfo>();
    info->poolReference = this;
    return copy;
}

void ObjectPool::OnStart() {
    // Comes before the loop, or the first copies would be parked under the manager's root. They go
    // through Push, so they get OnReturnToPool and OnPush without having been popped.
    if (!Parent) Parent = Owner();
    for (int i = 0; i < preInstantiateCount; ++i) Push(CreateNewObject());
}

void PoolableObjectInfo::ReturnToPool() {
    if (poolReference && !inPool) poolReference->Push(Owner());
}

ObjectPool& PoolableObjectInfo::GetPool() {
    if (!poolReference) poolReference = PoolManager::Instance().PoolForObject(Owner());
    return *poolReference;
}

void ObjectPoolHelper::ReturnToPool(SceneObject& target) {
    if (auto* info = target.Get<PoolableObjectInfo>()) info->ReturnToPool();
    else Destroy(&target);
}

SceneObject& ObjectPoolHelper::Clone(SceneObject& prefab, bool autocreatepool,
                                     const std::function<void(SceneObject&)>& preAction) {
    if (Stage& stage = Stage::Current(); stage.IsPlaying()) {
        ObjectPool* pool = nullptr;
        if (auto* info = prefab.Get<PoolableObjectInfo>()) pool = &info->GetPool();
        else if (autocreatepool) pool = &PoolManager::Instance().PoolForObject(prefab);
        // An empty pool that may not grow gives null, and the plain copy below takes over.
        if (SceneObject* copy = pool ? pool->Pop(preAction) : nullptr) return *copy;
    }
    return Stage::Current().Copy(prefab);
}

}  // namespace engine
