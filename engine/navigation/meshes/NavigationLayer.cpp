/*
 * Draws the debug layer for navigation: the polygons of tiles near the camera in the colour of
 * their area, the path ahead of each agent, and a line of counts. DrawNavigation reads the meshes
 * and movers from the current registry and leaves single tiles to DrawTile.
 */
#include "engine/navigation/agents/Mover.h"
#include "engine/render/DebugLayers.h"

namespace engine::navigation {

namespace {

constexpr Vec3 Lift{0, 0.2f, 0};                                                           // above what is only drawn
constexpr Color AreaColors[NavAreaCount] = {Rgb(0x4DB8FF), Rgb(0xFFB02E), Rgb(0x3DD68C)};  // by NavArea

void DrawTile(DrawList& list, const dtMeshTile& tile) {
    std::vector<Vec3> corners;
    for (const dtPoly& polygon : std::span(tile.polys, tile.header->polyCount)) {
        corners.clear();
        // Vertices are three floats each, so vertex 4 begins at float 12.
        for (const int index : std::span(polygon.verts, polygon.vertCount))
            corners.push_back(AsVec3(&tile.verts[index * 3]) + Lift);
        // TileBuilder stores the plain NavArea in a polygon, so it serves as the index.
        const Color& color = AreaColors[polygon.getArea()];
        list.Polygon(corners, {color.R, color.G, color.B, 0.35f});
        // The first corner is repeated to close the outline, after the filled polygon has been
        // drawn without it.
        corners.push_back(corners.front());
        list.Line(corners, color);
    }
}

void DrawNavigation(LayerCanvas& canvas, World&, const Camera& camera) {
    // At least 80 m, and more from high up: a camera at 100 m sees tiles within 200 m.
    const float reach = std::max(80.0f, camera.Position.y * 2);
    const Registry& registry = *Registry::Current();
    int tiles = 0, due = 0;
    for (const TiledMesh* mesh : registry.Meshes) {
        if (!mesh->IsOn()) continue;
        due += mesh->DueTiles();
        for (int i = 0; i < mesh->Tiles().getMaxTiles(); ++i) {
            const dtMeshTile& tile = *mesh->Tiles().getTile(i);
            // A slot without a header holds no tile.
            if (!tile.header) continue;
            ++tiles;
            // Measured on the ground to the tile's lowest corner. Tiles out of reach are still
            // counted.
            if (Distance({tile.header->bmin[0], 0, tile.header->bmin[2]}, Flat(camera.Position)) < reach)
                DrawTile(canvas.Shapes, tile);
        }
    }
    for (Mover* mover : registry.Movers) {
        // Brings the path up to date before its position and corners are read.
        mover->Sync();
        Vec3 from = mover->Position();
        for (const Vec3& corner : mover->Corners())
            canvas.Shapes.Line(std::exchange(from, corner) + Lift, corner + Lift, Rgb(0xFF5A4D), 0.06f);
    }
    canvas.Lines.push_back(fmt::format("{} navigation tiles, {} due; {} obstacles, {} agents", tiles, due,
                                       registry.Obstacles.size(), registry.Movers.size()));
}
DEBUG_LAYER("navigation", "The navigation meshes with their areas and holes, and the paths of agents", DrawNavigation);

}  // namespace

}  // namespace engine::navigation
