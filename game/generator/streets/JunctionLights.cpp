// All posts and heads of one road, as one mesh: a city has hundreds of them.
#include "game/generator/streets/JunctionLights.h"

#include "engine/render/Mesh.h"

namespace game {

namespace {

Mesh LightsOf(const std::string& detail) {
    MeshBuilder build;
    const auto add = [&](const char* name, const Vec3& position, float yaw) {
        if (const Meshes::Entry* entry = Meshes::Find(MeshNamed(name + detail)))
            build.Copy(entry->Shape, position, AngleAxis(yaw, Up), 1);
    };
    add("TrafficLightPost", {LightPostBeside, 0, LightPostBefore}, 0);
    add("PedestrianLightPost", {-LightPostBeside, 0, LightPostBefore}, 0);
    for (const LightHead& head : LightHeads)
        add(head.IsForWalkers ? "PedestrianLightHead" : "TrafficLightHead", head.Position, head.Yaw);
    return build.Take();
}
Mesh JunctionLights() { return LightsOf(""); }
Mesh FarJunctionLights() { return LightsOf("/far"); }
MESH("JunctionLights", JunctionLights);
MESH("JunctionLights/far", FarJunctionLights);

}  // namespace

}  // namespace game
