#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"
#include "engine/scene/Component.h"

#include <algorithm>

namespace city {

struct AliveTag : Switchable {};

struct HealthComponent {
    int MaxValue = 0;
    int Value = 0;  // never below 0
    // Of the last hit
    Vec3 HitDirection{0, 0, 0};
    Vec3 HitPosition{0, 0, 0};
    float ForceMultiplier = 0;
    int Overkill = 0;  // damage beyond its health: what a car no longer stops reaches who drives

    HealthComponent() = default;
    explicit HealthComponent(int value) : MaxValue(value), Value(std::max(value, 0)) {}
    bool IsAlive() const { return Value > 0; }
    void Hit(int count, const Vec3& hitDirection, const Vec3& hitPosition) {
        HitDirection = hitDirection;
        HitPosition = hitPosition;
        Overkill += std::max(count - Value, 0);
        Value = std::max(Value - count, 0);
    }
};

// One hit, on its way to the one it hurts.
struct DamageHitData {
    Entity DamagedEntity;
    int Damage = 0;
    Vec3 HitDirection{0, 0, 0};
    Vec3 HitPosition{0, 0, 0};
    float ForceMultiplier = 0;
};

class HealthAuthoring : public Component {
public:
    int maxHp = 4;
};

}  // namespace city
