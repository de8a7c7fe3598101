#pragma once

#include "engine/base/Maths.h"

#include <cstdint>
#include <span>
#include <vector>

namespace engine {

// Three indexes for each triangle of the area inside an outline that does not cross itself; counterclockwise where x is
// right and y is up.
std::vector<uint32_t> Triangulate(std::span<const Vec2> outline);

}  // namespace engine
