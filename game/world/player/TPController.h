#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace engine {
class OrbitCamera;
class WalkingCapsule;
}  // namespace engine

// The simple way to walk and look around. The full one is the ThirdPersonController.
namespace game {

// Turns the OrbitCamera beside it with the mouse.
class TPCameraController final : public Component {
public:
    float mouseSensitivity = 1;  // as fast as all views turn

    static void ResetAxis();

    void OnCreate() override;
    void OnFrame() override;
};

// W, A, S and D move the local player as the camera sees it. It neither runs, jumps nor falls.
class TPCharacterController final : public NetworkComponent {
public:
    Ref<SceneObject> lookAt;

    void OnStart() override;
    void OnFrame() override;

private:
    void Init();

    Ref<WalkingCapsule> capsule_;
    Ref<SceneObject> camera_;
};

}  // namespace game
