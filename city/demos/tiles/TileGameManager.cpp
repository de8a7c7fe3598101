#include "city/demos/tiles/TileGameManager.h"

#include "city/demos/tiles/TileGameInput.h"
#include "city/demos/tiles/TileGameUI.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"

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

void TileGameManager::FindInitialObjects() {
    initialSceneTiles.clear();
    for (RuntimeRoadTile* tile : GetStage().FindAll<RuntimeRoadTile>()) initialSceneTiles.emplace_back(tile);
}

void TileGameManager::BuildScene() {
    for (const Ref<RuntimeRoadTile>& tile : initialSceneTiles) {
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
    tileGameUI->OnVariantPopupOpened.Add(this, [this] { Unselect(); });

    tileGameUI->InitPages(tileFactory->PageCount());
    if (validateFactoryAtStart) tileFactory->Validate();
    tileFactory->Init();
    if (tileFactory->PageCount() > 0) UpdateContainer();
    else Log::Error("RuntimeRoadTilePlacer. TilePrefabDataContainer not assigned.");
}

void TileGameManager::OnStart() {
    for (const Ref<RuntimeRoadTile>& tile : std::exchange(sleepingTiles_, {})) {
        if (!tile || !tile->Complete()) continue;
        if (!runtimeRoadTilePlacer->AddSegment(*tile))
            Log::Error("TileGameManager. The tile '{}' lies on another one. Move it to free cells", tile->Name());
    }
}

void TileGameManager::OnFrame() {
    HandleCursor();
    if (tileGameInput->EscapeClicked()) Unselect();
}

void TileGameManager::HandleCursor() {
    RuntimeRoadTilePlacer& placer = *runtimeRoadTilePlacer;
    const bool adds = placingType_ == PlacingType::Add && placer.TileSelected();
    const bool removes = placingType_ == PlacingType::Remove;
    if (!adds && !removes) return;
    if (const std::optional<Vec3> pointed = tileGameInput->GetMousePosition()) placer.UpdatePos(*pointed);
    if (tileGameInput->ActionClicked()) adds ? placer.PlaceSegment() : placer.RemoveSegment();
    if (adds && tileGameInput->RotateClicked()) placer.RotateSegment();
}

void TileGameManager::SetPlacingType(PlacingType newPlacingType) {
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
    if (runtimeRoadTilePlacer->TileSelected() && id == selectedId_) return;
    selectedId_ = id;
    SetPlacingType(PlacingType::Add);
    runtimeRoadTilePlacer->SelectTile(*tileFactory->FindPrefab(id));
    PointAtCenter();
}

void TileGameManager::ChooseVariant(PrefabType type, int variant) {
    TilePrefabDataContainer& page = tileFactory->Container();
    page.SetPrefabVariant(type, variant);
    tileGameUI->SetVariant(type, variant);
}

void TileGameManager::UpdateContainer() { tileGameUI->Populate(tileFactory->Container()); }

}  // namespace city::tiles
