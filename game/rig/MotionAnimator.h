#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

namespace engine {
class Animator;
}

namespace game {

class ThirdPersonController;

// A walker's animation is never sent. Where no ThirdPersonController steers it, this reads the animator's values from the way
// that the figure went.
class MotionAnimator final : public Component {
public:
    bool isCarried = false;  // it sits in something that moves, and neither walks nor falls

    void OnCreate() override;
    void OnEnable() override;
    void OnFrame() override;

private:
    Vec3 TakeVelocity(float seconds);

    Ref<Animator> animator_;
    Ref<ThirdPersonController> controller_;
    Vec3 lastPosition_{}, velocity_{};
    float speed_ = 0, secondsInAir_ = 0, secondsSinceMove_ = 0;
};

}  // namespace game
