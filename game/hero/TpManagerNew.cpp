#include "game/hero/TpManagerNew.h"

#include "engine/net/Networked.h"
#include "game/combat/Health.h"
#include "game/rig/Aim.h"

namespace game {

COMPONENT(TpManagerNew) {}
NETWORKED(TpManagerNew, "TpManagerNew") { net.Variable(&TpManagerNew::aimValue); }

void TpManagerNew::Initialize() {
    StickCameraToPlayer();
    if (Health* health = Owner().Get<Health>()) health->OnRespawned.Add(this, [this] { StickCameraToPlayer(); });
}

void TpManagerNew::OnStartServer() {
    if (Health* health = Owner().Get<Health>()) health->OnDied.Add(this, [this] { aimValue = 0; });
}

void TpManagerNew::OnFrame() {
    Aim* aim = Owner().Get<Aim>();
    if (aim && isClient() && !isLocalPlayer()) aim->SetAiming(aimValue == 1);
}

}  // namespace game
