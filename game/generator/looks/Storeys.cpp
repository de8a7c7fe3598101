// Houses come in storeys, which are stacked. Each is as high as its mesh, stands on its middle and looks along z. What takes
// the tint is white here.
#include "engine/render/Mesh.h"
#include "game/Game.h"

#include <fmt/core.h>

#include <cmath>
#include <vector>

namespace game {

namespace {

// ColumnWidth is a wish: ColumnsOf fits a whole number of columns to each wall. Floor and
// GroundFloor are heights, and whoever stacks the storeys has to go by the same ones.
struct HousePlan {
    Vec2 Size;  // in metres, along x and z
    WallLook Windows;
    float ColumnWidth;  // of one window
    float Floor = 3.2f, GroundFloor = 4;
};
// The wide plans are two plots wide. Along the front, Town has 5 columns, TownWide 10, Office 3,
// Tower 6, Terrace 6 and TerraceWide 12.
constexpr HousePlan Town{{13, 12}, WallLook::Windows, 2.6f};
constexpr HousePlan TownWide{{26, 12}, WallLook::Windows, 2.6f};
constexpr HousePlan Office{{13, 12}, WallLook::Bands, 4.3f, 3.4f, 4.4f};
constexpr HousePlan Tower{{22, 22}, WallLook::Bands, 3.6f, 3.4f, 5};
constexpr HousePlan Terrace{{13, 12}, WallLook::NarrowWindows, 2.1f, 3, 3.2f};
constexpr HousePlan TerraceWide{{26, 12}, WallLook::NarrowWindows, 2.1f, 3, 3.2f};

constexpr Color White = Rgb(0xFFFFFF), Trim = Rgb(0xE6E2DA), Iron = Rgb(0x33383C), FlatRoof = Rgb(0x7C8084);

// Rounds to the nearest whole number, so that no window is cut at a corner. A side wall of 12 m in
// Town gives 4.6, so 5 columns of 2.4 m. Even a narrow wall has one.
int ColumnsOf(const HousePlan& plan, float wall) { return std::max(1, static_cast<int>(std::lround(wall / plan.ColumnWidth))); }

// Where the column of windows lies that is next to the middle of the front, seen from there.
float DoorOf(const HousePlan& plan) {
    // Columns count from +x, which is on the left when one faces the front. Town has 5, so column
    // 2 is the middle and the door is at 0. TownWide has 10, so column 5 puts it at 26 * (0.5 -
    // 0.55) = -1.3.
    const int columns = ColumnsOf(plan, plan.Size.x);
    return plan.Size.x * (0.5f - (static_cast<float>(columns / 2) + 0.5f) / static_cast<float>(columns));
}

// `row` counts storeys, so that each has other curtains. Only those of row 0 can have shops.
void AddWalls(MeshBuilder& build, const HousePlan& plan, float height, int row, WallLook street, WallLook court) {
    const Vec2 half = plan.Size / 2.0f;
    // The order matters: side 0 goes from +x to -x along the front at +z, and side 2 lies
    // opposite, at -z.
    const Vec2 corners[] = {{half.x, half.y}, {-half.x, half.y}, {-half.x, -half.y}, {half.x, -half.y}};
    build.SetColor(White, Surface::Wall);
    for (int side = 0; side < 4; ++side) {  // the front first, the one towards the court third
        const Vec2 from = corners[side], to = corners[(side + 1) % 4];
        const auto at = [](Vec2 point, float y) { return Vec3(point.x, y, point.y); };
        const auto columns = static_cast<float>(ColumnsOf(plan, glm::distance(from, to)));
        const auto low = static_cast<float>(row), high = low + 1, look = static_cast<float>(side == 2 ? court : street);
        // The second set of values tells the Wall surface what to draw: columns along the wall,
        // the row upwards, and the look as a number. Row 2 runs from 2 to 3, whatever the height
        // in metres.
        build.Quad({at(from, 0), at(from, height), at(to, height), at(to, 0)},
                   {Vec3(0, low, look), Vec3(0, high, look), Vec3(columns, high, look), Vec3(columns, low, look)});
    }
}

// A ledge around the house. Its ends stand out at the corners, and hide just behind the front of the neighbour's.
void AddLedge(MeshBuilder& build, const HousePlan& plan, float bottom, float top, float out, const Color& color) {
    constexpr float Beside = 0.06f, Hidden = 0.02f;
    const float middle = (bottom + top) / 2, height = top - bottom;
    build.SetColor(color, Surface::Cloth);
    // Two boxes, so that no two faces share a plane. With `out` 0.14, Town gets one of 12.98 by
    // 12.28 m for front and back, and one of 13.12 by 12.26 m for the ends. The second stays 1 cm
    // behind the first in front.
    build.Box({0, middle, 0}, {plan.Size.x - Hidden, height, plan.Size.y + 2 * out});
    build.Box({0, middle, 0}, {plan.Size.x + 2 * Beside, height, plan.Size.y + 2 * out - Hidden});
}

// On the front wall, and so far out of it.
void AddPanel(MeshBuilder& build, const HousePlan& plan, float x, float width, float bottom, float top, float out) {
    // Left is +x, as the front is seen from outside. Panels that overlap need a different `out`,
    // the larger one in front, or they would flicker.
    const float z = plan.Size.y / 2 + out, left = x + width / 2, right = x - width / 2;
    build.Panel({left, bottom, z}, {left, top, z}, {right, top, z}, {right, bottom, z});
}

void AddShopDoor(MeshBuilder& build, const HousePlan& plan) {
    build.SetColor(Iron);
    AddPanel(build, plan, DoorOf(plan), 1.6f, 0, 2.75f, 0.03f);
    // The glass lies 3 cm before the iron and is smaller, so the iron shows around it as a frame.
    build.SetColor(Rgb(0x56646E), Surface::Glass);
    AddPanel(build, plan, DoorOf(plan), 1.34f, 0.2f, 2.6f, 0.06f);
}

// The leaf ends at 2.2 and the window above it starts at 2.3, so that a bar of the trim behind
// shows between them. Both lie at 0.06, which works because they do not overlap.
void AddHouseDoor(MeshBuilder& build, const HousePlan& plan, const Color& leaf) {
    const float x = DoorOf(plan), front = plan.Size.y / 2;
    build.SetColor(Trim);
    AddPanel(build, plan, x, 2.1f, 0, 2.95f, 0.03f);
    build.SetColor(leaf);
    AddPanel(build, plan, x, 1.4f, 0, 2.2f, 0.06f);
    build.SetColor(Rgb(0x3C4852), Surface::Glass);
    AddPanel(build, plan, x, 1.4f, 2.3f, 2.7f, 0.06f);
    build.SetColor(Rgb(0xB9B4A8));
    build.Box({x, 0.07f, front + 0.25f}, {1.9f, 0.14f, 0.5f});
    build.SetColor(Iron);
    build.Box({x, 2.98f, front + 0.45f}, {2.3f, 0.08f, 0.9f});
}

// What hangs over the pavement are meshes of their own, and none too long: so each thins out where it would fill the picture.
// Their names are those of the storey with "Canopy1" and so on behind it.

struct Stretch {
    // From is the smaller x, and so the right end as seen from the street.
    float From, To;  // along x
};

// The parts of an awning, in a row on both sides of the door.
std::vector<Stretch> AwningParts(const HousePlan& plan) {
    constexpr float Longest = 6.4f;
    // Awnings keep 0.4 m away from the ends of the house and 1.3 m from the middle of the door.
    const float door = DoorOf(plan), half = plan.Size.x / 2 - 0.4f;
    std::vector<Stretch> parts;
    for (const auto& [start, end] : {Stretch{-half, door - 1.3f}, Stretch{door + 1.3f, half}}) {
        // Rounded up, so no part is longer than Longest. Town has 4.8 m on each side of its door,
        // so one part each. TownWide has 10 m and 12.6 m, so two of 5 m and two of 6.3 m. Both
        // stretches must have a length above 0, as the count divides it.
        const float count = std::ceil((end - start) / Longest), length = (end - start) / count;
        for (float i = 0; i < count; ++i) parts.push_back({start + length * i, start + length * i + length});
    }
    return parts;
}

Mesh Awning(const HousePlan& plan, const Color& color, const Stretch& part) {
    // The hem is the lowest part, at 3.15 - 0.55 - 0.22 = 2.38 m above the pavement.
    constexpr float Top = 3.15f, Drop = 0.55f, Out = 1.15f, Hem = 0.22f;
    const float front = plan.Size.y / 2;
    const Vec3 highLeft(part.To, Top, front), highRight(part.From, Top, front), lowLeft(part.To, Top - Drop, front + Out),
        lowRight(part.From, Top - Drop, front + Out);
    MeshBuilder build;
    build.SetColor(color);
    build.Quad(lowLeft, highLeft, highRight, lowRight);
    build.Quad(lowRight, highRight, highLeft, lowLeft);  // from below
    build.Quad(lowLeft - Up * Hem, lowLeft, lowRight, lowRight - Up * Hem);
    build.Quad(lowRight - Up * Hem, lowRight, lowLeft, lowLeft - Up * Hem);
    return build.Take();
}

// Holds nothing itself: its constructor makes one Named for each part, numbered from 1, so
// TownShopRed gets Canopy1 and Canopy2. The function copies plan, color and part, as it may be
// called after the constructor's arguments are gone.
struct Awnings {
    Awnings(std::string_view shop, const HousePlan& plan, const Color& color) {
        int number = 0;
        for (const Stretch& part : AwningParts(plan))
            Meshes::Named(fmt::format("{}Canopy{}", shop, ++number), [=] { return Awning(plan, color, part); });
    }
};

// At 4.2 m it is shorter than the longest part of an awning, so one mesh is enough.
Mesh Porch(const HousePlan& plan) {
    MeshBuilder build;
    build.SetColor(Iron);
    build.Box({DoorOf(plan), 3.1f, plan.Size.y / 2 + 0.9f}, {4.2f, 0.16f, 1.8f});
    return build.Take();
}

// Row 0 with the plan's own windows lets shops appear on the front and the sides, while the back
// gets a look without them. The ledge ends level with the top, where the next storey stands.
Mesh Shop(const HousePlan& plan) {
    MeshBuilder build;
    AddWalls(build, plan, plan.GroundFloor, 0, plan.Windows, WallLook::WithoutShops);
    AddLedge(build, plan, plan.GroundFloor - 0.25f, plan.GroundFloor, 0.14f, Trim);
    AddShopDoor(build, plan);
    return build.Take();
}

// All four walls need WithoutShops, because row 0 would otherwise be able to show some.
Mesh Home(const HousePlan& plan, const Color& door) {
    MeshBuilder build;
    AddWalls(build, plan, plan.GroundFloor, 0, WallLook::WithoutShops, WallLook::WithoutShops);
    // This plinth stands out 0.05. The door's leaf, at 0.06, stays in front of it, while the trim,
    // at 0.03, shows only above it. Keep to that order when changing one of them.
    AddLedge(build, plan, 0, 0.5f, 0.05f, Rgb(0xB8B2A6));
    AddLedge(build, plan, plan.GroundFloor - 0.2f, plan.GroundFloor, 0.1f, Trim);
    AddHouseDoor(build, plan, door);
    return build.Take();
}

// A hall behind glass.
Mesh Lobby(const HousePlan& plan) {
    MeshBuilder build;
    AddWalls(build, plan, plan.GroundFloor, 0, plan.Windows, plan.Windows);
    AddLedge(build, plan, plan.GroundFloor - 0.4f, plan.GroundFloor, 0.2f, Rgb(0xD0D4D8));
    AddShopDoor(build, plan);
    return build.Take();
}

void AddBalcony(MeshBuilder& build, const HousePlan& plan, float x) {
    constexpr float Width = 2.5f, Depth = 1, Rail = 0.95f;
    const float front = plan.Size.y / 2;
    build.SetColor(Trim);
    build.Box({x, 0.12f, front + Depth / 2}, {Width, 0.14f, Depth});
    build.SetColor(Iron);
    build.Box({x, Rail, front + Depth - 0.03f}, {Width, 0.05f, 0.05f});
    for (const float side : {-0.5f, 0.5f})
        build.Box({x + side * (Width - 0.05f), Rail, front + Depth / 2}, {0.05f, 0.05f, Depth});
    // Steps of 0.125 are exact in a float, so the loop reaches 0.5 and makes 9 posts. They fill
    // the space from the top of the slab, at 0.19, up to the rail.
    for (float post = -0.5f; post <= 0.5f; post += 0.125f)
        build.Box({x + post * (Width - 0.05f), (Rail + 0.19f) / 2, front + Depth - 0.03f}, {0.03f, Rail - 0.19f, 0.03f});
}

// Rows start at 1 here, as 0 belongs to the ground floor. Storeys of one plan differ in their row,
// and so in their curtains, and in their balconies.
Mesh Storey(const HousePlan& plan, int row, bool hasBalconies = false) {
    MeshBuilder build;
    AddWalls(build, plan, plan.Floor, row, plan.Windows, plan.Windows);
    if (plan.Windows == WallLook::Bands) AddLedge(build, plan, plan.Floor - 0.3f, plan.Floor, 0.1f, Rgb(0xDADDE0));
    const int columns = ColumnsOf(plan, plan.Size.x);
    // A balcony on each third column from column 1. Town gets them on columns 1 and 4, at x = 2.6
    // and -5.2. The place is worked out as in DoorOf, so each is centred on its window.
    for (int column = 1; hasBalconies && column < columns; column += 3)
        AddBalcony(build, plan, plan.Size.x * (0.5f - (static_cast<float>(column) + 0.5f) / static_cast<float>(columns)));
    return build.Take();
}

// Its ridge runs along the street, so that the roofs of a row join.
Mesh PitchedRoof(const HousePlan& plan, const Color& tiles, bool hasDormers) {
    constexpr float Height = 3.6f, Eaves = 0.45f, Thickness = 0.16f;
    const Vec2 half = plan.Size / 2.0f;
    // The slope goes on past the wall to the eaves, which therefore hang below 0. For a depth of
    // 12 m it is 3.6 / 6 = 0.6, and the eaves end at -0.27.
    const float slope = Height / half.y, low = -Eaves * slope;
    MeshBuilder build;
    for (const float side : {1.0f, -1.0f}) {
        // Each pass builds one slope, its eaves and the gable at +x. The half turn puts the second
        // slope at the back and its gable at the other end.
        build.SetPlace(Zero, AngleAxis(side > 0 ? 0 : 180, Up));
        const Vec3 left(half.x, Height, 0), right(-half.x, Height, 0), lowLeft(half.x, low, half.y + Eaves),
            lowRight(-half.x, low, half.y + Eaves);
        build.SetColor(tiles);
        build.Quad(lowLeft, left, right, lowRight);
        build.SetColor(Trim);
        build.Quad(lowLeft - Up * Thickness, lowLeft, lowRight, lowRight - Up * Thickness);
        // Closes the eaves from below, back to the top of the wall.
        build.Quad(lowRight - Up * Thickness, {-half.x, 0, half.y}, {half.x, 0, half.y}, lowLeft - Up * Thickness);
        build.SetColor(White, Surface::Cloth);  // the gable
        build.Triangle({half.x, 0, -half.y}, {half.x, Height, 0}, {half.x, 0, half.y});
    }
    // The dormers and the chimney are placed in the house's own axes, so the half turn has to be
    // undone first.
    build.SetPlace(Zero);
    // One for each 6.5 m, in the middle of its share: at -3.25 and 3.25 on 13 m, and four on 26 m.
    // They are only at the front.
    for (float x = -half.x + 3.25f; hasDormers && x < half.x; x += 6.5f) {
        // The foot is the height of the roof at z. With a depth of 12 m, z is 3.72 and the foot
        // 3.6 - 3.72 * 0.6 = 1.37. The front of the dormer stands there, and its glass 2 cm before
        // it.
        const float z = half.y * 0.62f, foot = Height - z * slope;
        build.SetColor(White, Surface::Cloth);
        build.Box({x, foot + 0.75f, z - 0.9f}, {1.7f, 1.5f, 1.8f});
        build.SetColor(tiles);
        build.Box({x, foot + 1.56f, z - 0.85f}, {2, 0.12f, 2});
        build.SetColor(Rgb(0x56646E), Surface::Glass);
        build.Quad({x + 0.6f, foot + 0.35f, z + 0.02f}, {x + 0.6f, foot + 1.3f, z + 0.02f}, {x - 0.6f, foot + 1.3f, z + 0.02f},
                   {x - 0.6f, foot + 0.35f, z + 0.02f});
    }
    build.SetColor(Rgb(0x8C5A48));
    build.Box({half.x - 1.2f, Height, -1.1f}, {0.7f, 1.9f, 1.1f});
    return build.Take();
}

// Behind a parapet: the head of the lift, and coolers.
Mesh FlatTop(const HousePlan& plan, bool hasMast = false) {
    constexpr float Parapet = 0.9f, Thickness = 0.3f;
    const Vec2 half = plan.Size / 2.0f;
    MeshBuilder build;
    build.SetColor(Rgb(0xE8E8E8), Surface::Cloth);
    for (const float side : {-1.0f, 1.0f}) {
        build.Box({side * (half.x - Thickness / 2), Parapet / 2, 0}, {Thickness, Parapet, plan.Size.y});
        // Shorter by two thicknesses, so that it fits between the other two sides and does not
        // overlap them at the corners.
        build.Box({0, Parapet / 2, side * (half.y - Thickness / 2)}, {plan.Size.x - 2 * Thickness, Parapet, Thickness});
    }
    build.SetColor(FlatRoof, Surface::Asphalt);
    build.Floor(std::array{Vec2(-half.x, -half.y), Vec2(half.x, -half.y), half, Vec2(-half.x, half.y)}, 0.05f);
    build.SetColor(Rgb(0xB9BDC0));
    build.Box({-half.x * 0.35f, 1.3f, -half.y * 0.3f}, {3.2f, 2.6f, 3});
    build.SetColor(Rgb(0x9AA0A4));
    for (const float z : {-0.1f, 0.45f}) build.Box({half.x * 0.45f, 0.6f, half.y * z}, {1.8f, 1.1f, 1.3f});
    if (hasMast) {
        build.SetColor(Iron);
        // Stands on the lift's head, whose top is at 2.6, so the two must keep the same x and z.
        build.Cylinder({-half.x * 0.35f, 2.6f, -half.y * 0.3f}, {-half.x * 0.35f, 10, -half.y * 0.3f}, 0.12f, 5, 0.04f);
    }
    return build.Take();
}

constexpr Color RedTiles = Rgb(0xA8503A), BrownTiles = Rgb(0x6B4A40), Slate = Rgb(0x565E6A);

// The three shops are the same mesh under three names. They differ in the awnings that ShopAwnings
// adds under those names.
const Meshes::Named TownHouses[] = {
    {"TownShopRed", [] { return Shop(Town); }},
    {"TownShopGreen", [] { return Shop(Town); }},
    {"TownShopBlue", [] { return Shop(Town); }},
    {"TownHome", [] { return Home(Town, Rgb(0x5E3F2B)); }},
    {"TownStorey1", [] { return Storey(Town, 1); }},
    {"TownStorey2", [] { return Storey(Town, 2); }},
    {"TownStorey3", [] { return Storey(Town, 3, /*hasBalconies=*/true); }},
    {"TownRoofRed", [] { return PitchedRoof(Town, RedTiles, /*hasDormers=*/true); }},
    {"TownRoofSlate", [] { return PitchedRoof(Town, Slate, /*hasDormers=*/true); }},
    {"TownRoofFlat", [] { return FlatTop(Town); }},
    {"TownWideShop", [] { return Shop(TownWide); }},
    {"TownWideHome", [] { return Home(TownWide, Rgb(0x2F4A3A)); }},
    {"TownWideStorey1", [] { return Storey(TownWide, 1); }},
    {"TownWideStorey2", [] { return Storey(TownWide, 2, /*hasBalconies=*/true); }},
    {"TownWideRoof", [] { return PitchedRoof(TownWide, BrownTiles, /*hasDormers=*/true); }},
};
const Meshes::Named Offices[] = {
    {"OfficeLobby", [] { return Lobby(Office); }},       {"OfficeShop", [] { return Shop(Office); }},
    {"OfficeStorey1", [] { return Storey(Office, 1); }}, {"OfficeStorey2", [] { return Storey(Office, 2); }},
    {"OfficeStorey3", [] { return Storey(Office, 3); }}, {"OfficeRoof", [] { return FlatTop(Office); }},
    {"TowerLobby", [] { return Lobby(Tower); }},         {"TowerStorey1", [] { return Storey(Tower, 1); }},
    {"TowerStorey2", [] { return Storey(Tower, 2); }},   {"TowerStorey3", [] { return Storey(Tower, 3); }},
    {"TowerRoof", [] { return FlatTop(Tower); }},        {"TowerRoofMast", [] { return FlatTop(Tower, /*hasMast=*/true); }},
};
// Each name must be that of a shop in the tables above, and the plan the one it was built with, or
// the awnings would not fit its front and door.
const Awnings ShopAwnings[] = {
    {"TownShopRed", Town, Rgb(0x9C3328)},      {"TownShopGreen", Town, Rgb(0x2F5A40)}, {"TownShopBlue", Town, Rgb(0x34506E)},
    {"TownWideShop", TownWide, Rgb(0xC9A13B)}, {"OfficeShop", Office, Rgb(0x39424A)},
};
const Meshes::Named Porches[] = {
    {"OfficeLobbyCanopy1", [] { return Porch(Office); }},
    {"TowerLobbyCanopy1", [] { return Porch(Tower); }},
};
const Meshes::Named Terraces[] = {
    {"TerraceHomeRed", [] { return Home(Terrace, Rgb(0x8E2F26)); }},
    {"TerraceHomeGreen", [] { return Home(Terrace, Rgb(0x35543F)); }},
    {"TerraceStorey1", [] { return Storey(Terrace, 1); }},
    {"TerraceStorey2", [] { return Storey(Terrace, 2); }},
    {"TerraceRoofRed", [] { return PitchedRoof(Terrace, RedTiles, /*hasDormers=*/false); }},
    {"TerraceRoofBrown", [] { return PitchedRoof(Terrace, BrownTiles, /*hasDormers=*/true); }},
    {"TerraceWideHome", [] { return Home(TerraceWide, Rgb(0x34506E)); }},
    {"TerraceWideStorey1", [] { return Storey(TerraceWide, 1); }},
    {"TerraceWideStorey2", [] { return Storey(TerraceWide, 2, /*hasBalconies=*/true); }},
    {"TerraceWideRoof", [] { return PitchedRoof(TerraceWide, Slate, /*hasDormers=*/false); }},
};

}  // namespace

}  // namespace game
