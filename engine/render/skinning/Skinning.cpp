/*
 * Moves the vertices of a mesh along with its bones, and joins several meshes into one with a
 * common skeleton. Skin blends each vertex between two bones. MergeSkinned uses it to carry each
 * part from its own rest pose into that of the merged bones, then renumbers bones and corners for
 * the merged lists.
 */
#include "engine/render/Skinning.h"

namespace engine {

Placement SkinPlacement(const MeshBone& bone, const Placement& posed) {
    // The inverse takes a point from the mesh's rest pose into the bone's own space, and `posed`
    // takes it out again to where the bone is now.
    return posed.ToWorld(Placement::Of(bone.Position, bone.Rotation).Inverse());
}

std::vector<SkinnedVertex> Skin(const Mesh& mesh, std::span<const Placement> posed) {
    if (posed.empty() || posed.size() != mesh.Bones.size()) {
        throw std::invalid_argument(
            fmt::format("{} places do not fit the {} bones of the mesh", posed.size(), mesh.Bones.size()));
    }
    std::vector<Placement> skin;
    for (size_t bone = 0; bone < posed.size(); ++bone) skin.push_back(SkinPlacement(mesh.Bones[bone], posed[bone]));

    std::vector<SkinnedVertex> moved;
    moved.reserve(mesh.Vertices.size());
    for (const MeshVertex& vertex : mesh.Vertices) {
        // Detail holds two bone indexes as floats in x and y, and in z the share of the second:
        // 0.25 leaves three quarters to the first. at() throws for an index past the last bone.
        const Placement &first = skin.at(static_cast<size_t>(vertex.Detail.x)),
                        &second = skin.at(static_cast<size_t>(vertex.Detail.y));
        const Vec3 normal(vertex.Normal[0], vertex.Normal[1], vertex.Normal[2]);
        moved.push_back({Lerp(first.ToWorld(vertex.Position), second.ToWorld(vertex.Position), vertex.Detail.z),
                         NormalizedSafe(Lerp(first.Along(normal), second.Along(normal), vertex.Detail.z))});
    }
    return moved;
}

Mesh MergeSkinned(std::span<const Mesh> parts) {
    Mesh merged;
    for (const Mesh& part : parts) {
        std::vector<float> indexes;
        std::vector<Placement> posed;
        for (const MeshBone& bone : part.Bones) {
            auto known = std::ranges::find(merged.Bones, bone.Name, &MeshBone::Name);
            // The first part to bring a bone name sets its rest pose; later parts are moved to fit
            // it.
            if (known == merged.Bones.end()) known = merged.Bones.insert(known, bone);
            indexes.push_back(static_cast<float>(known - merged.Bones.begin()));
            posed.push_back(Placement::Of(known->Position, known->Rotation));
        }
        // Must come before this part's vertices are added, while the size is still the offset of
        // its first one.
        for (const uint32_t corner : part.Triangles)
            merged.Triangles.push_back(corner + static_cast<uint32_t>(merged.Vertices.size()));
        const std::vector<SkinnedVertex> moved = Skin(part, posed);
        for (size_t i = 0; i < moved.size(); ++i) {
            const MeshVertex& was = part.Vertices[i];
            const Vec3 bound(indexes[static_cast<size_t>(was.Detail.x)], indexes[static_cast<size_t>(was.Detail.y)],
                             was.Detail.z);
            merged.Vertices.push_back({moved[i].Position, PackNormal(moved[i].Normal), was.Surface, was.Color, bound});
        }
        merged.TexturePoints.insert(merged.TexturePoints.end(), part.TexturePoints.begin(), part.TexturePoints.end());
    }
    if (merged.TexturePoints.size() != merged.Vertices.size()) merged.TexturePoints.clear();
    return merged;
}

}  // namespace engine
