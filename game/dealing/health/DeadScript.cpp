#include "game/dealing/health/DeadScript.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "game/character/CharacterShooting.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/match/MPPlayer.h"

namespace game {

COMPONENT(DeadScript) {}

void DeadScript::OnCreate() {
    if (MPHealth* health = Owner().Get<MPHealth>()) {
        health->OnDeathEvent.Add(this, [this](const Vec3& place, const Vec3&, SceneObject* attacker) {
            constexpr float Chin = 1.45f;  // m above the ground
            OnDeath(attacker, place.y > Owner().Position().y + Chin);
        });
    }
}

// On every peer; the count that is shown is the attacker's own.
void DeadScript::OnDeath(SceneObject* attacker, bool isHeadshot) {
    PlayerController* victim = Owner().Get<PlayerController>();
    if (victim) ++victim->playerDeaths;
    if (!attacker) return Log::Detail("Died with no attacker");
    Log::Detail("Kill credited to {}", attacker->Name());
    PlayerController* player = attacker->Get<PlayerController>();
    if (!player || attacker == &Owner()) return;
    ++player->playerKills;
    player->playerHeadshots += isHeadshot;
    if (!victim) return;
    ++player->rivalsShot;
    if (RoomClient::IsMasterClient()) TellAll(*attacker);
}

void DeadScript::TellAll(const SceneObject& attacker) const {
    const MPPlayer *killer = MPPlayer::Get(&attacker), *killed = MPPlayer::Get(&Owner());
    if (!killer || !killed) return;
    const auto* shooting = attacker.Get<CharacterShooting>();
    const CharacterWeapon* weapon = shooting ? shooting->Held() : nullptr;
    EventBus::Raise("ReportMPKill", MPPlayer::GetName(killer->ID), weapon ? weapon->model : "FUBAR",
                    MPPlayer::GetName(killed->ID));
}

}  // namespace game
