#pragma once

#include "city/core/EntityWorldService.h"
#include "city/core/HybridEntity.h"
#include "city/core/RuntimeEntityAuthoring.h"
#include "engine/scene/Assets.h"

namespace engine {
class Animator;
}

// Entities that belong to a scene object: it has one for as long as it is on.
namespace city {

// One feature of such an entity. It is an IRuntimeEntityComponentSetProvider, an IRuntimeInitEntity, or both.
class HybridComponentBase : public SettingsAsset {
public:
    std::vector<Ref<HybridComponentBase>> RequiredComponents, UsedBy;  // notes for designers
};

// The animator of the entity's scene object.
struct AnimatorLink : Unhashed {
    Ref<engine::Animator> Animator;
};

class AnimatorHybridComponent : public HybridComponentBase,
                                public IRuntimeEntityComponentSetProvider,
                                public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override { return ComponentSet::Of<AnimatorLink>(); }
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

class CopyTransformFromSceneObjectHybridComponent : public HybridComponentBase,
                                                    public IRuntimeEntityComponentSetProvider,
                                                    public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// When its entity is pooled or culled, the object returns to its pool.
class HybridEntityRuntimeAuthoring : public RuntimeEntityAuthoringBase,
                                     public IRuntimeEntityComponentSetProvider,
                                     public IRuntimeInitEntity,
                                     public IHybridEntityRef {
public:
    bool customDispose = false;
    std::vector<Ref<HybridComponentBase>> hybridComponents;

    // It counts from the next entity on: see ReinitEntity.
    template <typename T>
    T& AddHybridComponent() {
        T& description = Assets::Create<T>(std::string(TypeName<T>));
        hybridComponents.push_back(&description);
        return description;
    }

    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;

    // None while the object is off: an entity that was made then would outlast its world.
    Entity RelatedEntity() override { return HasEntity() || Owner().IsActiveInHierarchy() ? GetEntity() : Entity(); }
    bool HasEntity() const override { return RuntimeEntityAuthoringBase::HasEntity(); }
    void DestroyEntity() override { RuntimeEntityAuthoringBase::DestroyEntity(); }

    void OnEnable() override;
    void OnDisable() override;

protected:
    ComponentSet GetCustomTypeList() const override;
    std::vector<IRuntimeInitEntity*> GetInitializers() const override;
    void PostEntityInit(Entity entity) override { OnEntityInitialized(entity); }
};

// Knows the objects that have such an entity. Those that outlive their world get an entity in the next one.
class RuntimeHybridEntityService : public SingletonSceneComponent<RuntimeHybridEntityService> {
public:
    Ref<EntityWorldService> entityWorldService;  // none: that of the scene, if it has one
    // The entity of an object with `customDispose` was taken back. What becomes of the object is up to the listener.
    Event<HybridEntityRuntimeAuthoring&> OnDisposeRequested;

    void RegisterEntity(HybridEntityRuntimeAuthoring& hybridEntity);
    bool UnregisterEntity(HybridEntityRuntimeAuthoring& hybridEntity);  // false when it was not known
    void DestroyEntity(HybridEntityRuntimeAuthoring& hybridEntity);     // disposes of the object
    void DestroyEntities();                                             // of all objects, which stay

    void OnStart() override;
    void OnFrame() override;

private:
    struct Member {
        Ref<HybridEntityRuntimeAuthoring> Object;
        std::optional<uint32_t> World;  // the number of the one in which it got its entity
    };
    std::vector<Member> members_;
};

}  // namespace city
