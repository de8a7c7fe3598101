// What players eat. Each stands on its origin, a little larger than life, so that it is found in the street.
#include "engine/render/Mesh.h"

namespace engine {

namespace {

// Builds ten kinds of food from balls, cylinders and boxes, with Arc for rings and bows and Slab
// for wedges. Each function fills a builder of its own, sets a colour before the shapes that wear
// it and hands the mesh over with Take. Colour and place stay in the builder until they are set
// again, so the order of the calls matters. Parts mostly overlap a little instead of just
// touching.
const Color Crust = Rgb(0xB4763A), Dough = Rgb(0xD9A562), Cream = Rgb(0xE9DCC0), Cheese = Rgb(0xE2AC35);

// Part of a ring about the y axis, from one angle to another. It may be thinner at its ends.
void Arc(MeshBuilder& build, const Vec3& middle, float radius, float thickness, float from, float to, float ends = 1) {
    constexpr int Pieces = 14;
    const auto at = [&](int piece) {
        // 0 degrees lies along z and 90 along x. From 0 to 360 the last point falls on the first,
        // which closes the ring.
        const float angle = Lerp(from, to, static_cast<float>(piece) / Pieces) * DegreesToRadians;
        return middle + Vec3(std::sin(angle), 0, std::cos(angle)) * radius;
    };
    const auto width = [&](int piece) {
        // The sine is 0 at both ends and 1 half way. With ends at 0.35, a bow of 0.026 begins at
        // 0.0091, swells to its full width at piece 7 and shrinks again. With ends at 1 the width
        // stays the same throughout.
        return thickness * Lerp(ends, 1.0f, std::sin(Pi * static_cast<float>(piece) / Pieces));
    };
    for (int piece = 0; piece < Pieces; ++piece) build.Cylinder(at(piece), at(piece + 1), width(piece), 8, width(piece + 1));
}

// A level piece with three corners.
void Slab(MeshBuilder& build, const std::array<Vec2, 3>& outline, float bottom, float top) {
    // The outline is in x and z. The order of its corners decides which way the sides face, so a
    // new outline has to go round as those of the cheese and the pizza do: from -x to x, then to
    // the tip.
    build.Floor(outline, top);
    build.Ceiling(outline, bottom);
    for (size_t i = 0; i < outline.size(); ++i) {
        const Vec2 a = outline[i], b = outline[(i + 1) % outline.size()];
        build.Quad({a.x, bottom, a.y}, {a.x, top, a.y}, {b.x, top, b.y}, {b.x, bottom, b.y});
    }
}

Mesh Apple() {
    MeshBuilder build;
    build.SetColor(Rgb(0xA82A22));
    build.Ball({0, 0.058f, 0}, {0.062f, 0.056f, 0.062f});
    build.SetColor(Rgb(0x4A321E));
    build.Cylinder({0, 0.105f, 0}, {0.008f, 0.14f, 0}, 0.005f, 5);
    build.SetColor(Rgb(0x4F7A2C));
    build.Ball({0.03f, 0.132f, 0}, {0.026f, 0.005f, 0.013f});
    return build.Take();
}

Mesh Banana() {
    MeshBuilder build;
    build.SetColor(Rgb(0xD9B12E));
    Arc(build, {0, 0.025f, -0.1f}, 0.12f, 0.026f, -62, 62, 0.35f);
    Arc(build, {0, 0.032f, -0.085f}, 0.125f, 0.025f, -55, 66, 0.35f);
    build.SetColor(Rgb(0x4F4020));
    build.Cylinder({0.1f, 0.03f, -0.045f}, {0.125f, 0.035f, -0.065f}, 0.01f, 6);
    return build.Take();
}

Mesh Bread() {
    MeshBuilder build;
    build.SetColor(Crust);
    // Reaches 5 mm below the ground, so the round loaf seems to rest on a flat side.
    build.Ball({0, 0.055f, 0}, {0.16f, 0.06f, 0.075f}, 0.03f, 5);
    build.SetColor(Cream);
    for (const float x : {-0.08f, 0.0f, 0.08f}) {
        // The radii of a ball run along the axes, so a slanting cut needs a turned place.
        build.SetPlace({x, 0.108f, 0}, AngleAxis(32, Up));
        build.Ball(Zero, {0.012f, 0.012f, 0.045f});
    }
    return build.Take();
}

Mesh CheeseWedge() {
    MeshBuilder build;
    constexpr float Height = 0.09f;
    build.SetColor(Cheese);
    Slab(build, {Vec2(-0.08f, 0.07f), Vec2(0.08f, 0.07f), Vec2(0, -0.11f)}, 0, Height);
    build.SetColor(Rgb(0xB07F1C));
    // Nothing is cut out: darker balls that come through the sides pass for holes.
    for (const Vec3& hole : {Vec3(0.035f, 0.06f, 0), Vec3(0.022f, 0.03f, -0.045f), Vec3(-0.045f, 0.045f, 0.005f)})
        build.Ball(hole, Vec3(0.016f));
    for (const Vec3& hole : {Vec3(-0.02f, Height, 0.03f), Vec3(0.03f, Height, 0.045f), Vec3(0, Height, -0.03f)})
        build.Ball(hole, {0.016f, 0.003f, 0.016f});
    return build.Take();
}

Mesh Burger() {
    MeshBuilder build;
    build.SetColor(Dough);
    build.Cylinder({0, 0, 0}, {0, 0.03f, 0}, 0.07f, 16, 0.078f);
    build.Ball({0, 0.085f, 0}, {0.08f, 0.045f, 0.08f});
    build.SetColor(Rgb(0x4E2C1A));
    build.Cylinder({0, 0.03f, 0}, {0, 0.055f, 0}, 0.082f, 16);
    build.SetColor(Cheese);
    build.SetPlace({0, 0.058f, 0}, AngleAxis(20, Up));
    build.Box(Zero, {0.13f, 0.007f, 0.13f});
    // The place holds for whatever follows; without this the rest would be moved up and turned
    // along with the cheese.
    build.SetPlace(Zero);
    build.SetColor(Rgb(0x5E8C2E));
    build.Ball({0, 0.07f, 0}, {0.092f, 0.012f, 0.092f}, 0.12f, 7);
    build.SetColor(Cream);
    for (int seed = 0; seed < 9; ++seed) {
        // Outer and inner seeds take turns, and their heights follow the bun: 0.035 from the
        // middle its surface is at 0.085 + 0.045 * 0.9 = 0.1255, close to the 0.125 used here.
        const Vec3 way = AngleAxis(40.0f * static_cast<float>(seed), Up) * Vec3(0, 0, seed % 2 ? 0.035f : 0.052f);
        build.Ball(way + Up * (seed % 2 ? 0.125f : 0.118f), {0.006f, 0.004f, 0.006f});
    }
    return build.Take();
}

Mesh HotDog() {
    MeshBuilder build;
    build.SetColor(Dough);
    build.Ball({0, 0.035f, 0.032f}, {0.12f, 0.038f, 0.03f});
    build.Ball({0, 0.035f, -0.032f}, {0.12f, 0.038f, 0.03f});
    build.SetColor(Rgb(0x9B3F22));
    build.Cylinder({-0.12f, 0.058f, 0}, {0.12f, 0.058f, 0}, 0.023f, 10);
    for (const float end : {-0.12f, 0.12f}) build.Ball({end, 0.058f, 0}, Vec3(0.023f));
    build.SetColor(Rgb(0xE0B024));
    for (int piece = 0; piece < 10; ++piece) {
        const auto at = [](int step) {
            // Ten pieces need eleven corners, from x = -0.1 to 0.1. At 0.082 the line lies on the
            // sausage, whose top is 0.058 + 0.023 = 0.081.
            return Vec3(-0.1f + 0.02f * static_cast<float>(step), 0.082f, step % 2 ? 0.01f : -0.01f);
        };
        build.Cylinder(at(piece), at(piece + 1), 0.005f, 5);
    }
    return build.Take();
}

Mesh PizzaSlice() {
    MeshBuilder build;
    build.SetColor(Dough);
    Slab(build, {Vec2(-0.09f, 0.09f), Vec2(0.09f, 0.09f), Vec2(0, -0.13f)}, 0, 0.012f);
    build.SetColor(Rgb(0xE0A63C));
    // Starts at the height where the dough ends and is smaller all around, so an edge of dough
    // stays in sight.
    Slab(build, {Vec2(-0.084f, 0.084f), Vec2(0.084f, 0.084f), Vec2(0, -0.118f)}, 0.012f, 0.019f);
    build.SetColor(Crust);
    build.Cylinder({-0.095f, 0.018f, 0.09f}, {0.095f, 0.018f, 0.09f}, 0.018f, 10);
    build.SetColor(Rgb(0xA32C1E));
    for (const Vec2 place : {Vec2(-0.035f, 0.045f), Vec2(0.035f, 0.035f), Vec2(-0.002f, -0.025f)})
        build.Cylinder({place.x, 0.019f, place.y}, {place.x, 0.025f, place.y}, 0.022f, 12);
    return build.Take();
}

Mesh Doughnut() {
    MeshBuilder build;
    build.SetColor(Dough);
    Arc(build, {0, 0.034f, 0}, 0.058f, 0.034f, 0, 360);
    build.SetColor(Rgb(0xD2658C));
    // Slightly thinner than the dough but set 8 mm higher, so it comes out towards the top: 0.0745
    // against 0.068.
    Arc(build, {0, 0.042f, 0}, 0.058f, 0.0325f, 0, 360);
    constexpr std::array Sprinkles{Rgb(0xF2F0E6), Rgb(0x4A90C2), Rgb(0xE5B52F)};
    for (size_t i = 0; i < 12; ++i) {
        build.SetColor(Sprinkles[i % Sprinkles.size()]);
        // The places go round in steps of 30 degrees but the sprinkles turn by 70, so they lie
        // askew to the ring.
        build.SetPlace(AngleAxis(30 * static_cast<float>(i), Up) * Vec3(0, 0.075f, i % 2 ? 0.05f : 0.066f),
                       AngleAxis(70 * static_cast<float>(i), Up));
        build.Box(Zero, {0.004f, 0.004f, 0.014f});
    }
    return build.Take();
}

Mesh Coffee() {
    MeshBuilder build;
    build.SetColor(Rgb(0xE8E4DA));
    build.Cylinder({0, 0, 0}, {0, 0.15f, 0}, 0.038f, 16, 0.052f);
    build.SetColor(Rgb(0x7A4F31));
    // The cup has a radius of 0.0422 at this height and of 0.0478 at 0.105, so the sleeve stands a
    // good millimetre out all the way up.
    build.Cylinder({0, 0.045f, 0}, {0, 0.105f, 0}, 0.0435f, 16, 0.049f);
    build.SetColor(Rgb(0x2E2A28));
    build.Cylinder({0, 0.15f, 0}, {0, 0.162f, 0}, 0.056f, 16);
    build.Cylinder({0, 0.162f, 0}, {0, 0.172f, 0}, 0.048f, 16, 0.045f);
    return build.Take();
}

Mesh Cake() {
    MeshBuilder build;
    build.SetColor(Rgb(0xE8E4DA));
    build.Cylinder({0, 0, 0}, {0, 0.008f, 0}, 0.14f, 20);
    build.SetColor(Rgb(0x5A3320));
    build.Cylinder({0, 0.008f, 0}, {0, 0.1f, 0}, 0.115f, 20);
    build.SetColor(Rgb(0xD98AA4));
    build.Cylinder({0, 0.085f, 0}, {0, 0.11f, 0}, 0.12f, 20);
    build.SetColor(Cream);
    // 2 mm wider than the cake, so just its rim is seen, as a stripe.
    build.Cylinder({0, 0.045f, 0}, {0, 0.057f, 0}, 0.117f, 20);
    for (int i = 0; i < 8; ++i) {
        const Vec3 place = AngleAxis(45 * static_cast<float>(i), Up) * Vec3(0, 0.115f, 0.09f);
        // Set anew in each round, since the cherry has changed it.
        build.SetColor(Cream);
        build.Ball(place, {0.02f, 0.014f, 0.02f});
        build.SetColor(Rgb(0xA8202A));
        build.Ball(place + Up * 0.02f, Vec3(0.012f));
    }
    return build.Take();
}

MESH("Apple", Apple);
MESH("Banana", Banana);
MESH("Bread", Bread);
MESH("Cheese", CheeseWedge);
MESH("Burger", Burger);
MESH("HotDog", HotDog);
MESH("Pizza", PizzaSlice);
MESH("Doughnut", Doughnut);
MESH("Coffee", Coffee);
MESH("Cake", Cake);

}  // namespace

}  // namespace engine
