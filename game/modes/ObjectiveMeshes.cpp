// What teams fight for, large enough to be seen across a map. Cloth and paint take the colour of a team.
#include "engine/render/Material.h"
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

namespace {

constexpr Color White = Rgb(0xFFFFFF), Steel = Rgb(0x8A9299), Dark = Rgb(0x2C3034), SafetyYellow = Rgb(0xE0A92E);

// It hangs on a pole along y, waves along x, and is seen from both sides. The dark edges make it stand out from what is white.
void Cloth(MeshBuilder& build, float top, Vec2 size) {
    constexpr int Folds = 10;
    constexpr float Edge = 0.09f;  // of its height
    const auto at = [&](int fold, float share) {
        const float along = static_cast<float>(fold) / Folds;
        return Vec3(along * size.x, top - size.y * (share + 0.12f * along), 0.09f * size.x * along * std::sin(along * 8));
    };
    const auto strip = [&](float from, float to) {
        for (int fold = 0; fold < Folds; ++fold) {
            const Vec3 a = at(fold, to), b = at(fold, from), c = at(fold + 1, from), d = at(fold + 1, to);
            build.Quad(a, b, c, d);
            build.Quad(d, c, b, a);
        }
    };
    build.SetColor(White, Surface::Cloth);
    strip(Edge, 1 - Edge);
    build.SetColor(Dark);
    strip(0, Edge);
    strip(1 - Edge, 1);
}

// 3.4 m high, from its foot.
Mesh TeamFlag() {
    MeshBuilder build;
    build.SetColor(Rgb(0xC9A26B));
    build.Cylinder({0, 0, 0}, {0, 3.35f, 0}, 0.035f, 8);
    build.SetColor(SafetyYellow);
    build.Ball({0, 3.4f, 0}, {0.09f, 0.09f, 0.09f});
    Cloth(build, 3.3f, {2, 1.25f});
    return build.Take();
}
MESH("TeamFlag", TeamFlag);

// The flag hangs between 1 m and 5 m.
Mesh ConquestPole() {
    MeshBuilder build;
    build.SetColor(Rgb(0xB5B0A4));
    build.Cylinder({0, 0, 0}, {0, 0.35f, 0}, 0.7f, 16, 0.6f);
    build.SetColor(Steel);
    build.Cylinder({0, 0.35f, 0}, {0, 6.9f, 0}, 0.08f, 10, 0.05f);
    build.SetColor(SafetyYellow);
    build.Ball({0, 6.95f, 0}, {0.13f, 0.13f, 0.13f});
    return build.Take();
}
MESH("ConquestPole", ConquestPole);

// Its middle is 1 m below its upper edge.
Mesh ConquestFlag() {
    MeshBuilder build;
    Cloth(build, 1.8f, {2.6f, 1.6f});
    return build.Take();
}
MESH("ConquestFlag", ConquestFlag);

// A ring on the ground, with a radius of 1 m inside.
Mesh ZoneRing() {
    constexpr int Corners = 64;
    constexpr float Inner = 0.95f, Height = 0.03f;
    MeshBuilder build;
    build.SetColor(White, Surface::Cloth);
    for (int i = 0; i < Corners; ++i) {
        const auto at = [](int corner, float radius) {
            const float angle = 2 * Pi * static_cast<float>(corner) / Corners;
            return Vec3(radius * std::sin(angle), Height, radius * std::cos(angle));
        };
        build.Quad(at(i, Inner), at(i, 1), at(i + 1, 1), at(i + 1, Inner));
    }
    return build.Take();
}
MESH("ZoneRing", ZoneRing);

// The wall of a zone, 1 m high, with a radius of 1 m.
Mesh ZoneWall() {
    constexpr int Corners = 48;
    MeshBuilder build;
    build.SetColor(White);
    for (int i = 0; i < Corners; ++i) {
        const auto at = [](int corner, float height) {
            const float angle = 2 * Pi * static_cast<float>(corner) / Corners;
            return Vec3(std::sin(angle), height, std::cos(angle));
        };
        const Vec3 a = at(i, 0), b = at(i, 1), c = at(i + 1, 1), d = at(i + 1, 0);
        build.Quad(a, b, c, d);
        build.Quad(d, c, b, a);
    }
    return build.Take();
}
MESH("ZoneWall", ZoneWall);
MATERIAL("ZoneWall", {.Blending = Blend::SeeThrough});

// A fuel tank on a frame, 3 m long, with a box for the charge.
Mesh FuelTank() {
    MeshBuilder build;
    build.SetColor(Dark);
    for (const float x : {-1.1f, 1.1f}) {
        for (const float z : {-0.6f, 0.6f}) build.Box({x, 0.35f, z}, {0.14f, 0.7f, 0.14f});
        build.Box({x, 0.66f, 0}, {0.2f, 0.16f, 1.5f});
    }
    build.SetColor(White, Surface::Paint);
    build.Cylinder({-1.3f, 1.5f, 0}, {1.3f, 1.5f, 0}, 0.85f, 20);
    for (const float side : {-1.0f, 1.0f}) build.Cylinder({side * 1.3f, 1.5f, 0}, {side * 1.55f, 1.5f, 0}, 0.85f, 20, 0.55f);
    build.SetColor(SafetyYellow);
    for (const float x : {-0.75f, 0.75f}) build.Cylinder({x - 0.09f, 1.5f, 0}, {x + 0.09f, 1.5f, 0}, 0.87f, 20);
    build.SetColor(Steel);
    build.Cylinder({0, 2.3f, 0}, {0, 2.55f, 0}, 0.22f, 12);
    build.SetColor(Dark);
    build.Box({0, 1.35f, -0.95f}, {0.5f, 0.4f, 0.28f});
    build.SetColor(SafetyYellow);
    build.Box({0, 1.35f, -1.1f}, {0.36f, 0.06f, 0.02f});
    return build.Take();
}
MESH("FuelTank", FuelTank);

// What is left of it: the lower half of the shell, torn open, on legs that have given way at one end.
Mesh FuelTankWreck() {
    constexpr int Rings = 13, Corners = 10;
    constexpr float Radius = 0.85f, HalfLength = 1.5f, Slope = 0.16f;
    constexpr Color Soot = Rgb(0x1B1A19), Rust = Rgb(0x4A3026);
    const auto at = [](int ring, int corner) {
        const float along = 2 * static_cast<float>(ring) / Rings - 1, around = 2 * static_cast<float>(corner) / Corners - 1;
        const float tear = 1.25f + 0.35f * std::sin(static_cast<float>(ring) * 2.4f + (corner > Corners / 2 ? 1.3f : 0));
        const float angle = around * tear, bulge = Radius * (1 + 0.12f * std::abs(around) * std::sin(along * 7));
        return Vec3(along * HalfLength, 0.95f + along * HalfLength * Slope - bulge * std::cos(angle), bulge * std::sin(angle));
    };
    MeshBuilder build;
    for (int ring = 0; ring < Rings; ++ring) {
        for (int corner = 0; corner < Corners; ++corner) {
            const Vec3 a = at(ring, corner), b = at(ring, corner + 1), c = at(ring + 1, corner + 1), d = at(ring + 1, corner);
            build.SetColor((ring * 5 + corner * 3) % 7 < 2 ? Rust : Soot);
            build.Quad(a, b, c, d);
            build.Quad(d, c, b, a);
        }
    }
    build.SetColor(Dark);
    for (const float z : {-0.6f, 0.6f}) {
        build.Cylinder({1.25f, 0, z}, {1.1f, 0.45f, z}, 0.07f, 6);
        build.Cylinder({-1.9f, 0.07f, z * 1.3f}, {-1.1f, 0.12f, z}, 0.07f, 6);
    }
    return build.Take();
}
MESH("FuelTankWreck", FuelTankWreck);

// Glows while a charge is armed.
Mesh AlarmLamp() {
    MeshBuilder build;
    build.SetColor(Rgb(0x7A1512), Surface::Paint);
    build.Cylinder({0, 0, 0}, {0, 0.32f, 0}, 0.16f, 12, 0.12f);
    return build.Take();
}
MESH("AlarmLamp", AlarmLamp);

}  // namespace

}  // namespace game
