#pragma once

#include "city/demos/tiles/TileFactory.h"
#include "city/demos/tiles/TileGrid.h"
#include "engine/ui/Blocks.h"

namespace city::tiles {

// What the buttons of the palette show.
class TileGridViewIconData : public SettingsAsset {
public:
    Dictionary<std::string, Ref<Texture>> data;  // by the names of templates

    Texture* GetIcon(const std::string& key) const;  // null: it has none
    // Its icon, or else a picture of its road from above. Null for a tile of which nothing is seen.
    Texture* GetIcon(const RuntimeRoadTile& prefab);

private:
    Dictionary<Ref<const RuntimeRoadTile>, Ref<Texture>> pictures_;  // templates of different pages may share a name
};

// The palette: a button for each kind of tile, and beside it a pop-up with its variants.
class TileGridView : public Component {
public:
    Ref<TileGridViewIconData> tileGridViewIconData;

    Event<int> OnTileSelected;  // the ID of a template
    Event<PrefabType, int> OnVariantSelected;
    Event<> OnVariantPopupOpened;

    void Populate(const TilePrefabDataContainer& page);
    void SetVariant(PrefabType type, int variant);  // of the page that it shows
    void Mark(int id);                              // as chosen; 0 is none
    bool DisablePopup();                            // whether one was open

private:
    struct Row {
        PrefabType Type;
        Ref<SceneObject> Object;
        int ID = 0;
        Ref<ui::Slot> Tile;
        Ref<ui::Button> OpenPopup;  // none without variants
        Ref<SceneObject> Popup;
        std::vector<Ref<RuntimeRoadTile>> Variants;
    };

    void AddRow(PrefabType type, const PrefabData& prefabs, int chosen);
    void AddVariant(Row& row, int variant);
    void Show(Row& row, const RuntimeRoadTile& prefab);
    void Open(const Row& row);

    std::vector<Row> rows_;
    int marked_ = 0;
};

}  // namespace city::tiles
