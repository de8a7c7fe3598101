#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/rig/PlayerCameras.h"

namespace game {

// Tells all others that the second rig's player aims, has his copies show it, and says whom the camera follows. Shooting
// decides when he aims.
class TpManagerNew final : public NetworkComponent, public PlayerCameras {
public:
    SyncVar<int32_t> aimValue;  // 1 while he aims

    void Initialize();  // for the local player

    void OnStartServer() override;
    void OnFrame() override;

private:
    const SceneObject& Player() const override { return Owner(); }
};

}  // namespace game
