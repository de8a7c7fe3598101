/*
 * Gathers hits in one stream and applies them once per update, lowering health and switching the
 * tags that depend on it. The system owns the stream and the records of the player's last harm and
 * hit, and publishes pointers to them on its own entity. The free functions find those records
 * through the default world, and do without them when they are not there.
 */
#include "city/core/DamageEvents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/HarmToPlayer.h"
#include "city/core/Trackers.h"
#include "city/vehicles/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"

namespace city {

// Null means that there is no link, that its object is gone, or that the object does not take
// damage.
ITakesDamage* ObjectThatIsHit(const EntityManager& entities, Entity entity) {
    const auto* link = entities.TryGet<const SceneObjectLink>(entity);
    return link && link->Object ? link->Object->Get<ITakesDamage>() : nullptr;
}

static constexpr double UntilItShows = 0.2;  // seconds

static const LastHarmToPlayer* LastHarm() {
    const World* world = World::FindDefault();
    return world ? world->Entities().TrySingle<LastHarmToPlayer>() : nullptr;
}

void RememberHarm(const EntityManager& entities, Entity victim, DamageCause cause, int damage) {
    const LastHarmToPlayer* last = entities.Has<PlayerTag>(victim) ? LastHarm() : nullptr;
    if (last) *last->Harm = {cause, damage, World::Default().Time().Elapsed};
}

void RememberHit(const EntityManager& entities, Entity victim, const Vec3& direction) {
    const LastHarmToPlayer* last = entities.Has<PlayerTag>(victim) && IsAnybodyHurt(entities) ? LastHarm() : nullptr;
    // A hit whose Flat direction is zero gives no way to point at, so the earlier hit is kept.
    if (last && Flat(direction) != Zero) *last->Hit = {direction, World::Default().Time().Elapsed};
}

DamageCause CauseOfPlayersDeath() {
    constexpr int Hard = 30;          // of the 200 that a player has
    constexpr double Recovering = 3;  // seconds
    const LastHarmToPlayer* last = LastHarm();
    // Hard harm names the cause for longer. Harm of 50 from 2 seconds ago still counts, while harm
    // of 10 must be younger than 0.2 seconds. With nothing recent the answer is Shot.
    const double counts = last && last->Harm->Damage >= Hard ? Recovering : UntilItShows;
    const bool isNew = last && World::Default().Time().Elapsed - last->Harm->Time < counts;
    return isNew ? last->Harm->Cause : DamageCause::Shot;
}

std::optional<Vec3> WayToShooterOfPlayer() {
    const LastHarmToPlayer* last = LastHarm();
    const bool isNew = last && World::Default().Time().Elapsed - last->Hit->Time < UntilItShows;
    // The stored direction is that of the hit, so its negative leads back to where it came from.
    return isNew ? std::optional(-last->Hit->Direction) : std::nullopt;
}

static void Apply(EntityManager& entities, const DamageHitData& hit) {
    const Entity victim = hit.DamagedEntity;
    HealthComponent* health = entities.TryEdit<HealthComponent>(victim);
    if (!health) {  // the player may be a character that keeps its health itself
        if (auto* object = ObjectThatIsHit(entities, victim)) object->TakeDamage(hit.Damage, hit.HitPosition, hit.HitDirection);
        return;
    }
    RememberHit(entities, victim, hit.HitDirection);
    health->Hit(DamageThatCounts(entities, victim, *health, hit.Damage), hit.HitDirection, hit.HitPosition);
    health->ForceMultiplier = hit.ForceMultiplier;
    // Health is already lowered here. A survivor gets its reaction switched on, and a victim that
    // died gets it switched off.
    if (entities.Has<ProcessHitReactionTag>(victim)) entities.Switch<ProcessHitReactionTag>(victim, health->IsAlive());
    if (!health->IsAlive() && entities.Has<AliveTag>(victim)) entities.Switch<AliveTag>(victim, false);
}

// The one place where damage is done.
struct EntityDamageEventConsumerSystem : System {
    EventStream<DamageHitData> hits_;
    HarmToPlayer lastHarm_;
    HitOnPlayer lastHit_;

    void OnCreate() override {
        // These point into the system itself, so they are valid only as long as it lives.
        Entities().Add(Self(), DamageEvents{.Hits = &hits_}, LastHarmToPlayer{.Harm = &lastHarm_, .Hit = &lastHit_});
    }
    void OnUpdate() override {
        const bool isAnybodyHurt = IsAnybodyHurt(Entities());
        // The stream is consumed even when nobody can be hurt, so those hits are dropped and do
        // not strike later.
        hits_.Consume([&](const DamageHitData& hit) {
            if (isAnybodyHurt) Apply(Entities(), hit);
        });
    }
};
SYSTEM(EntityDamageEventConsumerSystem).In<PreEarlyJobGroup>().First().WithWorld();

}  // namespace city
