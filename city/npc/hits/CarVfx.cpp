/*
 * Shows on a car's hull what hits and death do to it, and ties the hull's health to its entity. A
 * hit plays a sound and a bullet effect and lets the hull shudder: a routine swaps the material
 * and gives it back when the time is up. Death ends a shudder, pushes the car, chars it and may
 * add fire and smoke. What has to be put back waits in ownMaterial_ and freshLook_, the latter
 * until the object is enabled again. The health classes read and write their points in the
 * HealthComponent of the related entity.
 */
#include "city/npc/CarVfx.h"

#include "city/core/EntityPools.h"
#include "city/core/GeneralSettings.h"
#include "city/core/Health.h"
#include "city/core/HybridEntity.h"
#include "city/core/Trackers.h"
#include "city/core/VFXFactory.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Components.h"
#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/sound/SoundManager.h"
#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/CarPaint.h"
#include "engine/entities/World.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

struct CameraShakeEventSystem;

COMPONENT(CarVfxBehaviour) {
    using T = CarVfxBehaviour;
    field("applyForceOffset", &T::applyForceOffset).Range(-10, 10).Unit("m").Help("Along the car, where the blast lifts it");
    field("initialYForce", &T::initialYForce).Range(0, 100).Unit("m/s");
    field("initialForwardForce", &T::initialForwardForce).Range(-100, 100).Unit("m/s");
    field("addSmoke", &T::addSmoke);
    field("smokeOffset", &T::smokeOffset).Range(0, 20).Unit("m").Help("Above the car");
    field("hitSound", &T::hitSound);
    field("explodeSound", &T::explodeSound);
}
COMPONENT(HybridCarHealth) { field.Base<CarHealthBase>(); }
COMPONENT(PlayerHullHealth) { field.Base<HybridCarHealth>(); }

namespace {

void PlayAt(const Component& place, const Ref<SoundData>& sound) {
    if (const SoundManager* sounds = SoundManager::InstanceIfExist())
        sounds->PlayOneShot(sound.Get(), place.Owner().Position());
}

}  // namespace

void CarVfxBehaviour::OnCreate() {
    rb_ = Owner().Get<RigidBody>();
    healthBaseWithDelay_ = Owner().Get<HealthBaseWithDelay>();
}

void CarVfxBehaviour::HandleHitReaction(const Vec3& hitPosition, const Vec3& hitDirection) {
    const World* world = World::FindDefault();
    const auto* settings = world ? world->Entities().TrySingle<TrafficGeneralSettingsReference>() : nullptr;
    // Only a config that is there and has the support switched off stops the reaction. Without a
    // world or settings the hit is still shown.
    if (settings && !settings->Config->CarVisualDamageSystemSupport) return;
    PlayAt(*this, hitSound);
    BulletHitReactionUtils::CreateBulletVfx(VFXFactory::InstanceIfExist(), hitPosition, hitDirection);
    Shudder();
}

// A further hit only makes it last longer.
void CarVfxBehaviour::Shudder() {
    const World* world = World::FindDefault();
    const auto* config = world ? world->Entities().TrySingle<CarHitReactionConfigReference>() : nullptr;
    if (!config || config->Config->HitReactionMaterial.empty()) return;
    // Set before the routine starts, since Buckle reads it, and moved on by each further hit. With
    // a duration of 0.5 s, hits at 10.0 and 10.3 let the shudder end at 10.8.
    shuddersUntil_ = GetStage().Time.Now().Elapsed + config->Config->EffectDuration;
    // A kept material means that a routine is already at work. A second one would take the shudder
    // material for the car's own.
    if (!ownMaterial_) StartRoutine(Buckle(config->Config));
}

Routine CarVfxBehaviour::Buckle(RecordRef<CarHitReactionConfig> config) {
    auto* hull = Owner().GetInChildren<MeshRenderer>();
    if (!hull) co_return;
    ownMaterial_ = std::exchange(hull->material, config->HitReactionMaterial);
    hull->values["_Deviation"] = Vec3(config->DivHorizontalRate, config->DivVerticalRate, config->DivHorizontalRate);
    HitReactionMaterialDataComponent phase;
    // Straighten empties ownMaterial_ when the car burns out or is disabled, which ends the loop
    // before its time.
    while (ownMaterial_ && GetStage().Time.Now().Elapsed < shuddersUntil_) {
        hull->values["_LerpValue"] = BulletHitReactionUtils::Shudder(phase, *config, GetStage().Time.Now().Delta);
        co_await NextFrame();
    }
    Straighten();
}

// Does nothing unless a shudder has put the car's own material aside, so it may be called at any
// time and more than once.
void CarVfxBehaviour::Straighten() {
    auto* hull = ownMaterial_ ? Owner().GetInChildren<MeshRenderer>() : nullptr;
    if (!hull) return;
    hull->material = *std::exchange(ownMaterial_, {});
    // Removed, not set to zero, so that the copy which Char takes of the values holds nothing of
    // the shudder.
    for (const char* value : {"_Deviation", "_LerpValue"}) hull->values.Remove(value);
}

void CarVfxBehaviour::OnDisable() { Straighten(); }

void CarVfxBehaviour::ActivateDeathVFX() {
    PlayAt(*this, explodeSound);
    World* world = World::FindDefault();
    if (world) HurtByBlast(world->Entities(), Owner().Position(), EntityOf(Owner()));
    // People stay frightened for as long as the wreck lies there, and only the delayed health
    // knows that time.
    if (world && healthBaseWithDelay_) {
        AreaTriggerUtils::CreateScaryTrigger(*world, Owner().Position(),
                                             {.Distance = ExplosionFrightens, .Duration = healthBaseWithDelay_->hideTime});
    }
    // The system that shakes the camera also clears the event away.
    if (world && world->FindSystem<CameraShakeEventSystem>())
        world->Entities().Create(CameraShakeEventData{Owner().Position()});
    if (rb_) {
        const Vec3 forward = Owner().Forward(), place = Owner().Position();
        // An impulse divided by the mass is a change of speed. With the mass as a factor the field
        // is therefore in m/s for light and heavy cars alike: 1000 kg and a value of 5 give 5000
        // Ns, which is 5 m/s. Applied away from the centre of mass, it also tips the car.
        rb_->AddForceAt(Up * (rb_->Mass() * initialYForce), place + forward * applyForceOffset, ForceMode::Impulse);
        rb_->AddForceAt(forward * (rb_->Mass() * initialForwardForce), place, ForceMode::Impulse);
    }
    Char();
    if (addSmoke) PlayEffects();
}

void CarVfxBehaviour::Char() {
    // Must come first. Otherwise the shudder's material would stay on the wreck, and its values
    // would get into freshLook_.
    Straighten();
    if (auto* wheels = Owner().Get<ArcadeVehicleController>()) wheels->SetBurnt(true);
    auto* hull = Owner().GetInChildren<MeshRenderer>();
    if (!hull) return;
    // Copied before the charred values overwrite it, as OnEnable puts back just this copy.
    freshLook_ = hull->values;
    for (const auto& [name, value] : CharredLook) hull->values[name] = value;
}

void CarVfxBehaviour::OnEnable() {
    if (auto* wheels = Owner().Get<ArcadeVehicleController>()) wheels->SetBurnt(false);
    // Without a saved look the car has not been charred, and its values stay as they are. The
    // exchange empties the copy, so each charring is undone once.
    auto* hull = freshLook_ ? Owner().GetInChildren<MeshRenderer>() : nullptr;
    if (hull) hull->values = *std::exchange(freshLook_, {});
}

void CarVfxBehaviour::PlayEffects() {
    VFXFactory* effects = VFXFactory::InstanceIfExist();
    if (!effects) return;
    if (VFXBehaviour* explosion = effects->GetVFX(VFXType::DefaultCarExplosion)) explosion->Play(Owner().Position());
    // The smoke lasts as long as the wreck and moves with the car, so it needs the delayed health.
    // The explosion does without it.
    VFXBehaviour* smoke = healthBaseWithDelay_ ? effects->GetVFX(VFXType::DefaultCarSmoke) : nullptr;
    if (smoke) smoke->Play(Owner(), healthBaseWithDelay_->hideTime, Up * smokeOffset);
}

// --- the health of hulls ---

void HybridCarHealth::OnCreate() {
    CarHealthBase::OnCreate();
    entity_ = Owner().Get<IHybridEntityRef>();
    hybridComponentRootBehaviour_ = Owner().Get<HybridComponentRootBehaviour>();
}

// An object without an entity reference gives the empty entity, for which the look-ups below find
// no health.
Entity HybridCarHealth::RelatedEntity() const { return entity_ ? entity_->RelatedEntity() : Entity(); }

HealthComponent* HybridCarHealth::EntityHealth() const {
    World* world = World::FindDefault();
    return world ? world->Entities().TryEdit<HealthComponent>(RelatedEntity()) : nullptr;
}

// For reading only. Without a world or a health component the caller gets a default
// HealthComponent, so the getters below need no check of their own.
static HealthComponent HealthOf(Entity car) {
    const World* world = World::FindDefault();
    const auto* health = world ? world->Entities().TryGet<HealthComponent>(car) : nullptr;
    return health ? *health : HealthComponent();
}

int HybridCarHealth::CurrentHealth() const { return HealthOf(RelatedEntity()).Value; }
int HybridCarHealth::MaxHp() const { return HealthOf(RelatedEntity()).MaxValue; }

// The entity stays alive, or the wreck would be gone at once.
void HybridCarHealth::SetCurrentHealth(int value) {
    HealthComponent* health = EntityHealth();
    if (!health) return;
    health->Value = value;
    // The maximum is raised but not lowered. With a maximum of 100, a value of 150 lifts it to
    // 150, while a value of 50 leaves it at 100.
    health->MaxValue = std::max(health->MaxValue, value);
}

void HybridCarHealth::TakeDamage(int damage) {
    HealthComponent* health = EntityHealth();
    // The damage is cut to what counts before the base class sees it. If no health is found, the
    // full damage goes on. World::Default() can be used here because the health was found in that
    // same world.
    CarHealthBase::TakeDamage(health ? DamageThatCounts(World::Default().Entities(), RelatedEntity(), *health, damage)
                                     : damage);
}

void HybridCarHealth::Death() {
    CarHealthBase::Death();
    if (hybridComponentRootBehaviour_) hybridComponentRootBehaviour_->DisableComponents();
}

// The faction holds only while the entity carries the PlayerTag, otherwise the default value is
// given. The type needs its namespace here, as the method's name hides it.
FactionType PlayerHullHealth::FactionType() const {
    const World* world = World::FindDefault();
    return world && world->Entities().Has<PlayerTag>(RelatedEntity()) ? factionType : city::FactionType{};
}

// The hull goes with its entity.
void PlayerHullHealth::ClearAway() {
    if (World* world = World::FindDefault()) PoolEntityUtils::DestroyEntity(world->Entities(), RelatedEntity());
}

}  // namespace city
