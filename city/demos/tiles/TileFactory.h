#pragma once

#include "city/demos/tiles/RuntimeRoadTile.h"
#include "engine/base/Dictionary.h"
#include "engine/scene/Stage.h"

namespace city::tiles {

// Templates of one kind that differ in their looks.
struct PrefabData {
    std::vector<Ref<RuntimeRoadTile>> Variants;

    bool HasVariants() const { return Variants.size() > 1; }
};

// One page of the palette, in the palette's order.
class TilePrefabDataContainer : public SettingsAsset {
public:
    Dictionary<PrefabType, PrefabData> prefabContainer;

    // Null when the page has no such piece.
    RuntimeRoadTile* GetPrefab(PrefabType type, int variant) const;
    RuntimeRoadTile* GetPrefab(PrefabType type) const { return GetPrefab(type, GetPrefabVariant(type)); }  // the chosen one
    int GetPrefabVariant(PrefabType type) const;
    void SetPrefabVariant(PrefabType type, int variant) { selectedVariantData_[type] = variant; }
    void BakeAllPrefabs() const;  // and saves them

private:
    Dictionary<PrefabType, int> selectedVariantData_;  // lasts as long as the game runs
};

// Has all pages of templates, and makes tiles of them.
class TileFactory : public Component {
public:
    std::vector<Ref<TilePrefabDataContainer>> tilePrefabDataContainers;
    int SelectedPage = 0;

    int PageCount() const { return static_cast<int>(tilePrefabDataContainers.size()); }
    const TilePrefabDataContainer& Container(int page) const { return *tilePrefabDataContainers.at(page); }
    TilePrefabDataContainer& Container() const { return *tilePrefabDataContainers.at(SelectedPage); }

    void Init();  // numbers the templates, and makes the meshes of their roads; leaves out those that cannot be placed
    void Validate() const;                                             // names templates that are listed twice
    RuntimeRoadTile* FindPrefab(int id) const;                         // on the current page; null when there is none
    RuntimeRoadTile* FindPrefab(std::string_view templatePath) const;  // on any page
    RuntimeRoadTile& InstantiateTile(const RuntimeRoadTile& prefab, SceneObject* parent) const {
        return GetStage().Copy(prefab, parent);
    }
    static void DestroyTile(RuntimeRoadTile& tile) { DestroyNow(&tile.Owner()); }

private:
    template <typename Action>
    void IterateFactory(const Action& action) const;  // action(RuntimeRoadTile& prefab, int page, int variant)
};

}  // namespace city::tiles
