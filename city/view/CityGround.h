#pragma once

#include "city/view/Region.h"
#include "engine/render/DrawList.h"
#include "engine/render/MeshList.h"

namespace engine {
class Stage;
}

namespace city {

// The ground of a city, worked out from its roads: whatever lies between them can be built on.
struct CityGround {
    static constexpr float PavementHeight = 0.1f;  // metres above the road

    DrawList Roads;  // as they are seen from above
    Region Asphalt, Kerb, Pavement;
    std::vector<Region> Blocks;  // enclosed by streets
    Region Country;              // all around

    static CityGround Of(const engine::Stage& stage);
};

// Something that stands there and is the same everywhere. Its mesh needs a simple look, too (see FarMesh).
struct Thing {
    MeshId Kind;
    MeshInstance At;
};
std::vector<Thing> StreetLamps(const CityGround& ground);

// Roads, pavements and markings as meshes, cut into squares.
std::vector<Mesh> GroundMeshes(const CityGround& ground);

}  // namespace city
