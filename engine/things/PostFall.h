#pragma once

#include "engine/base/Maths.h"

namespace engine {

// How a post falls that a car has broken off. A car meets it far below its middle, which would tip it onto the bonnet, where it
// would ride along. So it flies ahead of the car until it lies, and has to pass through everything but the ground.
struct PostFall {
    Vec3 Velocity, Turning;  // m/s, and radians a second in the world
};
//
// What is longer than tall, such as a shelter that is hit at its end, would stand on its other end. It rolls over aside.
inline PostFall PostFallAfter(const Vec3& push, const Vec3& size = Up) {
    constexpr float Ahead = 1.15f, Fastest = 12, Hop = 1.5f, Turn = 2.5f;
    const Vec3 way = NormalizedSafe(Flat(push));
    const bool isLong = std::abs(way.x) * size.x + std::abs(way.z) * size.z > size.y;
    return {way * std::min(Length(Flat(push)) * Ahead, Fastest) + Up * Hop, (isLong ? way : Cross(Up, way)) * Turn};
}

}  // namespace engine
