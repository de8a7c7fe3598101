#pragma once

#include "engine/render/Mesh.h"

namespace engine {

// The same shape with fewer triangles. No surface, border or edge between colours moves by more than so many metres, and what
// is smaller goes.
Mesh Simplified(const Mesh& mesh, float error);

}  // namespace engine
