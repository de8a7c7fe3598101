#pragma once

#include "city/core/Health.h"
#include "city/npc/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <optional>

namespace city {

using Attackers = Query<const LocalToWorld, On<EnemyNpcTag, EnemyNpcCombatStateTag, AliveTag>>;

// The nearest within a few metres. One of the band on foot shoots at him, whatever the player aims at.
std::optional<Vec3> FindAttacker(Attackers& attackers, const Vec3& from);

struct Shooters {
    Query<const LocalToWorld, const InputComponent, On<EnemyNpcTag, EnemyNpcCombatStateTag, AliveTag>> OnFoot;
    Query<const LocalToWorld, On<FiringCarTag, AliveTag>> InCars;

    Shooters() = default;  // in a system
    explicit Shooters(EntityManager& entities) : OnFoot(entities), InCars(entities) {}
};

// Where the nearest shooter stands whose bullets get to `from`.
std::optional<Vec3> FindShooter(Shooters& shooters, const Vec3& from);

// How far the band's fire sweeps to each side when it fires back on its own. It seldom hits, since a player who aims at nobody
// is not to win.
inline constexpr float SweepOfBand = 25;  // degrees

}  // namespace city
