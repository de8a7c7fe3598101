#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"
#include "engine/scene/Component.h"

#include <algorithm>

namespace engine {
class EntityManager;
}

namespace city {

struct AliveTag : Switchable {};

struct HealthComponent {
    int MaxValue = 0;
    int Value = 0;  // never below 0
    // Of the last hit
    Vec3 HitDirection{0, 0, 0};
    Vec3 HitPosition{0, 0, 0};
    float ForceMultiplier = 0;
    int Overkill = 0;  // damage beyond its health: what a car no longer stops reaches who sits in it

    HealthComponent() = default;
    explicit HealthComponent(int value) : MaxValue(value), Value(std::max(value, 0)) {}
    bool IsAlive() const { return Value > 0; }
    void Hit(int count, const Vec3& hitDirection, const Vec3& hitPosition) {
        HitDirection = hitDirection;
        HitPosition = hitPosition;
        Value = std::max(Value - count, 0);
    }
    // For a car that must last: what of the damage it can take. The rest is overkill.
    int KeepLastPoint(int damage) {
        const int taken = std::min(damage, std::max(Value - 1, 0));
        Overkill += damage - taken;
        return taken;
    }
};

constexpr int DeadlyDamage = 9999;  // whatever health its victim has

// One hit that has not hurt anybody yet.
struct DamageHitData {
    Entity DamagedEntity;
    int Damage = 0;
    Vec3 HitDirection{0, 0, 0};
    Vec3 HitPosition{0, 0, 0};
    float ForceMultiplier = 0;
};

// On the scene object of an entity without a HealthComponent: what strikes the entity hurts the object.
struct ITakesDamage {
    virtual void TakeDamage(int damage, const Vec3& hitPosition, const Vec3& forceDirection) = 0;

protected:
    ~ITakesDamage() = default;
};

// Whether it has died. What has no AliveTag cannot.
bool IsDead(const EntityManager& entities, Entity entity);
// False where the settings say so: then nobody loses health, whatever strikes them.
bool IsAnybodyHurt(const EntityManager& entities);
// How much of a hit counts for it. A car that is shot to pieces keeps its last point until it has burnt for some seconds, and
// the one that the player drives until he has left it: then a fuse is lit.
int DamageThatCounts(const EntityManager& entities, Entity victim, HealthComponent& health, int damage);

class HealthAuthoring : public Component {
public:
    int maxHp = 4;
};

}  // namespace city
