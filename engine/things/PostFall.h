#pragma once

#include "engine/base/Maths.h"

namespace engine {

// How a post falls that a car has broken off. A car meets it far below its middle, which would tip it onto the bonnet, where it
// would ride along. So it flies ahead of the car until it lies, and has to pass through everything but the ground.
struct PostFall {
    Vec3 Velocity, Turning;  // m/s, and radians a second in the world
};
inline PostFall PostFallAfter(const Vec3& push) {
    constexpr float Ahead = 1.15f, Fastest = 12, Hop = 1.5f, Turn = 2.5f;
    const Vec3 way = NormalizedSafe(Flat(push));
    return {way * std::min(Length(Flat(push)) * Ahead, Fastest) + Up * Hop, Cross(Up, way) * Turn};
}

}  // namespace engine
