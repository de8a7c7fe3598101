// All posts and heads of one road, or of one crossing, as one mesh: a city has hundreds of them.
#include "game/generator/streets/JunctionLights.h"

#include "engine/render/Mesh.h"

namespace game {

namespace {

void Add(MeshBuilder& build, const std::string& mesh, const Vec3& position, float yaw) {
    if (const Meshes::Entry* entry = Meshes::Find(MeshNamed(mesh))) build.Copy(entry->Shape, position, AngleAxis(yaw, Up), 1);
}

Mesh LightsOf(const std::string& detail) {
    MeshBuilder build;
    Add(build, "TrafficLightPost" + detail, {LightPostBeside, 0, LightPostBefore}, 0);
    Add(build, "PedestrianLightPost" + detail, {-LightPostBeside, 0, LightPostBefore}, 0);
    for (const LightHead& head : LightHeads)
        Add(build, (head.IsForWalkers ? "PedestrianLightHead" : "TrafficLightHead") + detail, head.Position, head.Yaw);
    return build.Take();
}
Mesh JunctionLights() { return LightsOf(""); }
Mesh FarJunctionLights() { return LightsOf("/far"); }
MESH("JunctionLights", JunctionLights);
MESH("JunctionLights/far", FarJunctionLights);

Mesh CrossingOf(const std::string& detail) {
    MeshBuilder build;
    for (const LightHead& head : CrossingHeads) {
        Add(build, "PedestrianLightPost" + detail, Flat(head.Position), 0);
        Add(build, "PedestrianLightHead" + detail, head.Position, head.Yaw);
    }
    return build.Take();
}
Mesh CrossingLights() { return CrossingOf(""); }
Mesh FarCrossingLights() { return CrossingOf("/far"); }
MESH("CrossingLights", CrossingLights);
MESH("CrossingLights/far", FarCrossingLights);

}  // namespace

}  // namespace game
