#pragma once

#include "city/crowd/AnimationTables.h"

// Skins come and go while a pedestrian's state lasts. One that appears begins with what the pedestrian is doing by now, so that
// nobody is seen in a wrong pose, not even for a frame.
namespace city {

inline constexpr float LoadSkinFrequency = 0.4f;  // seconds from one skin to the next, at least

// Sitting down and getting up. All other states repeat.
constexpr bool PlaysOnce(AnimationState state) {
    return state == AnimationState::StandToSit || state == AnimationState::SitToStand;
}

struct HeldAnimation {
    AnimationState State = AnimationState::Default;
    float Seconds = 0;  // since it began, if it plays once
};

// Of the movement. People who can't get on are seen standing, those who step aside walk, and those who stand in a fright cower,
// if there is a clip for it.
AnimationState ShownMovement(const AnimationDataBlob& tables, const StateComponent& state, const PaceComponent* pace,
                             bool isFrightened);
// The custom state that is asked for, else the one that was entered last.
HeldAnimation HeldCustomState(const AnimationStateComponent& animation, float now);
// That, or for a pedestrian who is in none, the state of the movement.
HeldAnimation HeldBy(const EntityManager& entities, Entity pedestrian, const AnimationDataBlob& tables, float now);
// Who has finished sitting down sits, and who has got up stands. That becomes the new state of `animation`.
HeldAnimation Settle(AnimationStateComponent& animation, const HeldAnimation& held, float clipLength);

// Makes the state that is asked for the current one.
void EnterNewState(AnimationStateComponent& animation, float now);

}  // namespace city
