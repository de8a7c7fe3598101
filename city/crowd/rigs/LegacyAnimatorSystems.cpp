// What a pedestrian does becomes parameters of the rig's animator. Its controller finds the way from state to state.
#include "city/core/Groups.h"
#include "city/crowd/PedestrianEntityRef.h"
#include "city/crowd/states/HeldAnimation.h"
#include "engine/entities/System.h"

namespace city {

// Turns a movement event into the state to show and plays it on the rig. During a custom state the
// query passes the pedestrian over and the event stays on, so the movement is caught up with once
// CustomAnimatorStateTag is off.
struct LegacyAnimatorSystem : System {
    Query<const PedestrianAnimatorLink, const StateComponent, AnimationStateComponent, Touch<MovementStateChangedEventTag>,
          Maybe<const PaceComponent>, Maybe<const ScaryRunningTag>, On<MovementStateChangedEventTag>,
          NotOn<CustomAnimatorStateTag>>
        changed_{Required};
    Setting<AnimationDataBlobReference> tables_;

    void OnUpdate() override {
        changed_.Each([&](const PedestrianAnimatorLink& link, const StateComponent& state, AnimationStateComponent& animation,
                          Touch<MovementStateChangedEventTag> event, const PaceComponent* pace,
                          const ScaryRunningTag* isFrightened) {
            event.Switch(false);
            // State and start time are recorded even if the link holds no animator. The pace and
            // fright pointers are null for pedestrians without those components.
            animation.AnimationState = ShownMovement(*tables_, state, pace, isFrightened);
            animation.StartTime = static_cast<float>(Time().Elapsed);
            if (link.Animator) tables_->PlayAnimation(*link.Animator, animation.AnimationState);
        });
    }
};

// Starts a requested custom state. A request made while HasSkinTag is off is not lost: its tag
// stays on until the pedestrian has a skin and an animator link.
struct LegacyAnimatorCustomStateSystem : System {
    Query<const PedestrianAnimatorLink, AnimationStateComponent, Touch<UpdateCustomAnimationTag>,
          On<UpdateCustomAnimationTag, HasSkinTag>>
        entering_{Required};
    Setting<AnimationDataBlobReference> tables_;

    void OnUpdate() override {
        entering_.Each(
            [&](const PedestrianAnimatorLink& link, AnimationStateComponent& animation, Touch<UpdateCustomAnimationTag> asked) {
                asked.Switch(false);
                // This has to precede PlayAnimation, which is given the state the component holds
                // afterwards.
                EnterNewState(animation, static_cast<float>(Time().Elapsed));
                if (link.Animator) tables_->PlayAnimation(*link.Animator, animation.AnimationState);
            });
    }
};

// Leads the animator out of a custom state. Like entering, it waits for HasSkinTag, and it clears
// the request even when nothing is left to end.
struct LegacyAnimatorCustomExitStateSystem : System {
    Query<const PedestrianAnimatorLink, AnimationStateComponent, Touch<ExitCustomAnimationTag>,
          Maybe<const CustomAnimatorStateTag>, On<ExitCustomAnimationTag, HasSkinTag>>
        leaving_{Required};
    Setting<AnimationDataBlobReference> tables_;

    void OnUpdate() override {
        leaving_.Each([&](const PedestrianAnimatorLink& link, AnimationStateComponent& animation,
                          Touch<ExitCustomAnimationTag> asked, const CustomAnimatorStateTag* isInCustomState) {
            asked.Switch(false);
            // A request may have waited for the rig until the next custom state began, which it must not end.
            if (isInCustomState) return;
            // The exchange leaves Default behind, so the state from before is used for one exit
            // only.
            const AnimationState before = std::exchange(animation.PreviousAnimationState, AnimationState::Default);
            if (link.Animator) tables_->ExitAnimation(*link.Animator, before);
        });
    }
};

SYSTEM(LegacyAnimatorSystem).In<MainThreadInitGroup>();
// If a movement event and a custom request are both handled in one frame, the custom state is
// played second and so prevails.
SYSTEM(LegacyAnimatorCustomStateSystem).In<MainThreadInitGroup>().After<LegacyAnimatorSystem>();
SYSTEM(LegacyAnimatorCustomExitStateSystem).In<MainThreadInitGroup>().After<LegacyAnimatorCustomStateSystem>();

}  // namespace city
