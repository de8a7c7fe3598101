#pragma once

#include "city/crowd/Components.h"
#include "engine/entities/CommandBuffer.h"

// Enters, changes and leaves a custom state, such as sitting or talking. With `customMovement` the state also moves the
// pedestrian, in place of the movement systems.
namespace city::AnimatorStateExtension {

void AddCustomAnimatorState(CommandBuffer& commands, Entity entity, bool customMovement = false);
void AddCustomAnimatorState(CommandBuffer& commands, Entity entity, AnimationStateComponent& animation,
                            AnimationState newAnimationState, bool customMovement = false);
// Replaces the whole AnimationStateComponent.
void AddCustomAnimatorState(CommandBuffer& commands, Entity entity, AnimationState newAnimationState,
                            bool customMovement = false);

// Without `immediateUpdate` it only shows on a skin that appears later.
void ChangeAnimatorState(CommandBuffer& commands, Entity entity, AnimationStateComponent& animation,
                         AnimationState newAnimationState, bool immediateUpdate = true);

void RemoveCustomAnimator(CommandBuffer& commands, Entity entity, bool customMovement = false);

void Reset(AnimationStateComponent& animation);  // nothing is asked for any more

}  // namespace city::AnimatorStateExtension
