/*
 * Draws a debug layer over the tile game: outlines of the maps, of the areas for the view and of
 * the tiles, and a disc at each open side. It finds the objects on the current stage anew at each
 * drawing, keeps nothing, and changes none of them.
 */
#include "city/demos/tiles/TileGameCamera.h"
#include "city/demos/tiles/TileGrid.h"
#include "engine/render/DebugLayers.h"
#include "engine/scene/Stage.h"

#include <fmt/core.h>

namespace city::tiles {

namespace {

constexpr Color MapColor = Rgb(0x4AA8FF), ViewColor = Rgb(0xFFD24A), TileColor = Rgb(0xFFFFFF), OpenColor = Rgb(0x4BE36B);

// The size is turned with the object, and its y runs along the object's z axis. The corners go
// round in order, and the remainder joins the fourth to the first.
void AddRectangle(DrawList& shapes, const SceneObject& object, const Vec3& middle, Vec2 size, const Color& color) {
    const Vec3 x = object.Rotation() * Vec3(size.x / 2, 0, 0), z = object.Rotation() * Vec3(0, 0, size.y / 2);
    const Vec3 corners[] = {middle - x - z, middle - x + z, middle + x + z, middle + x - z};
    for (size_t i = 0; i < 4; ++i) shapes.Line(corners[i], corners[(i + 1) % 4], color, 0.3f);
}

void AddTile(DrawList& shapes, const RuntimeRoadTile& tile) {
    const SceneObject& object = tile.Owner();
    AddRectangle(shapes, object, object.Position(), Vec2(tile.cellSize) * tile.TileSize(), TileColor);
    for (const ConnectDirection side : FlagUtils::EachSide) {
        const Int2 way = FlagUtils::GetDirectionOffset(side);
        // Sides are offsets in cells along the world's axes, so y becomes z. With tiles of 24 m
        // the side (1, 0) gets its disc 12 m along x.
        const Vec3 border = object.Position() + Vec3(way.x, 0, way.y) * (tile.TileSize() / 2);
        if (HasAny(tile.CurrentFlags(), side)) shapes.Disc(border, 0.8f, OpenColor);
    }
}

void DrawTiles(LayerCanvas& canvas, World&, const Camera&) {
    const Stage& stage = Stage::Current();
    for (const GridBounds* map : stage.FindAll<GridBounds>()) {
        // Must agree with GridBounds::IsAvailable. The division comes first, in whole numbers: 50
        // cells give 25 * 2 - 1 = 49.
        const Vec2 usable(map->mapSize / 2 * 2 - 1);
        AddRectangle(canvas.Shapes, map->Owner(), map->Owner().Position(), usable * map->tileSettings->tileSize, MapColor);
    }
    // This mapSize is drawn as metres, whereas that of GridBounds counts cells.
    for (const CameraMapBounds* view : stage.FindAll<CameraMapBounds>())
        AddRectangle(canvas.Shapes, view->Owner(), view->Owner().Position(), view->mapSize, ViewColor);
    const std::vector<RuntimeRoadTile*> tiles = stage.FindAll<RuntimeRoadTile>();
    for (const RuntimeRoadTile* tile : tiles) AddTile(canvas.Shapes, *tile);
    if (!tiles.empty()) canvas.Lines.push_back(fmt::format("{} road tiles", tiles.size()));
}
DEBUG_LAYER("tiles", "Road tiles with their open sides, their map (blue), and where the view can go (yellow)", DrawTiles);

}  // namespace

}  // namespace city::tiles
