#pragma once

#include "city/ground/CityGround.h"
#include "engine/render/MeshList.h"

#include <optional>
#include <span>
#include <vector>

// What a layout looks like. Several threads may make meshes at once.
namespace city {

struct TileLook {
    Scenery Floor, Paint;
    std::optional<Scenery> Rails;  // and sleepers. They are decals like the paint, or their bed would cover them
};
// One for each tile of the layout. Tiles that are as they were in the last layout keep their looks.
std::vector<TileLook> MakeGround(const CityLayout& layout, const CityLayout& last, std::span<const TileLook> lastLooks);
Mesh MakeRailsOnHills(const Track& track, const CityLayout& layout);
Mesh MakeShoreMesh(const CityLayout& layout);  // its wall

struct StreetColors {
    Color Asphalt = LookOf(AreaKind::Asphalt).Tint, Gutter = Kerbstone::GutterTint, Kerb = Kerbstone::Tint;
    Color Pavement = LookOf(AreaKind::Pavement).Tint;
};
// The ground of the roads at and below an object, in the object's own space and in one piece: asphalt, pavement and markings.
// It is cut off at the edges of a rectangle around the object, so that it joins a neighbour that is cut there too.
Mesh MakeRoadMesh(SceneObject& roads, Vec2 size, const StreetColors& colors = {});

Mesh MakeHouseMesh(std::span<const House> houses);
// Without doors and what is as thin, so that it throws the same shadow.
Mesh MakeSimpleHouseMesh(std::span<const House> houses);
Mesh MakeHouseOutlineMesh(const House& house);  // where its walls stand

}  // namespace city
