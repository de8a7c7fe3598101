#include "game/rig/MotionAnimator.h"

#include "engine/animation/Animator.h"
#include "engine/base/Damping.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

COMPONENT(MotionAnimator) {
    field.Order(20);  // whoever moves the figure has done so
    field("isCarried", &MotionAnimator::isCarried).Hidden();
}

void ShowGait(Animator& animator, const Vec3& velocity) {
    animator.SetFloat("Speed", Length(velocity));
    animator.SetFloat("VelocityX", velocity.x);
    animator.SetFloat("VelocityZ", velocity.z);
}

void MotionAnimator::OnCreate() {
    animator_ = Owner().Get<Animator>();
    controller_ = Owner().Get<ThirdPersonController>();
}

void MotionAnimator::OnEnable() { lastPlace_ = Place(); }

void MotionAnimator::OnFrame() {
    constexpr float SettleTime = 0.25f, LeastTakeOff = 1;  // s; m/s
    const float seconds = GetStage().Time.Now().Delta;
    if (seconds <= 0) return;
    const Vec3 velocity = TakeVelocity(seconds);
    if (!animator_ || (controller_ && controller_->IsSteered())) return;
    const Vec3 gait = isCarried ? Zero : Conjugate(Owner().Rotation()) * Flat(velocity);
    gait_ = Lerp(gait_, Flat(gait), DampedShare(SettleTime, seconds));
    const bool isGrounded = isCarried || !controller_ || controller_->TouchesGround();
    secondsInAir_ = isGrounded ? 0 : secondsInAir_ + seconds;

    ShowGait(*animator_, Length(gait_) < 0.01f ? Zero : gait_);
    animator_->SetBool("Grounded", isGrounded);
    animator_->SetBool("Jump", !isGrounded && velocity.y > LeastTakeOff);
    animator_->SetBool("FreeFall", !isGrounded && secondsInAir_ > controller_->FallTimeout);
}

Vec3 MotionAnimator::Place() const { return platform ? platform->ToLocal(Owner().Position()) : Owner().Position(); }

Vec3 MotionAnimator::TakeVelocity(float seconds) {
    constexpr float Fastest = 30;            // m/s; who went further in a frame was put there
    constexpr float LongestStutter = 0.15f;  // s; a copy whose next place comes late stands still, but would not stop running
    if (lastPlatform_ != platform) lastPlatform_ = platform, lastPlace_ = Place();
    const Vec3 place = Place(), way = place - std::exchange(lastPlace_, place);
    secondsSinceMove_ += seconds;
    if (way == Zero && secondsSinceMove_ <= LongestStutter) return velocity_;
    // Who stood and was put a little aside has not run: the way took all the time since the last one.
    velocity_ = Length(way) < Fastest * seconds ? way / secondsSinceMove_ : Zero;
    if (way != Zero) secondsSinceMove_ = 0;
    return velocity_;
}

}  // namespace game
