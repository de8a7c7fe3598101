// Each post with its heads as one mesh: a city has hundreds of them.
#include "game/generator/streets/JunctionLights.h"

#include "engine/render/Mesh.h"

#include <span>

namespace game {

namespace {

// A mesh that is not found is left out, and the rest of the post is still built.
void Add(MeshBuilder& build, const std::string& mesh, float height, float yaw) {
    if (const Meshes::Entry* entry = Meshes::Find(MeshNamed(mesh)))
        build.Copy(entry->Shape, Up * height, AngleAxis(yaw, Up), 1);
}

// `detail` goes on the name of each part, so "/far" takes "TrafficLightPost/far" and the heads
// that go with it. The heads come from the same tables by which StreetWriter places the lamps, so
// a change there moves both.
Mesh PostWith(std::span<const LightHead> heads, const char* post, const std::string& detail) {
    MeshBuilder build;
    Add(build, post + detail, 0, 0);
    for (const LightHead& head : heads)
        Add(build, (head.IsForWalkers ? "PedestrianLightHead" : "TrafficLightHead") + detail, head.Height, head.Yaw);
    return build.Take();
}

Mesh CarsLight() { return PostWith(CarsLightHeads, "TrafficLightPost", ""); }
Mesh FarCarsLight() { return PostWith(CarsLightHeads, "TrafficLightPost", "/far"); }
Mesh WalkersLight() { return PostWith(WalkersLightHeads, "PedestrianLightPost", ""); }
Mesh FarWalkersLight() { return PostWith(WalkersLightHeads, "PedestrianLightPost", "/far"); }
MESH("CarsLight", CarsLight);
MESH("CarsLight/far", FarCarsLight);
MESH("WalkersLight", WalkersLight);
MESH("WalkersLight/far", FarWalkersLight);

}  // namespace

}  // namespace game
