#include "engine/animation/Animator.h"

// What docs/animation.md shows.
namespace engine::animation_page {

void OpenTheDoor(Animator& animator, const Ref<SceneObject>& grip) {
    animator.SetTrigger("OpenDoor");
    animator.Play("Open", {.NormalizedTime = 0});  // anew; without a time, a state that runs goes on
    animator.CurrentState().IsName("Open");
    animator.Goal(Limb::LeftHand) = {.Weight = 1, .Target = grip};  // holds until something else is said
}

class Door : public Component, public AnimationListener {  // beside the animator
    void OnAnimationEvent(const AnimationEvent& event) override { isOpen_ = event.Name == "Opened"; }
    bool isOpen_ = false;
};

}  // namespace engine::animation_page
