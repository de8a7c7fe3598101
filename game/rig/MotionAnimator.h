#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine {
class Animator;
}

namespace game {

class ThirdPersonController;

// How a figure goes, in m/s and seen from itself, for the layer 0 of content/People/Controllers/OpenWorld.asset.
void ShowGait(Animator& animator, const Vec3& velocity);

// A walker's animation is never sent. Where no ThirdPersonController steers it, this reads the animator's values from the way
// that the figure went.
class MotionAnimator final : public Component {
public:
    bool isCarried = false;     // it sits in something that moves, and neither walks nor falls
    Ref<SceneObject> platform;  // on which it walks; none: the ground

    void OnCreate() override;
    void OnEnable() override;
    void OnFrame() override;

private:
    Vec3 Place() const;  // seen from the platform
    Vec3 TakeVelocity(float seconds);

    Ref<Animator> animator_;
    Ref<ThirdPersonController> controller_;
    Ref<SceneObject> lastPlatform_;
    Vec3 lastPlace_{}, velocity_{}, gait_{};
    float secondsInAir_ = 0, secondsSinceMove_ = 0;
};

}  // namespace game
