#pragma once

#include "city/demos/tiles/RuntimeRoadTilePlacer.h"
#include "city/demos/tiles/RuntimeSegment.h"
#include "engine/render/MeshRenderer.h"

#include <gtest/gtest.h>

namespace city::tiles {

// A board with templates of a single object each, so that very many can be placed.
struct TestBoard : testing::Test {
    static constexpr float Size = 10;
    static constexpr auto ShapesItself = RecalculationType::Self | RecalculationType::Other | RecalculationType::ByNeighbor;

    TestBoard() {
        SceneObject& board = World.Create("Board");
        settings_.tileSize = Size;
        Placer = board.Add<RuntimeRoadTilePlacer>();
        Placer->tilesParent = World.Create("Tiles");
        Placer->tileGrid = board.Add<TileGrid>();
        Placer->gridBounds = board.Add<GridBounds>();
        Placer->tileFactory = board.Add<TileFactory>();
        Placer->previewService = board.Add<PreviewService>();
        Placer->tileGameSettings = Rules;
        Placer->tileGrid->tileSettings = Placer->gridBounds->tileSettings = settings_;

        SceneObject& mark = World.CreateTemplate("Mark");
        mark.Add<MeshRenderer>();
        SceneObject& view = World.Create("Marks");
        view.SetActive(false);
        Placer->gridView = view.Add<GridSceneView>();
        Placer->gridView->gridPrefab = Placer->gridView->removeCellPrefab = mark;
        view.SetActive(true);

        using enum ConnectDirection;
        AddPage();
        Placer->tileFactory->Init();
    }

    void AddPage() {
        using enum ConnectDirection;
        auto& page = Assets::Create<TilePrefabDataContainer>("Page");
        Placer->tileFactory->tilePrefabDataContainers.emplace_back(page);
        // Two of the pieces lie the other way round than those of the game.
        AddPrefab(PrefabType::Straight, Left | Right);
        AddPrefab(PrefabType::Straight, Top | Bottom);
        AddPrefab(PrefabType::Turn, Left | Bottom);
        AddPrefab(PrefabType::Turn, Top | Right);
        AddPrefab(PrefabType::TCross, Left | Top | Right);
        AddPrefab(PrefabType::Cross, Left | Top | Right | Bottom);
        AddPrefab(PrefabType::DeadEnd, Right);
    }

    RuntimeRoadTile& AddPrefab(PrefabType type, ConnectDirection sides, Int2 cells = Int2(1),
                               RecalculationType way = ShapesItself) {
        SceneObject& object = World.CreateTemplate("Tile");
        auto& tile = object.Add<RuntimeRoadTile>();
        tile.tileSettings = settings_;
        tile.runtimeSegment = object.Add<RuntimeSegment>();
        object.Add<MeshRenderer>();
        tile.runtimeRoadTileView = object.Add<RuntimeRoadTileView>();
        tile.runtimeRoadTileView->FindRenders();
        tile.cellSize = cells;
        tile.PrefabType = type;
        tile.ConnectionFlags = sides;
        tile.RecalculationType = way;
        Placer->tileFactory->tilePrefabDataContainers.back()->prefabContainer[type].Variants.emplace_back(tile);
        return tile;
    }

    RuntimeRoadTile& Prefab(PrefabType type, int page = 0) const {
        return *Placer->tileFactory->Container(page).GetPrefab(type, 0);
    }
    static Vec3 At(Int2 cell) { return {static_cast<float>(cell.x) * Size, 0, static_cast<float>(cell.y) * Size}; }

    void Choose(RuntimeRoadTile& prefab) const {
        Placer->SetPlacingType(PlacingType::Add);
        Placer->SelectTile(prefab);
    }
    bool Place(Int2 cell) const {
        Placer->UpdatePos(At(cell));
        return Placer->PlaceSegment();
    }
    bool Remove(Int2 cell) const {
        Placer->UnselectTile();
        Placer->SetPlacingType(PlacingType::Remove);
        Placer->UpdatePos(At(cell));
        return Placer->RemoveSegment();
    }
    void Drop() const {  // what Escape does
        Placer->UnselectTile();
        Placer->SetPlacingType(PlacingType::None);
    }

    RuntimeRoadTile* TileAt(Int2 cell) const { return Placer->tileGrid->TryToGetTile(cell); }
    ConnectDirection SidesAt(Int2 cell) const { return TileAt(cell) ? TileAt(cell)->CurrentFlags() : ConnectDirection::None; }
    std::vector<RuntimeRoadTile*> Placed() const { return Placer->tilesParent->GetAllInChildren<RuntimeRoadTile>(); }

    Stage World;
    TileGameSettings& Rules = Assets::Create<TileGameSettings>("Rules");
    Ref<RuntimeRoadTilePlacer> Placer;

private:
    TileSettings& settings_ = Assets::Create<TileSettings>("Size");
};

}  // namespace city::tiles
