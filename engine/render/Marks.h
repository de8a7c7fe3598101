#pragma once

namespace engine {

// MeshBuilder::Take(MarkDecal) makes a mesh that nothing in the world covers, like a crosshair.
inline constexpr int MarkDecal = 100;

}  // namespace engine
