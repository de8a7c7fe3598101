#pragma once

#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/player/Components.h"
#include "engine/entities/Query.h"

namespace city {

// Whom enemies go for: the player, on foot or in a car, and the band.
template <typename... Terms>
using FoesOfPolice = Query<Any<PlayerTag, PlayerMobTag>, On<AliveTag>, Terms...>;

}  // namespace city
