#pragma once

#include "engine/base/Maths.h"

namespace engine {

// Where the picture is opened for a player, such a thing fades as a whole, so his camera needn't keep out of it.
inline constexpr float WidestFurniture = 3;  // metres

// A machine, a crate or a shelf, by its size.
inline bool IsFurniture(const Vec3& size) {
    constexpr float Low = 0.8f, Highest = 2.3f;  // metres
    return size.y >= Low && size.y <= Highest && std::max(size.x, size.z) <= WidestFurniture;
}

}  // namespace engine
