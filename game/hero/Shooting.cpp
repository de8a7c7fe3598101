#include "game/hero/Shooting.h"

#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/net/Networked.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Stage.h"
#include "game/hero/PlayerInventory.h"
#include "game/hero/TpManagerNew.h"
#include "game/rig/Aim.h"
#include "game/rig/InputHandler.h"
#include "game/rig/WeaponManager.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(Shooting) {
    field("isDebugger", &Shooting::isDebugger).Help("It aims all the time");
    field("shootingSounds", &Shooting::shootingSounds).Help("The first is that of a shot");
    field("shotCooldown", &Shooting::shotCooldown).Range(0, 60).Unit("s");
}
NETWORKED(Shooting, "Shooting") {
    net.Variable(&Shooting::aimValue);
    net.Command<&Shooting::CmdSetAimValue>();
    net.Call<&Shooting::RpcSetValue>();
}

void Shooting::Initialize() {
    input_ = Owner().Get<InputHandler>();
    aim_ = Owner().Get<Aim>();
    situation_ = Owner().Get<Situation>();
    playerInventory_ = Owner().Get<PlayerInventory>();
    audioSource_ = Owner().Get<AudioSource>();
}

void Shooting::AimingLogic() {
    aim_->SetAiming((input_->aimInput || isDebugger) && situation_->LeavesRoomToAim());
    const bool isAiming = aim_->IsAiming();
    if (std::exchange(situation_->isAiming, isAiming) != isAiming) Send<&Shooting::CmdSetAimValue>(isAiming);
}

void Shooting::CmdSetAimValue(int32_t value) {
    aimValue = Ref(Owner().Get<TpManagerNew>())->aimValue = value != 0;
    Send<&Shooting::RpcSetValue>(aimValue);
}

void Shooting::RpcSetValue(int32_t value) { Ref(Owner().Get<TpManagerNew>())->aimValue = value; }

void Shooting::HandleShooting() {
    const double now = GetStage().Time.Now().Elapsed;
    if (!aim_->IsAiming() || !input_->aimInput || !input_->shootInput || playerInventory_->bulletCount < 1) return;
    if (now < lastShotTime_ + shotCooldown) return;
    lastShotTime_ = now;
    Shoot();
}

void Shooting::Shoot() {
    constexpr float Reach = 100;  // metres
    aim_->ShowShot();
    if (audioSource_ && !shootingSounds.empty()) audioSource_->PlayOneShot(shootingSounds.front().Get());
    const SceneObject& muzzle = aim_->Weapon()->Muzzle();
    const std::optional<Hit> hit = CastRay(muzzle.Position(), muzzle.Forward(), Reach, Aim::WhatShotsMeet(Owner()));
    if (hit) {
        const Vec3& at = hit->Point;
        Log::Detail("Hit {} at position ({:.2f}, {:.2f}, {:.2f})", hit->Object->Name(), at.x, at.y, at.z);
    }
}

}  // namespace game
