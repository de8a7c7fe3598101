#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"

namespace city {

enum class DamageCause : uint8_t { Shot, Blast, Fire, RunOver };

// What else than a shot has last struck the player, on foot or in a car.
struct HarmToPlayer {
    DamageCause Cause = DamageCause::Shot;
    double Time = -1;  // of the world
};
// A single component that every world has.
struct LastHarmToPlayer : Unhashed {
    HarmToPlayer* Harm = nullptr;
};

// Does nothing for anybody but the player.
void RememberHarm(const EntityManager& entities, Entity victim, DamageCause cause);
// Of a player who has died just now.
DamageCause CauseOfPlayersDeath();

}  // namespace city
