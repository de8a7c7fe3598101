/*
 * Builds houses from their outlines: walls with windows, a door, and either a pitched roof with
 * eaves or a flat one behind a parapet. AddHouse puts together the full version and AddSimpleHouse
 * one without thin parts but with the same heights. MakeMesh runs either of them over many houses
 * and joins the results, lifting those that stand on a base. The builder's color and place carry
 * over from one step to the next, so each step sets its color first and a step that moves the
 * place resets it.
 */
#include "city/view/LayoutMeshes.h"

namespace city {

namespace {

constexpr float Parapet = 0.9f, ParapetThickness = 0.3f, EavesDrop = 0.1f;  // metres

WallLook WallLookOf(Facade facade) {
    switch (facade) {
        case Facade::Windows:
            return WallLook::Windows;
        case Facade::Bands:
            return WallLook::Bands;
        case Facade::NarrowWindows:
            return WallLook::NarrowWindows;
        case Facade::WithoutShops:
            break;
    }
    return WallLook::WithoutShops;
}

// From one ring up to another with as many corners; seen from outside.
void AddSides(MeshBuilder& build, const Ring& low, float lowHeight, const Ring& high, float highHeight) {
    // Corner i of one ring belongs to corner i of the other. Equal heights give a flat rim, and a
    // first ring above the second turns the sides inwards, as behind a parapet.
    for (size_t i = 0; i < low.size(); ++i) {
        const Edge a = EdgeOf(low, i), b = EdgeOf(high, i);
        build.Quad(AtHeight(a.From, lowHeight), AtHeight(b.From, highHeight), AtHeight(b.To, highHeight),
                   AtHeight(a.To, lowHeight));
    }
}

// They may go on above the house's height, with the same windows.
void AddWalls(MeshBuilder& build, const House& house, float above = 0) {
    build.SetColor(house.Look.Walls, Surface::Wall);
    for (size_t i = 0; i < house.Outline.size(); ++i) {
        const auto [from, to] = EdgeOf(house.Outline, i);
        const auto columns = static_cast<float>(CountWindowColumns(house.Look.Facade, LengthOf(to - from)));
        // The rows grow with the wall, so that windows keep their size: 4 floors in 13.6 m, with
        // 0.9 m on top, make 4 * 14.5 / 13.6 = 4.26 rows.
        const float top = house.Height + above, rows = static_cast<float>(house.Look.Floors) * top / house.Height;
        // A wall too narrow for a single column stays blank. The look travels in the third texture
        // coordinate, beside columns and rows.
        const auto look = static_cast<float>(columns > 0 ? WallLookOf(house.Look.Facade) : WallLook::Blank);
        build.Quad({AtHeight(from), AtHeight(from, top), AtHeight(to, top), AtHeight(to)},
                   {Vec3(0, 0, look), Vec3(0, rows, look), Vec3(columns, rows, look), Vec3(columns, 0, look)});
    }
}

// A frame that covers the window of its column, a leaf of wood or glass, and a light above that.
void AddDoor(MeshBuilder& build, const House& house) {
    const bool isShop = house.Look.Facade != Facade::WithoutShops;
    // Panels stand out from the wall by different distances, the frame by 3 cm and the leaf by 6,
    // so that neither fights with what is behind it for the same depth.
    const auto panel = [&](float width, float bottom, float top, float out) {
        build.Panel({width / 2, bottom, out}, {width / 2, top, out}, {-width / 2, top, out}, {-width / 2, bottom, out});
    };
    build.SetPlace(house.Door.Position, LookRotation(house.Door.Outward));
    build.SetColor(isShop ? Rgb(0x3A3D40) : Rgb(0xE8E2D4));
    if (isShop) panel(1.5f, 0, 2.55f, 0.03f);
    else panel(2.1f, 0, 3, 0.03f);
    build.SetColor(isShop ? Rgb(0x56646E) : Rgb(0x5E3F2B), isShop ? Surface::Glass : Surface::Plain);
    panel(isShop ? 1.24f : 1.5f, isShop ? 0.2f : 0, isShop ? 2.4f : 2.25f, 0.06f);
    if (!isShop) {
        build.SetColor(Rgb(0x3C4852), Surface::Glass);
        panel(1.5f, 2.35f, 2.75f, 0.06f);
    }
    build.SetPlace(Zero);
}

void AddPitchedRoof(MeshBuilder& build, const House& house) {
    // Negative shifts go outwards and positive ones inwards: the roof hangs over the walls and
    // narrows towards the top, where a flat piece closes it.
    const Ring eaves = Shifted(house.Outline, -HouseLook::EavesOverhang), ridge = Shifted(house.Outline, HouseLook::RidgeInset);
    const float high = house.Height + house.Look.RoofHeight;
    build.SetColor(house.Look.Roof);
    AddSides(build, eaves, house.Height - EavesDrop, ridge, high);
    build.Floor(ridge, high);
}

void AddEaves(MeshBuilder& build, const House& house) {
    build.SetColor(Rgb(0xE8E2D4));
    build.Ceiling(Shifted(house.Outline, -HouseLook::EavesOverhang), house.Height - EavesDrop);
}

Color ParapetColor(const House& house) {
    const Color& walls = house.Look.Walls;
    return {walls.R * 0.9f, walls.G * 0.9f, walls.B * 0.9f};
}

// What lies behind the parapet, whose inner side stands on the outline.
void AddFlatRoof(MeshBuilder& build, const House& house, const Ring& outline, float parapet) {
    const float top = house.Height;
    // The inner side of the parapet, from its top down to the roof. Without a parapet the roof
    // simply ends at the outline.
    if (parapet > 0) {
        build.SetColor(ParapetColor(house));
        AddSides(build, outline, top + parapet, outline, top);
    }
    build.SetColor(house.Look.Roof);
    build.Floor(outline, top);
    for (const RoofBox& box : house.Look.RoofBoxes) {
        // The box's base gives half sizes. Equal sizes at the bottom and top make its sides
        // upright.
        const Vec2 size = 2.0f * box.Base.Half;
        build.SetPlace(AtHeight(box.Base.Center, top), LookRotation(AtHeight(box.Base.Across())));
        build.SetColor(box.Tint);
        build.Hood(Zero, size, Up * box.Height, size);
    }
    build.SetPlace(Zero);
}

void AddHouse(MeshBuilder& build, const House& house) {
    AddWalls(build, house);
    AddDoor(build, house);
    if (house.Look.RoofHeight > 0) {
        AddPitchedRoof(build, house);
        return AddEaves(build, house);
    }
    const Ring &outline = house.Outline, inside = Inset(outline, ParapetThickness);
    // A house too narrow to hold a parapet on both sides gets a plain flat roof over its whole
    // outline.
    if (inside.empty()) return AddFlatRoof(build, house, outline, /*parapet=*/0);
    const float top = house.Height;
    build.SetColor(ParapetColor(house));
    // The outer side of the parapet, then its flat top; AddFlatRoof adds the inner side.
    AddSides(build, outline, top, outline, top + Parapet);
    AddSides(build, outline, top + Parapet, inside, top + Parapet);
    AddFlatRoof(build, house, inside, Parapet);
}

void AddSimpleHouse(MeshBuilder& build, const House& house) {
    // The same test as in AddHouse, so that both versions end at the same height. The parapet has
    // no thickness here: the walls just go on up, and their inner side stands on the outline.
    const bool hasParapet = house.Look.RoofHeight <= 0 && !Inset(house.Outline, ParapetThickness).empty();
    const float parapet = hasParapet ? Parapet : 0;
    AddWalls(build, house, parapet);
    if (house.Look.RoofHeight > 0) AddPitchedRoof(build, house);
    else AddFlatRoof(build, house, house.Outline, parapet);
}

// For a house made at height 0: its base reaches from there down to the ground.
void AddBase(MeshBuilder& build, const House& house) {
    build.SetColor(Rgb(0x8E877B), Surface::Asphalt);
    AddSides(build, house.Outline, -house.Base, house.Outline, 0);
}

Mesh MakeMesh(std::span<const House> houses, void (*add)(MeshBuilder&, const House&)) {
    MeshBuilder build;
    for (const House& house : houses) {
        if (house.Base == 0) {
            add(build, house);
            continue;
        }
        // Such a house is built as if its floor were at 0, with its door lowered to match, and
        // then lifted as a whole to the door's real height, base included.
        MeshBuilder level;
        House lowered = house;
        lowered.Door.Position.y = 0;
        add(level, lowered);
        AddBase(level, house);
        build.Copy(level.Take(), Up * house.Door.Position.y, Identity, 1);
    }
    return build.Take();
}

}  // namespace

Mesh MakeHouseMesh(std::span<const House> houses) { return MakeMesh(houses, AddHouse); }
Mesh MakeSimpleHouseMesh(std::span<const House> houses) { return MakeMesh(houses, AddSimpleHouse); }

Mesh MakeHouseOutlineMesh(const House& house) {
    constexpr float Height = 0.1f, Thickness = 0.25f;
    const float floor = house.Door.Position.y, top = floor + Height;
    MeshBuilder build;
    const Ring &outline = house.Outline, inside = Inset(outline, Thickness);
    // Too narrow for a rim of this thickness, the house leaves no trace at all.
    if (inside.empty()) return {};
    build.SetColor(house.Look.Walls);
    // Outer side, top and inner side of the rim. The outer side starts at the bottom of the base,
    // so that the rim doesn't float on a slope.
    AddSides(build, outline, floor - house.Base, outline, top);
    AddSides(build, outline, top, inside, top);
    AddSides(build, inside, top, inside, floor);
    return build.Take();
}

}  // namespace city
