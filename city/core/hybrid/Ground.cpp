/*
 * Finds the ground at a place with a ray from 3 metres above it to 297 below, or falls back to
 * Flat(place).
 */
#include "city/core/Ground.h"

#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"

namespace city {

GroundPoint FindGround(const Vec3& place) {
    constexpr float Above = 3, Deepest = 300;  // metres
    const auto ground = CastRay(place + Up * Above, -Up, Deepest, {.Layers = Layers::MaskOf({"Ground"}), .Triggers = false});
    if (!ground) return {Flat(place)};
    return {{place.x, ground->Point.y, place.z}, ground->Normal};
}

}  // namespace city
