/*
 * Builds the ground mesh of a piece of road and registers it under a name that the MeshRenderer
 * beside it then shows.
 */
#include "city/demos/tiles/RoadSurface.h"

#include "engine/base/Log.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"

#include <fmt/core.h>

namespace city::tiles {

COMPONENT(RoadSurface) {
    field("size", &RoadSurface::size).Range(1, 1000).Unit("m").Help("Where the ground is cut off");
    field("Asphalt", &RoadSurface::Asphalt);
    field("Gutter", &RoadSurface::Gutter);
    field("Kerb", &RoadSurface::Kerb);
    field("Pavement", &RoadSurface::Pavement);
}

void RoadSurface::Lay() {
    auto* renderer = Owner().Get<MeshRenderer>();
    if (!renderer) return Log::Error("{}: its RoadSurface has nothing to show the road with. Add a MeshRenderer", Name());
    std::string& mesh = renderer->mesh;
    // A name means that the mesh is laid already, or that another one was chosen, which is kept.
    if (!mesh.empty()) return;
    // The instance's id keeps the names of separate surfaces apart.
    mesh = fmt::format("Road surface {}", InstanceId());
    Meshes::Add(MeshNamed(mesh), MakeRoadMesh(Owner(), size, *this));
}

}  // namespace city::tiles
