#pragma once

#include "city/demos/tiles/RuntimeRoadTilePlacer.h"
#include "engine/scene/SceneBuilder.h"

namespace city::tiles {

class TileGameInputBase;
class TileGameUI;

// Runs the tile game: what the player does with the interface and the input becomes work for the placer.
class TileGameManager : public SceneBuilder {
public:
    bool validateFactoryAtStart = true;
    Ref<TileGameUI> tileGameUI;
    Ref<TileGameInputBase> tileGameInput;
    Ref<RuntimeRoadTilePlacer> runtimeRoadTilePlacer;
    Ref<TileFactory> tileFactory;
    std::vector<Ref<RuntimeRoadTile>> initialSceneTiles;  // that lie in the scene from the start

    void SetPlacingType(PlacingType newPlacingType);
    void Unselect();
    void FindInitialObjects();  // all active tiles of the scene

    // Tiles are baked as little as those that are placed later: no entity would go with them when they are removed.
    void BuildScene() override;
    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;

private:
    void ChoosePage(int page);
    void ChooseTile(int id);
    void ChooseVariant(PrefabType type, int variant);
    void UpdateContainer();
    void HandleCursor();
    void PointAtCenter();

    std::vector<Ref<RuntimeRoadTile>> sleepingTiles_;  // while the scene is baked
    PlacingType placingType_ = PlacingType::None;
    int selectedId_ = -1;
};

}  // namespace city::tiles
