/*
 * Lets scene objects find baked entities by a number. Baking gives entities their id if the config
 * allows it, and a system then registers each new one with the service. The service keeps a table
 * from id to entity and a list of references for each id; whichever side comes first, the
 * reference gets its entity as soon as both are there, and tells its listeners. When an entity
 * goes, the clean-up system unregisters its id and the references are unloaded.
 */
#include "city/core/EntityBinding.h"

#include "city/core/Groups.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(EntityBindingConfigAuthoring) {
    field("bindingAvailable", &EntityBindingConfigAuthoring::bindingAvailable).Help("Scene objects can find entities by id");
}
COMPONENT(EntityBindingService) {
    field.Order(-10000);
    field("bindingConfig", &EntityBindingService::bindingConfig);
}
RECORD(EntityWeakRef) { field("Id", &EntityWeakRef::Id).Help("The unique id of a lane or a pedestrian node"); }

void EntityBindingConfigAuthoring::Bake(Baker& baker) {
    baker.Add(baker.Extra(), EntityBindingConfigReference{baker.Record(EntityBindingConfig{bindingAvailable})});
}

// Copies only the Id. The entity, the listeners and the subscription belong to this very object,
// as the service holds a pointer to it. The service files a subscription under the Id of that
// moment, so a changed Id needs a new SubscribeBinding.
EntityWeakRef& EntityWeakRef::operator=(const EntityWeakRef& other) {
    Id = other.Id;
    return *this;
}

std::optional<LocalTransform> EntityWeakRef::GetTransform() const {
    const World* world = World::FindDefault();
    return world ? GetTransform(world->Entities()) : std::nullopt;
}

std::optional<LocalTransform> EntityWeakRef::GetTransform(const EntityManager& entities) const {
    if (const auto* local = entities.TryGet<LocalTransform>(entity_)) return *local;
    // What never moves has only its place in the world.
    if (const auto* fixed = entities.TryGet<LocalToWorld>(entity_))
        return LocalTransform{fixed->Position, fixed->Rotation, fixed->Scale};
    return std::nullopt;
}

void EntityWeakRef::Subscribe(IEntityListener& listener) {
    listeners_.push_back(&listener);
    // A listener that comes late is told at once; it has missed the call from SetEntity.
    if (IsInitialized()) listener.OnInitialized(*this);
}

void EntityWeakRef::Unsubscribe(IEntityListener& listener) {
    if (const auto found = std::ranges::find(listeners_, &listener); found != listeners_.end()) listeners_.erase(found);
}

void EntityWeakRef::SubscribeBinding() {
    if (auto* service = EntityBindingService::Instance()) service->Subscribe(*this);
}

void EntityWeakRef::SubscribeBinding(IEntityListener& listener) {
    // The listener joins first, so it hears of an entity that the service finds right away.
    Subscribe(listener);
    SubscribeBinding();
}

void EntityWeakRef::UnsubscribeBinding() {
    if (auto* service = EntityBindingService::InstanceIfExist()) service->Unsubscribe(*this);
}

// Ends the binding of the whole reference, not just of this listener: the others get no more news
// either.
void EntityWeakRef::UnsubscribeBinding(IEntityListener& listener) {
    Unsubscribe(listener);
    UnsubscribeBinding();
}

void EntityWeakRef::SetEntity(engine::Entity entity) {
    entity_ = entity;
    Tell(&IEntityListener::OnInitialized);
}

void EntityWeakRef::UnloadEntity() {
    // Cleared before the listeners are told, so in OnUnload the reference no longer leads to the
    // old entity.
    entity_ = {};
    Tell(&IEntityListener::OnUnload);
}

// Listeners may leave while they are told.
void EntityWeakRef::Tell(void (IEntityListener::*news)(EntityWeakRef&)) {
    // Runs over a copy, and the count leaves out a listener that an earlier one has removed in the
    // meantime.
    for (IEntityListener* listener : std::vector(listeners_))
        if (std::ranges::count(listeners_, listener) > 0) (listener->*news)(*this);
}

void EntityBindingService::Subscribe(EntityWeakRef& reference) {
    if (!bindingConfig) bindingConfig = GetStage().FindFirst<EntityBindingConfigAuthoring>();
    if (!bindingConfig || !bindingConfig->bindingAvailable) {
        return Log::Error(
            "EntityBindingService. Trying to subscribe to EntityWeakRef, but binding is disabled in the "
            "EntityBindingConfigAuthoring config.");
    }
    if (reference.Id == 0) {
        return Log::Error(
            "EntityBindingService. Attempting to subscribe an EntityRef with id 0. Make sure that you bind EntityRef with "
            "scene entity.");
    }

    // A new subscription ends the one before.
    reference.subscription_ = std::make_shared<EntityWeakRef*>(&reference);
    // The list holds weak pointers, and the reference owns the only lasting strong one. When the
    // reference is destroyed, its entry expires and is swept out here.
    auto& references = listeners_[reference.Id];
    std::erase_if(references, [](const auto& other) { return other.expired(); });
    references.push_back(reference.subscription_);

    const World* world = World::FindDefault();
    const Entity entity = EntityOf(reference.Id);
    // The table may still hold an entity that has been destroyed, hence the check for EntityID.
    // Comparing with the present entity keeps a repeated subscription from telling the listeners
    // twice.
    if (world && world->Entities().Has<EntityID>(entity) && entity != reference.Entity()) reference.SetEntity(entity);
}

void EntityBindingService::Unsubscribe(EntityWeakRef& reference) {
    // Must come before the sweep below, which finds this reference's entry only by its having
    // expired. The listeners get no OnUnload from this.
    reference.subscription_.reset();
    reference.entity_ = {};
    const auto found = listeners_.find(reference.Id);
    if (found == listeners_.end()) return;
    std::erase_if(found->second, [](const auto& other) { return other.expired(); });
    if (found->second.empty()) listeners_.erase(found);
}

bool EntityBindingService::RegisterEntity(Entity entity, int id) {
    if (id == 0) {
        Log::Error(
            "EntityBindingService. Attempt to register an Entity {} with id 0. Make sure that you have baked the scene data.",
            entity.Index);
        return false;
    }
    // Comes first, so that the entities of an earlier world are out of the table before one of the
    // new world goes in.
    ReleaseOldWorld();
    EntityManager& entities = World::Default().Entities();
    entities.Add(entity, EntityID{id});
    // Holds the id a second time: once EntityID is gone, this is how the clean-up system knows
    // what to unregister.
    entities.Add(entity, EntityBindingCleanup{.Value = id});
    // The table is filled before the references are told, so a listener that subscribes another
    // reference finds the entity already. A second entity with the same id replaces the first.
    entityBindingData_[id] = entity;
    ForReferences(id, [&](EntityWeakRef& reference) { reference.SetEntity(entity); });
    return true;
}

void EntityBindingService::UnregisterEntity(int id) {
    // Erased first, so a reference that subscribes during the calls below does not get the old
    // entity back.
    entityBindingData_.erase(id);
    ForReferences(id, [](EntityWeakRef& reference) {
        if (reference.IsInitialized()) reference.UnloadEntity();
    });
}

Entity EntityBindingService::EntityOf(int id) const {
    const auto found = entityBindingData_.find(id);
    return found != entityBindingData_.end() ? found->second : Entity();
}

// A world that is disposed of leaves no remains for the clean-up system.
void EntityBindingService::ReleaseOldWorld() {
    const World* world = World::FindDefault();
    const std::optional<uint32_t> number = world ? std::optional(world->Number()) : std::nullopt;
    // Stores the present world's number and stops if it has not changed.
    if (std::exchange(world_, number) == number) return;
    // The table is swapped out before the loop, because UnregisterEntity erases from it.
    for (const auto& [id, entity] : std::exchange(entityBindingData_, {})) UnregisterEntity(id);
}

// References may come and go while they are visited.
void EntityBindingService::ForReferences(int id, const std::function<void(EntityWeakRef&)>& visit) {
    const auto found = listeners_.find(id);
    if (found == listeners_.end()) return;
    // Copies the list, then locks each entry just before its visit: a reference that an earlier
    // visit has ended is skipped.
    for (const auto& subscription : std::vector(found->second))
        if (const auto reference = subscription.lock()) visit(**reference);
}

struct EntityBindingBakingSystem : System {
    Query<const EntityBindingConfigReference> configs_{Required};
    Query<const EntityIDBakingData> bindable_{Required};

    void OnUpdate() override {
        if (configs_.Count() > 1) return Log::Error("A scene has several EntityBindingConfigAuthoring. Keep one of them.");
        // With binding off, no entity gets an EntityID here, and so none is registered by the
        // system below.
        if (!Entities().Get<EntityBindingConfigReference>(configs_.Single()).Config->IsAvailable) return;
        // A snapshot, since adding components changes what the query matches.
        for (const Entity entity : bindable_.Snapshot()) {
            const EntityID id{Entities().Get<EntityIDBakingData>(entity).Value};
            Entities().Add(entity, id);
            Entities().Add<EntityIDInitTag>(entity);
        }
    }
};

struct EntityBindingSystem : System {
    Query<const EntityID, On<EntityIDInitTag>> fresh_{Required};

    void OnUpdate() override {
        EntityBindingService* service = EntityBindingService::InstanceIfExist();
        // The init tags stay on, so the entities are registered as soon as there is a service.
        if (!service) return;
        for (const Entity entity : fresh_.Snapshot()) {
            if (!Entities().Has<EntityID>(entity)) continue;  // a listener has destroyed it
            // Switched off before registering: a listener may destroy the entity during that call.
            Entities().Switch<EntityIDInitTag>(entity, false);
            service->RegisterEntity(entity, Entities().Get<EntityID>(entity).Value);
        }
    }
};

struct EntityBindingCleanupSystem : System {
    Query<const EntityBindingCleanup, Absent<EntityID>> remains_{Required};

    void OnUpdate() override {
        EntityBindingService* service = EntityBindingService::InstanceIfExist();
        for (const Entity entity : remains_.Snapshot()) {
            const int id = Entities().Get<EntityBindingCleanup>(entity).Value;
            // Removed even without a service, so that the remains do not match this query again.
            Entities().Remove<EntityBindingCleanup>(entity);
            // The id may have a new owner by now. If entity A had id 7 and B has since registered
            // with 7, the remains of A must not unload the references to B.
            if (service && service->EntityOf(id) == entity) service->UnregisterEntity(id);
        }
    }
};

SYSTEM(EntityBindingBakingSystem).In<BakingGroup>().WithWorld();
SYSTEM(EntityBindingSystem).In<StructuralSystemGroup>();
SYSTEM(EntityBindingCleanupSystem).In<CleanupGroup>();

}  // namespace city
