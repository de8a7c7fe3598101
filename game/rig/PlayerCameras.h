#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine {
class VirtualCamera;
}

namespace game {

// Has the scene's cameras show the local player on foot, or the vehicle that he is in. Components that manage a player's
// cameras derive from it.
class PlayerCameras {
public:
    virtual ~PlayerCameras() = default;

    void StickCameraToPlayer();
    void StickCameraToVehicle(SceneObject& followTransform);
    void LookRoundFromVehicle(bool comesBack);  // by the player's hand, in each frame
    static VirtualCamera* GetVehicleCamera();
    static VirtualCamera* GetPlayerCamera();

private:
    virtual const SceneObject& Player() const = 0;
};

}  // namespace game
