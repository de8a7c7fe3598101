#pragma once

#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

#include <string_view>

namespace engine {

// Meshes and materials go by their names. The id is worked out from the name, so it is the same in every run and whether
// or not anybody draws; 0 is none.
enum class MeshId : uint32_t { None };
enum class MaterialId : uint32_t { None };

namespace detail {
constexpr uint32_t IdOfName(std::string_view name, uint32_t id = 2166136261u) {
    if (name.empty()) return 0;
    for (const char letter : name) id = (id ^ static_cast<unsigned char>(letter)) * 16777619u;
    return id ? id : 1;
}
}  // namespace detail

constexpr MeshId MeshNamed(std::string_view name) { return MeshId{detail::IdOfName(name)}; }
// "Taxi/far" is how a "Taxi" looks from far away, and "Taxi/tiny" where it is a few pixels large. Not every mesh has them.
constexpr MeshId FarMesh(MeshId mesh) { return MeshId{detail::IdOfName("/far", static_cast<uint32_t>(mesh))}; }
constexpr MeshId TinyMesh(MeshId mesh) { return MeshId{detail::IdOfName("/tiny", static_cast<uint32_t>(mesh))}; }
constexpr MaterialId MaterialNamed(std::string_view name) { return MaterialId{detail::IdOfName(name)}; }

// What an entity looks like. It is drawn at its LocalToWorld, and only while this is switched on. Designers give it to an
// object with a MeshRenderer. The id of a copied mesh or material depends on what the stage has loaded before, so it is not
// hashed.
struct MeshReference : Switchable, Unhashed {
    MeshId Mesh = MeshId::None;
    MaterialId Material = MaterialId::None;  // none: the colours of the mesh
};

// The colour of this one entity's paint. Parts of a mesh that are not painted, like tyres, keep their own.
struct MeshTint {
    Color Value{1, 1, 1, 1};
};

// Below 1 this entity's windows are transparent, and show the people behind them.
struct MeshPaneOpacity {
    float Value = 1;
};

// The layer that cameras know the entity by; 0 without this.
struct MeshLayer {
    int Value = 0;
};

}  // namespace engine
