// What players build, around the middle of its size. The rims of floors and the ends of walls overlap with those of their
// neighbours, so both look the same wherever they do.
#include "engine/render/Mesh.h"
#include "game/property/PlaceableSO.h"

namespace game {

namespace {

constexpr Color Timber = Rgb(0x7A5638), Board = Rgb(0xA9794C), Cream = Rgb(0xE9E0CC), White = Rgb(0xF4F1EA),
                Boards = Rgb(0x8FB0B8);
constexpr float Half = PlaceableSO::Size / 2, Thin = PlaceableSO::Thickness, Top = Thin / 2;

Color Shaded(const Color& color, float by) { return {color.R * by, color.G * by, color.B * by}; }

// Floors

// Where two kinds of floor overlap, the smaller rim lies inside the other one: in one plane they would flicker.
void Rim(MeshBuilder& build, const Color& color, float smaller = 0) {
    const float half = Half - smaller, thick = Thin - 2 * smaller;
    build.SetColor(color);
    build.Box({0, -0.01f, 0}, {2 * half, thick - 0.02f, 2 * half});
    for (const float side : {-1.0f, 1.0f}) {
        build.Box({0, 0, side * (half - Thin / 2)}, {2 * half, thick, Thin});
        build.Box({side * (half - Thin / 2), 0, 0}, {Thin, thick, 2 * (half - Thin)});
    }
}

Mesh WoodenFloor() {
    MeshBuilder build;
    Rim(build, Timber);
    constexpr int Count = 12;
    constexpr float Width = 2 * (Half - Thin) / Count;
    for (int i = 0; i < Count; ++i) {
        build.SetColor(Shaded(Board, i % 3 == 0 ? 1.06f : i % 3 == 1 ? 0.97f : 1.0f));
        build.Box({-Half + Thin + Width * (static_cast<float>(i) + 0.5f), 0, 0},
                  {Width - 0.012f, Thin - 0.006f, 2 * (Half - Thin)});
    }
    return build.Take();
}

Mesh StoneFloor() {
    MeshBuilder build;
    Rim(build, Rgb(0x8F8A80), /*smaller=*/0.005f);
    constexpr int Count = 4;
    constexpr float Width = 2 * (Half - Thin) / Count;
    for (int i = 0; i < Count * Count; ++i) {
        const Vec2 at((static_cast<float>(i % Count) + 0.5f) * Width, (static_cast<float>(i / Count) + 0.5f) * Width);
        build.SetColor(Shaded(Rgb(0xB7B1A4), (i * 7) % 5 < 2 ? 0.95f : 1.02f));
        build.Box({at.x - Half + Thin, 0, at.y - Half + Thin}, {Width - 0.03f, Thin - 0.006f, Width - 0.03f});
    }
    return build.Take();
}

// They lead up along z to a floor on the next storey, beside which this place stays open. A wall may stand before the first
// step, so the landing is wider than a player. The floor below is a mesh of its own: it stays where they thin out between the
// camera and a player.
Mesh Stairs() {
    MeshBuilder build;
    constexpr int Steps = 16;
    constexpr float Rise = (PlaceableSO::Size + Thin) / Steps, Landing = 0.85f, First = -Half + Landing;
    constexpr float Depth = (2 * Half - Thin - Landing) / Steps, Middle = 0.95f, Width = 1.6f;
    for (int i = 0; i < Steps; ++i) {
        const float height = Top + Rise * static_cast<float>(i + 1), front = First + Depth * static_cast<float>(i);
        build.SetColor(Board);
        build.Box({Middle, height - 0.03f, front + Depth / 2}, {Width, 0.06f, Depth + 0.03f});
        build.SetColor(Cream);
        build.Box({Middle, height - Rise / 2 - 0.03f, front + Depth - 0.01f}, {Width - 0.06f, Rise - 0.06f, 0.02f});
    }
    // Where a wall stands at their end, one leaves them to the side: to the left over a landing. The rail keeps those who climb
    // from under its edge, and ends where it begins.
    constexpr float Last = Steps - 4, Long = Middle - Width / 2 + Half - Thin, Wide = Depth * (Steps - Last);
    build.SetColor(Board);
    build.Box({Thin - Half + Long / 2, Top + Rise * Steps - 0.1f, Half - Thin - Wide / 2}, {Long, 0.2f, Wide});
    for (const float side : {-1.0f, 1.0f}) {
        const auto above = [&](float step, float height) {
            return Vec3(Middle + side * (Width / 2 + 0.02f), Top + Rise * (step + 1) + height, First + Depth * step);
        };
        build.SetColor(White);
        for (float step = 1.5f; step < Last; step += 2) build.Box(above(step, 0.42f), {0.035f, 0.9f, 0.035f});
        build.SetColor(Timber);
        build.Box(above(0.5f, 0.4f), {0.08f, 1.1f, 0.08f});
        build.Box(above(Last, 0.8f), {0.08f, 1.9f, 0.08f});  // higher than the next floor, or one would step over it from there
        build.Block(above(0.5f, 0.85f), {0.07f, 0.09f}, above(Last, 0.85f), {0.07f, 0.09f});
    }
    build.SetColor(Timber);
    for (const float side : {-1.0f, 1.0f}) {  // the strings that carry the steps
        const float x = Middle + side * (Width / 2), z = First + Depth * Steps, top = Top + Rise * Steps;
        const Vec3 out = Vec3(side * 0.04f, 0, 0);
        const Vec3 a{x, Top, First}, b{x, Top + Rise, First}, c{x, top, z}, d{x, top - Rise * 1.6f, z};
        build.Quad(a, b, c, d);
        build.Quad(d, c, b, a);
        build.Quad(a + out, b + out, c + out, d + out);
        build.Quad(d + out, c + out, b + out, a + out);
        build.Quad(b, b + out, c + out, c);
        build.Quad(c, c + out, b + out, b);
    }
    return build.Take();
}

// It guards the landing at their upper end. Around it is the middle of that rail.
Mesh LandingRail() {
    constexpr float Long = 1.95f, Height = 0.95f;
    constexpr int Bars = 10;
    MeshBuilder build;
    build.SetColor(White);
    for (int i = 1; i < Bars; ++i) build.Box({Long * (static_cast<float>(i) / Bars - 0.5f), 0, 0}, {0.035f, Height, 0.035f});
    build.SetColor(Timber);
    for (const float side : {-0.5f, 0.5f}) build.Box({side * (Long - 0.08f), 0.02f, 0}, {0.08f, Height + 0.1f, 0.08f});
    build.Box({0, Height / 2, 0}, {Long, 0.07f, 0.07f});
    return build.Take();
}

// Before the first step of stairs that stand above others. The rest of the place is open for those who come up.
Mesh StairsLanding() {
    constexpr float Left = 0.35f, Depth = 0.85f;
    MeshBuilder build;
    build.SetColor(Board);
    build.Box({(Left + Half) / 2, -0.003f, Depth / 2 - Half}, {Half - Left, Thin - 0.006f, Depth});
    return build.Take();
}

// It rises along z. Two of them back to back are a gable.
Mesh Roof() {
    constexpr float Rise = 2.2f;
    constexpr int Rows = 9;
    MeshBuilder build;
    for (int i = 0; i < Rows; ++i) {
        const float from = static_cast<float>(i) / Rows, to = static_cast<float>(i + 1) / Rows;
        const auto at = [&](float x, float share, float lift) {
            return Vec3(x, Top + Rise * share + lift, -Half + 2 * Half * share);
        };
        build.SetColor(Shaded(Rgb(0xA8503A), i % 2 ? 0.94f : 1.03f));
        build.Quad(at(-Half, from, 0.05f), at(-Half, to, 0), at(Half, to, 0), at(Half, from, 0.05f));
        build.Quad(at(Half, from, 0), at(-Half, from, 0), at(-Half, from, 0.05f), at(Half, from, 0.05f));
    }
    // The boards lie in the middle of a wall that may stand there. On its face they would flicker.
    constexpr float In = Half - Thin / 2;
    const float top = Top + Rise * (In + Half) / (2 * Half);
    build.SetColor(Boards);
    for (const float x : {-In, In}) {  // a gable is seen from outside and from its neighbour's side
        build.Triangle({x, Top, -Half}, {x, top, In}, {x, Top, In});
        build.Triangle({x, Top, In}, {x, top, In}, {x, Top, -Half});
    }
    build.Quad({-In, Top, In}, {In, Top, In}, {In, top, In}, {-In, top, In});
    build.SetColor(Timber);
    build.Box({0, 0, 0}, {2 * Half, Thin, 2 * Half});
    return build.Take();
}

// Walls. Boards outside, plaster in the room, which lies along z. At both ends stands a post that is also the neighbour's.

constexpr float Inner = Half - Thin;

struct Opening {
    Vec2 Low{0, 0}, High{0, 0};
};

// An upright rectangle that looks away from the middle of the wall.
void Face(MeshBuilder& build, const Vec2& low, const Vec2& high, float z) {
    const float left = z < 0 ? low.x : high.x, right = z < 0 ? high.x : low.x;
    build.Quad({left, low.y, z}, {left, high.y, z}, {right, high.y, z}, {right, low.y, z});
}

// Posts and frames hide its ends. Boards with sides of their own would let those shine through where two of them meet.
void Cladding(MeshBuilder& build, const Vec2& low, const Vec2& high) {
    constexpr int Count = 16;
    constexpr float Height = 2 * Half / Count, Inside = Thin / 2, Outside = -Inside;
    build.SetColor(White);
    Face(build, low, high, Inside);
    build.Quad({low.x, high.y, Outside}, {low.x, high.y, Inside}, {high.x, high.y, Inside}, {high.x, high.y, Outside});
    for (int i = 0; i < Count; ++i) {
        const float from = std::max(low.y, -Half + Height * static_cast<float>(i)),
                    to = std::min(high.y, -Half + Height * static_cast<float>(i + 1));
        if (to <= from) continue;
        build.SetColor(Shaded(Boards, i % 2 ? 0.97f : 1.03f));
        Face(build, {low.x, from}, {high.x, to}, Outside);
    }
}

// A sill below closes the gap where the storey has no floor.
void Posts(MeshBuilder& build) {
    build.SetColor(White);
    for (const float x : {-Half + Thin / 2, Half - Thin / 2}) build.Box({x, 0, 0}, {Thin, 2 * Half, Thin});
    build.SetColor(Timber);
    build.Box({0, -Half - Thin / 2, 0}, {2 * Half - 0.02f, Thin, Thin - 0.02f});
}

void Skirting(MeshBuilder& build, float from, float to) {
    build.SetColor(Timber);
    build.Box({(from + to) / 2, -Half + 0.07f, Thin / 2}, {to - from, 0.14f, 0.03f});
}

// It stands out by a few centimetres, and has the light of its wall there. The sun on such narrow sides, while the wall lies in
// the shade, would be white dashes from some metres away.
void AddFrame(MeshBuilder& build, const Opening& hole) {
    constexpr float Width = 0.1f, Depth = Thin + 0.06f, Rounding = 0.2f;
    const Vec2 middle = (hole.Low + hole.High) / 2.0f, size = hole.High - hole.Low;
    MeshBuilder boxes;
    boxes.SetColor(White);
    for (const float x : {hole.Low.x, hole.High.x}) boxes.Box({x, middle.y, 0}, {Width, size.y + Width, Depth});
    boxes.Box({middle.x, hole.High.y, 0}, {size.x, Width, Depth});
    if (hole.Low.y > -Half) boxes.Box({middle.x, hole.Low.y, 0}, {size.x + 2 * Width, 0.08f, Thin + 0.16f});
    Mesh frame = boxes.Take();
    for (MeshVertex& corner : frame.Vertices) {
        const Vec3 normal = Vec3(corner.Normal[0], corner.Normal[1], corner.Normal[2]) / 127.0f;
        corner.Normal = PackNormal(Normalized(normal * Rounding + (corner.Position.z < 0 ? -Forward : Forward)));
    }
    build.Copy(frame, Zero, Identity, 1);
}

void WallAround(MeshBuilder& build, const Opening& hole) {
    Posts(build);
    Cladding(build, {-Inner, -Half}, {hole.Low.x, Half});
    Cladding(build, {hole.High.x, -Half}, {Inner, Half});
    Cladding(build, {hole.Low.x, hole.High.y}, {hole.High.x, Half});
    if (hole.Low.y > -Half) Cladding(build, {hole.Low.x, -Half}, {hole.High.x, hole.Low.y});
    AddFrame(build, hole);
}

// Each of its posts and frames is part of a wall, and none is to be widened where it becomes thinner than a pixel.
Mesh TakeWall(MeshBuilder& build) {
    Mesh wall = build.Take();
    for (MeshVertex& corner : wall.Vertices) corner.Detail = Zero;
    return wall;
}

Mesh Wall() {
    MeshBuilder build;
    Posts(build);
    Cladding(build, {-Inner, -Half}, {Inner, Half});
    Skirting(build, -Inner, Inner);
    return TakeWall(build);
}

Mesh WallWithWindow() {
    constexpr Opening Window{{-0.9f, -1}, {0.9f, 0.6f}};
    MeshBuilder build;
    WallAround(build, Window);
    Skirting(build, -Inner, Inner);
    build.SetColor(White);
    for (const float side : {-0.03f, 0.03f}) {  // bars on the pane
        Face(build, {-0.03f, Window.Low.y}, {0.03f, Window.High.y}, side);
        Face(build, {Window.Low.x, 0.025f}, {Window.High.x, 0.075f}, side);
    }
    build.SetColor(Rgb(0xBFD9E2), Surface::Pane);
    build.Box({0, -0.2f, 0}, {1.8f, 1.6f, 0.02f});
    return TakeWall(build);
}

constexpr Opening Door{{-0.65f, -Half}, {0.65f, 0.3f}};

Mesh WallWithDoor() {
    MeshBuilder build;
    WallAround(build, Door);
    Skirting(build, -Inner, Door.Low.x);
    Skirting(build, Door.High.x, Inner);
    return TakeWall(build);
}

// A mesh of its own, so that it thins out where it stands between the camera and a player.
Mesh DoorLeaf() {
    MeshBuilder build;
    build.SetColor(Rgb(0xB4552F));
    build.Box({0.58f, -0.87f, 0}, {1.16f, 2.24f, 0.05f});
    build.SetColor(Rgb(0xD9B45A));
    build.Ball({1.05f, -0.95f, 0}, {0.04f, 0.04f, 0.07f});
    return build.Take();
}

Mesh Railing() {
    constexpr float Height = 1;
    constexpr int Bars = 16;
    MeshBuilder build;
    build.SetColor(White);
    for (const float x : {-Half + Thin / 2, 0.0f, Half - Thin / 2}) build.Box({x, -Half + Height / 2, 0}, {0.1f, Height, 0.1f});
    for (const float y : {0.15f, Height - 0.04f}) build.Box({0, -Half + y, 0}, {2 * Half, 0.08f, 0.08f});
    for (int i = 1; i < Bars; ++i)
        build.Box({-Half + 2 * Half * static_cast<float>(i) / Bars, -Half + Height / 2, 0}, {0.035f, Height - 0.1f, 0.035f});
    return build.Take();
}

const Meshes::Named Parts[] = {
    {"WoodenFloor", WoodenFloor},
    {"StoneFloor", StoneFloor},
    {"WoodenStairs", Stairs},
    {"StairsLanding", StairsLanding},
    {"LandingRail", LandingRail},
    {"TiledRoof", Roof},
    {"HouseWall", Wall},
    {"HouseWallWindow", WallWithWindow},
    {"HouseWallDoor", WallWithDoor},
    {"HouseDoorLeaf", DoorLeaf},
    {"WhiteRailing", Railing},
};

}  // namespace

}  // namespace game
