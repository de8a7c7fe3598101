#include "engine/render/Skinning.h"

namespace engine {

Placement SkinPlacement(const MeshBone& bone, const Placement& posed) {
    return posed.ToWorld(Placement::Of(bone.Position, bone.Rotation).Inverse());
}

std::vector<SkinnedVertex> Skin(const Mesh& mesh, std::span<const Placement> posed) {
    if (posed.empty() || posed.size() != mesh.Bones.size())
        throw std::invalid_argument(
            fmt::format("{} places do not fit the {} bones of the mesh", posed.size(), mesh.Bones.size()));
    std::vector<Placement> skin;
    for (size_t bone = 0; bone < posed.size(); ++bone) skin.push_back(SkinPlacement(mesh.Bones[bone], posed[bone]));

    std::vector<SkinnedVertex> moved;
    moved.reserve(mesh.Vertices.size());
    for (const MeshVertex& vertex : mesh.Vertices) {
        const Placement &first = skin.at(static_cast<size_t>(vertex.Detail.x)),
                        &second = skin.at(static_cast<size_t>(vertex.Detail.y));
        const Vec3 normal(vertex.Normal[0], vertex.Normal[1], vertex.Normal[2]);
        moved.push_back({Lerp(first.ToWorld(vertex.Position), second.ToWorld(vertex.Position), vertex.Detail.z),
                         NormalizedSafe(Lerp(first.Along(normal), second.Along(normal), vertex.Detail.z))});
    }
    return moved;
}

}  // namespace engine
