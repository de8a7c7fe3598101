#pragma once

#include "game/character/CharacterInventory.h"

namespace engine {
class AudioEvent;
}

namespace game {

// An item that shoots: content/Match/Weapons. What it shoots hits at once, unless it has a projectile.
class CharacterWeapon final : public CharacterItem {
public:
    std::string model;            // below "Weapons" of the character's Aim. Others read its name as the weapon's
    Ref<CharacterItem> rounds;    // that it takes; none: it never runs out
    int magazine = 12;            // rounds between two reloads
    float reloadTime = 1.5f;      // s
    float useInterval = 0.25f;    // s, from one shot to the next
    bool isAutomatic = false;     // it goes on firing while the trigger is held
    float damage = 20;            // of a hit
    float force = 1;              // m/s that a hit gives
    float spread = 0;             // degrees
    float range = 200;            // m
    Ref<SceneObject> projectile;  // a template with a TrajectoryObject
    float projectileSpeed = 40;   // m/s
    Ref<SceneObject> explosion;   // where the projectile ends: a template with an Explosion, which does the harm
    Ref<SceneObject> tracer;      // templates of what is seen of a shot that hits at once
    Ref<SceneObject> impact, bodyImpact;
    Ref<AudioEvent> shotSound, reloadSound, emptySound, impactSound;
};

// Lies on a weapon's model, and runs on every peer whenever that is fired: a count, a puff of smoke.
class FireModule : public Component {
public:
    virtual void OnFire(SceneObject& character) = 0;
};

}  // namespace game
