#include "game/character/FootEffects.h"

#include "engine/scene/Describe.h"
#include "game/character/Sounds.h"

namespace game {

COMPONENT(FootEffects) { field("sound", &FootEffects::sound); }

void FootEffects::OnAnimationEvent(const AnimationEvent& event) {
    constexpr float LeastWeight = 0.5f;  // of several walks in a blend, the strongest one is heard
    if (canPlaceFootstep && event.Name == "OnFootstep" && event.Weight >= LeastWeight) PlayAt(sound, Owner().Position());
}

}  // namespace game
