#pragma once

#include "city/ground/CityLayout.h"
#include "engine/render/Mesh.h"

// What a layout looks like. Several threads may make meshes at once.
namespace city {

struct TileMeshes {
    Mesh Floor;
    Mesh Paint;  // a decal
};
// One for each tile of the layout.
std::vector<TileMeshes> MakeGroundMeshes(const CityLayout& layout);

Mesh MakeHouseMesh(std::span<const House> houses);

}  // namespace city
