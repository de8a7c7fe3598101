/*
 * Ties scene objects to entities and follows the entity's cull state from the object's side. An
 * adapter is bound by Initialize, copies the state of its entity's CullStateComponent and lets go
 * of the entity in OnDisable. A system looks in every frame for adapters that differ from their
 * entity and asks them again. NpcHybridEntityRef links without a cull state, but remembers the
 * manager its entity belongs to.
 */
#include "city/core/HybridEntity.h"

#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(HybridComponentRootBehaviour) {}
COMPONENT(HybridEntityAdapter) {
    field("HasCulling", &HybridEntityAdapter::HasCulling).Help("Takes its entity's cull state as soon as it is bound");
}
COMPONENT(NpcHybridEntityRef) {}

namespace {

// The default world's, if the pools know the entity.
EntityManager* PoolOf(Entity entity) {
    World* world = World::FindDefault();
    return world && world->Entities().Has<PooledEventTag>(entity) ? &world->Entities() : nullptr;
}

}  // namespace

// Gives the null entity both when the object has no link and when the linked entity no longer
// exists.
Entity EntityOf(const SceneObject& object) {
    auto* link = object.Get<IHybridEntityRef>();
    return link && link->HasEntity() ? link->RelatedEntity() : Entity();
}

void HybridComponentRootBehaviour::SwitchComponentState(bool isEnabled) {
    for (IHybridComponent* part : Owner().GetAll<IHybridComponent>()) part->SetHybridEnabled(isEnabled);
}

void HybridEntityAdapter::Initialize(Entity entity) {
    entity_ = entity;
    OnEntityInitialized(entity);
    if (HasCulling) CheckCullState();
}

// A change to InViewOfCamera passes at once; any other has to wait until UpdateFrequency has
// passed since the last accepted change. With 0.5, a change accepted at 10.0 holds back the next
// one until 10.5, unless that one brings the object into view. A refused change is not stored, so
// the caller has to ask again. State and time are set before OnCullStateChanged, which therefore
// sees the new ones.
bool HybridEntityAdapter::CheckCullState(city::CullState newCullState) {
    if (newCullState == cullState_) return false;
    const double now = GetStage().Time.Now().Elapsed;
    if (newCullState != city::CullState::InViewOfCamera && now < lastUpdateTime_ + double{UpdateFrequency}) return false;
    lastUpdateTime_ = now;
    cullState_ = newCullState;
    OnCullStateChanged(newCullState);
    return true;
}

bool HybridEntityAdapter::CheckCullState() {
    const World* world = World::FindDefault();
    const CullStateComponent* cull = world ? world->Entities().TryGet<CullStateComponent>(entity_) : nullptr;
    return cull && CheckCullState(cull->State);
}

bool HybridEntityAdapter::HasEntity() const {
    const World* world = World::FindDefault();
    return world && world->Entities().Exists(entity_);
}

// Goes through the pool utilities, while DestroyEntityImmediate removes the entity directly. Both
// forget the entity even if PoolOf finds no manager for it.
void HybridEntityAdapter::DestroyEntity() {
    if (EntityManager* entities = PoolOf(entity_)) PoolEntityUtils::DestroyEntity(*entities, entity_);
    entity_ = {};
}

void HybridEntityAdapter::DestroyEntityImmediate() {
    if (EntityManager* entities = PoolOf(entity_)) entities->Destroy(entity_);
    entity_ = {};
}

void HybridEntityAdapter::OnDisable() {
    // Back to Uninitialized, so that the first real state of the next entity counts as a change.
    cullState_ = city::CullState::Uninitialized;
    DestroyEntity();
}

// An adapter may refuse a change that comes too soon, so it is asked in every frame until it agrees with its entity.
struct HybridEntityAdapterSyncSystem : System {
    Query<const CullStateComponent, const HybridEntityAdapterLink> linked_{Required};
    // Kept between frames, so that its memory is used again; OnUpdate clears it first.
    std::vector<Ref<HybridEntityAdapter>> behind_;

    void OnUpdate() override {
        behind_.clear();
        linked_.Each([&](const CullStateComponent& cull, const HybridEntityAdapterLink& link) {
            if (link.Adapter && link.Adapter->CullState() != cull.State) behind_.push_back(link.Adapter);
        });
        // Outside the loop, since they may change the structure of their entities.
        for (const Ref<HybridEntityAdapter>& adapter : behind_)
            if (adapter) adapter->CheckCullState();
    }
};
SYSTEM(HybridEntityAdapterSyncSystem).In<MainThreadInitGroup>().WithWorld();

void NpcHybridEntityRef::Initialize(Entity entity, EntityManager& entities) {
    const World* world = World::FindDefault();
    // The number is kept only for the default world's manager. Entities() compares it later, since
    // the pointer alone can't tell that its world has been replaced. Any other manager is handed
    // out without this check, so it must outlive the link.
    defaultWorld_ = world && &world->Entities() == &entities ? std::optional(world->Number()) : std::nullopt;
    entities_ = &entities;
    relatedEntity_ = entity;
    OnEntityInitialized(entity);
}

EntityManager* NpcHybridEntityRef::Entities() const {
    const World* world = World::FindDefault();
    return !defaultWorld_ || (world && world->Number() == *defaultWorld_) ? entities_ : nullptr;
}

bool NpcHybridEntityRef::HasEntity() const { return Entities() && Entities()->Exists(relatedEntity_); }

void NpcHybridEntityRef::DestroyEntity() {
    if (EntityManager* entities = Entities(); entities && entities->Has<PooledEventTag>(relatedEntity_))
        PoolEntityUtils::DestroyEntity(*entities, relatedEntity_);
    // relatedEntity_ stays, but without a manager HasEntity is false from here on.
    entities_ = nullptr;
}

void NpcHybridEntityRef::OnDisable() {
    // Called first, while the entity can still be reached through the link. Afterwards the link
    // only forgets it and doesn't destroy it.
    OnDisableCallback(*this);
    entities_ = nullptr;
    relatedEntity_ = {};
}

}  // namespace city
