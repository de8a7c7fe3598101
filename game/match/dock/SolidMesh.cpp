/*
 * Gives an object a MeshCollider in the shape of its renderer's mesh, copied once at creation;
 * without a renderer or a mesh found by its name, nothing is added.
 */
#include "engine/physics/Colliders.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "game/Game.h"

namespace game {

// One can stand on the mesh of the MeshRenderer beside it.
class SolidMesh final : public Component {
public:
    void OnCreate() override {
        const MeshRenderer* renderer = Owner().Get<MeshRenderer>();
        const Meshes::Entry* mesh = renderer ? Meshes::Find(MeshNamed(renderer->mesh)) : nullptr;
        if (!mesh) return;
        CollisionMesh solid{.Triangles = mesh->Shape.Triangles};
        // The order of the vertices must stay, since the triangles refer to them by index.
        for (const MeshVertex& vertex : mesh->Shape.Vertices) solid.Vertices.push_back(vertex.Position);
        Owner().Add<MeshCollider>().SetMesh(std::move(solid));
    }
};
COMPONENT(SolidMesh) {}

}  // namespace game
