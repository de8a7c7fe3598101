// Trees, traffic lights and whatever else stands about.
#include "engine/render/Material.h"
#include "engine/render/Mesh.h"

namespace engine {

namespace {

// Builds what stands along streets, mostly in several grades: a full mesh, one under the same name
// with "/far" and one with "/tiny", each with fewer triangles than the last. Most go through a
// MeshBuilder, while FarTree and TinyTree write vertices and indices themselves so that triangles
// can share corners. Traffic lights come in parts, with posts, heads and lamps as meshes of their
// own that have to fit when put together. The grades of a thing repeat its sizes and colours as
// numbers, so a change to one has to be carried over to the others.
Mesh Linden() {
    MeshBuilder build;
    build.SetColor(Rgb(0x6B4F3A));
    // Starts below the ground so that no gap shows on a slope, and ends inside the crown, which
    // begins at about 2.5 m.
    build.Cylinder({0, -0.2f, 0}, {0, 3, 0}, 0.22f, 6, 0.14f);
    build.SetColor(Rgb(0x5E8A3A), Surface::Leaves);
    build.Ball({0, 4.7f, 0}, {2.3f, 2.2f, 2.3f}, 0.12f, 1);
    build.Ball({0.9f, 5.9f, 0.5f}, {1.5f, 1.4f, 1.5f}, 0.12f, 2);
    build.Ball({-1, 4.2f, -0.8f}, {1.4f, 1.2f, 1.4f}, 0.12f, 3);
    return build.Take();
}
MESH("Linden", Linden);

Mesh Birch() {
    MeshBuilder build;
    build.SetColor(Rgb(0xD8D4C8));
    build.Cylinder({0, -0.2f, 0}, {0, 4, 0}, 0.14f, 6, 0.08f);
    build.SetColor(Rgb(0x88A548), Surface::Leaves);
    build.Ball({0, 5.2f, 0}, {1.4f, 2.4f, 1.4f}, 0.12f, 4);
    build.Ball({0.4f, 3.9f, 0.3f}, {1.2f, 1.3f, 1.2f}, 0.12f, 5);
    return build.Take();
}
MESH("Birch", Birch);

Mesh Fir() {
    MeshBuilder build;
    build.SetColor(Rgb(0x5C4433));
    build.Cylinder({0, -0.2f, 0}, {0, 1.5f, 0}, 0.2f, 6);
    build.SetColor(Rgb(0x3F6B45), Surface::Leaves);
    build.Cylinder({0, 1, 0}, {0, 4.6f, 0}, 2, 8, 0);
    // Each cone starts below the tip of the last, 3 under 4.6 and 4.9 under 6.4, so no gap opens
    // between them.
    build.Cylinder({0, 3, 0}, {0, 6.4f, 0}, 1.5f, 8, 0);
    build.Cylinder({0, 4.9f, 0}, {0, 8, 0}, 1, 8, 0);
    return build.Take();
}
MESH("Fir", Fir);

// A large city has a million, so they lack what nobody sees from afar: a tip over two rings of three points.
Mesh FarTree(const Color& color, const Vec3& middle, const Vec3& radius) {
    Mesh tree;
    const auto add = [&](const Vec3& out, float width) {
        // The width draws a ring in without touching the direction, so the normal stays that of a
        // round crown.
        const Vec3 position = middle + radius * out * Vec3(width, 1, width);
        tree.Vertices.push_back({position, PackNormal(Normalized(out)), Surface::Leaves, PackTint(color), Zero});
    };
    add(Up, 1);
    // The tip is vertex 0. The points of the rings take turns: 1, 3 and 5 are high, while 2, 4 and
    // 6 are low and stand between them.
    for (int point = 0; point < 6; ++point) {
        const float angle = Pi / 3 * static_cast<float>(point);
        const bool isLow = point % 2 == 1;
        add({std::sin(angle), isLow ? -0.85f : 0.25f, std::cos(angle)}, isLow ? 0.8f : 1);
    }
    // Three triangles lead from the tip to the high points, then six form a band between the
    // rings. The bottom stays open. The numbers rest on the order in which the vertices were
    // added.
    tree.Triangles = {0, 1, 3, 0, 3, 5, 0, 5, 1, 3, 1, 2, 3, 2, 4, 5, 3, 4, 5, 4, 6, 1, 5, 6, 1, 6, 2};
    return tree;
}
// The top is at 4.7 + 2.3 = 7 m, as in TinyLinden, so the tree keeps its height from one mesh to
// the other. Far and tiny birches both reach 7.5 m, and the firs 8 m.
Mesh FarLinden() { return FarTree(Rgb(0x5E8A3A), {0, 4.7f, 0}, {2.4f, 2.3f, 2.4f}); }
Mesh FarBirch() { return FarTree(Rgb(0x88A548), {0, 5, 0}, {1.4f, 2.5f, 1.4f}); }
MESH("Linden/far", FarLinden);
MESH("Birch/far", FarBirch);

Mesh FarFir() {
    MeshBuilder build;
    build.SetColor(Rgb(0x3F6B45), Surface::Leaves);
    const auto below = [](int side) { return AngleAxis(72 * static_cast<float>(side), Up) * Vec3(0, 0.8f, 1.9f); };
    for (int side = 0; side < 5; ++side) build.Triangle(Up * 8.0f, below(side), below(side + 1));
    return build.Take();
}
MESH("Fir/far", FarFir);

// A tip over one ring.
Mesh TinyTree(const Color& color, const Vec3& tip, int sides, const Vec3& rim) {
    Mesh tree;
    const auto add = [&](const Vec3& position, const Vec3& out) {
        tree.Vertices.push_back({position, PackNormal(Normalized(out)), Surface::Leaves, PackTint(color), Zero});
    };
    add(tip, Up);
    for (int side = 0; side < sides; ++side) {
        const Quat turn = AngleAxis(360.0f / static_cast<float>(sides) * static_cast<float>(side), Up);
        add(turn * rim, turn * Vec3(0, 0.3f, 1));
    }
    // The modulo leads the last triangle back to the first point of the rim: with 4 sides it is 0,
    // 4, 1. The count is a uint32_t so that the list has one type, that of the indices.
    for (uint32_t side = 0, count = static_cast<uint32_t>(sides); side < count; ++side)
        tree.Triangles.insert(tree.Triangles.end(), {0, 1 + side, 1 + (side + 1) % count});
    return tree;
}
Mesh TinyLinden() { return TinyTree(Rgb(0x5E8A3A), {0, 7, 0}, 4, {0, 3.9f, 2.5f}); }
Mesh TinyBirch() { return TinyTree(Rgb(0x88A548), {0, 7.5f, 0}, 4, {0, 4, 1.5f}); }
Mesh TinyFir() { return TinyTree(Rgb(0x3F6B45), {0, 8, 0}, 3, {0, 0.8f, 2.2f}); }
MESH("Linden/tiny", TinyLinden);
MESH("Birch/tiny", TinyBirch);
MESH("Fir/tiny", TinyFir);

// Reaches over the road along z.
Mesh StreetLamp() {
    MeshBuilder build;
    build.SetColor(Rgb(0x5A6268));
    build.Cylinder({0, -0.1f, 0}, {0, 6.6f, 0}, 0.08f, 6, 0.05f);
    build.Cylinder({0, 6.5f, 0}, {0, 6.9f, 1.4f}, 0.045f, 5);
    build.Box({0, 6.92f, 1.7f}, {0.26f, 0.1f, 0.75f});
    build.SetColor(Rgb(0xF0EAD6));
    // Reaches 1 cm into the head and hangs 3 cm out below it, so the pale pane can be seen from
    // the street.
    build.Box({0, 6.86f, 1.7f}, {0.2f, 0.04f, 0.6f});
    return build.Take();
}
Mesh FarStreetLamp() {
    MeshBuilder build;
    build.SetColor(Rgb(0x5A6268));
    build.Cylinder({0, 0, 0}, {0, 6.8f, 0}, 0.07f, 3);
    build.Box({0, 6.9f, 1}, {0.2f, 0.1f, 2});
    return build.Take();
}
Mesh TinyStreetLamp() {
    MeshBuilder build;
    build.SetColor(Rgb(0x5A6268));
    build.Cylinder({0, 0, 0}, {0, 6.9f, 0}, 0.08f, 3);
    return build.Take();
}
MESH("StreetLamp", StreetLamp);
MESH("StreetLamp/far", FarStreetLamp);
MESH("StreetLamp/tiny", TinyStreetLamp);

// Its large outlet faces the road, along z.
Mesh Hydrant() {
    constexpr Color Red = Rgb(0xC22A20), Cap = Rgb(0xD9D6CC);
    MeshBuilder build;
    build.SetColor(Red);
    build.Cylinder({0, 0, 0}, {0, 0.07f, 0}, 0.19f, 10);
    build.Cylinder({0, 0.07f, 0}, {0, 0.66f, 0}, 0.125f, 10);
    build.Cylinder({0, 0.64f, 0}, {0, 0.69f, 0}, 0.165f, 10);
    // One pipe through the body makes both side outlets; their caps are put on its ends below.
    build.Cylinder({-0.19f, 0.52f, 0}, {0.19f, 0.52f, 0}, 0.05f, 8);
    build.Cylinder({0, 0.42f, 0}, {0, 0.42f, 0.17f}, 0.075f, 8);
    build.SetColor(Cap);
    build.Cylinder({0, 0.69f, 0}, {0, 0.77f, 0}, 0.14f, 10, 0.105f);
    build.Cylinder({0, 0.77f, 0}, {0, 0.81f, 0}, 0.105f, 10, 0.04f);
    build.Cylinder({0, 0.81f, 0}, {0, 0.86f, 0}, 0.03f, 5);
    for (const float side : {-1.0f, 1.0f}) build.Cylinder({side * 0.19f, 0.52f, 0}, {side * 0.225f, 0.52f, 0}, 0.062f, 8);
    build.Cylinder({0, 0.42f, 0.17f}, {0, 0.42f, 0.21f}, 0.088f, 8);
    return build.Take();
}
Mesh FarHydrant() {
    MeshBuilder build;
    build.SetColor(Rgb(0xC22A20));
    build.Cylinder({0, 0, 0}, {0, 0.69f, 0}, 0.17f, 5, 0.13f);
    build.SetColor(Rgb(0xD9D6CC));
    build.Box({0, 0.52f, 0}, {0.44f, 0.11f, 0.11f});
    build.Box({0, 0.42f, 0.18f}, {0.16f, 0.16f, 0.05f});
    build.Cylinder({0, 0.69f, 0}, {0, 0.85f, 0}, 0.15f, 5, 0.04f);
    return build.Take();
}
Mesh TinyHydrant() {
    MeshBuilder build;
    build.SetColor(Rgb(0xC22A20));
    build.Cylinder({0, 0, 0}, {0, 0.82f, 0}, 0.17f, 4, 0.1f);
    return build.Take();
}
MESH("Hydrant", Hydrant);
MESH("Hydrant/far", FarHydrant);
MESH("Hydrant/tiny", TinyHydrant);

Mesh LitterBin() {
    constexpr Color Green = Rgb(0x2F5A40), Steel = Rgb(0x8A9196);
    MeshBuilder build;
    build.SetColor(Steel);
    build.Cylinder({0, 0, 0}, {0, 0.06f, 0}, 0.23f, 12);
    build.Cylinder({0, 0.72f, 0}, {0, 0.77f, 0}, 0.26f, 12);
    // They carry the roof: from 0.76 to 0.94 m, 1 cm into the ring below and 1 cm into the roof.
    for (const float side : {-1.0f, 1.0f}) build.Box({side * 0.235f, 0.85f, 0}, {0.025f, 0.18f, 0.08f});
    build.SetColor(Rgb(0x15181A));
    // A dark disc on top of the ring passes for the opening.
    build.Cylinder({0, 0.77f, 0}, {0, 0.775f, 0}, 0.22f, 12);
    build.SetColor(Green);
    build.Cylinder({0, 0.06f, 0}, {0, 0.72f, 0}, 0.21f, 12, 0.245f);
    build.Cylinder({0, 0.93f, 0}, {0, 1, 0}, 0.27f, 12, 0.1f);
    return build.Take();
}
Mesh FarLitterBin() {
    MeshBuilder build;
    build.SetColor(Rgb(0x2F5A40));
    build.Cylinder({0, 0, 0}, {0, 0.76f, 0}, 0.22f, 5, 0.26f);
    for (const float side : {-1.0f, 1.0f}) build.Box({side * 0.235f, 0.85f, 0}, {0.03f, 0.18f, 0.08f});
    build.Cylinder({0, 0.93f, 0}, {0, 1, 0}, 0.28f, 5, 0.1f);
    return build.Take();
}
Mesh TinyLitterBin() {
    MeshBuilder build;
    build.SetColor(Rgb(0x2F5A40));
    build.Cylinder({0, 0, 0}, {0, 0.95f, 0}, 0.24f, 4, 0.27f);
    return build.Take();
}
MESH("LitterBin", LitterBin);
MESH("LitterBin/far", FarLitterBin);
MESH("LitterBin/tiny", TinyLitterBin);

// Its origin lies between the feet of those who sit there.
Mesh Bench() {
    constexpr Color Iron = Rgb(0x2B3A33), Wood = Rgb(0x8A5F3C);
    // The slats are 2 * 0.72 + 0.12 = 1.56 m long and so stand 6 cm over the legs at each end.
    // TinyBench repeats this length as a number.
    constexpr float Half = 0.72f;  // to the legs
    MeshBuilder build;
    build.SetColor(Iron);
    for (const float x : {-Half, Half}) {
        build.Cylinder({x, 0, -0.27f}, {x, 0.42f, -0.25f}, 0.022f, 6);
        build.Cylinder({x, 0, -0.72f}, {x, 0.42f, -0.62f}, 0.022f, 6);
        build.Cylinder({x, 0.42f, -0.62f}, {x, 0.88f, -0.74f}, 0.022f, 6);
        build.Box({x, 0.41f, -0.44f}, {0.04f, 0.03f, 0.42f});
        build.Cylinder({x, 0.42f, -0.25f}, {x, 0.64f, -0.27f}, 0.018f, 6);
        build.Box({x, 0.65f, -0.46f}, {0.055f, 0.025f, 0.42f});
    }
    build.SetColor(Wood);
    for (const float z : {-0.26f, -0.37f, -0.48f, -0.59f}) build.Box({0, 0.438f, z}, {2 * Half + 0.12f, 0.026f, 0.092f});
    for (const float y : {0.56f, 0.69f, 0.82f}) {
        // The back leans as its posts do: they go back 0.12 over a height of 0.46, which is 0.26 a
        // metre or 14.6 degrees. The factor in z and the angle have to change together, or the
        // slats would stand in steps.
        build.SetPlace({0, y, -0.632f - 0.26f * (y - 0.56f)}, AngleAxis(-14.6f, Right));
        build.Box({0, 0, 0}, {2 * Half + 0.12f, 0.1f, 0.026f});
    }
    return build.Take();
}
Mesh TinyBench() {
    MeshBuilder build;
    build.SetColor(Rgb(0x7A5436));
    build.Box({0, 0.43f, -0.43f}, {1.56f, 0.05f, 0.45f});
    build.Box({0, 0.69f, -0.67f}, {1.56f, 0.36f, 0.04f});
    return build.Take();
}
MESH("Bench", Bench);
MESH("Bench/tiny", TinyBench);

// Lamps of traffic lights are 0.3 m apart, the lowest at the head's origin, 0.15 m in front of it.
constexpr Color Housing = Rgb(0x23282C), Pole = Rgb(0x4A5157), DarkGlass = Rgb(0x15181A);
// Shared by the glass in the heads and by both round lamps, so that a lamp covers its glass.
constexpr float LampRadius = 0.11f;

Mesh Lamp() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Lamp);
    // The front is at the origin. Put 0.15 in front of a head, the lamp reaches from 0.1 to 0.15
    // and so hides the dark glass, which ends at 0.135.
    build.Cylinder({0, 0, -0.05f}, {0, 0, 0}, LampRadius, 12);
    return build.Take();
}
MESH("Lamp", Lamp);
// It points up.
Mesh ArrowLamp() {
    // The arrow stays within LampRadius. The lower corners of its shaft are the furthest out: 0.03
    // aside and 0.105 down makes 0.1092 from the middle.
    constexpr float Tip = 0.105f, Neck = 0.01f, Wing = 0.09f, Shaft = 0.03f;
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Lamp);
    build.Triangle({0, Tip, 0}, {-Wing, Neck, 0}, {Wing, Neck, 0});
    build.Triangle({-Shaft, Neck, 0}, {-Shaft, -Tip, 0}, {Shaft, Neck, 0});
    build.Triangle({Shaft, Neck, 0}, {-Shaft, -Tip, 0}, {Shaft, -Tip, 0});
    return build.Take();
}
MESH("ArrowLamp", ArrowLamp);
MATERIAL("RedLamp", {Rgb(0xFF2818), 1});
MATERIAL("YellowLamp", {Rgb(0xFFB010), 1});
MATERIAL("GreenLamp", {Rgb(0x20F060), 1});

Mesh FarLamp() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Lamp);
    constexpr int Corners = 8;
    const auto rim = [](int i) {
        const float angle = -2 * Pi * static_cast<float>(i) / Corners;
        return Vec3(std::cos(angle), std::sin(angle), 0) * LampRadius;
    };
    // A fan of six triangles. The angle runs backwards and i + 1 comes before i; together this
    // makes the disc face along z like the arrow, while changing just one of them would turn it
    // away.
    for (int i = 1; i + 1 < Corners; ++i) build.Triangle(rim(0), rim(i + 1), rim(i));
    return build.Take();
}
MESH("Lamp/far", FarLamp);

Mesh Head(std::initializer_list<float> lamps) {
    MeshBuilder build;
    build.SetColor(Housing);
    // From -0.18 to 0.78, with room for lamps at 0, 0.3 and 0.6. Pedestrian lights have the same
    // box and leave the middle empty.
    build.Box({0, 0.3f, 0.03f}, {0.32f, 0.96f, 0.18f});
    for (const float height : lamps) {
        build.SetColor(DarkGlass);
        build.Cylinder({0, height, 0.1f}, {0, height, 0.135f}, LampRadius, 12);
        build.SetColor(Housing);
        build.Box({0, height + LampRadius + 0.02f, 0.2f}, {0.26f, 0.02f, 0.18f});  // keeps the sun off
    }
    return build.Take();
}
Mesh TrafficLightHead() { return Head({0, 0.3f, 0.6f}); }
Mesh PedestrianLightHead() { return Head({0, 0.6f}); }
MESH("TrafficLightHead", TrafficLightHead);
MESH("PedestrianLightHead", PedestrianLightHead);

Mesh FarHead() {
    MeshBuilder build;
    build.SetColor(Housing);
    build.Box({0, 0.3f, 0.03f}, {0.32f, 0.96f, 0.18f});
    return build.Take();
}
Mesh FarPedestrianLightHead() { return FarHead(); }
MESH("TrafficLightHead/far", FarHead);
MESH("PedestrianLightHead/far", FarPedestrianLightHead);

Mesh Post(float height) {
    MeshBuilder build;
    build.SetColor(Pole);
    build.Cylinder({0, -0.1f, 0}, {0, height, 0}, 0.06f, 8);
    build.Cylinder({0, 0, 0}, {0, 0.5f, 0}, 0.11f, 8);
    return build.Take();
}
Mesh FarPost(float height) {
    MeshBuilder build;
    build.SetColor(Pole);
    // With three sides, this radius makes the post 0.12 to 0.14 m wide, close to the 0.12 of the
    // near one.
    build.Cylinder({0, 0, 0}, {0, height, 0}, 0.08f, 3);
    return build.Take();
}
// The heights have to match those of the near posts below.
Mesh FarTrafficLightPost() { return FarPost(3.9f); }
Mesh FarPedestrianLightPost() { return FarPost(3); }
MESH("TrafficLightPost/far", FarTrafficLightPost);
MESH("PedestrianLightPost/far", FarPedestrianLightPost);

Mesh TrafficLightPost() { return Post(3.9f); }
Mesh PedestrianLightPost() { return Post(3); }
MESH("TrafficLightPost", TrafficLightPost);
MESH("PedestrianLightPost", PedestrianLightPost);

}  // namespace

}  // namespace engine
