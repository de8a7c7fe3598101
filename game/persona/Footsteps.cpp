#include "engine/animation/Animator.h"
#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/scene/Describe.h"
#include "game/Game.h"

namespace game {

// Lets the steps of a player be heard, and how he lands. Only who is animated has steps, so a dedicated server has none.
class Footsteps final : public Component, public AnimationListener {
public:
    Ref<AudioSource> source;
    Ref<AudioClip> LandingAudioClip;
    std::vector<Ref<AudioClip>> FootstepAudioClips;
    float FootstepAudioVolume = 0.5f;

    void OnAnimationEvent(const AnimationEvent& event) override {
        constexpr float LeastWeight = 0.5f;  // of several walks in a blend, the strongest one is heard
        if (event.Weight <= LeastWeight || !source) return;
        if (event.Name == "OnLand") source->PlayOneShot(LandingAudioClip.Get(), FootstepAudioVolume);
        if (event.Name == "OnFootstep" && !FootstepAudioClips.empty()) {
            source->PlayOneShot(FootstepAudioClips[AudioPlayer::Current().Choose(FootstepAudioClips.size())].Get(),
                                FootstepAudioVolume);
        }
    }
};
COMPONENT(Footsteps) {
    field("source", &Footsteps::source);
    field("LandingAudioClip", &Footsteps::LandingAudioClip);
    field("FootstepAudioClips", &Footsteps::FootstepAudioClips).Help("One of them is heard");
    field("FootstepAudioVolume", &Footsteps::FootstepAudioVolume).Range(0, 1);
}

}  // namespace game
