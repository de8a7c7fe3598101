#pragma once

#include "city/core/CullComponents.h"
#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "engine/scene/Event.h"

// Scene objects that belong to an entity: somebody takes one from a pool, and binds it. It never makes an entity itself; for
// that, see HybridEntityRuntimeAuthoring.h.
namespace city {

// On a template whose copies are linked hybrid entities: their objects hold further ones, as a train holds wagons.
struct HybridLinkedEntityTag {};

// On any scene object that is tied to an entity.
struct IHybridEntityRef {
    Event<Entity> OnEntityInitialized;

    virtual Entity RelatedEntity() = 0;
    virtual bool HasEntity() const = 0;
    virtual void DestroyEntity() = 0;  // ends the binding, and gives the entity up

protected:
    ~IHybridEntityRef() = default;
};

Entity EntityOf(const SceneObject& object);  // null: it has none, or its entity has gone

// A part of a scene object that is switched together with the others of its kind.
struct IHybridComponent {
    virtual bool IsHybridEnabled() const = 0;
    virtual void SetHybridEnabled(bool enabled) = 0;

protected:
    ~IHybridComponent() = default;
};

class HybridComponentRootBehaviour : public Component {
public:
    void SwitchComponentState(bool isEnabled);  // of each IHybridComponent on the object
    void DisableComponents() { SwitchComponentState(false); }
};

// Follows the cull state of its entity, and gives the entity up when it is switched off.
class HybridEntityAdapter : public Component, public IHybridEntityRef {
public:
    static constexpr float UpdateFrequency = 0.2f;  // seconds that a state lasts at least, unless the entity comes into view

    bool HasCulling = true;  // Initialize takes the entity's cull state at once
    Event<city::CullState> OnCullStateChanged;

    virtual void Initialize(Entity entity);
    // True when the state is another one, and was taken.
    virtual bool CheckCullState(city::CullState newCullState);
    bool CheckCullState();  // with that of the entity
    city::CullState CullState() const { return cullState_; }

    Entity RelatedEntity() override { return entity_; }
    bool HasEntity() const override;
    void DestroyEntity() override;          // asks the pools to take it back
    virtual void DestroyEntityImmediate();  // an entity that the pools don't know is only let go

    void OnDisable() override;

private:
    Entity entity_;
    city::CullState cullState_ = city::CullState::Uninitialized;
    double lastUpdateTime_ = 0;
};

// With it, HybridEntityAdapterSyncSystem tells the adapter of the entity's cull state.
struct HybridEntityAdapterLink : Unhashed {
    Ref<HybridEntityAdapter> Adapter;
};

struct INpcEntity : IHybridEntityRef {
    Event<INpcEntity&> OnDisableCallback;

protected:
    ~INpcEntity() = default;
};

struct INpcHitReaction {
    Event<> OnDeathEffectFinished;

    virtual void HandleHitReaction(const Vec3& point, const Vec3& forceDirection) = 0;
    virtual void ActivateDeathEffect(const Vec3& forceDirection) = 0;

protected:
    ~INpcHitReaction() = default;
};

// Shows a person. Unlike an adapter, it leaves its entity alone when it is switched off.
class NpcHybridEntityRef : public Component, public INpcEntity {
public:
    virtual void Initialize(Entity entity, EntityManager& entities);

    Entity RelatedEntity() override { return relatedEntity_; }
    bool HasEntity() const override;
    void DestroyEntity() override;  // asks the pools to take it back

    void OnDisable() override;

private:
    EntityManager* Entities() const;  // null while it is not bound, and once the world is gone

    Entity relatedEntity_;
    EntityManager* entities_ = nullptr;
    std::optional<uint32_t> defaultWorld_;  // its number, if `entities_` are the default world's
};

}  // namespace city
