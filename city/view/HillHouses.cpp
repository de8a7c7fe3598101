// What the houses, trees and lamps on hills look like.
#include "city/run/CityBuilder.h"
#include "city/run/Hills.h"
#include "city/view/LayoutMeshes.h"
#include "engine/render/MeshRenderer.h"

namespace city {

namespace {

// Walls from the house's floor down past its base and half a metre into the ground, so that no gap
// shows on a slope. With a height of 12 and a base of 2 they end at 9.5.
void AddBase(const HillHouse& house, MeshBuilder& build) {
    constexpr float Buried = 0.5f;
    build.SetColor(Rgb(0x8E877B), Surface::Asphalt);
    const float bottom = house.Height - house.Base - Buried;
    for (size_t i = 0; i < house.Level.Outline.size(); ++i) {
        const auto [from, to] = EdgeOf(house.Level.Outline, i);
        build.Quad(AtHeight(from, bottom), AtHeight(from, house.Height), AtHeight(to, house.Height), AtHeight(to, bottom));
    }
}

}  // namespace

// The house itself is made at height 0 and then lifted, whereas its base is already given in final
// heights and must not be.
Mesh MakeHillMesh(const HillBlock& block) {
    MeshBuilder build;
    for (const HillHouse& house : block.Houses) {
        build.Copy(MakeHouseMesh({&house.Level, 1}), Up * house.Height, Identity, 1);
        AddBase(house, build);
    }
    for (const Thing& thing : block.Things)
        build.Copy(Meshes::Find(MeshOf(thing.Kind))->Shape, thing.Position, thing.Rotation, thing.Scale);
    return build.Take();
}

CITY_PART(HillHouses, 1) {
    int number = 0;
    for (const HillBuildings* buildings : city.Root().GetAllInChildren<HillBuildings>()) {
        // The running number gives each block a mesh name of its own, by which its renderer then
        // refers to it.
        const std::string name = fmt::format("Hill block {}", number++);
        Meshes::Add(MeshNamed(name), MakeHillMesh(buildings->Block));
        buildings->Owner().Add<MeshRenderer>().mesh = name;
    }
}

}  // namespace city
