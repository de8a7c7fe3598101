#include "game/rig/PlayerCameras.h"

#include "engine/camera/VirtualCamera.h"
#include "engine/scene/Stage.h"
#include "game/rig/CameraFollow.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

namespace {

VirtualCamera* CameraNamed(std::string_view name) {
    const SceneObject* object = Stage::Current().Find(name);
    return object ? object->Get<VirtualCamera>() : nullptr;
}

}  // namespace

VirtualCamera* PlayerCameras::GetVehicleCamera() { return CameraNamed("Camera_Vehicle"); }
VirtualCamera* PlayerCameras::GetPlayerCamera() { return CameraNamed("PlayerFollowCamera"); }

void PlayerCameras::StickCameraToPlayer() {
    if (VirtualCamera* vehicles = GetVehicleCamera()) vehicles->SetEnabled(false);
    if (ThirdPersonController* controller = Player().Get<ThirdPersonController>()) controller->LookAhead();
}

void PlayerCameras::StickCameraToVehicle(SceneObject& followTransform) {
    VirtualCamera* vehicles = GetVehicleCamera();
    if (!vehicles) return;
    vehicles->follow = vehicles->lookAt = followTransform;
    vehicles->SetEnabled(true);
    if (VirtualCamera* own = GetPlayerCamera()) own->SetEnabled(false);
}

void PlayerCameras::LookRoundFromVehicle(bool comesBack) {
    const ThirdPersonController* controller = Player().Get<ThirdPersonController>();
    auto* camera = dynamic_cast<CameraFollow*>(GetVehicleCamera());
    if (!camera || !controller) return;
    camera->TurnByHand(controller->HandTurn() * Vec2(1, -1));
    if (!comesBack) camera->StayAside();
}

}  // namespace game
