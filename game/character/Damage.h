#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine {
class AudioEvent;
class Collider;
}  // namespace engine

namespace game {

// Who or what does harm.
struct DamageSource {
    Ref<SceneObject> Owner;   // the character that gets the credit, or something of it
    Ref<SceneObject> Object;  // the weapon
    Ref<Component> Part;      // what of it did the harm

    SceneObject* Character() const;  // that of the owner, or else of the weapon or its part; null when no character did it
};

struct DamageData {
    float Amount = 0;
    Vec3 Position{0, 0, 0};
    Vec3 Direction{0, 0, 0};
    float ForceMagnitude = 0;
    int Frames = 1;    // for which a character feels the force
    float Radius = 0;  // of an explosion; 0 for a hit
    DamageSource Source;
    Ref<Collider> HitCollider;

    Vec3 Force() const { return Direction * ForceMagnitude; }
};

// What weapons, explosions and effects can harm. Shots of others reach it when its object has a RoomView: `Damage` then runs on
// every peer, and the master client's counts.
class DamageTarget {
public:
    virtual SceneObject& HitObject() const = 0;
    virtual bool IsAlive() const = 0;
    virtual void Damage(const DamageData& damage) = 0;
    virtual bool Heal(float amount) = 0;  // false when nothing was healed

    static DamageTarget* Of(const Collider& hit);  // on the collider's object or the nearest one above it; null without one

protected:
    ~DamageTarget() = default;
};

// What takes a push without having a body of physics.
class ForceReceiver {
public:
    virtual void AddForce(const Vec3& force, int frames) = 0;  // m/s, spread over the frames

protected:
    ~ForceReceiver() = default;
};

// Harms and pushes everything around it, less the further away it is.
class Explosion final : public Component {
public:
    float radius = 5;
    float damage = 100;
    float force = 8;
    uint32_t layers = ~0u;
    Ref<SceneObject> effect;  // a template that is seen
    Ref<AudioEvent> sound;
    float lifeTime = 3;  // s; its object then goes back to its pool

    // Without a weapon it is one itself. True when it has harmed others than its originator.
    bool Explode(SceneObject* originator, SceneObject* weapon = nullptr);
};

}  // namespace game
