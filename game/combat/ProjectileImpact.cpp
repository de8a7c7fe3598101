#include "engine/audio/AudioEvent.h"
#include "engine/audio/AudioSource.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Tween.h"
#include "game/Game.h"

namespace game {

// What a shot leaves where it hits: one of its sounds, and whatever its object shows. It is gone after 10 s.
class ProjectileImpact final : public Component {
public:
    Ref<AudioSource> audioSource;
    std::vector<Ref<AudioClip>> impactSounds;
    bool detachFromParent = false;

    void OnCreate() override {
        constexpr float SecondsOfLife = 10;
        if (detachFromParent) Owner().SetParent(nullptr);
        if (audioSource && !impactSounds.empty())
            audioSource->PlayOneShot(impactSounds[AudioPlayer::Current().Choose(impactSounds.size())].Get());
        CallLater(*this, SecondsOfLife, [this] { Destroy(&Owner()); });
    }
};
COMPONENT(ProjectileImpact) {
    field("audioSource", &ProjectileImpact::audioSource);
    field("impactSounds", &ProjectileImpact::impactSounds).Help("One of them is heard");
    field("detachFromParent", &ProjectileImpact::detachFromParent);
}

}  // namespace game
