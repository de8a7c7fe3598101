#pragma once

#include "city/core/HarmToPlayer.h"
#include "city/core/Health.h"

namespace city {

// By a car that burns or bursts, whoever keeps the victim's health.
void Hurt(const EntityManager& entities, const DamageHitData& hit, DamageCause cause);

}  // namespace city
