#include "engine/base/Log.h"
#include "engine/render/Mesh.h"

#include <unordered_map>

namespace engine {

namespace {

struct Library {
    std::unordered_map<MeshId, Mesh (*)()> Makers;
    std::unordered_map<MeshId, Meshes::Entry> Made;
    std::unordered_map<MaterialId, Material> Materials;
    uint64_t LastVersion = 0;
};

Library& All() {
    static Library library;
    return library;
}

}  // namespace

MeshBounds BoundsOf(const Mesh& mesh) {
    if (mesh.Vertices.empty()) return {};
    Vec3 low = mesh.Vertices[0].Position, high = low;
    for (const MeshVertex& vertex : mesh.Vertices) {
        low = glm::min(low, vertex.Position);
        high = glm::max(high, vertex.Position);
    }
    MeshBounds bounds{.Center = (low + high) * 0.5f};
    for (const MeshVertex& vertex : mesh.Vertices)
        bounds.Radius = std::max(bounds.Radius, Distance(bounds.Center, vertex.Position));
    return bounds;
}

Meshes::Named::Named(std::string_view name, Mesh (*make)()) { All().Makers[MeshNamed(name)] = make; }
Meshes::Named::Named(std::string_view name, const Material& material) { All().Materials[MaterialNamed(name)] = material; }

void Meshes::Add(MeshId id, Mesh mesh) {
    const MeshBounds bounds = BoundsOf(mesh);
    All().Made[id] = {std::move(mesh), bounds, ++All().LastVersion};
}

bool Meshes::Has(MeshId id) {
    const auto made = All().Made.find(id);
    return made != All().Made.end() ? made->second.Version != 0 : All().Makers.contains(id);
}

void Meshes::Remove(MeshId id) { All().Made.erase(id); }

const Meshes::Entry* Meshes::Find(MeshId id) {
    const auto made = All().Made.find(id);
    if (made != All().Made.end()) return made->second.Version ? &made->second : nullptr;
    const auto maker = All().Makers.find(id);
    if (maker != All().Makers.end()) {
        Add(id, maker->second());
        return &All().Made[id];
    }
    if (id != MeshId::None) Log::Warning("Meshes. There is no mesh with the id {:08x}", static_cast<uint32_t>(id));
    All().Made[id];  // said once is enough
    return nullptr;
}

const Material& Meshes::Find(MaterialId id) {
    static const Material plain;
    const auto found = All().Materials.find(id);
    return found == All().Materials.end() ? plain : found->second;
}

}  // namespace engine
