#pragma once

#include "city/player/Components.h"
#include "engine/base/Random.h"

namespace city {

// Whom the band follows: the player on foot, or the car that the player drives.
struct BandLeader {
    Vec3 Position{0, 0, 0};
    float Radius = 0;  // of a car
};

// Where one of the band stands beside the leader. Every two seconds it chooses anew how near.
Vec3 FormationPoint(PlayerMobNpcComponent& member, const Vec3& position, const BandLeader& leader, float now, uint32_t seed);

}  // namespace city
