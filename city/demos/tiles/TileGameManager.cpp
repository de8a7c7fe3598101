/*
 * Runs the tile game: passes what the player picks in the interface and does with the device on to
 * the placer, and keeps the board in a saved file. BuildScene() puts the scene's own tiles to
 * sleep, OnCreate() wakes them, connects the events and prepares the factory, and OnStart() then
 * lays either the saved board or those tiles. After that, each frame moves, places, removes or
 * turns according to placingType_, which SetPlacingType() keeps in step with the placer.
 */
#include "city/demos/tiles/TileGameManager.h"

#include "city/demos/tiles/TileGameInput.h"
#include "city/demos/tiles/TileGameUI.h"
#include "engine/base/InWords.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/SavedFiles.h"

namespace city::tiles {

COMPONENT(TileGameManager) {
    using T = TileGameManager;
    field("validateFactoryAtStart", &T::validateFactoryAtStart).Help("Names templates that are listed twice");
    field("tileGameUI", &T::tileGameUI);
    field("tileGameInput", &T::tileGameInput);
    field("runtimeRoadTilePlacer", &T::runtimeRoadTilePlacer);
    field("tileFactory", &T::tileFactory);
    field("initialSceneTiles", &T::initialSceneTiles).Help("That lie in the scene from the start");
}

EDIT_ACTION(TileGameManager, "Find the tiles of the scene", &TileGameManager::FindInitialObjects);

namespace {

// What the player has laid, also with fingers in the other scene.
constexpr std::string_view BoardFile = "tiles.json";

std::optional<Json> ReadBoard() {
    const std::optional<std::string> text = SavedFiles::Load(BoardFile);
    std::optional<Json> board = text ? Json::Parse(*text) : std::nullopt;
    // Text that can't be parsed is set aside, and the game then starts as if nothing had been
    // saved.
    if (text && !board) DataFiles::SetAside(BoardFile);
    return board;
}

}  // namespace

void TileGameManager::FindInitialObjects() {
    initialSceneTiles.clear();
    for (RuntimeRoadTile* tile : GetStage().FindAll<RuntimeRoadTile>()) initialSceneTiles.emplace_back(tile);
}

void TileGameManager::BuildScene() {
    for (const Ref<RuntimeRoadTile>& tile : initialSceneTiles) {
        // Only active tiles are noted, so OnCreate() doesn't wake one that was switched off in the
        // scene.
        if (!tile || !tile->Owner().IsActiveInHierarchy()) continue;
        tile->Owner().SetActive(false);
        sleepingTiles_.push_back(tile);
    }
}

void TileGameManager::OnCreate() {
    for (const Ref<RuntimeRoadTile>& tile : sleepingTiles_) tile->Owner().SetActive(true);

    tileGameUI->OnPageSelected.Add(this, [this](int page) { ChoosePage(page); });
    tileGameUI->OnTileSelected.Add(this, [this](int id) { ChooseTile(id); });
    tileGameUI->OnModeClicked.Add(this, [this](PlacingType type) { SetPlacingType(type); });
    tileGameUI->OnVariantSelected.Add(this, [this](PrefabType type, int variant) { ChooseVariant(type, variant); });
    // Each reported change writes the whole board, so there is no separate step of saving on
    // leaving.
    runtimeRoadTilePlacer->Changed.Add(this, [this] { SavedFiles::Save(BoardFile, runtimeRoadTilePlacer->Board().Write()); });
    tileGameUI->OnVariantPopupOpened.Add(this, [this] { Unselect(); });

    std::vector<std::string> pages;
    for (const Ref<TilePrefabDataContainer>& page : tileFactory->tilePrefabDataContainers)
        pages.push_back(InWords(page->Name()));
    tileGameUI->InitPages(pages);
    // Runs before Init() in order to see the lists as they were set up, with the incomplete
    // templates that Init() removes.
    if (validateFactoryAtStart) tileFactory->Validate();
    // Has to precede UpdateContainer(), as the interface picks tiles by the ids given here.
    tileFactory->Init();
    if (tileFactory->PageCount() > 0) UpdateContainer();
    else Log::Error("RuntimeRoadTilePlacer. TilePrefabDataContainer not assigned.");
}

void TileGameManager::OnStart() {
    const std::vector<Ref<RuntimeRoadTile>> tiles = std::exchange(sleepingTiles_, {});
    if (const std::optional<Json> board = ReadBoard()) {
        // A saved board replaces the scene's tiles. They go first, so that they don't remain
        // beneath the ones being laid.
        for (const Ref<RuntimeRoadTile>& tile : tiles)
            if (tile) TileFactory::DestroyTile(*tile);
        return runtimeRoadTilePlacer->Lay(*board);
    }
    for (const Ref<RuntimeRoadTile>& tile : tiles) {
        if (!tile || !tile->Complete()) continue;
        // A tile on occupied cells is reported and stays in the scene, but the placer has not
        // taken it.
        if (!runtimeRoadTilePlacer->AddSegment(*tile))
            Log::Error("TileGameManager. The tile '{}' lies on another one. Move it to free cells", tile->Name());
    }
}

void TileGameManager::OnFrame() {
    HandleCursor();
    if (!tileGameInput->EscapeClicked()) return;
    // With a tile or the remover in hand, Escape only lets go; the next press leaves.
    if (placingType_ == PlacingType::None) tileGameUI->GoBack();
    else Unselect();
}

void TileGameManager::HandleCursor() {
    RuntimeRoadTilePlacer& placer = *runtimeRoadTilePlacer;
    const bool adds = placingType_ == PlacingType::Add && placer.TileSelected();
    const bool removes = placingType_ == PlacingType::Remove;
    if (!adds && !removes) return;
    // The position is updated before the action, so a tap or click acts on the cell it points at
    // in this very frame. When nothing is pointed at, the placer keeps its last position.
    if (const std::optional<Vec3> pointed = tileGameInput->GetMousePosition()) placer.UpdatePos(*pointed);
    if (tileGameInput->ActionClicked()) adds ? placer.PlaceSegment() : placer.RemoveSegment();
    if (adds && tileGameInput->RotateClicked()) placer.RotateSegment();
}

void TileGameManager::SetPlacingType(PlacingType newPlacingType) {
    // Stores the new type and stops when it is the same, so picking another tile while adding
    // doesn't go through unselecting.
    if (std::exchange(placingType_, newPlacingType) == newPlacingType) return;
    runtimeRoadTilePlacer->UnselectTile();
    runtimeRoadTilePlacer->SetPlacingType(newPlacingType);
    if (newPlacingType == PlacingType::Remove) PointAtCenter();
}

// Until the player points at the ground, a ghost or the mark lies where it can be seen.
void TileGameManager::PointAtCenter() {
    if (const std::optional<Vec3> center = tileGameInput->GetCenterOfSceneView()) runtimeRoadTilePlacer->UpdatePos(*center);
}

void TileGameManager::Unselect() {
    SetPlacingType(PlacingType::None);
    tileGameUI->Unselect();
}

void TileGameManager::ChoosePage(int page) {
    tileFactory->SelectedPage = page;
    UpdateContainer();
}

void TileGameManager::ChooseTile(int id) {
    // selectedId_ outlives the selection, so it counts only while the placer still holds a tile.
    // Without that check, a tile that was let go couldn't be picked again.
    if (runtimeRoadTilePlacer->TileSelected() && id == selectedId_) return;
    selectedId_ = id;
    // Must come before SelectTile(), because a change of type unselects whatever the placer holds.
    SetPlacingType(PlacingType::Add);
    // The search covers the selected page alone and its result is used unchecked, so the id must
    // come from the page on show.
    runtimeRoadTilePlacer->SelectTile(*tileFactory->FindPrefab(id));
    PointAtCenter();
}

void TileGameManager::ChooseVariant(PrefabType type, int variant) {
    TilePrefabDataContainer& page = tileFactory->Container();
    // The choice is kept in the page itself, so it is still there after a switch to another page
    // and back.
    page.SetPrefabVariant(type, variant);
    tileGameUI->SetVariant(type, variant);
}

void TileGameManager::UpdateContainer() { tileGameUI->Populate(tileFactory->Container()); }

}  // namespace city::tiles
