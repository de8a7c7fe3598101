/*
 * Begins, changes and ends a custom state by switching its tags and writing the state that is
 * asked for. Switches go into the command buffer and hold once it is played, while the overloads
 * that get the component itself write to it at once. The new state becomes current later, in
 * EnterNewState.
 */
#include "city/crowd/AnimatorStateExtension.h"

#include "city/pedestrians/Components.h"

namespace city::AnimatorStateExtension {

void AddCustomAnimatorState(CommandBuffer& commands, Entity entity, bool customMovement) {
    // Added and removed, not switched, so RemoveCustomAnimator has to be told the same
    // customMovement.
    if (customMovement) commands.Add<CustomMovementTag>(entity);
    commands.Switch<CustomAnimatorStateTag>(entity, true);
    commands.Switch<HasCustomAnimationTag>(entity, true);
    commands.Switch<UpdateCustomAnimationTag>(entity, true);
    commands.Switch<WaitForCustomAnimationTag>(entity, false);  // of a state that this one replaces
}

void AddCustomAnimatorState(CommandBuffer& commands, Entity entity, AnimationStateComponent& animation,
                            AnimationState newAnimationState, bool customMovement) {
    AddCustomAnimatorState(commands, entity, customMovement);
    animation.NewAnimationState = newAnimationState;
}

void AddCustomAnimatorState(CommandBuffer& commands, Entity entity, AnimationState newAnimationState, bool customMovement) {
    AddCustomAnimatorState(commands, entity, customMovement);
    // Replaces the whole component, so the current state and its times are lost. The overload
    // above keeps them.
    commands.Set(entity, AnimationStateComponent{.NewAnimationState = newAnimationState});
}

void ChangeAnimatorState(CommandBuffer& commands, Entity entity, AnimationStateComponent& animation,
                         AnimationState newAnimationState, bool immediateUpdate) {
    animation.NewAnimationState = newAnimationState;
    // Without this the new state is only noted, and waits until something else switches the tag
    // on.
    if (immediateUpdate) commands.Switch<UpdateCustomAnimationTag>(entity, true);
}

void RemoveCustomAnimator(CommandBuffer& commands, Entity entity, bool customMovement) {
    if (customMovement) commands.Remove<CustomMovementTag>(entity);
    commands.Switch<CustomAnimatorStateTag>(entity, false);
    commands.Switch<HasCustomAnimationTag>(entity, false);
    commands.Switch<UpdateCustomAnimationTag>(entity, false);
    commands.Switch<WaitForCustomAnimationTag>(entity, false);
    commands.Switch<ExitCustomAnimationTag>(entity, true);
}

void Reset(AnimationStateComponent& animation) {
    // Default means that nothing is asked for, and HeldCustomState then goes by the current state.
    animation.NewAnimationState = AnimationState::Default;
    animation.NewStartPlaybacktime = 0;
}

}  // namespace city::AnimatorStateExtension
