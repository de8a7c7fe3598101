/*
 * Fills the palette with a row for each kind of tile on a page, and finds or draws the pictures on
 * its buttons. Populate builds the rows, and clicks leave as events with a template's ID or with a
 * type and variant. A click on a variant changes nothing here but raises the event; the row shows
 * the variant once SetVariant is called. The marked ID is kept apart from the rows, so it outlasts
 * a change of page.
 */
#include "city/demos/tiles/TileGridView.h"

#include "city/utility/EnumMembers.h"
#include "engine/base/InWords.h"
#include "engine/input/Input.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Portrait.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city::tiles {

ASSET(TileGridViewIconData) {
    field("data", &TileGridViewIconData::data)
        .Help("By the name of the tile's template. Tiles without an icon show their road");
}
COMPONENT(TileGridView) {}

// What the pad pressed is gone, and it would begin anew at the first tile.
static void GoOnAt(ui::Control& next) {
    if (Input::Current().IsPadInHand()) next.Focus();
}

Texture* TileGridViewIconData::GetIcon(const std::string& key) const {
    const Ref<Texture>* icon = data.Find(key);
    return icon ? icon->Get() : nullptr;
}

// Looks for an icon by name, then for a picture made earlier, and only then makes one, of the
// first mesh of the tile's view. The lookup in pictures_ adds an empty entry, which is filled
// below, so a template is drawn once however often its page is shown.
Texture* TileGridViewIconData::GetIcon(const RuntimeRoadTile& prefab) {
    constexpr Int2 Pixels{256, 256};
    if (Texture* icon = GetIcon(prefab.Name())) return icon;
    const RuntimeRoadTileView* view = prefab.runtimeRoadTileView.Get();
    if (!view || view->renders.empty()) return nullptr;
    Ref<Texture>& picture = pictures_[prefab];
    if (picture) return picture.Get();
    SceneObject& road = prefab.GetStage().CreateTemplate(prefab.Name());
    road.Add<MeshRenderer>().mesh = view->renders.front()->mesh;
    picture = Assets::Create<Texture>(prefab.Name());
    picture->Reset(Pixels, PixelFormat::Rgba);
    picture->filter = TextureFilter::Mipmaps;  // markings are thinner than a pixel of the button
    Portrait{.Of = road, .Into = picture, .Turn = 0, .Down = 90}.Order();
    return picture.Get();
}

// Kinds without a template get no row. The last call marks the chosen tile again if this page has
// it.
void TileGridView::Populate(const TilePrefabDataContainer& page) {
    for (const Row& row : std::exchange(rows_, {})) DestroyNow(row.Object.Get());
    for (const auto& [type, prefabs] : page.prefabContainer) {
        if (!prefabs.Variants.empty()) AddRow(type, prefabs, page.GetPrefabVariant(type));
    }
    Mark(marked_);
}

// The handlers keep the row's index and not a reference, because rows_ moves its elements as it
// grows. The index is right since the row is added at the end of this method. The ID is read at
// the click, so that it is the one of the variant shown by then.
void TileGridView::AddRow(PrefabType type, const PrefabData& prefabs, int chosen) {
    const std::string name = InWords(EnumExtension::GetName(type));
    const ui::Box box = ui::Box(Owner()).Row();
    Row row{.Type = type, .Object = box, .Variants = prefabs.Variants};
    row.Tile = box.Slot();
    row.Tile->Owner().SetName(name);
    row.Tile->isEntry = rows_.empty();
    row.Tile->Clicked.Add(this, [this, i = rows_.size()] {
        DisablePopup();
        OnTileSelected(rows_[i].ID);
    });
    if (prefabs.HasVariants()) {
        row.OpenPopup = box.IconButton("chevron_right", name + " variants");
        row.OpenPopup->Clicked.Add(this, [this, i = rows_.size()] { Open(rows_[i]); });
        row.Popup = box.Row();
        row.Popup->SetActive(false);
        // Slots are added from the last variant to the first: 2, 1, 0 for three of them. Each
        // still reports its own number.
        for (int variant = static_cast<int>(prefabs.Variants.size()) - 1; variant >= 0; --variant) AddVariant(row, variant);
    }
    Show(row, *prefabs.Variants.at(chosen));
    rows_.push_back(std::move(row));
}

// The type is copied into the handler, as the row given here is a local of AddRow that is moved
// away later.
void TileGridView::AddVariant(Row& row, int variant) {
    ui::Slot& slot = ui::Box(*row.Popup).Slot();
    const RuntimeRoadTile& prefab = *row.Variants[variant];
    slot.Owner().SetName(InWords(prefab.Name()));
    slot.picture->texture = tileGridViewIconData->GetIcon(prefab);
    slot.Clicked.Add(this, [this, type = row.Type, variant] { OnVariantSelected(type, variant); });
}

void TileGridView::Show(Row& row, const RuntimeRoadTile& prefab) {
    row.ID = prefab.ID;
    row.Tile->picture->texture = tileGridViewIconData->GetIcon(prefab);
}

void TileGridView::SetVariant(PrefabType type, int variant) {
    DisablePopup();
    Row& row = *std::ranges::find(rows_, type, &Row::Type);
    Show(row, *row.Variants.at(variant));
    // The slot that was pressed has just been hidden with its pop-up, so the focus goes to the
    // row's own button.
    GoOnAt(*row.Tile);
}

void TileGridView::Mark(int id) {
    marked_ = id;
    for (const Row& row : rows_) row.Tile->isChosen = row.ID == id;
}

// Closing the others first leaves at most one pop-up open and brings their arrows back. The arrow
// of this row is hidden while its variants are shown.
void TileGridView::Open(const Row& row) {
    DisablePopup();
    row.OpenPopup->Owner().SetActive(false);
    row.Popup->SetActive(true);
    GoOnAt(*Ref(row.Popup->Child(0)->Get<ui::Slot>()));
    OnVariantPopupOpened();
}

bool TileGridView::DisablePopup() {
    bool wasOpen = false;
    for (const Row& row : rows_) {
        if (!row.Popup) continue;
        wasOpen |= row.Popup->IsActive();
        row.OpenPopup->Owner().SetActive(true);
        row.Popup->SetActive(false);
    }
    return wasOpen;
}

}  // namespace city::tiles
