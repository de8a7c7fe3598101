/*
 * Marks entities as poolable and handles their end. DestroyEntity destroys nothing itself: it
 * switches on PooledEventTag, and a pool system for the entity's world type does the rest in
 * DestroyGroup. Entities with a lifetime take another path and are destroyed outright through a
 * command buffer.
 */
#include "city/core/EntityPools.h"

#include "city/core/Groups.h"
#include "city/core/entities/PoolSystemBase.h"
#include "engine/scene/ObjectPool.h"

namespace city {

namespace PoolEntityUtils {

// One template keeps the direct and the recorded way alike; with a CommandBuffer the changes wait
// until it is played back.
template <typename Target>
static void AddTo(Target& target, Entity entity, EntityWorldType type) {
    target.Add(entity, WorldEntitySharedType{.EntityWorldType = type});
    target.template Add<PoolableTag>(entity);
    target.template Add<PooledEventTag>(entity);
    // On means that the entity is to go, so the tag has to start switched off.
    target.template Switch<PooledEventTag>(entity, false);
}
void AddPoolComponents(EntityManager& entities, Entity entity, EntityWorldType type) { AddTo(entities, entity, type); }
void AddPoolComponents(CommandBuffer& commands, Entity entity, EntityWorldType type) { AddTo(commands, entity, type); }

// The entity must already have the tag, which AddPoolComponents puts on.
void DestroyEntity(EntityManager& entities, Entity entity) { entities.Switch<PooledEventTag>(entity, true); }
void DestroyEntity(CommandBuffer& commands, Entity entity) { commands.Switch<PooledEventTag>(entity, true); }
void DestroyEntity(EntityManager& entities, std::span<const Entity> targets) {
    for (const Entity target : targets) DestroyEntity(entities, target);
}
void DestroyEntity(CommandBuffer& commands, std::span<const Entity> targets) {
    for (const Entity target : targets) DestroyEntity(commands, target);
}

}  // namespace PoolEntityUtils

struct PoolEntitySystem : PoolSystemBase<EntityWorldType::PureEntity> {};

struct PoolHybridEntitySystem : PoolSystemBase<EntityWorldType::HybridEntity> {
    void Release(SceneObject& object) override { ObjectPoolHelper::ReturnToPool(object); }
};

struct PoolLinkedHybridEntitySystem : PoolSystemBase<EntityWorldType::LinkedHybridEntity> {
    void Release(SceneObject& object) override {
        // The link is ended first, while the object is not yet back in the pool for others to
        // take. Objects without a link are just returned.
        if (auto* linked = object.Get<IHybridLinkEntity>()) linked->Destroy();
        ObjectPoolHelper::ReturnToPool(object);
    }
};

struct LifeTimeEntitySystem : BeginInitSystemBase {
    Query<const LifeTimeComponent> living_{Required};

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        ParallelCommands commands = GetParallelCommandBuffer();
        living_.Parallel([&](Step at, const LifeTimeComponent& life) {
            // Destruction is only recorded here, as the entities are still being walked in
            // parallel. A stamp of 12.5 ends the entity in the first update at 12.5 or later.
            if (now >= life.DestroyTimeStamp) commands.At(at.SortKey).Destroy(at.Self);
        });
    }
};

SYSTEM(PoolEntitySystem).In<DestroyGroup>().First().WithWorld();
SYSTEM(PoolHybridEntitySystem).In<DestroyGroup>().First();
SYSTEM(PoolLinkedHybridEntitySystem).In<DestroyGroup>().First().WithWorld();
SYSTEM(LifeTimeEntitySystem).In<DestroyGroup>().WithWorld();

}  // namespace city
