/*
 * Takes an object through hits, healing, death and respawn, with its numbers held by the
 * attributes beside it. Damage turns away hits that don't count, and OnDamage scales the rest by
 * hitbox, spends the shield before the health, pushes the object and tells listeners. Die follows
 * when neither attribute is above its minimum. In a hit, attributes are written and Die is called
 * only where Decides is true, while pushes, popups and events happen on the other peers too.
 * OnRespawn undoes what Die did to the attributes and the layer.
 */
#include "game/character/MPHealth.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/Stage.h"
#include "game/character/DamagePopups.h"
#include "game/character/EventBus.h"
#include "game/character/NetworkInfo.h"
#include "game/character/Sounds.h"

namespace game {

namespace {

PerPeer<std::vector<Ref<MPHealth>>> instances;

bool IsAboveMinimum(const Attribute* attribute) { return attribute && attribute->Value() > attribute->Min; }

// A missing attribute lacks nothing, so Heal gives it no share and never touches the null pointer.
float Missing(const Attribute* attribute) { return attribute ? attribute->Max - attribute->Value() : 0; }

}  // namespace

RECORD(Hitbox) {
    field("Collider", &Hitbox::Collider);
    field("DamageMultiplier", &Hitbox::DamageMultiplier).Range(0, 1000);
}
COMPONENT(MPHealth) {
    using T = MPHealth;
    field.Base<StateBehaviour>();
    field("invincible", &T::invincible);
    field("timeInvincibleAfterSpawn", &T::timeInvincibleAfterSpawn).Range(0, 3600).Unit("s");
    field("healthAttributeName", &T::healthAttributeName).Help("In the AttributeManager beside it; empty: none");
    field("shieldAttributeName", &T::shieldAttributeName).Help("The same for what takes damage first");
    field("hitboxes", &T::hitboxes).Help("Colliders on which hits do more or less harm");
    field("spawnedObjectsOnDeath", &T::spawnedObjectsOnDeath);
    field("destroyedObjectsOnDeath", &T::destroyedObjectsOnDeath);
    field("deactivateOnDeath", &T::deactivateOnDeath);
    field("deactivateOnDeathDelay", &T::deactivateOnDeathDelay).Range(0, 3600).Unit("s").ShowIf("deactivateOnDeath");
    field("deathLayer", Named<Layers::Names>(&T::deathLayer)).Help("Where it lies while it is dead; 0: it stays on its own");
    field("takeDamageSound", &T::takeDamageSound);
    field("healSound", &T::healSound);
    field("deathSound", &T::deathSound);
    field("damagePopupManagerId", &T::damagePopupManagerId).Help("Of the DamagePopups that show its damage; -1: none");
    field("damagePopups", &T::damagePopups);
}

const std::vector<Ref<MPHealth>>& MPHealth::Instances() { return *instances; }

void MPHealth::OnCreate() {
    // Remembered already here, so that a respawn without a death before it has a layer to go back
    // to.
    aliveLayer_ = Owner().Layer();
    EventBus::ListenOn(Owner(), *this, "OnRespawn", [this] { OnRespawn(); });
    instances->emplace_back(this);
}

void MPHealth::OnStart() {
    // Popups that were set directly win over the id.
    if (!damagePopups && damagePopupManagerId >= 0) damagePopups = DamagePopups::Find(damagePopupManagerId);
}

void MPHealth::OnDestroy() { std::erase(*instances, Ref<MPHealth>(this)); }

Attribute* MPHealth::HealthAttribute() const { return FindAttribute(healthAttributeName); }
Attribute* MPHealth::ShieldAttribute() const { return FindAttribute(shieldAttributeName); }

Attribute* MPHealth::FindAttribute(std::string_view name) const {
    AttributeManager* attributes = Owner().Get<AttributeManager>();
    return attributes ? attributes->Find(name) : nullptr;
}

float MPHealth::HealthValue() const {
    const Attribute* health = HealthAttribute();
    return health ? health->Value() : 0;
}

float MPHealth::ShieldValue() const {
    const Attribute* shield = ShieldAttribute();
    return shield ? shield->Value() : 0;
}

// A shield above its minimum is enough to live, even with no health left. With neither attribute
// the object counts as dead, and Damage ignores every hit.
bool MPHealth::IsAlive() const { return IsAboveMinimum(HealthAttribute()) || IsAboveMinimum(ShieldAttribute()); }

// Without a NetworkInfo the object isn't shared, so each peer decides for itself.
bool MPHealth::Decides() const {
    const NetworkInfo* info = Owner().Get<NetworkInfo>();
    return !info || info->IsServer();
}

// Damage

void MPHealth::Damage(float amount) { Damage({.Amount = amount, .Position = Owner().Position(), .ForceMagnitude = 1}); }

void MPHealth::Damage(const DamageData& damage) {
    if (invincible || !IsAlive() || damage.Amount == 0 || std::isnan(damage.Amount)) return;
    // The time runs from spawnTime_, which OnRespawn sets. This test comes after the one for
    // invincible and on its own, so ImmediateDeath, which lifts only that flag, is still stopped
    // here.
    if (GetStage().Time.Now().Elapsed < spawnTime_ + timeInvincibleAfterSpawn) return;
    OnDamage(damage);
}

// The data is taken by value because the hitbox and the shield change it on the way. The caller's
// copy stays as it was.
void MPHealth::OnDamage(DamageData damage) {
    MultiplyByHitbox(damage);
    if (Attribute* shield = ShieldAttribute(); IsAboveMinimum(shield)) {
        // A hit of 50 on a shield 30 above its minimum loses 30 here and leaves 20 for the health.
        // The amount is lowered on every peer, but the shield itself only where Decides is true.
        const float absorbed = std::min(damage.Amount, shield->Value() - shield->Min);
        damage.Amount -= absorbed;
        if (Decides()) shield->SetValue(shield->Value() - absorbed);
    }
    if (Attribute* health = HealthAttribute(); IsAboveMinimum(health) && Decides())
        health->SetValue(health->Value() - damage.Amount);
    Push(damage);

    SceneObject* attacker = damage.Source.Owner.Get();
    // EventBus matches exact types, constness included. Through this const reference the address
    // goes out as a const DamageData*, and that is what a listener must take. It points to a local
    // variable, so nobody may keep it after the call.
    const DamageData& told = damage;
    OnDamageEvent(damage.Amount, damage.Position, damage.Force(), attacker);
    if (damagePopups) damagePopups->ShowDamage(Owner(), damage);
    EventBus::RaiseOn(Owner(), "OnHealthDamage", damage.Amount, damage.Position, damage.Force(), attacker, damage.HitCollider);
    EventBus::RaiseOn(Owner(), "OnHealthDamageWithData", &told);
    const bool isShared = Owner().Get<NetworkInfo>() != nullptr;
    // Raised before Die below raises "TransmitKill", so listeners hear of the damage ahead of the
    // death.
    if (isShared && Decides()) EventBus::Raise("TransmitDamage", &Owner(), &told);

    // On a peer that doesn't decide, a hit on something without life left makes no sound here and
    // doesn't kill.
    if (IsAlive()) PlayAt(takeDamageSound, Owner().Position());
    else if (Decides()) Die(damage.Position, damage.Force(), attacker);
}

// What was hit first may lie within a larger collider, as a head within the capsule of its character.
void MPHealth::MultiplyByHitbox(DamageData& damage) const {
    constexpr float Depth = 0.2f;  // in a collider without a radius
    // Explosions have a radius and are left out, as they don't strike a single spot. Without a
    // direction there is no way to look further in.
    if (damage.Radius != 0 || damage.Direction == Zero || !damage.HitCollider || hitboxes.empty()) return;
    const auto find = [&](const Collider* collider) {
        return std::ranges::find_if(hitboxes, [&](const Hitbox& box) { return box.Collider == collider; });
    };
    auto box = find(damage.HitCollider.Get());
    if (box == hitboxes.end()) {
        const auto* capsule = dynamic_cast<const CapsuleCollider*>(damage.HitCollider.Get());
        const auto* sphere = dynamic_cast<const SphereCollider*>(damage.HitCollider.Get());
        // The ray goes on from the point of the hit as deep as the collider's radius: in a capsule
        // of 0.4 m it searches 0.4 m inwards.
        const float length = capsule ? capsule->Radius() : sphere ? sphere->Radius() : Depth;
        const uint32_t layers = ~Layers::MaskOf({"Overlay", "VisualEffect"});
        for (const Hit& hit : CastRayAll(damage.Position, damage.Direction, length,
                                         {.Layers = layers, .Triggers = false, .WorldOf = &Owner()})) {
            // The collider that was hit has been looked up already, so box stays at the end for it
            // and the loop goes on. The first hit with an entry in hitboxes ends the search.
            if (damage.HitCollider != hit.Collider) box = find(hit.Collider);
            if (box != hitboxes.end()) break;
        }
    }
    if (box == hitboxes.end()) return;
    // A multiplier of 2 makes 50 of 25, and 0 takes all harm away. This comes before the shield,
    // which therefore absorbs the scaled amount.
    damage.Amount *= box->DamageMultiplier;
    // Listeners to "OnHealthDamage" are thus told of the head, say, and not of the capsule around
    // it.
    damage.HitCollider = box->Collider;
}

void MPHealth::Push(const DamageData& damage) const {
    constexpr float BodyFactor = 50;  // a body has a mass
    // Damage with an amount alone ends here: it has a force of 1 but no direction.
    if (damage.ForceMagnitude <= 0 || damage.Direction == Zero) return;
    // A receiver goes before the body and gets the force without BodyFactor, spread over the
    // frames. Only without one does a body that isn't kinematic take the push, where a force of 8
    // becomes 400.
    if (ForceReceiver* receiver = Owner().Get<ForceReceiver>()) return receiver->AddForce(damage.Force(), damage.Frames);
    RigidBody* body = Owner().Get<RigidBody>();
    if (!body || body->IsKinematic()) return;
    if (damage.Radius != 0) body->AddExplosionForce(Length(damage.Force()) * BodyFactor, damage.Position, damage.Radius);
    else body->AddForceAt(damage.Force() * BodyFactor, damage.Position);
}

// Death

void MPHealth::ImmediateDeath() { ImmediateDeath(Owner().Position(), Zero, 0); }

void MPHealth::ImmediateDeath(const Vec3& position, const Vec3& direction, float forceMagnitude) {
    const bool wasInvincible = std::exchange(invincible, false);
    // Health and shield together are enough for both: with minimums of 0, 100 and 50 make a hit of
    // 150, of which the shield takes 50 and the health 100. There is no HitCollider, so no hitbox
    // can lessen it.
    Damage({.Amount = Value(), .Position = position, .Direction = direction, .ForceMagnitude = forceMagnitude});
    invincible = wasInvincible;
}

void MPHealth::Die(const Vec3& position, const Vec3& force, SceneObject* attacker) {
    // The shield too: where only the death arrives, a full one would still count as life.
    for (Attribute* attribute : {HealthAttribute(), ShieldAttribute()}) {
        if (!attribute) continue;
        attribute->SetValue(attribute->Min);
        // An attribute that went on changing by itself could rise above its minimum, and IsAlive
        // would be true again.
        attribute->CancelAutoUpdate();
    }
    for (const Ref<SceneObject>& spawned : spawnedObjectsOnDeath) {
        if (!spawned) continue;
        const auto place = [&](SceneObject& copy) { copy.SetPositionAndRotation(Owner().Position(), Owner().Rotation()); };
        SceneObject& copy = ObjectPoolHelper::Clone(*spawned, /*autocreatepool=*/true, place);
        place(copy);
        // The dead object is the originator, not its attacker. Its attributes are at their minimum
        // by now, so if the blast reaches it too, Damage returns at IsAlive and Die doesn't run a
        // second time.
        if (Explosion* explosion = copy.Get<Explosion>()) explosion->Explode(&Owner());
        for (RigidBody* body : copy.GetAllInChildren<RigidBody>()) body->AddForceAt(force, position);
    }
    for (const Ref<SceneObject>& destroyed : destroyedObjectsOnDeath) {
        if (destroyed) ObjectPoolHelper::ReturnToPool(*destroyed);
    }
    // If it already lies on the death layer, aliveLayer_ must keep its value, or OnRespawn would
    // put it back among the dead.
    if (deathLayer != 0 && Owner().Layer() != deathLayer) {
        aliveLayer_ = Owner().Layer();
        Owner().SetLayer(deathLayer);
    }
    PlayAt(deathSound, Owner().Position());
    // The handle is kept so that OnRespawn can stop the call if it comes before the delay is over.
    if (deactivateOnDeath) switchOff_ = CallLater(*this, deactivateOnDeathDelay, [this] { Owner().SetActive(false); });

    // Listeners are called last, so they find the attributes emptied, the layer changed and the
    // spawned objects in place.
    EventBus::RaiseOn(Owner(), "OnDeath", position, force, attacker);
    if (Owner().Get<NetworkInfo>()) EventBus::Raise("TransmitKill", &Owner(), position, force, attacker);
    OnDeathEvent(position, force, attacker);
}

void MPHealth::OnRespawn() {
    switchOff_.Stop();  // the corpse was to go, not who came back
    if (Attribute* health = HealthAttribute()) health->Reset();
    if (Attribute* shield = ShieldAttribute()) shield->Reset();
    if (deathLayer != 0) Owner().SetLayer(aliveLayer_);
    // Starts the time during which Damage turns hits away.
    spawnTime_ = GetStage().Time.Now().Elapsed;
}

bool MPHealth::Heal(float amount) {
    // Written as a negation so that an undefined amount is refused along with zero and negative
    // ones.
    if (!IsAlive() || !(amount > 0)) return false;
    float healed = 0;
    for (Attribute* attribute : {HealthAttribute(), ShieldAttribute()}) {
        // What the health doesn't need goes to the shield: of 50, with 30 missing from the health
        // and 40 from the shield, 30 and then 20 are given.
        const float share = std::min(amount - healed, Missing(attribute));
        if (share <= 0) continue;
        attribute->SetValue(attribute->Value() + share);
        healed += share;
    }
    // Nothing was missing, so there is no sound, number or event. From here on healed is what was
    // really given, which may be less than amount.
    if (healed == 0) return false;

    PlayAt(healSound, Owner().Position());
    EventBus::RaiseOn(Owner(), "OnHealthHeal", healed);
    OnHealEvent(healed);
    if (damagePopups) damagePopups->ShowHeal(Owner(), healed);
    if (Owner().Get<NetworkInfo>() && Decides()) EventBus::Raise("TransmitHeal", &Owner());
    return true;
}

}  // namespace game
