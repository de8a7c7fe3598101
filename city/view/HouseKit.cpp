// Single houses for scenes that are built by hand. They are white, so that they take any tint, and face away from z.
#include "city/view/LayoutMeshes.h"

namespace city {

namespace {

// Centred on the origin, with the door in the wall at -z. The height follows from the floors: four
// of them give 0.8 + 4 * 3.2 = 13.6 m.
Mesh KitHouse(float width, HouseLook look) {
    constexpr float Depth = 12, Plinth = 0.8f, FloorHeight = 3.2f;
    const Vec2 half(width / 2, Depth / 2);
    const int columns = CountWindowColumns(look.Facade, width);
    // The door must stand in the middle of a window column, as its frame covers that window. With
    // 6 columns it is at 3.5 / 6 = 0.583 of the width, 1.67 m off centre in a house of 20 m; with
    // 5 it is right in the centre. There must be at least one column.
    const float doorShare = (static_cast<float>(columns / 2) + 0.5f) / static_cast<float>(columns);
    look.Walls = Rgb(0xFFFFFF);
    const House house{.Outline = {-half, {half.x, -half.y}, half, {-half.x, half.y}},
                      .Height = Plinth + static_cast<float>(look.Floors) * FloorHeight,
                      .Look = look,
                      .Door = {.Position = {width * (doorShare - 0.5f), 0, -half.y}, .Outward = -Forward}};
    return MakeHouseMesh({&house, 1});
}

Mesh ShopHouse() { return KitHouse(20, {.Floors = 4, .Roof = Rgb(0x6A6E72)}); }
Mesh OfficeHouse() { return KitHouse(20, {.Facade = Facade::Bands, .Floors = 6, .Roof = Rgb(0x5C6064)}); }
Mesh TerraceHouse() {
    return KitHouse(20, {.Facade = Facade::WithoutShops, .Floors = 3, .Roof = Rgb(0xA8503A), .RoofHeight = 2.6f});
}
Mesh NarrowHouse() {
    return KitHouse(16, {.Facade = Facade::NarrowWindows, .Floors = 3, .Roof = Rgb(0x6B4A40), .RoofHeight = 2.6f});
}
MESH("ShopHouse", ShopHouse);
MESH("OfficeHouse", OfficeHouse);
MESH("TerraceHouse", TerraceHouse);
MESH("NarrowHouse", NarrowHouse);

}  // namespace

}  // namespace city
