/*
 * Flies a bullet forward in steps and lets it hurt what it meets first. The factory hands out a
 * bullet, Initialize sends it off, and each step then looks for a wall, for things it already
 * touches, and for people and colliders on the way. Those with a health component take the damage
 * directly, passers-by through an event. A hit, a wall or the end of its lifetime sends the bullet
 * back to its pool.
 */
#include "city/core/DamageEvents.h"
#include "city/core/HybridEntity.h"
#include "city/npc/BulletEntities.h"
#include "city/npc/Health.h"
#include "city/npc/Seats.h"
#include "city/npc/Weapon.h"
#include "engine/entities/World.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(BulletBehaviour) {
    field("speed", &BulletBehaviour::speed).Range(0, 2000).Unit("m/s");
    field("lifetime", &BulletBehaviour::lifetime).Range(0, 60).Unit("s");
    field("damage", &BulletBehaviour::damage).Range(0, 10000);
    field("castMask", Named<Layers::Names>(&BulletBehaviour::castMask)).Help("What it can hit");
}
COMPONENT(BulletFactory) {
    field.Base<KeyedFactory>();
    field("autoPopulate", &BulletFactory::autoPopulate);
    field("prefabData", &BulletFactory::prefabData);
}

void BulletBehaviour::Initialize(const Vec3& heading, const Vec3& spawnPosition, const BulletComponent& source) {
    source_ = source;
    disableTime_ = GetStage().Time.Now().Elapsed + lifetime;
    Owner().SetPositionAndRotation(spawnPosition, LookRotation(heading));
}

void BulletBehaviour::Destroy() { ObjectPoolHelper::ReturnToPool(Owner()); }

bool BulletBehaviour::Hurts(const SceneObject& target) const {
    const World* world = World::FindDefault();
    if (world && IsSpared(world->Entities(), EntityOf(target), source_)) return false;
    const auto* side = target.Get<IFactionProvider>();
    // Hurts if the bullet has a side that the target lacks. A bullet of the player spares whoever
    // has the player's side among his own and hurts one who has only the city's. Without a side on
    // either end, it hurts.
    return source_.FactionType == FactionType{} || !side || HasAny(source_.FactionType, ~side->FactionType());
}

bool BulletBehaviour::Strike(const SceneObject& target, const Vec3& point) {
    IHealth* health = target.Get<IHealth>();
    // False lets the bullet fly on, so the dead and the spared do not shield those behind them.
    if (!health || !health->IsAlive() || !Hurts(target)) return false;
    // Read before Destroy, as the object belongs to the pool after that and may be turned
    // elsewhere.
    const Vec3 direction = Owner().Forward();
    Destroy();
    auto* seats = target.Get<ICarSlots>();
    // People in the windows come first; the car's own health suffers only if TakeShot found nobody
    // to take it.
    if (!seats || !seats->TakeShot(damage, point, direction)) health->TakeDamage(damage, point, direction);
    return true;
}

void BulletBehaviour::Strike(Entity person, const Vec3& point) {
    const Vec3 direction = Owner().Forward();
    Destroy();
    World::Default().Entities().Single<DamageEvents>().CreateConsumerWriter().Write(
        {.DamagedEntity = person, .Damage = damage, .HitDirection = direction, .HitPosition = point});
}

// Passers-by have no colliders.
static BulletHit FindPasserBy(const Vec3& from, const Vec3& to, FactionType bullet) {
    const World* world = World::FindDefault();
    const auto* people = world ? world->Entities().TrySingle<NpcHashMap>() : nullptr;
    return people ? FindPerson(world->Entities(), *people->NpcMultiHashMap, {from, to}, bullet) : BulletHit();
}

// Houses and what stands in the street. Not the ground: a player who aims at somebody's feet means him. Nor posts: nobody
// would understand why one between two people takes all shots.
static std::optional<Hit> FindWall(const Vec3& from, const Vec3& to) {
    static const uint32_t walls = ~Layers::MaskOf({"Ground", "Car", "Character", "Post", "Fallen"});
    return CastLine(from, to, {.Layers = walls, .Triggers = false});
}

void BulletBehaviour::OnStep() {
    const Vec3 forward = Owner().Forward(), start = Owner().Position();
    const float step = speed * GetStage().Time.FixedStep;
    const auto wall = StopsAtWalls ? FindWall(start, start + forward * step) : std::nullopt;
    // A wall shortens the search. At 400 m/s and 0.02 s a step is 8 m; with a wall at 3 m, nobody
    // beyond 3 m is looked for.
    const float way = wall ? wall->Distance : step;
    // Moves on by the whole step at once; all searches below therefore reckon from start, not from
    // the object.
    Owner().SetPosition(start + forward * step);
    // Shoulders are higher than the roofs of most cars, and nobody aims over a car at which they point.
    constexpr float HalfHeight = 0.2f;
    // The middle lies 0.2 m below the path and the box reaches 0.2 m up and down, so it covers
    // from the bullet's height to 0.4 m beneath it.
    const QueryBox below{start - Up * HalfHeight, {0.01f, HalfHeight, 0.01f}};
    const QueryFilter targets{.Layers = castMask, .Triggers = false};
    // A cast leaves out what it starts in, like somebody right before the muzzle. One without a side may be the shooter.
    for (const Collider* touched : OverlapBox(below, targets))
        if (touched->Owner().Get<IFactionProvider>() && Strike(touched->Owner(), start)) return;
    const BulletHit passerBy = FindPasserBy(start, start + forward * way, source_.FactionType);
    const auto hit = CastBox({below, forward, way, targets});
    // Share is a part of the way: at 0.5 of 8 m the passer-by is 4 m off, and a collider at 3 m
    // goes first. If that one is spared, the passer-by is still struck.
    if (hit && hit->Distance <= passerBy.Share * way && Strike(*hit->Object, hit->Point)) return;
    if (passerBy.Target) return Strike(passerBy.Target, start + forward * (passerBy.Share * way));
    // Reached only if nothing was struck, so people before a wall are hit ahead of it.
    if (wall || GetStage().Time.Now().Elapsed >= disableTime_) Destroy();
}

void BulletFactory::SpawnBullet(const Vec3& heading, const Vec3& spawnPosition, BulletType bulletType,
                                const BulletComponent& source) {
    BulletBehaviour* bullet = Get(bulletType);
    if (!bullet) return;
    // Set for each shot, because a bullet from the pool still has the value of its last flight.
    bullet->StopsAtWalls = StopAtWalls;
    bullet->Initialize(heading, spawnPosition, source);
}

}  // namespace city
