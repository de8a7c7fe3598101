#pragma once

#include "city/demos/tiles/Previews.h"
#include "city/demos/tiles/TileFactory.h"
#include "city/demos/tiles/TileGrid.h"
#include "engine/base/Json.h"
#include "engine/scene/Event.h"

namespace city::tiles {

enum class CollisionTileType : int { Replace, Forbid };

struct TileGameSettings : SettingsAsset {
    CollisionTileType collisionTileType = CollisionTileType::Replace;
    bool autoRecalcNeighbors = true;
    bool autoRecalcAfterDestroy = true;
    bool showRecalculatedPreviewTile = true;
    bool showRecalculatedNeigbourPreviewTile = true;
};

// Moves the ghost of the chosen tile over the grid, places and removes tiles, and keeps roads joined: a tile whose neighbours
// have changed is replaced by the piece that opens towards them. One plan says what placing would change. The ghosts show it,
// and placing carries it out.
class RuntimeRoadTilePlacer : public Component {
public:
    Ref<SceneObject> tilesParent;
    Ref<GridBounds> gridBounds;
    Ref<GridSceneView> gridView;
    Ref<TileGrid> tileGrid;
    Ref<TileFactory> tileFactory;
    Ref<PreviewService> previewService;
    Ref<TileGameSettings> tileGameSettings;

    bool TileSelected() const { return selected_; }
    void SelectTile(RuntimeRoadTile& prefab);
    void UnselectTile();
    void SetPlacingType(PlacingType newPlacingType);

    void UpdatePos(const Vec3& position);  // to the cell at this place
    void RotateSegment();                  // a quarter turn clockwise
    bool PlaceSegment();                   // false, and nothing has changed, where the tile cannot stand
    bool RemoveSegment();                  // false: there was none
    // Lists a tile that stands in the scene already. False when another one has a cell of it.
    bool AddSegment(RuntimeRoadTile& tile);

    // Of a road beyond the map: it is there, or gone, and the tiles before it open towards it, or close.
    void JoinOutside(RuntimeRoadTile& tile);
    void PartFromOutside(const RuntimeRoadTile& tile);
    bool WasOutside(const RuntimeRoadTile& tile) const;  // when the board was kept

    Event<> Changed;  // what lies there, by the player

    // All tiles that lie there, to be kept; and laid again. What fits no longer is left out.
    Json Board() const;
    void Lay(const Json& board);

private:
    struct Piece {
        Ref<RuntimeRoadTile> Prefab;
        Vec3 Position;
        Quat Rotation;
    };
    struct Change {
        Ref<RuntimeRoadTile> Tile;
        Piece Becomes;
    };
    struct Plan {
        Piece Placed;
        std::vector<RuntimeRoadTile*> Replaced;  // all that lie under it
        std::vector<Change> Neighbours;
    };

    Footprint SelectedArea() const { return {selected_->LeftBottom(), selected_->CurrentCellSize()}; }
    bool CanPlace() const;
    Plan PlanPlacing() const;
    ConnectDirection FindOpenSides(const RuntimeRoadTile& tile, std::span<RuntimeRoadTile* const> leaving) const;
    // What a tile becomes so that it is open to exactly these sides. None when it can stay.
    std::optional<Piece> Reshaped(const RuntimeRoadTile& tile, const Vec3& position, const Quat& rotation,
                                  ConnectDirection sides) const;
    std::optional<Change> ChangeOf(RuntimeRoadTile& neighbour, ConnectDirection sides) const;

    void OnTilePosChanged();
    void ShowSelected();
    void ShowPlan();
    void Hide(RuntimeRoadTile& tile);
    void ResetOverlappedView();

    RuntimeRoadTile* Pointed() const;  // that can be removed; null: none
    void CloseAround(const Footprint& area);
    RuntimeRoadTile& CreateTile(const Piece& piece) const;
    void Apply(const Change& change);
    void Remove(RuntimeRoadTile& tile);

    std::vector<Int2> outside_;  // the first cells of the roads beyond the map that are there
    PlacingType placingType_ = PlacingType::None;
    std::optional<Int2> currentLeftBottom_;  // none until the pointer has come to the grid
    PreviewMesh* selected_ = nullptr;
    std::vector<const PreviewMesh*> ghosts_;         // of what the selected tile and its neighbours would become
    std::vector<Ref<RuntimeRoadTile>> hiddenTiles_;  // in whose place ghosts are shown
};

}  // namespace city::tiles
