#pragma once

#include "engine/base/Curve.h"
#include "game/character/MPHealth.h"

namespace game {

// Health of a character, which also falls.
class MPCharacterHealth final : public MPHealth {
public:
    bool applyFallDamage = false;
    float minFallDamageHeight = 3;                  // m; a shorter fall does nothing
    float minFallDamage = 1;                        // at that height
    float maxFallDamage = 50;                       // just below ...
    float deathHeight = 20;                         // ... this one, which kills
    Curve damageCurve = Curve::Linear(0, 0, 1, 1);  // between the two
    std::string damagedEffectName;                  // the type of a CharacterEffect that each hit starts; empty: none
    int damagedEffectIndex = -1;                    // which one of that type

    float FallDamage(float height) const;  // infinite when it kills

    void Die(const Vec3& position, const Vec3& force, SceneObject* attacker) override;

    void OnCreate() override;

private:
    void OnDamage(DamageData damage) override;
    void OnRespawn() override;
};

}  // namespace game
