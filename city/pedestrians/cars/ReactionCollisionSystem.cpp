/*
 * Turns a contact that is strong enough into a deadly hit, written to the damage events for others
 * to work off. The same contact force decides whether the person dies, how hard the body is thrown
 * and how loud the blow sounds. What is known of the car is kept in the RagdollComponent, from
 * which the falling body is later placed and thrown.
 */
#include "city/core/CullComponents.h"
#include "city/core/DamageEvents.h"
#include "city/core/Groups.h"
#include "city/core/HarmToPlayer.h"
#include "city/pedestrians/Components.h"
#include "city/sound/Components.h"
#include "city/vehicles/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct CalculateCollisionSystem;
struct PhysicsCollisionStateSystem;

namespace {

// Force holds an impulse or a speed, as IsImpulse tells, so each has its own limit. A speed of
// exactly 1.5 is survived, and so is an impulse of 30.
bool IsDeadly(const CollisionComponent& contact) {
    constexpr float MinForceToDeath = 1.5f, MinForceToDeathPhysics = 30;  // m/s, N s
    return Length(contact.Force) > (contact.IsImpulse ? MinForceToDeathPhysics : MinForceToDeath);
}

DamageHitData HitOf(const CollisionComponent& contact, Entity person, const Vec3& position) {
    constexpr float MinForceMultiplier = 0.7f, MaxForceMultiplier = 2, ImpulseRelativeRate = 20;
    const float force = Length(contact.Force);
    return {.DamagedEntity = person,
            .Damage = DeadlyDamage,
            .HitDirection = NormalizedSafe(contact.Force),
            .HitPosition = position,
            .ForceMultiplier = Lerp(MinForceMultiplier, MaxForceMultiplier, std::min(force / ImpulseRelativeRate, 1.0f))};
}

float VolumeOf(const CollisionComponent& contact) {
    constexpr float MinCollisionVolume = 0.3f, MaxVolumeImpulse = 10;
    // A force of 2 would give 0.2 and is raised to 0.3, 5 gives 0.5, and from 10 on it is 1.
    return std::clamp(Length(contact.Force) / MaxVolumeImpulse, MinCollisionVolume, 1.0f);
}

}  // namespace

// Whom a car hits hard enough dies.
struct ReactionCollisionSystem : System {
    // AliveTag must be on, so the dead are not hit again.
    Query<const LocalTransform, const CollisionComponent, Maybe<const InViewOfCameraTag>, Maybe<RagdollComponent>,
          On<HasCollisionTag, AliveTag, HealthComponent>>
        touched_{Required};
    Singleton<DamageEvents> damage_;
    Singleton<SoundEventQueue> sounds_;
    MaybeSetting<CarSoundCommonConfigReference> soundIds_;

    void OnUpdate() override {
        const auto hits = damage_->CreateConsumerWriter();
        touched_.Each([&](Entity person, const LocalTransform& at, const CollisionComponent& contact,
                          const InViewOfCameraTag* isSeen, RagdollComponent* body) {
            if (!IsDeadly(contact)) return;
            const DamageHitData hit = HitOf(contact, person, at.Position);
            hits.Write(hit);
            RememberHarm(Entities(), person, DamageCause::RunOver, hit.Damage);
            // The last value leads from the car's middle to the person. AheadOf measures with it
            // how far the body must be moved to lie before the car.
            if (body)
                body->Car = {contact.CollidableVelocity, contact.CollidableSize, at.Position - contact.CollidablePosition};
            if (isSeen && soundIds_) sounds_->PlayOneShot(soundIds_->NpcHitSoundId, at.Position, VolumeOf(contact));
        });
    }
};
SYSTEM(ReactionCollisionSystem).In<SimulationGroup>().After<CalculateCollisionSystem, PhysicsCollisionStateSystem>();

}  // namespace city
