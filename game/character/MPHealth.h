#pragma once

#include "engine/scene/Event.h"
#include "engine/scene/Tween.h"
#include "game/character/Attributes.h"
#include "game/character/Damage.h"
#include "game/character/StateBehaviour.h"

namespace engine {
class AudioEvent;
}

namespace game {

class DamagePopups;

// A collider of the object on which hits do more or less harm.
struct Hitbox {
    Ref<engine::Collider> Collider;
    float DamageMultiplier = 1;
};

// Health and shield of a character, a prop or a target. With a NetworkInfo beside it only the master client changes them and
// decides its death, and raises the global events "TransmitDamage", "TransmitHeal" and "TransmitKill"; elsewhere a hit is only
// seen and heard. On its own object it raises "OnHealthDamage", "OnHealthDamageWithData", "OnHealthHeal" and "OnDeath", and
// hears "OnRespawn".
class MPHealth : public StateBehaviour, public DamageTarget {
public:
    bool invincible = false;
    float timeInvincibleAfterSpawn = 0;
    std::string healthAttributeName = "Health", shieldAttributeName;  // in the AttributeManager beside it; empty: none
    std::vector<Hitbox> hitboxes;
    std::vector<Ref<SceneObject>> spawnedObjectsOnDeath;  // templates
    std::vector<Ref<SceneObject>> destroyedObjectsOnDeath;
    bool deactivateOnDeath = false;
    float deactivateOnDeathDelay = 0;
    int deathLayer = 0;  // it lies on this one while it is dead; 0: it stays on its own
    Ref<AudioEvent> takeDamageSound, healSound, deathSound;
    int damagePopupManagerId = -1;  // of the DamagePopups to use; -1: none
    Ref<DamagePopups> damagePopups;

    Event<float /*amount*/, const Vec3& /*position*/, const Vec3& /*force*/, SceneObject* /*attacker*/> OnDamageEvent;
    Event<float /*amount*/> OnHealEvent;
    Event<const Vec3& /*position*/, const Vec3& /*force*/, SceneObject* /*attacker*/> OnDeathEvent;

    Attribute* HealthAttribute() const;
    Attribute* ShieldAttribute() const;
    float HealthValue() const;
    float ShieldValue() const;
    float Value() const { return HealthValue() + ShieldValue(); }

    SceneObject& HitObject() const override { return Owner(); }
    bool IsAlive() const override;
    void Damage(const DamageData& damage) override;
    void Damage(float amount);
    bool Heal(float amount) override;  // health first, then the shield; the dead can't be healed
    void ImmediateDeath();             // also of an invincible one, but not right after its spawn
    void ImmediateDeath(const Vec3& position, const Vec3& direction, float forceMagnitude);
    virtual void Die(const Vec3& position, const Vec3& force, SceneObject* attacker);

    static const std::vector<Ref<MPHealth>>& Instances();  // all of this peer, in the order of their creation

    void OnCreate() override;
    void OnStart() override;
    void OnDestroy() override;

protected:
    virtual void OnDamage(DamageData damage);
    virtual void OnRespawn();

private:
    Attribute* FindAttribute(std::string_view name) const;
    bool Decides() const;
    void MultiplyByHitbox(DamageData& damage) const;
    void Push(const DamageData& damage) const;

    double spawnTime_ = 0;
    int aliveLayer_ = 0;
    Tween switchOff_;
};

}  // namespace game
