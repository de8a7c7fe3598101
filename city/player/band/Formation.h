#pragma once

#include "city/player/Components.h"
#include "engine/base/Random.h"

namespace city {

// Where one of the band stands beside the player. Every two seconds it chooses anew how near.
Vec3 FormationPoint(PlayerMobNpcComponent& member, const Vec3& position, const Vec3& player, float now, uint32_t seed);

}  // namespace city
