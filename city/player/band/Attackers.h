#pragma once

#include "city/core/Health.h"
#include "city/npc/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <optional>

namespace city {

using Attackers = Query<const LocalToWorld, On<EnemyNpcTag, EnemyNpcCombatStateTag, AliveTag>>;

// The nearest one. Against who is so close everybody of the band looks after himself, unless he sits in a car.
std::optional<Vec3> FindAttacker(Attackers& attackers, const Vec3& from);

struct Shooters {
    Query<const LocalToWorld, const InputComponent, On<EnemyNpcTag, EnemyNpcCombatStateTag, AliveTag>> OnFoot;
    Query<const LocalToWorld, On<FiringCarTag, AliveTag>> InCars;

    Shooters() = default;  // in a system
    explicit Shooters(EntityManager& entities) : OnFoot(entities), InCars(entities) {}
};

// The nearest one who fires, and whose bullets get there.
std::optional<Vec3> FindShooter(Shooters& shooters, const Vec3& from);

// How far the fire of the band sweeps to each side when it fires back. That mostly keeps the police busy: who points at nobody
// is not to win.
inline constexpr float SweepOfBand = 25;  // degrees

}  // namespace city
