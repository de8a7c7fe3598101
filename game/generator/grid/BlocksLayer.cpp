/*
 * Draws a debug layer over the current stage: a coloured square and a label for each block,
 * squares for the markers, and discs and lines for border points and their streets. The components
 * are looked up anew at each drawing, and nothing is kept in between.
 */
#include "engine/render/DebugLayers.h"
#include "engine/scene/Stage.h"
#include "game/generator/Block.h"
#include "game/generator/BlockBorderPoint.h"
#include "game/generator/BuildingMarkers.h"

#include <fmt/core.h>

namespace game {

namespace {

constexpr Color RegionColors[] = {Rgb(0x0000FF), Rgb(0xFF0000), Rgb(0x00FF00), Rgb(0xFFEB04),
                                  Rgb(0xFF00FF), Rgb(0x00FFFF), Rgb(0xFFFFFF), Rgb(0x000000)};

// The corners are given in the object's own space, so the square moves and turns with it; size is
// the full side, hence the half.
void DrawSquare(DrawList& list, const SceneObject& object, float size, const Color& color) {
    const auto corner = [&](float x, float z) { return object.ToWorld(Vec3(x, 0, z) * (size / 2)); };
    list.Polygon(std::array{corner(-1, -1), corner(-1, 1), corner(1, 1), corner(1, -1)}, {color.R, color.G, color.B, 0.4f});
}

template <typename Marker>
void DrawMarkers(DrawList& list, const Stage& stage, float size) {
    for (const Marker* marker : stage.FindAll<Marker>()) DrawSquare(list, marker->Owner(), size, marker->color);
}

void DrawBlocks(LayerCanvas& canvas, World&, const Camera&) {
    const Stage& stage = Stage::Current();
    DrawList& list = canvas.Shapes;
    for (const _block* block : stage.FindAll<_block>()) {
        const Vec3 middle = block->Owner().Position();
        // Taking 2 off the length keeps adjoining squares apart. The cast and the remainder hold
        // the index within the eight colours: region 9 gets colour 1.
        DrawSquare(list, block->Owner(), block->length - 2, RegionColors[static_cast<size_t>(block->_Region) % 8]);
        list.Text(middle, fmt::format("{} ({}, {})", block->Name(), block->city_grid_x, block->city_grid_z), Rgb(0xFFFFFF));
    }
    DrawMarkers<_building>(list, stage, 5);
    DrawMarkers<_buildingLarge>(list, stage, 10);
    DrawMarkers<_poi>(list, stage, 30);
    DrawMarkers<_indicator>(list, stage, 1);
    for (const BlockBorderPoint* point : stage.FindAll<BlockBorderPoint>()) {
        const Vec3 place = point->Owner().Position();
        list.Disc(place, 1, Rgb(0xFF0000));
        for (const auto& next : point->streets) {
            // Each point draws its own half of a street, so a link known to only one of the two
            // ends shows as half a line.
            if (next) list.Line(place, (place + next->Owner().Position()) / 2.0f, Rgb(0xFF0000), 0.3f);
        }
    }
}
DEBUG_LAYER("blocks", "Of a generated city: regions, streets, and where houses were wanted", DrawBlocks);

}  // namespace

}  // namespace game
