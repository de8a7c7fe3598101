#pragma once

#include "engine/render/MeshRenderer.h"
#include "engine/render/Placement.h"

// Linear blend skinning with two bones for each vertex.
namespace engine {

// What takes a vertex from its place in the mesh to where it is while its bone lies at `posed`.
Placement SkinPlacement(const MeshBone& bone, const Placement& posed);

struct SkinnedVertex {
    Vec3 Position, Normal;
};
// The vertices of a mesh whose bones lie at `posed`, in the order of Mesh::Bones: what the graphics card works out.
// Throws std::invalid_argument when the count is wrong.
std::vector<SkinnedVertex> Skin(const Mesh& mesh, std::span<const Placement> posed);

// One skinned mesh of several. Bones of the same name become one, with the bind pose of the first part that has it; the
// vertices of the others are moved to fit. Texture coordinates are kept if all parts have some.
Mesh MergeSkinned(std::span<const Mesh> parts);

// Draws a skinned mesh by the objects that have the names of its bones. Several may share one skeleton, and be switched.
class SkinnedRenderer final : public Component {
public:
    std::string mesh;
    std::string material;  // none: the colours of the mesh
    Color tint{1, 1, 1, 1};
    NamedValues values;         // of this one alone
    Ref<SceneObject> skeleton;  // the bones lie below it; none: below the renderer's own object

    // Where the bones lie in the world. Empty when the mesh or one of its bones is missing.
    std::vector<Placement> PosedBones() const;
    void AddTo(MeshList& list) const;  // on any thread

private:
    struct BoundBone {
        Ref<SceneObject> Object;
        int Parent = -1;  // among those before it
        Placement FromMesh;
    };
    bool Bind() const;
    Placement Pose(std::span<Placement> skin) const;

    // Found when it is first drawn, and again for another mesh or skeleton. Bones must keep their parents meanwhile.
    mutable std::vector<BoundBone> bones_;
    mutable std::weak_ptr<const Meshes::Entry> boundMesh_;
    mutable MeshId boundId_ = MeshId::None;
    mutable Ref<SceneObject> boundSkeleton_;
};

}  // namespace engine
