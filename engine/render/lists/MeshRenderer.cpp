#include "engine/render/MeshRenderer.h"

#include "engine/baking/Baking.h"
#include "engine/scene/Describe.h"

namespace engine {

COMPONENT(MeshRenderer) {
    field("mesh", &MeshRenderer::mesh);
    field("material", &MeshRenderer::material).Help("None: the colours of the mesh");
    field("tint", &MeshRenderer::tint).Help("The colour of its painted parts");
}

BAKER(MeshRenderer) {
    // Copies of a template may go anywhere. What stands in a scene moves only if another of its components wants that.
    const Entity entity = baker.Self(baker.Object().IsTemplate() ? Place::Moving : Place::Fixed);
    baker.Add(entity, MeshReference{.Mesh = MeshNamed(authoring.mesh), .Material = MaterialNamed(authoring.material)});
    if (authoring.tint != Color{1, 1, 1, 1}) baker.Add(entity, MeshTint{authoring.tint});
}

}  // namespace engine
