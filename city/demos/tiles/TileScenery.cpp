// What the scene of the tile game looks like around the roads.
#include "city/City.h"
#include "engine/base/Random.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city::tiles {

namespace {

// 24.5 cells are half of the 49 that can be used of 50, which makes 588 m. Island, path and trees
// are all measured from here, so a change of the map's size or of the tiles' has to be made here
// too.
constexpr float CellSide = 24, HalfMap = 24.5f * CellSide;  // as the tiles and the bounds in the scene have them
constexpr float GroundHeight = -0.1f;                       // below the gutters

std::array<Vec2, 4> Square(float half) { return {{{-half, -half}, {half, -half}, {half, half}, {-half, half}}}; }

// Half reaches to the outer edge, and the width goes inwards from there. One strip is drawn at +z
// and turned by quarters. The place is set back at the end, or what the caller builds next would
// be turned as well.
void AddFrame(MeshBuilder& build, float half, float width, float height) {
    for (int side = 0; side < 4; ++side) {
        build.SetPlace(Zero, AngleAxis(90.0f * static_cast<float>(side), Up));
        build.Quad({-half, height, half - width}, {-half, height, half}, {half, height, half}, {half, height, half - width});
    }
    build.SetPlace(Zero);
}

// An island, with a path around the part that can be built on.
Mesh TileIsland() {
    constexpr float Beach = 150, Shore = 170, Sea = 3000;  // metres beyond the map
    MeshBuilder build;
    build.SetColor(Rgb(0x3E7C94), Surface::Water);
    // The water lies at -1.1 m and runs on beneath the island.
    build.Floor(Square(HalfMap + Sea), GroundHeight - 1);
    build.SetColor(Rgb(0xD8C79A), Surface::Asphalt);
    // The sides slope from 758 m out at -1.6 m to 738 m out at -0.4 m, so they pass through the
    // water's surface and form the shore. Block takes whole widths, hence the doubling.
    build.Block({0, GroundHeight - 1.5f, 0}, Vec2(2 * (HalfMap + Shore)), {0, GroundHeight - 0.3f, 0},
                Vec2(2 * (HalfMap + Beach)));
    build.SetColor(Rgb(0x6E8B4E), Surface::Grass);
    // The grass ends 10 m before the upper edge of the sand, which leaves a strip of beach in
    // sight.
    build.Floor(Square(HalfMap + Beach - 10), GroundHeight);
    build.SetColor(Rgb(0xC9BC9C), Surface::Asphalt);
    // The path covers 588 to 590 m, just outside the last cells, and lies 5 cm above the grass so
    // that the two surfaces don't flicker.
    AddFrame(build, HalfMap + 2, 2, GroundHeight + 0.05f);
    return build.Take();
}
MESH("TileIsland", TileIsland);

// The cells around the pointer; the lines fade away from it.
Mesh TileCursorGrid() {
    constexpr int Reach = 4;
    constexpr float Width = 0.25f, Height = 0.12f;
    MeshBuilder build;
    for (const float turn : {0.0f, 90.0f}) {
        build.SetPlace(Zero, AngleAxis(turn, Up));
        for (int line = -Reach; line < Reach; ++line) {
            for (int part = -Reach; part <= Reach; ++part) {
                // Half a cell is added so that the lines fall on the borders of cells, from -3.5
                // to 3.5 cells, when the mark stands in the middle of one.
                const float x = (static_cast<float>(line) + 0.5f) * CellSide, z = static_cast<float>(part) * CellSide;
                // The distance is that of the piece's middle, and it fades out at 96 m: a piece at
                // (12, 0) gets 0.875, while one at (12, 96) is left out.
                const float alpha = 1 - std::sqrt(x * x + z * z) / (CellSide * Reach);
                if (alpha <= 0) continue;
                build.SetColor(Rgb(0xFFFFFF, alpha));
                build.Quad({x - Width, Height, z - CellSide / 2}, {x - Width, Height, z + CellSide / 2},
                           {x + Width, Height, z + CellSide / 2}, {x + Width, Height, z - CellSide / 2});
            }
        }
    }
    return build.Take();
}
MESH("TileCursorGrid", TileCursorGrid);

Mesh TileRemoveMark() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF));
    AddFrame(build, CellSide / 2, 1.2f, 0.3f);
    for (const float turn : {45.0f, 135.0f}) {
        build.SetPlace(Zero, AngleAxis(turn, Up));
        build.Quad({-0.6f, 0.3f, -5}, {-0.6f, 0.3f, 5}, {0.6f, 0.3f, 5}, {0.6f, 0.3f, -5});
    }
    return build.Take();
}
MESH("TileRemoveMark", TileRemoveMark);

}  // namespace

// Trees between the map and the beach, with a clearing in the middle of each side.
struct TileWoods : Component {
    void OnCreate() override {
        constexpr float Depth = 120, Step = 10;  // metres
        constexpr Vec2 Clearing{46, 84};
        constexpr const char* Trees[] = {"Linden", "Birch", "Fir"};
        // The seed is constant, so the same wood grows each time. One draw more or less in the
        // loops, or another clearing, changes the trees that come after it.
        RandomGenerator random = RandomGenerator::FromIndex(1);
        for (int side = 0; side < 4; ++side) {
            const Quat turn = AngleAxis(90.0f * static_cast<float>(side), Up);
            // Each strip reaches 120 m beyond the map at one end only. The next side covers the
            // other corner, so no corner is planted twice.
            for (float x = -HalfMap - Depth; x < HalfMap; x += Step) {
                for (float depth = Step; depth < Depth; depth += Step) {
                    const Vec2 at(x + random.NextFloat(-4, 4), depth + random.NextFloat(-4, 4));
                    const int kind = random.NextInt(0, 5);
                    const float scale = random.NextFloat(0.8f, 1.3f);
                    // Kinds 3 and 4 have no tree and leave gaps, about two spots in five. This
                    // check has to stay before Trees[kind], which has three entries. The clearing
                    // is 92 m wide and 84 m deep.
                    if (kind > 2 || (std::abs(at.x) < Clearing.x && at.y < Clearing.y)) continue;
                    SceneObject& tree = GetStage().Create(Trees[kind], &Owner());
                    tree.SetLocalPosition(turn * Vec3(at.x, GroundHeight, HalfMap + at.y));
                    tree.SetLocalRotation(AngleAxis(random.NextFloat(0, 360), Up));
                    tree.SetLocalScale(Vec3(scale));
                    tree.Add<MeshRenderer>().mesh = Trees[kind];
                }
            }
        }
    }
};
COMPONENT(TileWoods) {}

}  // namespace city::tiles
