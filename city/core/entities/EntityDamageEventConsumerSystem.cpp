#include "city/core/DamageEvents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/vehicles/Components.h"
#include "engine/entities/System.h"

namespace city {

// The player may be a character that keeps its health itself.
static void ApplyToObject(const EntityManager& entities, const DamageHitData& hit) {
    const auto* link = entities.TryGet<const SceneObjectLink>(hit.DamagedEntity);
    auto* object = link && link->Object ? link->Object->Get<ITakesDamage>() : nullptr;
    if (object) object->TakeDamage(hit.Damage, hit.HitPosition, hit.HitDirection);
}

static void Apply(EntityManager& entities, const DamageHitData& hit) {
    const Entity victim = hit.DamagedEntity;
    HealthComponent* health = entities.TryEdit<HealthComponent>(victim);
    if (!health) return ApplyToObject(entities, hit);
    health->Hit(hit.Damage, hit.HitDirection, hit.HitPosition);
    health->ForceMultiplier = hit.ForceMultiplier;
    if (entities.Has<ProcessHitReactionTag>(victim)) entities.Switch<ProcessHitReactionTag>(victim, health->IsAlive());
    // The player's car goes on, and burns once it is left.
    const bool isDriven = entities.Has<PlayerTag>(victim) && entities.Has<CarTag>(victim);
    if (!health->IsAlive() && !isDriven && entities.Has<AliveTag>(victim)) entities.Switch<AliveTag>(victim, false);
}

// The one place where damage is done.
struct EntityDamageEventConsumerSystem : System {
    EventStream<DamageHitData> hits_;

    void OnCreate() override { Entities().Add(Self(), DamageEvents{.Hits = &hits_}); }
    void OnUpdate() override {
        const bool isAnybodyHurt = IsAnybodyHurt(Entities());
        hits_.Consume([&](const DamageHitData& hit) {
            if (isAnybodyHurt) Apply(Entities(), hit);
        });
    }
};
SYSTEM(EntityDamageEventConsumerSystem).In<PreEarlyJobGroup>().First().WithWorld();

}  // namespace city
