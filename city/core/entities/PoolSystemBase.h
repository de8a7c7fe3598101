#pragma once

#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/SystemBases.h"

namespace city {

// Takes entities of one world type back, whether or not they ever got their scene object.
template <EntityWorldType Type>
struct PoolSystemBase : BeginInitSystemBase {
    Query<On<PoolableTag>, Any<PooledEventTag, CulledEventTag>, Present<WorldEntitySharedType>> retiring_{Required};

    virtual void Release(SceneObject&) {}

    void OnCreate() override { retiring_.Filter(WorldEntitySharedType{.EntityWorldType = Type}); }
    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        for (const Entity entity : retiring_.Snapshot()) {
            const SceneObjectLink* link = Entities().template TryGet<SceneObjectLink>(entity);
            if (link && link->Object) Release(*link->Object);
            commands.Destroy(entity);
        }
    }
};

}  // namespace city
