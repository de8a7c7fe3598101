#include "city/view/LayoutMeshes.h"

namespace city {

namespace {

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
    for (size_t i = 0; i < low.size(); ++i) {
        const Edge a = EdgeOf(low, i), b = EdgeOf(high, i);
        build.Quad(AtHeight(a.From, lowHeight), AtHeight(b.From, highHeight), AtHeight(b.To, highHeight),
                   AtHeight(a.To, lowHeight));
    }
}

void AddWalls(MeshBuilder& build, const House& house) {
    build.SetColor(house.Look.Walls, Surface::Wall);
    for (size_t i = 0; i < house.Outline.size(); ++i) {
        const auto [from, to] = EdgeOf(house.Outline, i);
        const auto columns = static_cast<float>(CountWindowColumns(house.Look.Facade, LengthOf(to - from)));
        const auto rows = static_cast<float>(house.Look.Floors);
        const auto look = static_cast<float>(columns > 0 ? WallLookOf(house.Look.Facade) : WallLook::Blank);
        build.Quad({AtHeight(from), AtHeight(from, house.Height), AtHeight(to, house.Height), AtHeight(to)},
                   {Vec3(0, 0, look), Vec3(0, rows, look), Vec3(columns, rows, look), Vec3(columns, 0, look)});
    }
}

// A frame that covers the window of its column, a leaf of wood or glass, and a light above that.
void AddDoor(MeshBuilder& build, const House& house) {
    const bool isShop = house.Look.Facade != Facade::WithoutShops;
    const auto panel = [&](float width, float bottom, float top, float out) {
        build.Quad({width / 2, bottom, out}, {width / 2, top, out}, {-width / 2, top, out}, {-width / 2, bottom, out});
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
    const Ring eaves = Shifted(house.Outline, -HouseLook::EavesOverhang), ridge = Shifted(house.Outline, HouseLook::RidgeInset);
    const float low = house.Height - 0.1f, high = house.Height + house.Look.RoofHeight;
    build.SetColor(house.Look.Roof);
    AddSides(build, eaves, low, ridge, high);
    build.Floor(ridge, high);
    build.SetColor(Rgb(0xE8E2D4));
    build.Ceiling(eaves, low);
}

// Behind a parapet, with what belongs up there.
void AddFlatRoof(MeshBuilder& build, const House& house) {
    constexpr float Parapet = 0.9f, Thickness = 0.3f;
    const Ring &outline = house.Outline, inside = Inset(outline, Thickness);
    const float top = house.Height;
    if (!inside.empty()) {
        const Color& walls = house.Look.Walls;
        build.SetColor({walls.R * 0.9f, walls.G * 0.9f, walls.B * 0.9f});
        AddSides(build, outline, top, outline, top + Parapet);
        AddSides(build, outline, top + Parapet, inside, top + Parapet);
        AddSides(build, inside, top + Parapet, inside, top);
    }
    build.SetColor(house.Look.Roof);
    build.Floor(inside.empty() ? outline : inside, top);
    for (const RoofBox& box : house.Look.RoofBoxes) {
        build.SetPlace(AtHeight(box.Base.Center, top), LookRotation(AtHeight(box.Base.Across())));
        build.SetColor(box.Tint);
        build.Box({0, box.Height / 2, 0}, {2 * box.Base.Half.x, box.Height, 2 * box.Base.Half.y});
    }
    build.SetPlace(Zero);
}

}  // namespace

Mesh MakeHouseMesh(std::span<const House> houses) {
    MeshBuilder build;
    for (const House& house : houses) {
        AddWalls(build, house);
        AddDoor(build, house);
        if (house.Look.RoofHeight > 0) AddPitchedRoof(build, house);
        else AddFlatRoof(build, house);
    }
    return build.Take();
}

}  // namespace city
