#pragma once

#include "city/City.h"
#include "engine/render/Skinning.h"

namespace city::MeshCombiner {

// One skinned mesh of several that share a skeleton, such as a body and its clothes. A crowd skin is a single mesh.
inline Mesh CombineFast(std::span<const Mesh> meshes) { return MergeSkinned(meshes); }

}  // namespace city::MeshCombiner
