#pragma once

#include "engine/base/Maths.h"

namespace engine {

// A machine, a crate or a shelf, by its size. Such a thing fades as a whole where the picture is opened for a player, so his
// camera needn't keep out of it.
inline bool IsFurniture(const Vec3& size) {
    constexpr float Low = 0.8f, Highest = 2.3f, Widest = 3;  // metres
    return size.y >= Low && size.y <= Highest && std::max(size.x, size.z) <= Widest;
}

}  // namespace engine
