#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/scene/Component.h"

namespace engine {
class World;
}

namespace city {

// More than a touch, by its impulse in N s.
bool IsCrash(float impulse);

// A crash is heard, and a hard one frightens whoever is near.
void Crash(World& world, const Vec3& position, float impulse);

// On a hull that drives, whose crashes the physics of entities knows nothing of.
class HullCrashes : public Component {
public:
    void OnContactEnter(const Contact& contact) override;

private:
    void StopWhomItHit(const SceneObject& other) const;
};

}  // namespace city
