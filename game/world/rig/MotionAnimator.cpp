#include "engine/animation/Animator.h"
#include "engine/base/Damping.h"
#include "engine/net/NetworkTransform.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/world/rig/ThirdPersonController.h"

namespace game {

// A walker's animation is not sent. Wherever no ThirdPersonController moves it, this reads the animator's values from its
// motion. A peer that does not show the walker does not animate it at all.
class MotionAnimator final : public NetworkComponent {
public:
    void OnCreate() override {
        animator_ = Owner().Get<Animator>();
        transform_ = Owner().Get<NetworkTransform>();
        controller_ = Owner().Get<ThirdPersonController>();
    }
    void OnStartServer() override { SetShown(false); }
    void OnStartClient() override { SetShown(true); }

    void OnFrame() override {
        constexpr float SettleTime = 0.25f, LeastTakeOff = 1;  // s; m/s
        if (controller_ && isLocalPlayer()) return;
        const float seconds = GetStage().Time.Now().Delta;
        const Vec3 velocity = transform_->Velocity();
        speed_ = Lerp(speed_, Length(Flat(velocity)), DampedShare(SettleTime, seconds));
        const bool isCarried = !transform_->Enabled();  // as in a seat
        const bool isGrounded = isCarried || !controller_ || controller_->TouchesGround();
        secondsInAir_ = isGrounded ? 0 : secondsInAir_ + seconds;

        animator_->SetFloat("Speed", speed_ < 0.01f ? 0 : speed_);
        animator_->SetBool("Grounded", isGrounded);
        animator_->SetBool("Jump", !isGrounded && velocity.y > LeastTakeOff);
        animator_->SetBool("FreeFall", !isGrounded && secondsInAir_ > controller_->FallTimeout);
    }

private:
    void SetShown(bool isShown) {
        SetEnabled(isShown);
        animator_->SetEnabled(isShown);
    }

    Ref<Animator> animator_;
    Ref<NetworkTransform> transform_;
    Ref<ThirdPersonController> controller_;
    float speed_ = 0, secondsInAir_ = 0;
};
COMPONENT(MotionAnimator) {}

}  // namespace game
