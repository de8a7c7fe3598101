#include "city/core/DamageEvents.h"
#include "city/core/EntityPools.h"
#include "city/core/HarmToPlayer.h"
#include "city/core/Health.h"
#include "city/npc/Components.h"
#include "city/pedestrians/Components.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/damage/Harm.h"
#include "engine/entities/Transforms.h"

namespace city {

// A hull and a character that is a scene object keep their health themselves.
void Hurt(const EntityManager& entities, const DamageHitData& hit, DamageCause cause) {
    RememberHarm(entities, hit.DamagedEntity, cause, hit.Damage);
    if (auto* object = ObjectThatIsHit(entities, hit.DamagedEntity))
        object->TakeDamage(hit.Damage, hit.HitPosition, hit.HitDirection);
    else entities.Single<DamageEvents>().CreateConsumerWriter().Write(hit);
}

namespace {

struct Victim {
    engine::Entity Entity;
    Vec3 Position;
    float Most;  // the damage right beside the blast
};

// The place in a car from which its blast comes, or where another one hurts it: that is all along it, or whoever stands two
// metres from a bumper would be as safe as somebody four metres from a door.
Vec3 NearestPlace(const Vec3& middle, const Quat& rotation, float length, const Vec3& to) {
    constexpr float UsualWidth = 1.8f;
    const Vec3 forward = rotation * Forward;
    const float half = std::max(length - UsualWidth, 0.0f) / 2;
    return middle + forward * std::clamp(Dot(to - middle, forward), -half, half);
}

float ShareOfBlast(float metres) {
    constexpr float Near = 2;
    return std::clamp((BlastReach - metres) / (BlastReach - Near), 0.0f, 1.0f);
}

}  // namespace

float DistanceToBlast(const EntityManager& entities, Entity car, const Vec3& place) {
    const LocalToWorld& at = entities.Get<LocalToWorld>(car);
    const auto* bounds = entities.TryGet<const BoundsComponent>(car);
    return Distance(place, NearestPlace(at.Position, at.Rotation, bounds ? bounds->Size.z : 0, place));
}

void HurtByBlast(EntityManager& entities, const Vec3& blast, Entity burst) {
    constexpr float Farthest = 13;      // between the middles of two long cars
    constexpr float Storey = 3;         // a bridge shields whoever is on the other side of it
    constexpr float MostToPeople = 70;  // of the 200 that a player has. Most others have less than 13
    constexpr float MostToCars = 10;    // of 20 or more: no street goes up in a row
    constexpr float Fastest = 12;       // m/s, at which people are thrown away
    std::vector<Victim> victims;
    if (const auto* map = entities.TrySingle<CarHashMap>()) {
        map->Cars->Near(blast, Farthest, [&](const CarHashEntityComponent& car) {
            const Vec3 place = NearestPlace(car.Position, car.Rotation, car.BoundsSize.z, blast);
            if (car.Entity != burst && !entities.Has<CrewedCarTag>(car.Entity))
                victims.push_back({car.Entity, place, MostToCars});
            return false;
        });
    }
    if (const auto* map = entities.TrySingle<NpcHashMap>()) {
        map->NpcMultiHashMap->Around(blast - Farthest, blast + Farthest, [&](const NpcHashEntityComponent& person) {
            victims.push_back({person.Entity, person.Position, MostToPeople});
        });
    }
    const auto* at = entities.TryGet<const LocalToWorld>(burst);
    const auto* bounds = entities.TryGet<const BoundsComponent>(burst);
    const float length = at && bounds ? bounds->Size.z : 0;
    const Quat rotation = at ? at->Rotation : Identity;
    for (const Victim& victim : victims) {
        if (std::abs(victim.Position.y - blast.y) > Storey) continue;
        const Vec3 way = Flat(victim.Position - NearestPlace(blast, rotation, length, victim.Position));
        const float share = ShareOfBlast(Length(way));
        const int damage = static_cast<int>(std::lround(victim.Most * share * share * share));
        if (share == 0 || IsDead(entities, victim.Entity)) continue;
        if (auto* gait = entities.TryEdit<AnimatorMovementComponent>(victim.Entity))
            gait->Shove = NormalizedSafe(way) * (Fastest * share);
        if (damage == 0) continue;
        Hurt(entities,
             {.DamagedEntity = victim.Entity,
              .Damage = damage,
              .HitDirection = Normalized(NormalizedSafe(way) + Up),
              .HitPosition = victim.Position + Up,
              .ForceMultiplier = 1.5f},
             DamageCause::Blast);
    }
}

}  // namespace city
