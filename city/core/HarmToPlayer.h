#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/EntityManager.h"

#include <optional>

namespace city {

enum class DamageCause : uint8_t { Shot, Blast, Fire, RunOver };

// What else than a shot has last struck the player, on foot or in a car.
struct HarmToPlayer {
    DamageCause Cause = DamageCause::Shot;
    int Damage = 0;
    double Time = -1;  // of the world
};
// The last shot or blast that has struck him or his car. What falls onto it comes from no side.
struct HitOnPlayer {
    Vec3 Direction{0, 0, 0};
    double Time = -1;
};
// A single component that every world has.
struct LastHarmToPlayer : Unhashed {
    HarmToPlayer* Harm = nullptr;
    HitOnPlayer* Hit = nullptr;
};

// Does nothing for anybody but the player.
void RememberHarm(const EntityManager& entities, Entity victim, DamageCause cause, int damage);
void RememberHit(const EntityManager& entities, Entity victim, const Vec3& direction);
// To where a hit came from just now.
std::optional<Vec3> WayToShooterOfPlayer();
// Of a player who has died just now. A shot only finishes off whom a blast has struck hard a moment before.
DamageCause CauseOfPlayersDeath();

}  // namespace city
