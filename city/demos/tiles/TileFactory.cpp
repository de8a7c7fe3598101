/*
 * Keeps the palette's pages of tile templates: bakes them in the editor, prepares them for play
 * and finds them by id or by path. Init() comes before play, because it drops incomplete templates
 * and then gives the others the page, variant and id that the rest of the game looks them up by.
 * These numbers are written into the templates themselves, so tiles copied earlier don't receive
 * them.
 */
#include "city/demos/tiles/TileFactory.h"

#include "city/demos/tiles/RoadSurface.h"
#include "city/demos/tiles/RuntimeSegment.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/GeneratedBy.h"

#include <set>

namespace city::tiles {

RECORD(PrefabData) { field("Variants", &PrefabData::Variants); }

ASSET(TilePrefabDataContainer) {
    field("prefabContainer", &TilePrefabDataContainer::prefabContainer).Help("In the order of the palette");
}

COMPONENT(TileFactory) {
    field("tilePrefabDataContainers", &TileFactory::tilePrefabDataContainers).Help("The pages of the palette");
}

EDIT_ACTION(TileFactory, "Bake all tiles", [](TileFactory& factory) {
    for (const Ref<TilePrefabDataContainer>& page : factory.tilePrefabDataContainers) page->BakeAllPrefabs();
});

RuntimeRoadTile* TilePrefabDataContainer::GetPrefab(PrefabType type, int variant) const {
    const PrefabData* prefabs = prefabContainer.Find(type);
    // With three variants, 0 to 2 are valid; a missing type, a negative number or 3 gives null.
    return prefabs && variant >= 0 && variant < std::ssize(prefabs->Variants) ? prefabs->Variants[variant].Get() : nullptr;
}

int TilePrefabDataContainer::GetPrefabVariant(PrefabType type) const {
    const int* variant = selectedVariantData_.Find(type);
    // A type for which nothing was chosen yet counts as variant 0.
    return variant ? *variant : 0;
}

void TilePrefabDataContainer::BakeAllPrefabs() const {
    for (const auto& [type, prefabs] : prefabContainer) {
        for (const Ref<RuntimeRoadTile>& prefab : prefabs.Variants) {
            // Skipped before its segment is used below, as an incomplete template can't be baked.
            if (!prefab->Complete()) continue;
            const std::string path(Assets::TemplatePath(prefab->Owner()));
            if (GeneratedBy::Wrote(fmt::format("{}/{}.template", Assets::Root(), path))) continue;  // it is baked already
            prefab->runtimeSegment->Bake();
            if (Assets::SaveTemplate(prefab->Owner(), path)) Log::Information("Baked {}", path);
        }
    }
}

template <typename Action>
void TileFactory::IterateFactory(const Action& action) const {
    for (int page = 0; page < PageCount(); ++page) {
        for (const auto& [type, prefabs] : Container(page).prefabContainer) {
            for (int variant = 0; variant < std::ssize(prefabs.Variants); ++variant)
                action(*prefabs.Variants[variant], page, variant);
        }
    }
}

void TileFactory::Init() {
    for (const Ref<TilePrefabDataContainer>& page : tilePrefabDataContainers) {
        // Erasing comes before numbering, so that Variant equals the index GetPrefab() expects: of
        // a good, an incomplete and a good template, the last gets 1, not 2.
        for (auto& [type, prefabs] : page->prefabContainer)
            std::erase_if(prefabs.Variants, [](const Ref<RuntimeRoadTile>& prefab) { return !prefab->Complete(); });
    }
    IterateFactory([](RuntimeRoadTile& prefab, int page, int variant) {
        prefab.Page = page;
        prefab.Variant = variant;
        prefab.ID = prefab.Owner().InstanceId();
        if (auto* surface = prefab.Owner().Get<RoadSurface>()) surface->Lay();
    });
}

void TileFactory::Validate() const {
    std::set<const RuntimeRoadTile*> known;
    IterateFactory([&](const RuntimeRoadTile& prefab, int, int) {
        // Compares the templates by address, across all pages. One that is listed three times is
        // named twice.
        if (!known.insert(&prefab).second)
            Log::Information("TileFactory. RuntimeRoadTile prefab '{}' duplicate found", prefab.Name());
    });
}

RuntimeRoadTile* TileFactory::FindPrefab(std::string_view templatePath) const {
    RuntimeRoadTile* found = nullptr;
    IterateFactory([&](RuntimeRoadTile& prefab, int, int) {
        // The walk can't stop early, so the check of found keeps the first match in page order.
        if (!found && Assets::TemplatePath(prefab.Owner()) == templatePath) found = &prefab;
    });
    return found;
}

RuntimeRoadTile* TileFactory::FindPrefab(int id) const {
    // An id from another page is not found here, so SelectedPage has to be set first.
    for (const auto& [type, prefabs] : Container().prefabContainer) {
        for (const Ref<RuntimeRoadTile>& prefab : prefabs.Variants)
            if (prefab->ID == id) return prefab.Get();
    }
    return nullptr;
}

}  // namespace city::tiles
