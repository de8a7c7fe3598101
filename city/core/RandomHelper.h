#pragma once

#include "city/City.h"
#include "engine/base/Random.h"

// Draws from the shared source: main thread only. Per-entity draws are in engine/base/Random.h.
namespace city::RandomHelper {

inline bool ChanceDropped(int percent) { return percent > 99 || (percent >= 1 && SharedRandom().NextInt(0, 100) < percent); }
inline bool ChanceDropped(float chance) { return chance >= 1 || (chance > 0 && SharedRandom().NextFloat() < chance); }
inline Vec3 RandomPointInBox(const Vec3& center, const Vec3& size) {
    const float x = SharedRandom().NextFloat(), y = SharedRandom().NextFloat(), z = SharedRandom().NextFloat();
    return center + size * (Vec3(x, y, z) - 0.5f);
}

}  // namespace city::RandomHelper
