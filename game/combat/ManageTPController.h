#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace engine {
class VirtualCamera;
}

namespace game {

class Aim;

// Decides whether a player aims, tells all others, and says whom the camera follows. The pose is the Aim's beside it. The local
// player aims at once; the server hears of it.
class ManageTPController final : public NetworkComponent {
public:
    SyncVar<int32_t> aimValue;          // 1 while it aims
    Ref<VirtualCamera> carTheftCamera;  // on while the player pulls somebody out of a car

    void StickCameraToPlayer();
    void StickCameraToVehicle(SceneObject& followTransform);
    static VirtualCamera* GetVehicleCamera();
    static VirtualCamera* GetPlayerCamera();

    void CmdSetAimValue(int32_t value);

    void OnStartServer() override;
    void OnStartLocalPlayer() override;
    void OnFrame() override;

private:
    bool WantsToAim() const;
};

}  // namespace game
