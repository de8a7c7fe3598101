#include "game/match/MPCharacterHealth.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "game/character/CharacterAbility.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/EventBus.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"

#include <limits>

namespace game {

COMPONENT(MPCharacterHealth) {
    using T = MPCharacterHealth;
    field.Base<MPHealth>();
    field("applyFallDamage", &T::applyFallDamage);
    field("minFallDamageHeight", &T::minFallDamageHeight).Range(0, 1000).Unit("m").Help("A shorter fall does nothing");
    field("minFallDamage", &T::minFallDamage).Range(0, 1e6);
    field("maxFallDamage", &T::maxFallDamage).Range(0, 1e6);
    field("deathHeight", &T::deathHeight).Range(0, 1000).Unit("m").Help("This fall kills");
    field("damageCurve", &T::damageCurve).Help("From the least to the largest damage, both axes from 0 to 1");
    field("damagedEffectName", &T::damagedEffectName).Help("The type of an effect that each hit starts");
    field("damagedEffectIndex", &T::damagedEffectIndex).Help("Which one of that type; -1: the first");
}

void MPCharacterHealth::OnCreate() {
    MPHealth::OnCreate();
    EventBus::ListenOn(Owner(), *this, "OnCharacterLand", [this](float height) {
        const float damage = FallDamage(height);
        if (damage <= 0) return;
        MPLocalPlayer::Damage(
            {.Amount = damage, .Position = Owner().Position(), .Source = {.Owner = Owner(), .Object = Owner(), .Part = this}});
    });
}

float MPCharacterHealth::FallDamage(float height) const {
    if (!applyFallDamage || height < minFallDamageHeight) return 0;
    if (height >= deathHeight) return std::numeric_limits<float>::infinity();
    const float share = (height - minFallDamageHeight) / (deathHeight - minFallDamageHeight);
    return Lerp(minFallDamage, maxFallDamage, damageCurve.Evaluate(share));
}

// While the match holds everybody, nobody can shoot. Whoever claims to is lying, or did so just before the end.
void MPCharacterHealth::OnDamage(DamageData damage) {
    if (!IsActiveAndEnabled() || MPMaster::HoldsPlayers()) return;
    MPHealth::OnDamage(std::move(damage));
    CharacterLocomotion* character = Owner().Get<CharacterLocomotion>();
    CharacterEffect* effect =
        character && !damagedEffectName.empty() ? character->FindEffect(damagedEffectName, damagedEffectIndex) : nullptr;
    if (effect) character->StartEffect(*effect);
}

void MPCharacterHealth::Die(const Vec3& position, const Vec3& force, SceneObject* attacker) {
    if (!IsActiveAndEnabled()) return Log::Warning("{} can't die while it is switched off", PathInScene(Owner()));
    MPHealth::Die(position, force, attacker);
    CharacterLocomotion* character = Owner().Get<CharacterLocomotion>();
    if (character && deathLayer != 0) character->SetCollisionLayer(deathLayer);
}

void MPCharacterHealth::OnRespawn() {
    MPHealth::OnRespawn();
    CharacterLocomotion* character = Owner().Get<CharacterLocomotion>();
    if (character && deathLayer != 0) character->SetCollisionLayer(Owner().Layer());
}

}  // namespace game
