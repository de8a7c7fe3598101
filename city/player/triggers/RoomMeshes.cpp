// A room behind a door and what lies around it, the awning over that door, and what there is to take.
#include "city/City.h"
#include "engine/render/Mesh.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

const Color Oak = Rgb(0x8A6440), DarkOak = Rgb(0x5B3F28), Plaster = Rgb(0x7D8A86), Cream = Rgb(0xEFE6D2), Red = Rgb(0xA33A2E),
            Brass = Rgb(0xC9A04E);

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

constexpr float HalfRoom = 4.5f, RoomDepth = 8, RoomHeight = 2.7f;
constexpr float Beyond = 1.2f, Board = 0.3f;

// A door or a picture on the far wall is flat: from behind that wall nobody sees it.
void Panel(MeshBuilder& build, const Vec3& middle, Vec2 size, const Color& color) {
    const Vec3 right = Right * (size.x / 2), up = Up * (size.y / 2);
    build.SetColor(color);
    build.Quad(middle - right - up, middle - right + up, middle + right + up, middle + right - up);
}

void Rug(MeshBuilder& build, const Vec3& middle, Vec2 size, const Color& color) {
    const Vec3 corner(size.x / 2, 0, size.y / 2), other(corner.x, 0, -corner.z);
    build.SetColor(color);
    build.Quad(middle - corner, middle - other, middle + corner, middle + other);
}

// The floor begins at z = 0; the door is in the middle of the far wall. All is only seen from within. Behind the walls the room
// goes on for a little, up to others: there a camera may be when the player stands at a wall.
Mesh BackRoom() {
    constexpr float Skirting = 0.16f, Proud = 0.01f;
    MeshBuilder build;
    const auto setWallColor = [&](const Color& color) {  // also of the ceiling, which would thin out over the player
        build.SetColor(color, Surface::Wall);
        build.SetDetail({0, 0, static_cast<float>(WallLook::Blank)});
    };
    int number = 0;
    for (float x = -HalfRoom - Beyond; x < HalfRoom + Beyond - 0.01f; x += Board, ++number) {
        const float shade = 0.86f + 0.05f * static_cast<float>(number * 7 % 4), right = x + Board;
        build.SetColor({Oak.R * shade, Oak.G * shade, Oak.B * shade});
        build.Quad({x, 0, -Beyond}, {x, 0, RoomDepth + Beyond}, {right, 0, RoomDepth + Beyond}, {right, 0, -Beyond});
    }
    const Vec3 middle(0, 0, RoomDepth / 2), ceiling = middle + Up * RoomHeight;
    const Vec3 corner(HalfRoom + Beyond, 0, RoomDepth / 2 + Beyond), other(corner.x, 0, -corner.z);
    setWallColor(Cream);
    build.Quad(ceiling - corner, ceiling + other, ceiling + corner, ceiling - other);
    for (const Vec3& out : {Forward, -Forward, Right, -Right}) {
        const float distance = out.x == 0 ? RoomDepth / 2 : HalfRoom, half = HalfRoom + RoomDepth / 2 - distance + Beyond;
        const Vec3 along = Cross(Up, out) * half;
        const auto addStrip = [&](float low, float high, float proud) {
            const Vec3 foot = middle + out * (distance - proud), left = foot - along, right = foot + along;
            build.Quad(left + Up * low, left + Up * high, right + Up * high, right + Up * low);
        };
        setWallColor(Plaster);
        addStrip(0, RoomHeight, -Beyond);
        addStrip(Skirting, RoomHeight, 0);
        setWallColor(DarkOak);
        addStrip(RoomHeight - Skirting / 2, RoomHeight, Proud);
        build.SetColor(DarkOak);  // the foot of a wall would stay where that is left out
        addStrip(0, Skirting, Proud);
    }
    const Vec3 sill(0, 0, RoomDepth);
    Panel(build, sill + Vec3(0, 1.15f, -0.02f), {1.3f, 2.3f}, Cream);
    Panel(build, sill + Vec3(0, 1.07f, -0.03f), {1.06f, 2.14f}, DarkOak);
    Panel(build, sill + Vec3(0.42f, 1.02f, -0.04f), {0.05f, 0.16f}, Brass);
    for (const float x : {-2.6f, 2.6f}) {
        Panel(build, {x, 1.6f, RoomDepth - 0.02f}, {1.2f, 0.8f}, Brass);
        Panel(build, {x, 1.6f, RoomDepth - 0.03f}, {1.04f, 0.64f}, x < 0 ? Rgb(0x3E5873) : Rgb(0x4D6B54));
    }
    Rug(build, {0, 0.02f, 4.2f}, {3.4f, 2.4f}, Red);
    Rug(build, {0, 0.022f, 4.2f}, {3, 2}, Cream);
    Rug(build, {0, 0.024f, 4.2f}, {2.8f, 1.8f}, Red);
    return build.Take();
}

// Lines on the floor, which don't break into dashes as gaps would.
Mesh BackRoomGaps() {
    constexpr float Half = 0.006f;
    MeshBuilder build;
    build.SetColor(Rgb(0x2C2018));
    for (float x = -HalfRoom - Beyond + Board; x < HalfRoom + Beyond - 0.01f; x += Board) {
        const float low = -Beyond, high = RoomDepth + Beyond;
        build.Quad({x - Half, 0, low}, {x - Half, 0, high}, {x + Half, 0, high}, {x + Half, 0, low});
    }
    return build.Take(1);
}

// Each is a mesh of its own, since what hides the player thins out as a whole.
Mesh BackRoomTable() {
    MeshBuilder build;
    Table(build, Zero, {1.7f, 0.76f, 0.9f}, Oak);
    return build.Take();
}

Mesh BackRoomChair() {
    MeshBuilder build;
    Table(build, Zero, {0.44f, 0.46f, 0.44f}, DarkOak);
    build.Box({0, 0.7f, -0.2f}, {0.44f, 0.5f, 0.04f});
    return build.Take();
}

Mesh BackRoomLamp() {
    MeshBuilder build;
    build.SetColor(Brass);
    build.Cylinder(Zero, {0, 0.34f, 0}, 0.02f, 8);
    build.SetColor(Rgb(0xFFE2A8), Surface::Lamp);
    build.Cylinder({0, 0.32f, 0}, {0, 0.54f, 0}, 0.17f, 12, 0.09f);
    return build.Take();
}

Mesh BackRoomShelf() {
    MeshBuilder build;
    Shelf(build, Zero, 2);
    return build.Take();
}

Mesh BackRoomCrate() {
    constexpr float Side = 0.8f, Band = 0.02f;
    MeshBuilder build;
    build.SetColor(Oak);
    build.Box(Up * (Side / 2), Vec3(Side - Band, Side, Side - Band));
    build.SetColor(DarkOak);
    for (const float height : {0.1f, 0.7f}) build.Box({0, height, 0}, {Side, 0.08f, Side});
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
    return build.Take();
}

Mesh Doormat() {
    MeshBuilder build;
    build.SetColor(Rgb(0x4A3A2C));
    build.Box({0, 0.015f, 0}, {1.3f, 0.03f, 0.8f});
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
MESH("BackRoom/gaps", BackRoomGaps);
MESH("BackRoom/table", BackRoomTable);
MESH("BackRoom/chair", BackRoomChair);
MESH("BackRoom/lamp", BackRoomLamp);
MESH("BackRoom/shelf", BackRoomShelf);
MESH("BackRoom/crate", BackRoomCrate);
MESH("Awning", Awning);
MESH("Doormat", Doormat);
MESH("Briefcase", Briefcase);

}  // namespace city
