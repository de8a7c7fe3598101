#pragma once

#include "city/City.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/scene/SceneObject.h"

#include <span>

// Code that is done with an entity of the city does not destroy it, but asks for it to be taken back. The pool systems do that
// at the start of the next frame; a scene object that the entity carried returns to its pool.
namespace city {

enum class EntityWorldType : int32_t {
    PureEntity,           // no scene object
    HybridEntity,         // carries one from a pool
    LinkedHybridEntity,   // whose object holds further ones, as a train holds wagons
    HybridRuntimeEntity,  // made by a scene object while the game runs
};
struct WorldEntitySharedType : Shared {
    city::EntityWorldType EntityWorldType = city::EntityWorldType::PureEntity;
    friend bool operator==(const WorldEntitySharedType&, const WorldEntitySharedType&) = default;
};

// Takes part. Nothing here touches an entity without it.
struct PoolableTag {};
// On: take it back. Being culled does the same.
struct PooledEventTag : Switchable {};

// The scene object that an entity carries.
struct SceneObjectLink : Unhashed {
    Ref<SceneObject> Object;
};

// On the object of a linked hybrid entity: lets go of what is linked to it, just before it returns to its pool.
class IHybridLinkEntity {
public:
    virtual ~IHybridLinkEntity() = default;
    virtual void Destroy() = 0;
};

namespace PoolEntityUtils {

void AddPoolComponents(EntityManager& entities, Entity entity, EntityWorldType type = EntityWorldType::PureEntity);
void AddPoolComponents(CommandBuffer& commands, Entity entity, EntityWorldType type = EntityWorldType::PureEntity);

// These only ask, each by switching PooledEventTag on.
void DestroyEntity(EntityManager& entities, Entity entity);
void DestroyEntity(EntityManager& entities, std::span<const Entity> targets);
void DestroyEntity(CommandBuffer& commands, Entity entity);
void DestroyEntity(CommandBuffer& commands, std::span<const Entity> targets);

}  // namespace PoolEntityUtils

// Gone at this time of the world, without any ceremony.
struct LifeTimeComponent {
    float DestroyTimeStamp = 0;
};

}  // namespace city
