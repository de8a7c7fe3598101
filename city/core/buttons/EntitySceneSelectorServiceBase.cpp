/*
 * Puts pooled buttons over things in the world: over entries that callers list under a key, or
 * else over the entities that GetSceneEntities offers. While an entry is listed, ShowAll passes
 * the entities by. An entry holds its own button and entityButtons_ holds those of entities, so
 * IsBound looks through both before an entry gets one.
 */
#include "city/core/EntitySceneSelectorServiceBase.h"

#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/render/MeshComponents.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"

namespace city {

COMPONENT(EntitySceneSelectorServiceBase) {
    using T = EntitySceneSelectorServiceBase;
    field.Base<PooledFactory>();
    field("prefab", &T::prefab).Help("The button, like @City/WorldButton.template");
    field("draw", &T::draw);
    field("drawSceneMesh", &T::drawSceneMesh).Help("Marks each place below its button");
    field("sceneMesh", &T::sceneMesh).ShowIf("drawSceneMesh");
    field("defaultMaterial", &T::defaultMaterial).ShowIf("drawSceneMesh");
    field("selectedMaterial", &T::selectedMaterial).ShowIf("drawSceneMesh");
    field("meshOffset", &T::meshOffset).Unit("m").ShowIf("drawSceneMesh");
    field("meshLayer", Named<Layers::Names>(&T::meshLayer)).ShowIf("drawSceneMesh");
}

static void GiveBack(const Ref<WorldInteractView>& button) {
    if (button) ObjectPoolHelper::ReturnToPool(button->Owner());
}

void EntitySceneSelectorServiceBase::OnFrame() {
    // The remains of a destroyed entity have no place.
    const World* world = World::FindDefault();
    // Done with `draw` off too, since a direct call of ShowAll binds buttons just the same.
    // Without a world all entities lose theirs.
    ReleaseButtons([&](Entity entity) { return !world || !world->Entities().Has<LocalToWorld>(entity); });
    if (draw) ShowAll();
}

// The buttons in use go with the service, as the idle ones do.
void EntitySceneSelectorServiceBase::OnDestroy() {
    for (const auto& [entity, button] : entityButtons_)
        if (button) Destroy(&button->Owner());
    for (const auto& [key, entries] : listed_) {
        for (const auto& entry : entries)
            if (entry->Button) Destroy(&entry->Button->Owner());
    }
}

void EntitySceneSelectorServiceBase::SetSelectedEntities(const Entries& entries, std::string_view key) {
    // Comes first, so that the old entries of this key free their buttons and no longer count as
    // bound below.
    ClearSelectedEntities(key);
    for (const auto& entry : entries) {
        // A BindingID gets one button across all keys: of two entries with the same one, the later
        // is skipped, as the first is in listed_ by then.
        if (!entry || IsBound(entry->BindingID)) continue;
        entry->Button = Get();
        if (!entry->Button) return;
        entry->Button->SetWorldButton(entry->Position, entry->OnClick, entry->Text);
        listed_[std::string(key)].push_back(entry);
    }
}

void EntitySceneSelectorServiceBase::ClearSelectedEntities(std::string_view key) {
    const auto found = listed_.find(key);
    if (found == listed_.end()) return;
    // The list is emptied but its key stays in the map, which lets ClearAll walk listed_ while it
    // calls this. The caller may still hold the entries, so each forgets the button that it gave
    // back.
    for (const auto& entry : std::exchange(found->second, {})) GiveBack(std::exchange(entry->Button, nullptr));
}

void EntitySceneSelectorServiceBase::ClearAll() {
    for (const auto& [key, entries] : listed_) ClearSelectedEntities(key);
}

void EntitySceneSelectorServiceBase::ShowAll(const std::function<void(Entity)>& onSelect) {
    World* world = World::FindDefault();
    if (!ShowEntries() && world) ShowEntities(world->Entities(), onSelect);
}

bool EntitySceneSelectorServiceBase::ShowEntries() const {
    bool hasAny = false;
    for (const auto& [key, entries] : listed_) {
        for (const auto& entry : entries) {
            // Set anew in each call, so a button goes along when its entry's Position changes.
            if (entry->Button) entry->Button->SetPosition(entry->Position);
            DrawSceneMesh({}, entry->Position, entry->Rotation);
            hasAny = true;
        }
    }
    return hasAny;
}

void EntitySceneSelectorServiceBase::ShowEntities(EntityManager& entities, const std::function<void(Entity)>& onSelect) {
    std::vector<Entity> offered = GetSceneEntities(entities);
    // The binary_search in the next line needs this order.
    std::ranges::sort(offered);
    ReleaseButtons([&](Entity entity) { return !std::ranges::binary_search(offered, entity) || !IsAvailable(entity); });
    for (const Entity entity : offered) {
        const LocalToWorld place = entities.Get<LocalToWorld>(entity);
        // What is offered but not available has no button, yet its mesh is still drawn.
        if (IsAvailable(entity)) DrawButton(entity, place.Position, onSelect);
        DrawSceneMesh(entity, place.Position, place.Rotation);
    }
}

void EntitySceneSelectorServiceBase::DrawButton(Entity entity, const Vec3& position,
                                                const std::function<void(Entity)>& onSelect) {
    // A button is set up once, at the first call for its entity. Later calls change neither its
    // place nor its action, and after a null from Get there is no new try until the binding is
    // released.
    const auto [bound, isNew] = entityButtons_.try_emplace(entity);
    if (!isNew) return;
    bound->second = Get();
    const auto select = [this, entity, onSelect] { onSelect ? onSelect(entity) : OnEntitySelected(entity); };
    if (bound->second) bound->second->SetWorldButton(position, select, Caption);
}

// Draws for one frame only, so it is called again in each. meshOffset is added along the world's
// axes and does not turn with `rotation`.
void EntitySceneSelectorServiceBase::DrawSceneMesh(Entity entity, const Vec3& position, const Quat& rotation) const {
    if (!drawSceneMesh || sceneMesh.empty()) return;
    const std::string& material = entity == SelectedEntity ? selectedMaterial : defaultMaterial;
    DrawThisFrame({.Mesh = MeshNamed(sceneMesh),
                   .Material = material.empty() ? MaterialId::None : MaterialNamed(material),
                   .Place = Placement::Of(position + meshOffset, rotation),
                   .Layer = meshLayer});
}

void EntitySceneSelectorServiceBase::ReleaseButton(Entity entity) {
    ReleaseButtons([&](Entity bound) { return bound == entity; });
}

// `which` is called while the map is being walked, so it must not add or remove bindings.
void EntitySceneSelectorServiceBase::ReleaseButtons(const std::function<bool(Entity)>& which) {
    std::erase_if(entityButtons_, [&](const auto& bound) {
        if (!which(bound.first)) return false;
        GiveBack(bound.second);
        return true;
    });
}

// BindingID and the Index of an entity count as the same numbers: while the entity with Index 42
// is bound, an entry with BindingID 42 gets no button.
bool EntitySceneSelectorServiceBase::IsBound(int bindingId) const {
    const auto lists = [&](const auto& list) {
        return std::ranges::count(list.second, bindingId, &SceneEntityData::BindingID) > 0;
    };
    const auto isOfEntity = [&](const auto& bound) { return bound.first.Index == bindingId; };
    return std::ranges::any_of(listed_, lists) || std::ranges::any_of(entityButtons_, isOfEntity);
}

}  // namespace city
