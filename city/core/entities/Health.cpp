/*
 * Answers whether an entity is dead, whether damage is on at all and how much of a hit counts.
 * Without settings, damage is on.
 */
#include "city/core/Health.h"

#include "city/core/EntityPools.h"
#include "city/core/GeneralSettings.h"
#include "city/core/Trackers.h"
#include "city/vehicles/Components.h"
#include "engine/baking/Baker.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(HealthAuthoring) {
    field("maxHp", &HealthAuthoring::maxHp)
        .Range(1, 1000)
        .Help("Cars in traffic all have the healthCount of the traffic's settings instead");
}
BAKER(HealthAuthoring) { baker.Add(baker.Self(), HealthComponent(authoring.maxHp)); }

// Dead means the AliveTag is there but off; an entity that has no such tag is not dead.
bool IsDead(const EntityManager& entities, Entity entity) {
    return entities.Has<AliveTag>(entity) && !entities.IsOn<AliveTag>(entity);
}

bool IsAnybodyHurt(const EntityManager& entities) {
    const auto* settings = entities.TrySingle<CommonGeneralSettingsReference>();
    return !settings || settings->Config->HealthSupport;
}

// A car's hit goes through KeepLastPoint if it is below MaxValue, or if the car has PlayerTag or
// CarFuseComponent. With a MaxValue of 100, a hit of 100 on another car stays whole.
int DamageThatCounts(const EntityManager& entities, Entity victim, HealthComponent& health, int damage) {
    if (!entities.Has<CarTag>(victim)) return damage;
    const bool lasts = damage < health.MaxValue || entities.Has<PlayerTag>(victim) || entities.Has<CarFuseComponent>(victim);
    return lasts ? health.KeepLastPoint(damage) : damage;
}

}  // namespace city
