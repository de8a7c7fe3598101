// Around the middle of their size.
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

namespace {

constexpr Color Wood = Rgb(0x9B6B43), Dark = Rgb(0x5E4330), Linen = Rgb(0xF0EBE0);

// `half` reaches to the middle of a leg, not to its outer side; a box takes its middle and its
// full size. The table's legs, from -0.38 to 0.33, are 0.71 high around -0.025, and their outer
// sides lie at 0.71 + 0.035 = 0.745, under a top that ends at 0.8.
void Legs(MeshBuilder& build, Vec2 half, float bottom, float top, float width) {
    for (const float x : {-half.x, half.x}) {
        for (const float z : {-half.y, half.y}) build.Box({x, (bottom + top) / 2, z}, {width, top - bottom, width});
    }
}

Mesh Table() {  // 1.6 x 0.76 x 0.9
    MeshBuilder build;
    build.SetColor(Wood);
    build.Box({0, 0.355f, 0}, {1.6f, 0.05f, 0.9f});
    build.SetColor(Dark);
    build.Box({0, 0.28f, 0}, {1.44f, 0.1f, 0.74f});
    Legs(build, {0.71f, 0.36f}, -0.38f, 0.33f, 0.07f);
    return build.Take();
}

Mesh Chair() {  // 0.46 x 0.92 x 0.48
    MeshBuilder build;
    build.SetColor(Wood);
    build.Box({0, 0, 0}, {0.46f, 0.05f, 0.46f});
    Legs(build, {0.2f, 0.2f}, -0.46f, 0, 0.045f);
    // The back is at negative z, so a chair faces +z. Bed, sofa and bookshelf have their backs on
    // the same side; keep to that, or one turn no longer suits them all.
    for (const float x : {-0.2f, 0.2f}) build.Box({x, 0.23f, -0.21f}, {0.045f, 0.46f, 0.045f});
    for (const float y : {0.2f, 0.4f}) build.Box({0, y, -0.21f}, {0.4f, 0.1f, 0.03f});
    build.SetColor(Rgb(0xC2452D));
    build.Box({0, 0.04f, 0.01f}, {0.4f, 0.04f, 0.4f});
    return build.Take();
}

Mesh Bed() {  // 1.6 x 1 x 2.1
    MeshBuilder build;
    build.SetColor(Dark);
    build.Box({0, 0, -1.02f}, {1.6f, 1, 0.06f});
    build.Box({0, -0.3f, 0}, {1.6f, 0.2f, 2.04f});
    Legs(build, {0.74f, 0.96f}, -0.5f, -0.3f, 0.08f);
    build.SetColor(Linen);
    build.Box({0, -0.1f, 0.02f}, {1.5f, 0.2f, 1.96f});
    for (const float x : {-0.37f, 0.37f}) build.Ball({x, 0.04f, -0.74f}, {0.32f, 0.09f, 0.2f});
    build.SetColor(Rgb(0x4F7C92));
    // 3 cm beyond the mattress at both sides and on top, 2 cm at the foot, so that their faces
    // don't share a plane and flicker.
    build.Box({0, -0.07f, 0.32f}, {1.56f, 0.2f, 1.4f});
    return build.Take();
}

Mesh Sofa() {  // 2 x 0.84 x 0.9
    MeshBuilder build;
    build.SetColor(Rgb(0x6C8B5A));
    build.Box({0, -0.17f, 0}, {2, 0.3f, 0.9f});
    build.Box({0, 0.12f, -0.35f}, {2, 0.6f, 0.2f});
    for (const float x : {-0.91f, 0.91f}) build.Box({x, 0.02f, 0}, {0.18f, 0.4f, 0.9f});
    build.SetColor(Rgb(0x7E9E6B));
    // On its side each seat cushion spans 0.01 to 0.81: a 2 cm gap in the middle, and 1 cm before
    // the arm at 0.82. It sinks 2 cm into the base, so no slit shows below.
    for (const float x : {-0.41f, 0.41f}) {
        build.Box({x, 0.03f, 0.09f}, {0.8f, 0.14f, 0.7f});
        build.Box({x, 0.25f, -0.2f}, {0.76f, 0.34f, 0.14f});
    }
    build.SetColor(Dark);
    Legs(build, {0.92f, 0.38f}, -0.42f, -0.3f, 0.06f);
    return build.Take();
}

Mesh Bookshelf() {  // 1.2 x 2 x 0.34
    MeshBuilder build;
    build.SetColor(Wood);
    for (const float x : {-0.58f, 0.58f}) build.Box({x, 0, 0}, {0.04f, 2, 0.34f});
    build.Box({0, 0, -0.16f}, {1.16f, 2, 0.02f});
    constexpr int Shelves = 6;
    constexpr Color Spines[] = {Rgb(0xA33B2E), Rgb(0x2F5D7C), Rgb(0xD3A23A), Rgb(0x4C7338), Rgb(0x7B4B7A), Rgb(0xE3DCCB)};
    for (int shelf = 0; shelf < Shelves; ++shelf) {
        const float y = -0.98f + 0.392f * static_cast<float>(shelf);
        build.SetColor(Wood);
        build.Box({0, y, 0}, {1.16f, 0.035f, 0.34f});
        // The topmost board closes the shelf and carries no books.
        if (shelf == Shelves - 1) break;
        float x = -0.54f;
        // Rows end at 0.4, 0.34 or 0.28, in turn. The test comes before a book is placed, so the
        // last one may pass that mark by up to 0.059, which still keeps it clear of the side at
        // 0.56.
        for (int book = 0; x < 0.4f - 0.06f * static_cast<float>(shelf % 3); ++book) {
            // Without chance, so each build gives the same books. As 5 and 7 share no factor,
            // seven in a row are of seven kinds. Book 2 on shelf 1 gets 13 % 7 = 6: 0.051 wide,
            // 0.26 high, and the first of the six colours again. The tallest, 0.32, fits below the
            // next board.
            const int kind = (book * 5 + shelf * 3) % 7;
            const float width = 0.035f + 0.008f * static_cast<float>(kind % 4),
                        height = 0.24f + 0.02f * static_cast<float>(kind % 5);
            build.SetColor(Spines[static_cast<size_t>(kind) % std::size(Spines)]);
            build.Box({x + width / 2, y + 0.02f + height / 2, 0.02f}, {width - 0.004f, height, 0.24f});
            x += width;
        }
    }
    return build.Take();
}

Mesh FloorLamp() {  // 0.44 x 1.7 x 0.44
    MeshBuilder build;
    build.SetColor(Rgb(0x3A3F44));
    build.Cylinder({0, -0.85f, 0}, {0, -0.81f, 0}, 0.17f, 12);
    build.Cylinder({0, -0.81f, 0}, {0, 0.6f, 0}, 0.018f, 6);
    build.SetColor(Rgb(0xFFE2A8), Surface::Lamp);
    build.Cylinder({0, 0.5f, 0}, {0, 0.85f, 0}, 0.22f, 14, 0.14f);
    return build.Take();
}

Mesh HousePlant() {  // 0.6 x 1.3 x 0.6
    MeshBuilder build;
    build.SetColor(Rgb(0xB5653F));
    build.Cylinder({0, -0.65f, 0}, {0, -0.3f, 0}, 0.14f, 12, 0.2f);
    build.SetColor(Rgb(0x6B4F3A));
    build.Cylinder({0, -0.32f, 0}, {0, 0.2f, 0}, 0.025f, 5);
    build.SetColor(Rgb(0x4F8A3C), Surface::Leaves);
    build.Ball({0, 0.3f, 0}, {0.28f, 0.33f, 0.28f}, 0.2f, 1);
    build.Ball({0.08f, 0.02f, 0.06f}, {0.22f, 0.18f, 0.22f}, 0.2f, 2);
    return build.Take();
}

const Meshes::Named Furniture[] = {
    {"Table", Table},         {"Chair", Chair},           {"Bed", Bed}, {"Sofa", Sofa}, {"Bookshelf", Bookshelf},
    {"FloorLamp", FloorLamp}, {"HousePlant", HousePlant},
};

// Around a building plot: a post with a painted top, and a line between two posts that is 1 m long along x.
Mesh PlotPost() {
    MeshBuilder build;
    build.SetColor(Rgb(0xE8E2D6));
    // Stands on y = 0, as the sign's legs do, while furniture has its origin at half its height.
    build.Box({0, 0.35f, 0}, {0.1f, 0.7f, 0.1f});
    build.SetColor(Rgb(0xFFFFFF), Surface::Cloth);
    // 1 cm beyond the post on each side and at the top, so the paint covers the wood instead of
    // sharing faces with it.
    build.Box({0, 0.62f, 0}, {0.12f, 0.18f, 0.12f});
    return build.Take();
}

Mesh PlotLine() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Cloth);
    build.Floor(std::array{Vec2(-0.5f, -0.06f), Vec2(0.5f, -0.06f), Vec2(0.5f, 0.06f), Vec2(-0.5f, 0.06f)}, 0.006f);
    return build.Take(/*decal=*/3);
}

// A board on two legs, for a word above it.
Mesh PlotSign() {
    MeshBuilder build;
    build.SetColor(Dark);
    for (const float x : {-0.45f, 0.45f}) build.Box({x, 0.55f, 0}, {0.07f, 1.1f, 0.07f});
    build.SetColor(Linen);
    build.Box({0, 0.95f, 0.03f}, {1.2f, 0.6f, 0.04f});
    build.SetColor(Rgb(0x3F6B8A));  // a house
    build.Box({0, 0.85f, 0.055f}, {0.3f, 0.2f, 0.01f});
    build.SetColor(Rgb(0xC2452D));
    // The same corners in both orders, so that the roof has a front on either side. At z = 0.06 it
    // lies 1 cm before the board.
    build.Triangle({-0.22f, 0.95f, 0.06f}, {0, 1.14f, 0.06f}, {0.22f, 0.95f, 0.06f});
    build.Triangle({0.22f, 0.95f, 0.06f}, {0, 1.14f, 0.06f}, {-0.22f, 0.95f, 0.06f});
    return build.Take();
}

const Meshes::Named Plots[] = {{"PlotPost", PlotPost}, {"PlotLine", PlotLine}, {"PlotSign", PlotSign}};

}  // namespace

}  // namespace game
