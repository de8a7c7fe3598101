/*
 * Plays the echo of a burst some seconds after it, unless the local player is the one who fired.
 */
#include "game/combat/GunEcho.h"

#include "engine/net/Networked.h"
#include "engine/scene/Tween.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(GunEcho) {
    field("audioSource", &GunEcho::audioSource);
    field("longEcho", &GunEcho::longEcho).Help("Of more than 25 shots");
    field("shortEcho", &GunEcho::shortEcho);
}
NETWORKED(GunEcho, "GunEcho") {}

void GunEcho::StartEcho(int32_t shotBullets, const std::string& shooterUsername) {
    constexpr int32_t ShortBurst = 25;
    constexpr float SecondsUntilHeard = 2.5f;
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    if (!audioSource || (player && player->username == shooterUsername)) return;
    // 25 shots still give the short echo, 26 the long one. The clip is chosen now and kept for the
    // delayed call.
    const Ref<AudioClip> echo = shotBullets > ShortBurst ? longEcho : shortEcho;
    CallLater(*this, SecondsUntilHeard, [this, echo] { audioSource->PlayOneShot(echo.Get()); });
}

}  // namespace game
