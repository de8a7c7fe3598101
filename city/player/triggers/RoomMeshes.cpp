// A room behind a door and what lies around it, the awning over that door, and what there is to take.
#include "city/City.h"
#include "engine/render/Mesh.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

const Color Oak = Rgb(0x8A6440), DarkOak = Rgb(0x5B3F28), Plaster = Rgb(0x7D8A86), Cream = Rgb(0xEFE6D2), Red = Rgb(0xA33A2E),
            Brass = Rgb(0xC9A04E), Brick = Rgb(0x5A4A40);

// A table, a bench or a crate on legs. `foot` is below its middle.
void Table(MeshBuilder& build, const Vec3& foot, const Vec3& size, const Color& color) {
    constexpr float Board = 0.05f, Leg = 0.06f;
    build.SetColor(color);
    build.Box(foot + Vec3(0, size.y - Board / 2, 0), {size.x, Board, size.z});
    for (const float x : {-0.5f, 0.5f}) {
        for (const float z : {-0.5f, 0.5f})
            build.Box(foot + Vec3(x * (size.x - Leg), (size.y - Board) / 2, z * (size.z - Leg)), {Leg, size.y - Board, Leg});
    }
}

void Chair(MeshBuilder& build, const Vec3& foot, float turn) {
    build.SetPlace(foot, AngleAxis(turn, Up));
    Table(build, Zero, {0.44f, 0.46f, 0.44f}, DarkOak);
    build.Box({0, 0.7f, -0.2f}, {0.44f, 0.5f, 0.04f});
    build.SetPlace(Zero);
}

void Shelf(MeshBuilder& build, const Vec3& foot, float length) {
    constexpr float Height = 2, Depth = 0.45f;
    const Color goods[] = {Red, Cream, Rgb(0x4D6B54), Rgb(0xB78A52), Rgb(0x3E5873)};
    build.SetColor(DarkOak);
    for (const float z : {-0.5f, 0.5f}) build.Box(foot + Vec3(0, Height / 2, z * length), {Depth, Height, 0.05f});
    int number = 0;
    for (float height = 0.1f; height < Height; height += 0.62f) {
        build.SetColor(DarkOak);
        build.Box(foot + Vec3(0, height, 0), {Depth, 0.04f, length});
        for (float z = -length / 2 + 0.3f; z < length / 2 - 0.2f; z += 0.47f, ++number) {
            const float tall = 0.2f + 0.07f * static_cast<float>(number * 5 % 4);
            build.SetColor(goods[number * 3 % 5]);
            build.Box(foot + Vec3(0, height + 0.02f + tall / 2, z), {0.32f, tall, 0.36f});
        }
    }
}

void Boards(MeshBuilder& build, Vec2 half, float depth) {
    constexpr float Width = 0.3f;
    int number = 0;
    for (float x = -half.x; x < half.x - 0.01f; x += Width, ++number) {
        const float shade = 0.86f + 0.05f * static_cast<float>(number * 7 % 4);
        build.SetColor({Oak.R * shade, Oak.G * shade, Oak.B * shade});
        build.Quad({x, 0, 0}, {x, 0, depth}, {x + Width - 0.012f, 0, depth}, {x + Width - 0.012f, 0, 0});
    }
    build.SetColor(Rgb(0x2C2018));
    build.Quad({-half.x, -0.01f, 0}, {-half.x, -0.01f, depth}, {half.x, -0.01f, depth}, {half.x, -0.01f, 0});
}

void DoorInWall(MeshBuilder& build, const Vec3& sill) {
    build.SetColor(Cream);
    build.Box(sill + Vec3(0, 1.15f, 0), {1.3f, 2.3f, 0.08f});
    build.SetColor(DarkOak);
    build.Box(sill + Vec3(0, 1.07f, -0.04f), {1.06f, 2.14f, 0.08f});
    build.SetColor(Brass);
    build.Ball(sill + Vec3(0.42f, 1.02f, -0.12f), Vec3(0.045f));
}

// Open to the south, from where one looks into it. The floor begins there at z = 0; the door is in the middle of the far wall.
Mesh BackRoom() {
    constexpr float Half = 4.5f, Depth = 8, Height = 2.7f, Top = 7, Wall = 0.2f, Sill = 0.3f;
    MeshBuilder build;
    Boards(build, {Half, 0}, Depth);
    build.SetColor(Plaster, Surface::Wall);  // which a camera opens while it looks in from outside
    build.SetDetail({0, 0, static_cast<float>(WallLook::Blank)});
    const auto addWalls = [&](float from, float to) {
        const float middle = (from + to) / 2, height = to - from;
        build.Box({0, middle, Depth + Wall / 2}, {2 * (Half + Wall), height, Wall});
        for (const float side : {-1.0f, 1.0f}) build.Box({side * (Half + Wall / 2), middle, Depth / 2}, {Wall, height, Depth});
    };
    addWalls(0, Height);
    build.Box({0, Sill / 2, -Wall / 2}, {2 * (Half + Wall), Sill, Wall});
    build.SetColor(Brick, Surface::Wall);
    addWalls(Height, Top);  // as high as one sees in an upright window
    build.SetDetail(Zero);
    build.SetColor(DarkOak);
    build.Box({0, Height, Depth - 0.03f}, {2 * Half, 0.14f, 0.06f});
    build.Box({0, 0.08f, Depth - 0.015f}, {2 * Half, 0.16f, 0.03f});
    DoorInWall(build, {0, 0, Depth});
    build.SetColor(Red);
    build.Box({0, 0.01f, 4.2f}, {3.4f, 0.02f, 2.4f});
    build.SetColor(Cream);
    build.Box({0, 0.012f, 4.2f}, {3, 0.02f, 2});
    build.SetColor(Red);
    build.Box({0, 0.014f, 4.2f}, {2.8f, 0.02f, 1.8f});

    Shelf(build, {-Half + 0.25f, 0, 5.4f}, 4);
    Table(build, {2.9f, 0, 1.9f}, {1.7f, 0.76f, 0.9f}, Oak);
    Chair(build, {2.9f, 0, 2.75f}, 190);
    Chair(build, {1.6f, 0, 1.6f}, 75);
    build.SetColor(Brass);
    build.Cylinder({3.5f, 0.76f, 2.1f}, {3.5f, 1.1f, 2.1f}, 0.02f, 8);
    build.SetColor(Rgb(0xFFE2A8), Surface::Lamp);
    build.Cylinder({3.5f, 1.08f, 2.1f}, {3.5f, 1.3f, 2.1f}, 0.17f, 12, 0.09f);
    const Vec3 crates[] = {{-3.7f, 0.4f, 1}, {-2.8f, 0.4f, 0.9f}, {-3.4f, 1.2f, 1}};
    for (const Vec3& crate : crates) {
        build.SetColor(Oak);
        build.Box(crate, Vec3(0.78f));
        build.SetColor(DarkOak);
        for (const float edge : {-0.3f, 0.3f}) build.Box(crate + Vec3(0, edge, 0), {0.8f, 0.08f, 0.8f});
    }
    for (const float x : {-2.6f, 2.6f}) {  // pictures
        build.SetColor(Brass);
        build.Box({x, 1.6f, Depth - 0.02f}, {1.2f, 0.8f, 0.04f});
        build.SetColor(x < 0 ? Rgb(0x3E5873) : Rgb(0x4D6B54));
        build.Box({x, 1.6f, Depth - 0.04f}, {1.04f, 0.64f, 0.04f});
    }
    return build.Take();
}

// Its origin is the middle of the door's sill, z leads out of the wall.
Mesh Awning() {
    constexpr int Stripes = 9;
    constexpr float Width = 2.7f, Out = 1.2f, Top = 3.35f, Edge = 2.75f, Stripe = Width / Stripes;
    MeshBuilder build;
    for (int i = 0; i < Stripes; ++i) {
        const float x = -Width / 2 + static_cast<float>(i) * Stripe;
        build.SetColor(i % 2 == 0 ? Red : Cream);
        const Vec3 wall(x, Top, 0.05f), edge(x, Edge, Out), hem(x, Edge - 0.22f, Out), along = Right * Stripe;
        build.Quad(edge, edge + along, wall + along, wall);
        build.Quad(wall, wall + along, edge + along, edge);
        build.Quad(hem, hem + along, edge + along, edge);
        build.Quad(edge, edge + along, hem + along, hem);
    }
    build.SetColor(Rgb(0x4A3A2C));
    build.Box({0, 0.015f, 0.6f}, {1.3f, 0.03f, 0.8f});  // the mat
    return build.Take();
}

Mesh Briefcase() {
    MeshBuilder build;
    build.SetColor(Rgb(0x6B3B1E));
    build.Box({0, 0.07f, 0}, {0.5f, 0.14f, 0.36f});
    build.SetColor(Brass);
    for (const float x : {-0.15f, 0.15f}) build.Box({x, 0.08f, -0.18f}, {0.05f, 0.05f, 0.02f});
    build.SetColor(Rgb(0x3A2112));
    build.Box({0, 0.07f, -0.23f}, {0.16f, 0.03f, 0.03f});
    for (const float x : {-0.07f, 0.07f}) build.Box({x, 0.07f, -0.2f}, {0.02f, 0.03f, 0.06f});
    return build.Take();
}

}  // namespace

// What one sees beyond a room's walls, in place of the sky.
struct PlainSky : Component {
    Color color{0, 0, 0};

    void OnStart() override {
        if (SceneCamera* camera = SceneCamera::Main(GetStage())) camera->background = color;
    }
};
COMPONENT(PlainSky) { field("color", &PlainSky::color); }

MESH("BackRoom", BackRoom);
MESH("Awning", Awning);
MESH("Briefcase", Briefcase);

}  // namespace city
