#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Object.h"
#include "game/Game.h"

namespace engine {
class SceneObject;
class WalkingCapsule;
}  // namespace engine

namespace game {

// Keeps a figure that is steered here out of the others. Those are shown late, so they are no walls: it walks round them, and
// where two have got into each other they drift apart. Whoever fills a door holds nobody fast, since one gets past him after a
// moment.
class ElbowRoom {
public:
    // The velocity that is left of the wanted one. Everybody on `layers` who has a ThirdPersonController counts.
    Vec3 Yield(const WalkingCapsule& self, const Vec3& wanted, uint32_t layers, float seconds);
    const Vec3& Push() const { return push_; }  // m/s, away from whoever overlaps. It is no part of what `Yield` returns

private:
    Ref<const SceneObject> passed_;  // he is let through
    float secondsStuck_ = 0;
    Vec3 push_{0, 0, 0};
};

}  // namespace game
