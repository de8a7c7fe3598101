// A slot machine, and the symbols on its reels. It looks along z, so a player sees x lead to the left. The reels stand 1.3 m
// above the ground.
#include "engine/render/Mesh.h"

namespace engine {

namespace {

// Builds the cabinet of a slot machine and six symbols, each as a mesh of its own. The cabinet
// stands on its origin, with a framed window around the height of the reels that two bars part
// into three. The symbols are built around their own middles, so they can be put at the height of
// the reels as they are. Colour and place stay in a builder until they are set again.
const Color Brass = Rgb(0xC9962B);

// Four bars around a window.
void Frame(MeshBuilder& build, const Vec3& middle, Vec2 size, float width, float depth) {
    for (const float side : {-1.0f, 1.0f}) {
        // The upright bars take in the corners and the level ones fit between them, so none
        // overlap. Around 0.74 by 0.34 with a width of 0.035, the uprights stand at 0.3875 and are
        // 0.41 high.
        build.Box(middle + Vec3(side * (size.x + width) / 2, 0, 0), {width, size.y + 2 * width, depth});
        build.Box(middle + Vec3(0, side * (size.y + width) / 2, 0), {size.x, width, depth});
    }
}

Mesh Cabinet() {
    MeshBuilder build;
    build.SetColor(Rgb(0x8E1F24), Surface::Paint);
    build.Box({0, 0.45f, -0.05f}, {0.9f, 0.9f, 0.6f});
    build.Box({0, 1.3f, -0.12f}, {0.9f, 0.8f, 0.46f});
    // Leads from the deep lower part to the shallow upper one. Both have their backs at z = -0.35,
    // so only the front slopes.
    build.Block({0, 0.9f, -0.05f}, {0.9f, 0.6f}, {0, 1.0f, -0.12f}, {0.9f, 0.46f});
    build.Block({0, 1.7f, -0.12f}, {0.9f, 0.46f}, {0, 1.98f, -0.12f}, {0.7f, 0.3f});
    build.SetColor(Rgb(0x2A2320));
    build.Box({0, 0.04f, -0.05f}, {0.94f, 0.08f, 0.64f});
    build.Box({0, 0.5f, 0.26f}, {0.5f, 0.16f, 0.02f});  // where coins would fall
    build.SetColor(Rgb(0xE6E1D4));
    // 5 mm in front of the cabinet's face at 0.11. The brass frame stands out to 0.2, which leaves
    // a recess before this board.
    build.Box({0, 1.3f, 0.105f}, {0.74f, 0.34f, 0.02f});
    build.SetColor(Brass, Surface::Paint);
    Frame(build, {0, 1.3f, 0.15f}, {0.74f, 0.34f}, 0.035f, 0.1f);
    // They leave three openings of nearly 0.24 m each, wider than any of the symbols.
    for (const float x : {-0.125f, 0.125f}) build.Box({x, 1.3f, 0.135f}, {0.012f, 0.34f, 0.05f});
    Frame(build, {0, 0.5f, 0.265f}, {0.5f, 0.16f}, 0.02f, 0.04f);
    build.Box({0, 1.84f, 0.065f}, {0.62f, 0.15f, 0.03f});
    // The lever.
    build.Cylinder({-0.45f, 1.15f, -0.08f}, {-0.53f, 1.15f, -0.08f}, 0.05f, 12);
    build.Cylinder({-0.51f, 1.15f, -0.08f}, {-0.51f, 1.55f, -0.02f}, 0.014f, 8);
    build.SetColor(Rgb(0x15171A));
    build.Ball({-0.51f, 1.58f, -0.015f}, Vec3(0.045f));
    build.SetColor(Rgb(0xFFE6A8), Surface::Lamp);
    for (int lamp = 0; lamp < 7; ++lamp) build.Ball({-0.27f + 0.09f * static_cast<float>(lamp), 1.84f, 0.085f}, Vec3(0.02f));
    return build.Take();
}

Mesh Cherries() {
    MeshBuilder build;
    build.SetColor(Rgb(0x3F6B2A));
    build.Cylinder({-0.045f, -0.03f, 0}, {0.02f, 0.085f, 0}, 0.005f, 6);
    build.Cylinder({0.05f, -0.045f, 0}, {0.02f, 0.085f, 0}, 0.005f, 6);
    build.Ball({0.05f, 0.08f, 0}, {0.035f, 0.015f, 0.01f});
    build.SetColor(Rgb(0xA3161F));
    build.Ball({-0.045f, -0.045f, 0}, Vec3(0.04f));
    build.Ball({0.05f, -0.06f, 0.01f}, Vec3(0.04f));
    return build.Take();
}

Mesh Lemon() {
    MeshBuilder build;
    build.SetColor(Rgb(0xE2C22A));
    // The parts are given along the lemon's own axes and tilted as one, leaf included.
    build.SetPlace(Zero, AngleAxis(30, Forward));
    build.Ball(Zero, {0.082f, 0.056f, 0.056f});
    build.Ball({0.08f, 0, 0}, {0.018f, 0.014f, 0.014f});
    build.Ball({-0.08f, 0, 0}, {0.014f, 0.012f, 0.012f});
    build.SetColor(Rgb(0x4F7A2C));
    build.Ball({0.065f, 0.05f, 0.01f}, {0.035f, 0.013f, 0.01f});
    return build.Take();
}

Mesh Bell() {
    MeshBuilder build;
    build.SetColor(Brass, Surface::Paint);
    build.Cylinder({0, -0.055f, 0}, {0, -0.04f, 0}, 0.085f, 18, 0.075f);
    build.Cylinder({0, -0.04f, 0}, {0, 0.04f, 0}, 0.07f, 18, 0.05f);
    build.Ball({0, 0.04f, 0}, {0.05f, 0.035f, 0.05f});
    build.Ball({0, 0.085f, 0}, Vec3(0.014f));
    build.SetColor(Rgb(0x6B4A16));
    build.Ball({0, -0.065f, 0}, Vec3(0.02f));
    return build.Take();
}

// Open at its lower end.
Mesh Horseshoe() {
    MeshBuilder build;
    constexpr int Pieces = 14;
    const auto at = [](int piece, float radius) {
        // 0 is the top, and each piece takes 280 / 14 = 20 degrees, so 80 stay open at the bottom.
        const float angle = (-140 + 280.0f * static_cast<float>(piece) / Pieces) * DegreesToRadians;
        return Vec3(std::sin(angle), std::cos(angle) * 1.12f, 0) * radius;
    };
    build.SetColor(Rgb(0x4E6C8C), Surface::Paint);
    for (int piece = 0; piece < Pieces; ++piece) build.Cylinder(at(piece, 0.065f), at(piece + 1, 0.065f), 0.02f, 8);
    build.SetColor(Rgb(0xD8DCE0));
    // Corner 7 is the top, so 1 mirrors 13, 3 mirrors 11 and 5 mirrors 9. The nails show at the
    // front alone.
    for (const int nail : {1, 3, 5, 9, 11, 13}) build.Ball(at(nail, 0.065f) + Forward * 0.018f, Vec3(0.006f));
    return build.Take();
}

Mesh Diamond() {
    MeshBuilder build;
    build.SetColor(Rgb(0x3FA0C8), Surface::Paint);
    build.Cylinder({0, -0.085f, 0}, {0, 0.025f, 0}, 0.001f, 8, 0.085f);
    build.SetColor(Rgb(0x8FD0E6), Surface::Paint);
    // Begins with the width and the 8 sides that the lower cone ended with, so the facets meet in
    // one edge.
    build.Cylinder({0, 0.025f, 0}, {0, 0.065f, 0}, 0.085f, 8, 0.05f);
    return build.Take();
}

Mesh Seven() {
    MeshBuilder build;
    build.SetColor(Rgb(0xB5161E), Surface::Paint);
    build.Box({0, 0.07f, 0}, {0.13f, 0.036f, 0.03f});
    // The turn moves the upper end towards negative x, which is the player's right, so the leg
    // hangs from the right end of the bar.
    build.SetPlace({-0.008f, -0.012f, 0}, AngleAxis(24, Forward));
    build.Box(Zero, {0.04f, 0.165f, 0.03f});
    return build.Take();
}

MESH("SlotMachine", Cabinet);
MESH("Cherries", Cherries);
MESH("Lemon", Lemon);
MESH("Bell", Bell);
MESH("Horseshoe", Horseshoe);
MESH("Diamond", Diamond);
MESH("Seven", Seven);

}  // namespace

}  // namespace engine
