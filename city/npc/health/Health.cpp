/*
 * Takes damage for people and cars and carries out what follows a death. A hit lowers the health
 * within its limits and leads either to a reaction or to PostDeathAction, which runs Death, the
 * death effect and, at once or after hideTime, DeathVfxFinished. The types for people and cars
 * override single steps of this: a body loses its entity, a wreck waits until it may be cleared
 * away, and a chasing car can also burn out.
 */
#include "city/npc/Health.h"

#include "city/core/GeneralSettings.h"
#include "city/core/HarmToPlayer.h"
#include "city/core/Health.h"
#include "city/core/HybridEntity.h"
#include "city/npc/Seats.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(HealthBase) { field("maxHp", &HealthBase::maxHp).Range(1, 100000).Label("Health"); }
COMPONENT(HealthBaseWithDelay) {
    field.Base<HealthBase>();
    field("hideTime", &HealthBaseWithDelay::hideTime)
        .Range(0, 600)
        .Unit("s")
        .Help("From the death until it is gone, or burnt out");
}
COMPONENT(NpcHealthBehaviour) { field.Base<HealthBaseWithDelay>(); }
COMPONENT(CarHealthBase) {
    field.Base<HealthBaseWithDelay>();
    field("factionType", &CarHealthBase::factionType).Help("Bullets of the same side pass through");
}
COMPONENT(PlayerCarHealth) { field.Base<HealthBaseWithDelay>(); }
COMPONENT(ChasingCarHealth) { field.Base<CarHealthBase>(); }
COMPONENT(NpcCarHealthBehaviour) { field("health", &NpcCarHealthBehaviour::health); }

// --- damage ---

void HealthBehaviourBase::TakeDamage(int damage) {
    const World* world = World::FindDefault();
    // The dead are turned away, so death runs once. Negative damage heals and is not subject to
    // IsAnybodyHurt.
    if (CurrentHealth() <= 0 || (damage > 0 && world && !IsAnybodyHurt(world->Entities()))) return;
    // Reckoned in 64 bits, so that extreme damage cannot overflow. 30 less 50 gives 0, and healing
    // stops at MaxHp().
    const int health = static_cast<int>(std::clamp<int64_t>(int64_t{CurrentHealth()} - damage, 0, MaxHp()));
    SetCurrentHealth(health);
    if (health < 1) PostDeathAction();
    else HandleHitReaction(HitPosition, ForceDirection);
}

void HealthBehaviourBase::TakeDamage(int damage, const Vec3& hitPosition, const Vec3& forceDirection) {
    // Stored before the damage is taken, because the reaction and the death effect read them from
    // here. Damage without a place reuses those of the last hit.
    HitPosition = hitPosition;
    ForceDirection = Normalized(forceDirection);
    const World* world = World::FindDefault();
    if (world) RememberHit(world->Entities(), EntityOf(Owner()), ForceDirection);
    TakeDamage(damage);
}

void HealthBehaviourBase::PostDeathAction() {
    Death();
    ActivateDeathVFX();
    DeathVfxFinished();
}

// Runs at each enabling, so an object taken from the pool again starts with full health.
void HealthBase::OnEnable() { currentHealth_ = greatestHealth_ = maxHp; }

void HealthBase::SetCurrentHealth(int health) {
    currentHealth_ = health;
    // Only grows until the next enabling: with maxHp 100, setting 150 and then 40 leaves it at
    // 150.
    greatestHealth_ = std::max(greatestHealth_, health);
}

void HealthBaseWithDelay::PostDeathAction() {
    Death();
    ActivateDeathVFX();
}

void HealthBaseWithDelay::ActivateDeathVFX() {
    // An inactive owner starts no routine, so DeathVfxFinished does not follow for it.
    if (Owner().IsActiveInHierarchy()) StartRoutine(FinishLater());
}

Routine HealthBaseWithDelay::FinishLater() {
    co_await Seconds(hideTime);
    DeathVfxFinished();
}

// --- people ---

void NpcHealthBehaviour::OnCreate() { npcHitReaction_ = Owner().Get<INpcHitReaction>(); }

void NpcHealthBehaviour::HandleHitReaction(const Vec3& position, const Vec3& forceDirection) {
    if (npcHitReaction_) npcHitReaction_->HandleHitReaction(position, forceDirection);
}

void NpcHealthBehaviour::ActivateDeathVFX() {
    HealthBaseWithDelay::ActivateDeathVFX();
    const Entity body = EntityOf(Owner());
    World* world = World::FindDefault();
    if (world && world->Entities().Has<AliveTag>(body)) world->Entities().Switch<AliveTag>(body, false);
    if (npcHitReaction_) npcHitReaction_->ActivateDeathEffect(ForceDirection);
}

void NpcHealthBehaviour::DeathVfxFinished() {
    HealthBaseWithDelay::DeathVfxFinished();
    // With no hit reaction the whole object goes back to the pool; otherwise just the entity is
    // destroyed and the object stays in the scene.
    if (!npcHitReaction_) return ObjectPoolHelper::ReturnToPool(Owner());
    // The body may lie there for long, but neither traffic nor anybody else minds it any more.
    if (auto* body = Owner().Get<IHybridEntityRef>()) body->DestroyEntity();
}

// --- cars ---

void CarHealthBase::OnCreate() {
    hitReaction_ = Owner().Get<IHitReaction>();
    carSlots_ = Owner().Get<ICarSlots>();
}

void CarHealthBase::HandleHitReaction(const Vec3& position, const Vec3& forceDirection) {
    if (hitReaction_) hitReaction_->HandleHitReaction(position, forceDirection);
}

void CarHealthBase::ActivateDeathVFX() {
    if (carSlots_) carSlots_->ThrowOutAll();
    if (hitReaction_) hitReaction_->ActivateDeathVFX();
    HealthBaseWithDelay::ActivateDeathVFX();
}

void CarHealthBase::DeathVfxFinished() {
    HealthBaseWithDelay::DeathVfxFinished();
    if (Owner().IsActiveInHierarchy()) StartRoutine(ClearAwayUnseen());
}

Routine CarHealthBase::ClearAwayUnseen() {
    // Counted from the end of hideTime, not from the death, so MayWreckGo is first asked with 0
    // seconds and then once a frame.
    const double burntOut = GetStage().Time.Now().Elapsed;
    while (!MayWreckGo(Owner().Position(), GetStage().Time.Now().Elapsed - burntOut)) co_await NextFrame();
    ClearAway();
}

void CarHealthBase::ClearAway() { ObjectPoolHelper::ReturnToPool(Owner()); }

void ChasingCarHealth::SetCurrentHealth(int health) {
    CarHealthBase::SetCurrentHealth(health);
    World* world = World::FindDefault();
    const Entity car = EntityOf(Owner());
    if (!world || !world->Entities().Has<LocalToWorld>(car)) return;
    const auto* settings = world->Entities().TrySingle<TrafficGeneralSettingsReference>();
    if (settings && !settings->Config->CarVisualDamageSystemSupport) return;
    const auto* engine = Owner().Get<CarDamageEngineAuthoring>();
    if (!engine) return;
    if (!world->Entities().Has<EngineDamageData>(car)) world->Entities().Add<EngineDamageData>(car, *engine);
    // The share of health lost: 25 left of 100 gives 0.75.
    EngineDamageUtils::ProcessCarEngineDamage(world->Entities(), car,
                                              1 - static_cast<float>(health) / static_cast<float>(MaxHp()));
    // Further hits on a burning car must not start a second countdown.
    if (IsEngineBurning(world->Entities(), car) && !burning_.Running()) burning_ = StartRoutine(BurnOut());
}

// The police fire on from a car that burns, and go up with it. As with the player's, the wind keeps the flames off while it
// drives. Once they are dead, it bursts as any car that was left burning.
Routine ChasingCarHealth::BurnOut() {
    constexpr float Standing = 1, Bearable = 10;  // m/s, s
    const auto* body = Owner().Get<RigidBody>();
    for (float stood = 0; stood < Bearable; co_await NextFrame()) {
        const World* world = World::FindDefault();
        if (!IsAlive() || !world || !world->Entities().Has<CrewedCarTag>(EntityOf(Owner()))) co_return;
        // The time adds up over several stops and is not reset by driving on: 6 s, a drive and
        // another 4 s are enough.
        if (body && Length(body->Velocity()) < Standing) stood += GetStage().Time.Now().Delta;
    }
    TakeDamage(CurrentHealth());
}

// Until its fuse has burnt down, nothing destroys it.
void ChasingCarHealth::TakeDamage(int damage) {
    const World* world = World::FindDefault();
    const bool hasFuse = world && world->Entities().Has<CarFuseComponent>(EntityOf(Owner()));
    // With 40 health and a fuse, damage of 100 becomes 39 and leaves 1. At 0 health the limit
    // would be -1, which would heal, but the base turns the dead away first.
    CarHealthBase::TakeDamage(hasFuse ? std::min(damage, CurrentHealth() - 1) : damage);
}

// Goes back to the pool at the death itself, without waiting for hideTime.
void PlayerCarHealth::Death() { ObjectPoolHelper::ReturnToPool(Owner()); }

}  // namespace city
