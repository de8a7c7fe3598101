#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace engine {
class AudioClip;
class AudioSource;
}  // namespace engine

namespace game {

class Aim;
class InputHandler;
class PlayerInventory;
class Situation;
class TpManagerNew;

// Has the second rig's player aim and fire. His shots are seen and heard on his own screen, and harm nobody.
class Shooting final : public NetworkComponent {
public:
    SyncVar<int32_t> aimValue;                   // as he said last. His copies go by the TpManagerNew's
    bool isDebugger = false;                     // he aims all the time
    std::vector<Ref<AudioClip>> shootingSounds;  // the first is that of a shot
    float shotCooldown = 0.1f;                   // s between two shots

    void Initialize();  // for the local player
    void AimingLogic();
    void HandleShooting();

    void CmdSetAimValue(int32_t value);
    void RpcSetValue(int32_t value);

private:
    void Shoot();

    Ref<InputHandler> input_;
    Ref<Aim> aim_;
    Ref<Situation> situation_;
    Ref<PlayerInventory> playerInventory_;
    Ref<AudioSource> audioSource_;
    double lastShotTime_ = -1000;
};

}  // namespace game
