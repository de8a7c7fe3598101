#include "game/dealing/health/DeadScript.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "game/character/MPHealth.h"
#include "game/dealing/corner/PlayerController.h"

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
    if (victim) ++player->rivalsShot;
    player->playerHeadshots += isHeadshot;
}

}  // namespace game
