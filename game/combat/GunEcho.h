#pragma once

#include "engine/audio/AudioSource.h"
#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace game {

// A burst that the houses throw back after a while. Whoever has fired it doesn't hear it.
class GunEcho final : public NetworkComponent {
public:
    Ref<AudioSource> audioSource;
    Ref<AudioClip> longEcho, shortEcho;

    void StartEcho(int32_t shotBullets, const std::string& shooterUsername);
};

}  // namespace game
