/*
 * Gives scene objects an entity at run time and takes both back together.
 * HybridEntityRuntimeAuthoring gathers component sets and initializers from itself and its
 * hybridComponents, and registers with RuntimeHybridEntityService when enabled. The service notes
 * the world each object was registered in, and has the entity made anew when the default world is
 * another one. On the way back, the pool system resets the entity and passes the object to the
 * service, which returns it to its pool or leaves that to the listeners of OnDisposeRequested.
 */
#include "city/core/HybridEntityRuntimeAuthoring.h"

#include "city/core/CopyTransform.h"
#include "city/core/Groups.h"
#include "city/core/entities/PoolSystemBase.h"
#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ObjectPool.h"

namespace city {

ASSET(HybridComponentBase) {
    field("RequiredComponents", &HybridComponentBase::RequiredComponents);
    field("UsedBy", &HybridComponentBase::UsedBy);
}
ASSET(AnimatorHybridComponent) { field.Base<HybridComponentBase>(); }
ASSET(CopyTransformFromSceneObjectHybridComponent) { field.Base<HybridComponentBase>(); }

COMPONENT(HybridEntityRuntimeAuthoring) {
    field.Base<RuntimeEntityAuthoringBase>();
    field("customDispose", &HybridEntityRuntimeAuthoring::customDispose)
        .Help(
            "If toggled dispose custom logic should be provided by user. Subscribe to 'OnDisposeRequested' event in "
            "RuntimeHybridEntityService");
    field("hybridComponents", &HybridEntityRuntimeAuthoring::hybridComponents);
}
COMPONENT(RuntimeHybridEntityService) {
    field.Order(-10000);
    field("entityWorldService", &RuntimeHybridEntityService::entityWorldService);
}

// The link is added even if no Animator was found, and then holds null, so whoever reads it has to
// test it.
void AnimatorHybridComponent::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    auto* animator = root.Get<Animator>();
    if (!animator) Log::Error("{}: its AnimatorHybridComponent finds no Animator. Add one to the object.", root.Name());
    entities.Add(entity, AnimatorLink{.Animator = animator});
}

ComponentSet CopyTransformFromSceneObjectHybridComponent::GetComponentSet() const {
    return ComponentSet::Of<CopyTransformFromSceneObject>();
}

// The component itself comes with GetComponentSet; this step ties the entity to the object it
// follows.
void CopyTransformFromSceneObjectHybridComponent::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    AttachAtObject(entities, entity, root);
}

ComponentSet HybridEntityRuntimeAuthoring::GetComponentSet() const {
    return ComponentSet::Of<WorldEntitySharedType, PooledEventTag, PoolableTag>();
}

// Fills in what GetComponentSet announced. The type HybridRuntimeEntity is the one
// PoolCustomHybridEntitySystem is declared for, and the SceneObjectLink leads from the entity back
// to its object.
void HybridEntityRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    PoolEntityUtils::AddPoolComponents(entities, entity, EntityWorldType::HybridRuntimeEntity);
    entities.Add(entity, SceneObjectLink{.Object = root});
}

// Unites the sets of all descriptions. One that is empty or provides no set adds nothing, since
// the cast then gives null.
ComponentSet HybridEntityRuntimeAuthoring::GetCustomTypeList() const {
    ComponentSet all;
    for (const Ref<HybridComponentBase>& description : hybridComponents) {
        const auto* provider = dynamic_cast<const IRuntimeEntityComponentSetProvider*>(description.Get());
        const ComponentSet own = provider ? provider->GetComponentSet() : ComponentSet();
        for (const ComponentType* type : own.Types()) all.Add(*type);
    }
    return all;
}

// The base's initializers come first, then those of the descriptions in the order of the list, so
// a description may build on what the earlier ones have added.
std::vector<IRuntimeInitEntity*> HybridEntityRuntimeAuthoring::GetInitializers() const {
    std::vector<IRuntimeInitEntity*> initializers = RuntimeEntityAuthoringBase::GetInitializers();
    for (const Ref<HybridComponentBase>& description : hybridComponents)
        if (auto* initializer = dynamic_cast<IRuntimeInitEntity*>(description.Get())) initializers.push_back(initializer);
    return initializers;
}

// Without a default world only the registration happens. The service then keeps no world number
// for the object, and its OnFrame makes the entity as soon as there is a world.
void HybridEntityRuntimeAuthoring::OnEnable() {
    if (auto* service = RuntimeHybridEntityService::Instance()) service->RegisterEntity(*this);
    if (World::FindDefault()) InitEntity();
}

void HybridEntityRuntimeAuthoring::OnDisable() {
    if (auto* service = RuntimeHybridEntityService::InstanceIfExist()) service->UnregisterEntity(*this);
    DestroyEntity();
}

void RuntimeHybridEntityService::RegisterEntity(HybridEntityRuntimeAuthoring& hybridEntity) {
    const World* world = World::FindDefault();
    // Takes out an earlier entry first, so that an object registered twice is still listed once,
    // with the present world's number.
    UnregisterEntity(hybridEntity);
    members_.push_back({hybridEntity, world ? std::optional(world->Number()) : std::nullopt});
}

bool RuntimeHybridEntityService::UnregisterEntity(HybridEntityRuntimeAuthoring& hybridEntity) {
    return std::erase_if(members_, [&](const Member& member) { return member.Object == &hybridEntity; }) > 0;
}

// Leaves the list before the object is given away. With customDispose the listeners of
// OnDisposeRequested have to dispose of the object, as it is not returned to the pool here.
void RuntimeHybridEntityService::DestroyEntity(HybridEntityRuntimeAuthoring& hybridEntity) {
    UnregisterEntity(hybridEntity);
    if (hybridEntity.customDispose) OnDisposeRequested(hybridEntity);
    else ObjectPoolHelper::ReturnToPool(hybridEntity.Owner());
}

// Ends the entities when their scene unloads. The entries are not removed here, so OnFrame can
// give the objects new entities in the next world.
void RuntimeHybridEntityService::DestroyEntities() {
    for (const Member& member : members_)
        if (member.Object) member.Object->DestroyEntity();
}

void RuntimeHybridEntityService::OnStart() {
    if (!entityWorldService) entityWorldService = EntityWorldService::InstanceIfExist();
    if (entityWorldService) entityWorldService->OnEntitySceneUnload.Add(this, [this] { DestroyEntities(); });
}

// The exchange stores the present number while it compares the old one, so each object is picked
// once for each change of world. An entry from world 1 gives 1 != 2 in world 2 and is picked; in
// the next frame 2 equals 2. Entities are made anew after the loop, so that this may change
// members_ without disturbing it.
void RuntimeHybridEntityService::OnFrame() {
    const World* world = World::FindDefault();
    if (!world) return;
    std::vector<Ref<HybridEntityRuntimeAuthoring>> orphans;
    for (Member& member : members_)
        if (std::exchange(member.World, world->Number()) != world->Number()) orphans.push_back(member.Object);
    for (const Ref<HybridEntityRuntimeAuthoring>& orphan : orphans)
        if (orphan && orphan->IsActiveAndEnabled()) orphan->ReinitEntity();
}

struct PoolCustomHybridEntitySystem : PoolSystemBase<EntityWorldType::HybridRuntimeEntity> {
    void Release(SceneObject& object) override {
        auto* hybrid = object.Get<HybridEntityRuntimeAuthoring>();
        if (!hybrid) return;
        // The entity is reset before the object goes back, since a pooled object may be handed out
        // again.
        hybrid->ResetEntity();
        if (auto* service = RuntimeHybridEntityService::Instance()) service->DestroyEntity(*hybrid);
        else ObjectPoolHelper::ReturnToPool(object);
    }
};
SYSTEM(PoolCustomHybridEntitySystem).In<DestroyGroup>().First().WithWorld();

}  // namespace city
