// The chest. A scale of 200 makes it as large as a real one.
#include "engine/render/Material.h"
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

namespace {

constexpr float UsualScale = 200;
constexpr float Width = 1.2f, Depth = 0.8f, Height = 0.5f, Board = 0.05f;  // metres
const Color Oak = Rgb(0x7A4A26), DarkOak = Rgb(0x5A351B), Brass = Rgb(0xD9A441), Gold = Rgb(0xFFC83D);

Mesh Shrunk(Mesh mesh) {
    for (MeshVertex& vertex : mesh.Vertices) vertex.Position /= UsualScale;
    return mesh;
}

// Open at its top, with gold up to the rim. Its front is where z is low.
Mesh Chest() {
    MeshBuilder build;
    build.SetColor(Oak);
    for (const float side : {-1.0f, 1.0f}) {
        build.Box({0, Height / 2, side * (Depth - Board) / 2}, {Width, Height, Board});
        build.Box({side * (Width - Board) / 2, Height / 2, 0}, {Board, Height, Depth});
    }
    build.SetColor(DarkOak);
    // These are whole slabs and not rings, so the first one is also the floor. The extra 6 mm let
    // them stand out by 3 mm on each side; faces in the same plane as the boards would flicker.
    const auto addAround = [&](float height, float thickness) {
        build.Box({0, height, 0}, {Width + 0.006f, thickness, Depth + 0.006f});
    };
    addAround(Board / 2, Board);
    for (const float height : {0.17f, 0.33f}) addAround(height, 0.012f);
    build.SetColor(Brass, Surface::Paint);
    // ChestLid uses the same four x and the same 15 mm in front of the wood, so the straps run on
    // from chest to lid. Change both together.
    for (const float x : {-0.57f, -0.28f, 0.28f, 0.57f}) {
        build.Box({x, Height / 2, -Depth / 2}, {0.07f, Height, 0.03f});
        build.Box({x, Height / 2, Depth / 2}, {0.07f, Height, 0.03f});
    }
    build.Box({0, Height - 0.03f, -Depth / 2}, {Width, 0.05f, 0.026f});
    build.Box({0, Height - 0.1f, -Depth / 2 - 0.01f}, {0.2f, 0.2f, 0.04f});
    build.SetColor(Rgb(0x1C1512));
    build.Box({0, Height - 0.11f, -Depth / 2 - 0.03f}, {0.03f, 0.07f, 0.012f});
    build.SetColor(Gold, Surface::Lamp);
    // The radii reach the inner faces of the boards, 0.6 - 0.05 = 0.55 and 0.35; the top lies at
    // 0.4 + 0.13 = 0.53, a little above the rim.
    build.Ball({0, Height - 0.1f, 0}, {Width / 2 - Board, 0.13f, Depth / 2 - Board}, 0.12f, 3);
    return Shrunk(build.Take());
}

// Half a barrel. It turns about its own origin, the hinge at the back.
Mesh ChestLid() {
    constexpr int Planks = 7;
    constexpr float Radius = Depth / 2;
    MeshBuilder build;
    const Vec3 middle(0, 0, -Radius);
    const auto at = [&](int plank, float x) {
        // Plank 0 begins at angle 0, which is z = 0 at the hinge; the last one ends at Pi, which
        // is z = -0.8 at the front.
        const float angle = Pi * static_cast<float>(plank) / Planks;
        return middle + Vec3(x, std::sin(angle) * Radius, std::cos(angle) * Radius);
    };
    for (int plank = 0; plank < Planks; ++plank) {
        const float degrees = 180 * (static_cast<float>(plank) + 0.5f) / Planks;
        const auto addArch = [&](const Color& color, Surface surface, float x, float width, float thickness, float proud) {
            build.SetColor(color, surface);
            build.SetPlace(middle, AngleAxis(-degrees, Right));
            // The tangent gives the side of a polygon around the circle, 2 * 0.4 * tan(Pi / 14) =
            // 0.183 m, so that the outer faces of neighbouring boards meet without a gap. That
            // face lies at Radius + proud whatever the thickness.
            build.Box({x, 0, Radius - thickness / 2 + proud}, {width, 2 * Radius * std::tan(Pi / 2 / Planks), thickness});
            // Without this the triangles of the ends, which are already in the lid's own space,
            // would be turned as well.
            build.SetPlace(Zero);
        };
        addArch(plank % 2 ? Oak : DarkOak, Surface::Plain, 0, Width, Board, 0);
        for (const float x : {-0.57f, -0.28f, 0.28f, 0.57f}) addArch(Brass, Surface::Paint, x, 0.07f, 0.03f, 0.015f);
        build.SetColor(Oak);
        for (const float x : {-Width / 2 + Board, Width / 2 - Board}) {
            const Vec3 center = middle + Right * x;
            // Both windings, since the end is seen from outside and, with the lid open, from
            // inside.
            build.Triangle(center, at(plank, x), at(plank + 1, x));
            build.Triangle(center, at(plank + 1, x), at(plank, x));
        }
    }
    build.SetColor(Brass, Surface::Paint);
    build.Box(middle + Vec3(0, 0.02f, -Radius), {Width, 0.05f, 0.026f});
    build.Box(middle + Vec3(0, 0.02f, -Radius - 0.01f), {0.12f, 0.14f, 0.04f});
    return Shrunk(build.Take());
}

// A wheel of beams that faces along z, 1 m in radius.
Mesh LightRays() {
    constexpr int Rays = 12;
    MeshBuilder build;
    for (int ray = 0; ray < Rays; ++ray) {
        const Quat turn = AngleAxis(360.0f / Rays * static_cast<float>(ray), Forward);
        // Long and short rays take turns all the way round, which needs an even number of them.
        const float reach = ray % 2 ? 1 : 0.8f;
        const Vec3 left = turn * Vec3(-0.11f, reach, 0), right = turn * Vec3(0.11f, reach, 0);
        build.Triangle(Zero, left, right);
        build.Triangle(Zero, right, left);
    }
    return build.Take();
}
MATERIAL("LightRays", {.Tint = Rgb(0xFFC83D, 0.16f), .Glow = 1, .Blending = Blend::AddsLight});

Mesh Coin() {
    MeshBuilder build;
    build.SetColor(Gold, Surface::Paint);
    build.Cylinder({0, 0, -0.035f}, {0, 0, 0.035f}, 0.5f, 32);
    build.SetColor(Rgb(0xE0A020), Surface::Paint);
    build.Cylinder({0, 0, -0.045f}, {0, 0, 0.045f}, 0.4f, 32);
    build.SetColor(Rgb(0xFFE08A), Surface::Paint);
    for (const float side : {-1.0f, 1.0f}) {  // a house with a tower
        // The middle lies at 0.05 and the inner disc ends at 0.045, so the relief is sunk into it
        // and stands out by 15 mm.
        build.Box({-0.08f, -0.06f, side * 0.05f}, {0.22f, 0.24f, 0.02f});
        build.Box({0.1f, 0.02f, side * 0.05f}, {0.1f, 0.4f, 0.02f});
    }
    return build.Take();
}

MESH("Chest", Chest);
MESH("ChestLid", ChestLid);
MESH("LightRays", LightRays);
MESH("Coin", Coin);

}  // namespace

}  // namespace game
