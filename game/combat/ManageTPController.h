#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/rig/PlayerCameras.h"

namespace game {

// Decides whether a player aims, tells all others, and says whom the camera follows. The pose is the Aim's beside it. The local
// player aims at once; the server hears of it.
class ManageTPController final : public NetworkComponent, public PlayerCameras {
public:
    SyncVar<int32_t> aimValue;          // 1 while it aims
    Ref<VirtualCamera> carTheftCamera;  // on while the player pulls somebody out of a car
    Ref<VirtualCamera> fallCamera;      // on while he tumbles over the street, where his body goes its own way

    void CmdSetAimValue(int32_t value);

    void OnStartServer() override;
    void OnStartLocalPlayer() override;
    void OnFrame() override;

private:
    const SceneObject& Player() const override { return Owner(); }
    bool WantsToAim() const;
    SceneObject& FigureSeen() const;

    bool heldAim_ = false;
};

}  // namespace game
