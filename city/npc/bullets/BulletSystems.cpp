/*
 * Bullets are moved, tested for hits and ended here, in one of two ways. In the first, flight and
 * the tests against cars and people are separate systems, joined by BulletWayComponent, the
 * stretch a bullet has covered since the last update. In the second, one system moves the bullet
 * and tests that same stretch at once. A hit on a target goes to DamageEvents as DamageHitData. A
 * bullet that is over has PooledEventTag switched on, and the life time and collision queries ask
 * for that tag to be off, so it is not finished or counted twice.
 */
#include "city/core/DamageEvents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/HashMapHelper.h"
#include "city/npc/BulletEntities.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsWorld.h"

// A bullet: it flies → its way of this frame is tested against cars, then people → it is finished, or its time is over.
namespace city {

namespace {

// The position is the point of the hit on the bullet's way, not the target's own place, so callers
// first turn the share of the way into a point with Lerp.
DamageHitData HitBy(const BulletStatsComponent& bullet, Entity target, const Vec3& position, const Vec3& direction) {
    return {.DamagedEntity = target, .Damage = bullet.Damage, .HitDirection = direction, .HitPosition = position};
}

}  // namespace

struct BulletMovementSystem : System {
    Query<LocalTransform, const BulletStatsComponent, On<BulletComponent>> bullets_{Required};

    void OnUpdate() override {
        bullets_.Parallel([seconds = Time().Delta](LocalTransform& at, const BulletStatsComponent& bullet) {
            // The step is FlySpeed times the delta of the fixed group: 100 at 0.02 s moves the
            // bullet by 2.
            at.Position += at.Forward() * (bullet.FlySpeed * seconds);
        });
    }
};
SYSTEM(BulletMovementSystem).In<FixedStepGroup>();

struct BulletLifeTimeSystem : System {
    Query<BulletStatsComponent, BulletWayComponent, const LocalTransform, Touch<PooledEventTag>, Off<PooledEventTag>> bullets_{
        Required};

    void OnUpdate() override {
        bullets_.Parallel([seconds = Time().Delta](BulletStatsComponent& bullet, BulletWayComponent& way,
                                                   const LocalTransform& at, Touch<PooledEventTag> finished) {
            // The old end becomes the new start, so the ways join without gaps, however many fixed
            // steps lay between two updates. A bullet put into use needs To at its starting point,
            // or its first way would begin somewhere else.
            way = {.From = way.To, .To = at.Position};
            bullet.LifeTime -= seconds;
            // With 0.05 s left and updates of 0.02 s, the third one brings it to -0.01 and
            // finishes the bullet.
            if (bullet.LifeTime <= 0) finished.Switch(true);
        });
    }
};
SYSTEM(BulletLifeTimeSystem).In<SimulationGroup>();

// For whoever wants to know of the bullets around it.
struct BulletHashMapSystem : System {
    Query<const LocalTransform, const BulletComponent, const BulletStatsComponent> bullets_;
    std::vector<int> keys_;
    std::vector<BulletEntityData> found_;
    KeyedLists<BulletEntityData> filed_;

    // Readers get the address of filed_, not a copy, so it has to stay where it is for as long as
    // anyone may read BulletHashMap. Each update refills the same object.
    void OnCreate() override { Entities().Add(Self(), BulletHashMap{.Bullets = &filed_}); }

    void OnUpdate() override {
        // Both arrays get their size before the parallel pass, because each bullet then writes
        // only to its own index and nothing may grow meanwhile.
        keys_.resize(bullets_.Count());
        found_.resize(keys_.size());
        bullets_.Parallel(
            [&](Step step, const LocalTransform& at, const BulletComponent& bullet, const BulletStatsComponent& stats) {
                keys_[step.Index] = HashMapHelper::GetHashMapPosition(Flat(at.Position), HashMapHelper::DEFAULT_CELL_RADIUS);
                found_[step.Index] = {step.Self, at.Position, at.Forward(), bullet.FactionType, stats.Damage};
            });
        // Filing waits until all keys are written. Key i and found_[i] belong to the same bullet,
        // so the two arrays must keep the same order.
        filed_.File(keys_, [&](int i) { return found_[i]; });
    }
};
SYSTEM(BulletHashMapSystem).In<HashMapGroup>();

// Leaves the bullets that meet a person first to NpcBulletCollisionSystem, which runs after it.
struct TrafficBulletCollisionSystem : System {
    Query<const BulletWayComponent, const BulletComponent, const BulletStatsComponent, const LocalTransform,
          Touch<PooledEventTag>, Off<PooledEventTag>>
        bullets_{Required};
    Singleton<CarHashMap> cars_;
    MaybeSingleton<NpcHashMap> people_;
    Singleton<DamageEvents> damage_;

    void OnUpdate() override {
        const auto hits = damage_->CreateConsumerWriter();
        bullets_.Parallel([&](Step step, const BulletWayComponent& way, const BulletComponent& bullet,
                              const BulletStatsComponent& stats, const LocalTransform& at, Touch<PooledEventTag> finished) {
            const BulletHit car = FindCar(Entities(), *cars_->Cars, way, bullet);
            if (!car.Target) return;
            // A person at share 0.4 comes before a car at 0.6, so the bullet is left untouched for
            // the next system. On equal shares the car takes it. Without NpcHashMap only cars
            // count.
            if (people_ && FindPerson(Entities(), *people_->NpcMultiHashMap, way, bullet.FactionType).Share < car.Share) return;
            finished.Switch(true);
            hits.Write(step.SortKey, HitBy(stats, car.Target, Lerp(way.From, way.To, car.Share), at.Forward()));
        });
    }
};
SYSTEM(TrafficBulletCollisionSystem).In<LateSimulationGroup>();

struct NpcBulletCollisionSystem : System {
    // The tag must still be off, which leaves out bullets that the car system has just finished.
    // This is why the order of the two matters: otherwise one bullet could hurt both a person and
    // the car behind.
    Query<const BulletWayComponent, const BulletComponent, const BulletStatsComponent, const LocalTransform,
          Touch<PooledEventTag>, Off<PooledEventTag>>
        bullets_{Required};
    Singleton<NpcHashMap> people_;
    Singleton<DamageEvents> damage_;

    void OnUpdate() override {
        const auto hits = damage_->CreateConsumerWriter();
        bullets_.Parallel([&](Step step, const BulletWayComponent& way, const BulletComponent& bullet,
                              const BulletStatsComponent& stats, const LocalTransform& at, Touch<PooledEventTag> finished) {
            const BulletHit person = FindPerson(Entities(), *people_->NpcMultiHashMap, way, bullet.FactionType);
            if (!person.Target) return;
            finished.Switch(true);
            hits.Write(step.SortKey, HitBy(stats, person.Target, Lerp(way.From, way.To, person.Share), at.Forward()));
        });
    }
};
SYSTEM(NpcBulletCollisionSystem).In<LateSimulationGroup>().After<TrafficBulletCollisionSystem>();

// In place of the others, but for BulletLifeTimeSystem: a ray finds whatever is solid, and a house stops the bullet. People
// have no bodies, and the roofs of most cars are lower than a shoulder.
struct BulletRaycastSystem : System {
    Query<LocalTransform, const BulletComponent, const BulletStatsComponent, Touch<PooledEventTag>, Off<PooledEventTag>>
        bullets_{Required};
    Singleton<CarHashMap> cars_;
    MaybeSingleton<NpcHashMap> people_;
    Singleton<DamageEvents> damage_;

    void OnUpdate() override {
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        const auto hits = damage_->CreateConsumerWriter();
        bullets_.Parallel([&, seconds = Time().Delta](Step step, LocalTransform& at, const BulletComponent& bullet,
                                                      const BulletStatsComponent& stats, Touch<PooledEventTag> finished) {
            // The tested stretch is exactly the one flown in this update, so this system needs no
            // BulletWayComponent from the entity.
            const Vec3 from = at.Position, to = from + at.Forward() * (stats.FlySpeed * seconds);
            at.Position = to;
            const BulletHit hit = FindFirst(physics, {from, to}, bullet);
            // A share above 1 lies beyond the end of the way and means that nothing was met.
            if (hit.Share > 1) return;
            finished.Switch(true);
            // A wall finishes the bullet too, but there is nobody to damage.
            if (hit.Target) hits.Write(step.SortKey, HitBy(stats, hit.Target, Lerp(from, to, hit.Share), at.Forward()));
        });
    }

    // Without a target, but with a share of the way: a wall.
    BulletHit FindFirst(const PhysicsWorld& physics, const BulletWayComponent& way, const BulletComponent& bullet) const {
        BulletHit first = FindCar(Entities(), *cars_->Cars, way, bullet);
        const BulletHit person =
            people_ ? FindPerson(Entities(), *people_->NpcMultiHashMap, way, bullet.FactionType) : BulletHit();
        // Only a strictly smaller share replaces the car, the same rule for ties as in
        // TrafficBulletCollisionSystem.
        if (person.Share < first.Share) first = person;
        const std::optional<BodyHit> solid =
            physics.CastRay(way.From, way.To, {.Categories = {.CollidesWith = ~uint32_t{CollisionCategories::Props}}});
        // The ray matters only if it meets something sooner. With a car at 0.7 and a wall at 0.4
        // the wall wins, and the car is not hurt.
        if (!solid || solid->Fraction >= first.Share) return first;
        const auto* side = Entities().TryGet<const FactionTypeComponent>(solid->Body);
        const auto* health = Entities().TryGet<HealthComponent>(solid->Body);
        // The bullet passes through the shooter's friends, through wrecks, and through cars that it spares.
        if ((side && !CanHit(bullet.FactionType, side->Value)) || (health && !health->IsAlive())) return first;
        if (IsSpared(Entities(), solid->Body, bullet)) return first;
        // A body with health becomes the target; one without it gives an empty entity, which
        // OnUpdate takes for a wall.
        return {health ? solid->Body : Entity(), solid->Fraction};
    }
};
SYSTEM(BulletRaycastSystem).In<RaycastGroup>();

}  // namespace city
