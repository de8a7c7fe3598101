#pragma once

#include "engine/animation/Animator.h"
#include "game/Game.h"

namespace engine {
class AudioEvent;
}

namespace game {

// Lets the steps of the animation be heard.
class FootEffects final : public Component, public AnimationListener {
public:
    Ref<AudioEvent> sound;
    bool canPlaceFootstep = true;  // a copy clears it while it stands

    void OnAnimationEvent(const AnimationEvent& event) override;
};

}  // namespace game
