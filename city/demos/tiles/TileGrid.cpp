/*
 * Keeps a record of which tile covers which cell, tells whether cells lie on the map, and shows
 * the marks at the pointer. The three components don't call each other: a caller asks GridBounds
 * and TileGrid about the same Footprint before it adds a tile.
 */
#include "city/demos/tiles/TileGrid.h"

#include "city/road/PositionHelper.h"
#include "city/utility/CollectionExtension.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city::tiles {

COMPONENT(TileGrid) { field("tileSettings", &TileGrid::tileSettings); }

COMPONENT(GridBounds) {
    field("tileSettings", &GridBounds::tileSettings);
    field("mapSize", &GridBounds::mapSize).Range(1, 1000).Help("Cells. Of an even number one less can be used");
}

COMPONENT(GridSceneView) {
    field("gridPrefab", &GridSceneView::gridPrefab);
    field("removeCellPrefab", &GridSceneView::removeCellPrefab);
}

// A tile of 2 by 1 cells with its left bottom at (3, 4) gets two entries, (3, 4) and (4, 4), which
// both lead to it.
void TileGrid::AddSegment(RuntimeRoadTile& tile) {
    Footprint{tile.LeftBottom(), tile.CurrentCellSize()}.Each([&](Int2 cell) { data_.Add(cell, tile); });
}

// The cells are worked out from the tile as it is now. Call this before the tile is moved or
// turned, or its old entries stay and those of other tiles may go.
void TileGrid::RemoveSegment(const RuntimeRoadTile& tile) {
    Footprint{tile.LeftBottom(), tile.CurrentCellSize()}.Each([&](Int2 cell) { data_.Remove(cell); });
}

RuntimeRoadTile* TileGrid::TryToGetTile(Int2 cell) const {
    Ref<RuntimeRoadTile> tile;
    data_.TryGetValue(cell, tile);
    return tile.Get();
}

// A large tile is met once for each of its cells in the area, so TryToAdd keeps it from being
// listed again.
std::vector<RuntimeRoadTile*> TileGrid::GetTiles(const Footprint& area) const {
    std::vector<RuntimeRoadTile*> tiles;
    area.Each([&](Int2 cell) {
        if (RuntimeRoadTile* tile = TryToGetTile(cell)) CollectionExtension::TryToAdd(tiles, tile);
    });
    return tiles;
}

// With a map of 50 cells half is 25, and distances up to 24 pass: 24 cells on either side and the
// middle one make 49.
bool GridBounds::IsAvailable(Int2 cell) const {
    const Int2 middle =
        PositionHelper::GetObjectPositionCellFromObjectPosition(Owner().Position(), mapSize, tileSettings->tileSize);
    const Int2 distance = glm::abs(cell - middle), half = mapSize / 2;
    return distance.x < half.x && distance.y < half.y;
}

bool GridBounds::IsAvailable(const Footprint& area) const {
    bool isInside = true;
    area.Each([&](Int2 cell) { isInside &= IsAvailable(cell); });
    return isInside;
}

void GridSceneView::OnCreate() {
    grid_ = GetStage().Copy(*gridPrefab, &Owner());
    removeCellObject_ = GetStage().Copy(*removeCellPrefab, &Owner());
    SetPlacingType(PlacingType::None);
}

void GridSceneView::SetPlacingType(PlacingType newPlacingType) {
    grid_->SetActive(newPlacingType == PlacingType::Add || newPlacingType == PlacingType::Remove);
    removeCellObject_->SetActive(newPlacingType == PlacingType::Remove);
}

void GridSceneView::SetPosition(const Vec3& position) {
    // Both marks are moved even while hidden, so that they appear in the right place when the mode
    // changes.
    for (const Ref<SceneObject>& mark : {grid_, removeCellObject_}) mark->SetPosition(position);
}

void GridSceneView::SetRemoveColor(bool isOverlapped) {
    const Color color = isOverlapped ? Rgb(0xFF0000) : Rgb(0xFFFFFF);
    Ref(removeCellObject_->Get<MeshRenderer>())->SharedMaterial().Set("_Color", color);
}

}  // namespace city::tiles
