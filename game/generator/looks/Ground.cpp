// What a block's ground is made of. The unit squares and the hedge are scaled to their size.
#include "engine/base/Random.h"
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

namespace {

// Just enough to keep paint from lying in the same plane as the pavement at 0, where the two would
// flicker.
constexpr float PaintHeight = 0.004f;

void AddSquare(MeshBuilder& build, Vec2 middle, Vec2 half, float height) {
    build.Floor(std::array{middle - half, middle + Vec2(half.x, -half.y), middle + half, middle + Vec2(-half.x, half.y)},
                height);
}

// Made in its full size, 80 m along each side. Its colour is also that of Paving and of the
// pavement at the city's edge, so a change to one alone would set them apart.
Mesh CityPavement() {
    MeshBuilder build;
    build.SetColor(Rgb(0xA8A298), Surface::Asphalt);
    AddSquare(build, Vec2(0), Vec2(40), 0);
    return build.Take();
}

// One metre wide, and painted on the pavement or on flagstones.
Mesh UnitSquare(const Color& color, Surface surface) {
    MeshBuilder build;
    build.SetColor(color, surface);
    AddSquare(build, Vec2(0), Vec2(0.5f), PaintHeight);
    // Flagstones lie at the same PaintHeight, so height cannot tell the two layers apart. What
    // differs is the decal number, 2 here and 1 there.
    return build.Take(/*decal=*/2);
}

// 33 stones of 2 m make a square of 66 m. Each is drawn 1.94 m wide, so what lies below shows
// through joints of 6 cm.
Mesh Flagstones() {
    constexpr int Count = 33;  // along each side
    constexpr float Stone = 2, Joint = 0.03f;
    MeshBuilder build;
    // With a fixed seed the stones get the same shades each time. One number is drawn per stone,
    // so the order of the loops is part of the pattern.
    RandomGenerator random = RandomGenerator::FromIndex(1);
    for (int x = 0; x < Count; ++x) {
        for (int z = 0; z < Count; ++z) {
            const float shade = random.NextFloat(0.93f, 1.05f);
            // Darker stones form two sets of diagonals, eight stones apart, which cross in a
            // lattice. x - z can be negative, but the remainder of a multiple of 8 is 0 all the
            // same.
            const Color stone = (x + z) % 8 == 0 || (x - z) % 8 == 0 ? Rgb(0x8B7C6C) : Rgb(0x9C917F);
            build.SetColor({stone.R * shade, stone.G * shade, stone.B * shade}, Surface::Asphalt);
            // Taking 16 from both indices centres the square: the middles of the stones run from
            // -32 to 32.
            AddSquare(build, (Vec2(x, z) - static_cast<float>(Count - 1) / 2) * Stone, Vec2(Stone / 2 - Joint), PaintHeight);
        }
    }
    return build.Take(/*decal=*/1);
}

// One metre in each direction.
Mesh Hedge() {
    MeshBuilder build;
    build.SetColor(Rgb(0x4C7338), Surface::Leaves);
    // The box stands on the ground instead of lying around it, so its foot stays at 0 however high
    // it is scaled.
    build.Box(Up / 2.0f, Vec3(1));
    return build.Take();
}

const Meshes::Named Grounds[] = {
    {"CityPavement", CityPavement},
    {"Lawn", [] { return UnitSquare(Rgb(0x6F8F4A), Surface::Grass); }},
    {"Gravel", [] { return UnitSquare(Rgb(0xC9BC9C), Surface::Asphalt); }},
    {"Paving", [] { return UnitSquare(Rgb(0xA8A298), Surface::Asphalt); }},
    {"Flagstones", Flagstones},
    {"Hedge", Hedge},
};

// A basin with a jet of water above a bowl.
Mesh Fountain() {
    constexpr Color Stone = Rgb(0xB4AC9B), Water = Rgb(0x3E7C94);
    constexpr int Sides = 16;
    constexpr float Radius = 4.2f, Wall = 0.55f;
    const auto ring = [](float radius) {
        std::vector<Vec2> points;
        // Rings of any radius have their points at the same angles, so point i of the outer ring
        // faces point i of the inner one.
        for (int i = 0; i < Sides; ++i) {
            const float angle = 2 * Pi * static_cast<float>(i) / Sides;
            points.push_back(Vec2(std::cos(angle), std::sin(angle)) * radius);
        }
        return points;
    };
    MeshBuilder build;
    build.SetColor(Stone);
    const std::vector<Vec2> outer = ring(Radius), inner = ring(Radius - 0.4f);
    const auto at = [](Vec2 point, float height) { return Vec3(point.x, height, point.y); };
    // Three faces for each side: the outside of the wall, its top, and the inside. The last takes
    // its points the other way round, so that it faces the water.
    for (size_t i = 0; i < outer.size(); ++i) {
        const size_t next = (i + 1) % outer.size();
        build.Quad(at(outer[i], 0), at(outer[i], Wall), at(outer[next], Wall), at(outer[next], 0));
        build.Quad(at(outer[i], Wall), at(inner[i], Wall), at(inner[next], Wall), at(outer[next], Wall));
        build.Quad(at(inner[next], 0), at(inner[next], Wall), at(inner[i], Wall), at(inner[i], 0));
    }
    build.Cylinder({0, 0, 0}, {0, 1.5f, 0}, 0.4f, 10, 0.25f);
    build.Cylinder({0, 1.5f, 0}, {0, 1.85f, 0}, 0.35f, 14, 1.4f);
    build.SetColor(Water, Surface::Water);
    build.Floor(inner, Wall - 0.15f);
    // 2 cm above the top of the bowl and within its radius of 1.4, so the bowl's edge stays
    // visible around the water.
    build.Floor(ring(1.25f), 1.87f);
    build.SetColor(Rgb(0xD6E6EC), Surface::Glass);
    build.Cylinder({0, 1.8f, 0}, {0, 3.3f, 0}, 0.09f, 6, 0.03f);
    return build.Take();
}

// A round roof on columns, for music.
Mesh Pavilion() {
    constexpr float Radius = 4, Columns = 8;
    MeshBuilder build;
    build.SetColor(Rgb(0xB9B4A8));
    build.Cylinder({0, 0, 0}, {0, 0.3f, 0}, Radius + 0.5f, 16);
    build.SetColor(Rgb(0xFFFFFF), Surface::Cloth);
    // Columns is a float, so that the angle is not cut off by a division of integers. The columns
    // end at 3.4, a little inside the slab that begins at 3.35.
    for (float i = 0; i < Columns; ++i) {
        const Vec3 foot = Vec3(std::cos(2 * Pi * i / Columns), 0, std::sin(2 * Pi * i / Columns)) * Radius;
        build.Cylinder(foot + Up * 0.3f, foot + Up * 3.4f, 0.13f, 8);
    }
    build.Cylinder({0, 3.35f, 0}, {0, 3.7f, 0}, Radius + 0.45f, 16);
    build.SetColor(Rgb(0x5C7A6C));
    build.Cylinder({0, 3.7f, 0}, {0, 5.6f, 0}, Radius + 0.7f, 16, 0.3f);
    build.Cylinder({0, 5.6f, 0}, {0, 6.4f, 0}, 0.12f, 6, 0);
    return build.Take();
}

// A column with a ball, on steps.
Mesh Monument() {
    MeshBuilder build;
    build.SetColor(Rgb(0xB4AC9B));
    // The steps are 6, 4.8 and 3.6 m wide and end at 0.9. Each further part starts where the one
    // below ends: the plinth at 0.9, the column at 2.9, the slab at 9 and the ball at 9.3. A
    // change to one height moves all those above.
    for (float step = 0; step < 3; ++step) build.Box({0, 0.15f + 0.3f * step, 0}, {6 - 1.2f * step, 0.3f, 6 - 1.2f * step});
    build.Box({0, 1.9f, 0}, {1.9f, 2, 1.9f});
    build.Cylinder({0, 2.9f, 0}, {0, 9, 0}, 0.55f, 12, 0.42f);
    build.Box({0, 9.15f, 0}, {1.3f, 0.3f, 1.3f});
    build.SetColor(Rgb(0xC9A13B));
    build.Ball({0, 9.9f, 0}, Vec3(0.6f));
    return build.Take();
}

// A stand with a striped roof.
Mesh Stall() {
    MeshBuilder build;
    build.SetColor(Rgb(0x8A5F3C));
    build.Box({0, 0.5f, 0.7f}, {3, 1, 0.6f});
    for (const float x : {-1.45f, 1.45f}) {
        for (const float z : {-0.95f, 0.95f}) build.Cylinder({x, 0, z}, {x, 2.3f, z}, 0.05f, 5);
    }
    for (int stripe = 0; stripe < 6; ++stripe) {
        if (stripe % 2 == 0) build.SetColor(Rgb(0xF0EAE0));
        else build.SetColor(Rgb(0xFFFFFF), Surface::Cloth);
        const float x = -1.5f + 0.6f * static_cast<float>(stripe);
        // Each stripe narrows from 2.6 m deep to 0.1 m, which makes a ridge along x. Six of 0.6 m
        // reach from -1.8 to 1.8, a little beyond the posts.
        build.Block({x, 2.25f, 0}, {0.6f, 2.6f}, {x, 2.8f, 0}, {0.6f, 0.1f});
    }
    return build.Take();
}

// With a towel in its shade.
Mesh Parasol() {
    MeshBuilder build;
    build.SetColor(Rgb(0xE8E2D6));
    build.Cylinder({0, 0, 0}, {0, 2.3f, 0}, 0.035f, 5);
    constexpr int Panels = 8;
    constexpr float Radius = 1.5f;
    // Each panel is drawn twice with its points in opposite order, so that it shows from above and
    // from below. Panels must stay even, or two of the same colour would meet.
    for (int i = 0; i < Panels; ++i) {
        const auto rim = [&](int panel) {
            const float angle = 2 * Pi * static_cast<float>(panel) / Panels;
            return Vec3(std::cos(angle) * Radius, 1.95f, std::sin(angle) * Radius);
        };
        build.SetColor(i % 2 == 0 ? Rgb(0xC2452D) : Rgb(0xF0EAE0));
        build.Triangle(rim(i + 1), {0, 2.4f, 0}, rim(i));
        build.Triangle(rim(i), {0, 2.4f, 0}, rim(i + 1));
    }
    build.SetColor(Rgb(0x3F7FA6));
    build.Box({0.4f, 0.015f, 0.3f}, {0.9f, 0.03f, 1.9f});
    return build.Take();
}

MESH("Parasol", Parasol);
MESH("Fountain", Fountain);
MESH("Pavilion", Pavilion);
MESH("Monument", Monument);
MESH("Stall", Stall);

}  // namespace

}  // namespace game
