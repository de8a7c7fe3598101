#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/utility/SingletonSceneComponent.h"
#include "engine/entities/Transforms.h"

#include <memory>
#include <unordered_map>

// Lets a scene object outside the SubScene refer to a baked entity by the unique id of the road object that it was made from,
// and hear when that entity comes and goes.
namespace city {

struct EntityBindingConfig {
    bool IsAvailable = false;
};
struct EntityBindingConfigReference {
    RecordRef<EntityBindingConfig> Config;
};

// A baker gives it to an entity that can be bound. With binding on, it becomes the two below.
struct EntityIDBakingData : BuildTime {
    int Value = 0;
};
struct EntityID {
    int Value = 0;
};
struct EntityIDInitTag : Switchable {};  // on: not registered yet
// Keeps the id until the service has heard that the entity is gone.
struct EntityBindingCleanup : CleanUp {
    int Value = 0;
};

class EntityBindingConfigAuthoring : public SyncConfigBase {
public:
    bool bindingAvailable = false;

    void Bake(Baker& baker) override;
};

class EntityWeakRef;

struct IEntityListener {
    virtual void OnInitialized(EntityWeakRef& reference) = 0;  // also when a newer entity takes the id
    virtual void OnUnload(EntityWeakRef& reference) = 0;

protected:
    ~IEntityListener() = default;
};

// A field of the component that wants the entity, which calls SubscribeBinding when it starts. A copy has only the id; a
// reference that is destroyed is forgotten by the service.
class EntityWeakRef {
public:
    int Id = 0;  // 0: none

    EntityWeakRef(int id = 0) : Id(id) {}
    EntityWeakRef(const EntityWeakRef& other) : Id(other.Id) {}
    EntityWeakRef& operator=(const EntityWeakRef& other);
    friend bool operator==(const EntityWeakRef& a, const EntityWeakRef& b) { return a.Id == b.Id; }

    engine::Entity Entity() const { return entity_; }
    int EntityIndex() const { return entity_.Index; }
    bool IsInitialized() const { return static_cast<bool>(entity_); }
    std::optional<LocalTransform> GetTransform() const;  // in the default world
    std::optional<LocalTransform> GetTransform(const EntityManager& entities) const;
    Vec3 GetPosition() const { return GetTransform().value_or(LocalTransform()).Position; }

    void Subscribe(IEntityListener& listener);  // it is told at once if the reference is bound
    void Unsubscribe(IEntityListener& listener);
    void SubscribeBinding();
    void SubscribeBinding(IEntityListener& listener);
    void UnsubscribeBinding();  // it lets go of its entity, too, without telling anybody
    void UnsubscribeBinding(IEntityListener& listener);

    void SetEntity(engine::Entity entity);
    void UnloadEntity();

private:
    friend class EntityBindingService;
    void Tell(void (IEntityListener::*news)(EntityWeakRef&));

    engine::Entity entity_;
    std::vector<IEntityListener*> listeners_;
    std::shared_ptr<EntityWeakRef*> subscription_;  // the service holds it weakly
};

class EntityBindingService : public SingletonSceneComponent<EntityBindingService> {
public:
    Ref<EntityBindingConfigAuthoring> bindingConfig;  // none: the first in the loaded scenes

    void Subscribe(EntityWeakRef& reference);
    void Unsubscribe(EntityWeakRef& reference);
    bool RegisterEntity(Entity entity, int id);  // of the default world; false for id 0
    void UnregisterEntity(int id);
    Entity EntityOf(int id) const;

    void OnFrame() override { ReleaseOldWorld(); }

private:
    void ReleaseOldWorld();
    void ForReferences(int id, const std::function<void(EntityWeakRef&)>& visit);

    std::unordered_map<int, std::vector<std::weak_ptr<EntityWeakRef*>>> listeners_;
    std::unordered_map<int, Entity> entityBindingData_;
    std::optional<uint32_t> world_;  // the number of the one that the entities belong to
};

}  // namespace city
