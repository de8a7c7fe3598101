/*
 * Tells which animation a pedestrian is in at a given moment, and carries a custom state over the
 * time without a skin. HeldBy looks at the custom state first and at the movement after that.
 * Settle and EnterNewState move a state on, from asked for to current. When the skin goes, one
 * system swaps HasCustomAnimationTag for WaitForCustomAnimationTag, and when it is back, the other
 * swaps them again and asks for the state with the seconds passed so far.
 */
#include "city/crowd/states/HeldAnimation.h"

#include "city/core/Groups.h"
#include "city/crowd/AnimatorStateExtension.h"
#include "engine/entities/System.h"

namespace city {

struct UnloadHybridGPUSkinSystem;

AnimationState ShownMovement(const AnimationDataBlob& tables, const StateComponent& state, const PaceComponent* pace,
                             bool isFrightened) {
    const bool cowers = isFrightened && state.MovementState == MovementState::Idle;
    // Without a clip for it, the frightened are treated like the others below.
    if (cowers && tables.gpuAnimationData.Find(AnimationState::Cowering)) return AnimationState::Cowering;
    // A step of its own beats the movement, even for somebody who is held.
    if (pace && pace->Step != AnimationState::Default) return pace->Step;
    return tables.GetAnimationState(pace && pace->IsHeld ? MovementState::Idle : state.MovementState);
}

HeldAnimation HeldCustomState(const AnimationStateComponent& animation, float now) {
    if (animation.NewAnimationState != AnimationState::Default)
        return {animation.NewAnimationState, animation.NewStartPlaybacktime};
    // Sitting down since 10 gives 1.5 seconds at 11.5. States that repeat give 0, as it does not
    // matter where they begin.
    return {animation.AnimationState, PlaysOnce(animation.AnimationState) ? now - animation.StartTime : 0};
}

HeldAnimation HeldBy(const EntityManager& entities, Entity pedestrian, const AnimationDataBlob& tables, float now) {
    if (entities.IsOn<CustomAnimatorStateTag>(pedestrian)) {
        const HeldAnimation custom = HeldCustomState(entities.Get<AnimationStateComponent>(pedestrian), now);
        // The tag may be on with no state named yet. Default then counts as none, and the movement
        // decides.
        if (custom.State != AnimationState::Default) return custom;
    }
    const StateComponent* state = entities.TryGet<StateComponent>(pedestrian);
    if (!state) return {};
    return {
        ShownMovement(tables, *state, entities.TryGet<PaceComponent>(pedestrian), entities.IsOn<ScaryRunningTag>(pedestrian))};
}

HeldAnimation Settle(AnimationStateComponent& animation, const HeldAnimation& held, float clipLength) {
    // Exactly the length counts as finished: 2 seconds of a 2 second clip settle, 1.9 do not.
    if (!PlaysOnce(held.State) || held.Seconds < clipLength) return held;
    // Has to come before the new state is set, which it would wipe out. It also clears the
    // seconds, so the following state begins at 0.
    AnimatorStateExtension::Reset(animation);
    animation.NewAnimationState = held.State == AnimationState::StandToSit ? AnimationState::SittingIdle : AnimationState::Idle;
    return {animation.NewAnimationState};
}

void EnterNewState(AnimationStateComponent& animation, float now) {
    animation.PreviousAnimationState = std::exchange(animation.AnimationState, animation.NewAnimationState);
    // Dated back by the part already played: entered at 20 with 1.5 seconds, it began at 18.5, and
    // HeldCustomState gives 1.5 again.
    animation.StartTime = now - animation.NewStartPlaybacktime;
    // Last, since both lines above read what this clears.
    AnimatorStateExtension::Reset(animation);
}

// Parks a custom state that no skin shows.
struct AnimatorCustomUnloadSkinListenerSystem : System {
    // With WaitForCustomAnimationTag off as a condition, a state is parked once and not again in
    // each frame without a skin.
    Query<Touch<HasCustomAnimationTag>, Touch<WaitForCustomAnimationTag>, On<HasCustomAnimationTag>,
          Off<WaitForCustomAnimationTag>, NotOn<HasSkinTag>>
        unseen_{Required};

    void OnUpdate() override {
        unseen_.Each([](Touch<HasCustomAnimationTag> shown, Touch<WaitForCustomAnimationTag> waits) {
            shown.Switch(false);
            waits.Switch(true);
        });
    }
};

// Asks for the animation again when there is a skin.
struct AnimatorCustomWaitForSkinSystem : System {
    // While a request is still pending the pedestrian does not match, so that request is served
    // first and not overwritten.
    Query<AnimationStateComponent, Touch<WaitForCustomAnimationTag>, Touch<HasCustomAnimationTag>,
          Touch<UpdateCustomAnimationTag>, On<HasSkinTag, WaitForCustomAnimationTag>, Off<HasCustomAnimationTag>,
          Off<UpdateCustomAnimationTag>>
        seenAgain_{Required};

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        seenAgain_.Each([&](Entity pedestrian, AnimationStateComponent& animation, Touch<WaitForCustomAnimationTag> waits,
                            Touch<HasCustomAnimationTag> shown, Touch<UpdateCustomAnimationTag> asked) {
            waits.Switch(false);
            shown.Switch(true);
            // A request that waited for the skin has started this walk. Another would play it twice.
            if (Entities().IsOn<HasAnimTransitionTag>(pedestrian)) return;
            const HeldAnimation held = HeldCustomState(animation, now);
            // Asks for the same state again with the time it has reached, so that sitting down
            // goes on and does not start over.
            animation.NewAnimationState = held.State;
            animation.NewStartPlaybacktime = held.Seconds;
            asked.Switch(true);
        });
    }
};

// One system needs HasSkinTag on and the other needs it not on, and neither changes it, so they
// never swap the same tags back and forth within a frame.
SYSTEM(AnimatorCustomWaitForSkinSystem).In<MainThreadEventGroup>().After<UnloadHybridGPUSkinSystem>();
SYSTEM(AnimatorCustomUnloadSkinListenerSystem).In<MainThreadEventGroup>().After<AnimatorCustomWaitForSkinSystem>();

}  // namespace city
