/*
 * Walks the local player as the camera sees it and turns that camera with the mouse. The camera is
 * put into a per-peer reference when it is created, so ResetAxis can reach it without an object at
 * hand. Once the local player's controller starts, it gives the camera its targets, and the camera
 * turns only while it has a lookAt.
 */
#include "game/world/player/TPController.h"

#include "engine/camera/VirtualCamera.h"
#include "engine/input/Input.h"
#include "engine/input/Look.h"
#include "engine/net/Network.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "game/screens/Attention.h"

namespace game {

COMPONENT(TPCameraController) {
    field("mouseSensitivity", &TPCameraController::mouseSensitivity).Range(0, 100).Help("1 is as fast as all views turn");
}

COMPONENT(TPCharacterController) { field("lookAt", &TPCharacterController::lookAt).Help("For the camera: the head"); }

namespace {

PerPeer<Ref<OrbitCamera>> orbit;

}  // namespace

void TPCameraController::ResetAxis() {
    if (!*orbit) return;
    (*orbit)->verticalAxis = 0.5f;
    (*orbit)->horizontalAxis = 0;
}

void TPCameraController::OnCreate() { *orbit = Owner().Get<OrbitCamera>(); }

void TPCameraController::OnFrame() {
    const Input& input = Input::Current();
    OrbitCamera* camera = orbit->Get();
    if (!NetworkClient::LocalPlayer() || !camera || !camera->lookAt || !Attention::MouseTurnsView()) return;
    const Vec2 turn = LookTurn(input, GetStage().Time.Now().Delta) * mouseSensitivity;
    // The vertical axis runs the other way and a hundred times finer: a turn.y of 10 lowers it by
    // 0.1, while a turn.x of 10 adds 10.
    camera->verticalAxis += turn.y / -100;
    camera->horizontalAxis += turn.x;
}

void TPCharacterController::Init() {
    capsule_ = Owner().Get<WalkingCapsule>();
    capsule_->LetPass(Layers::MaskOf("Player"));  // copies of others are shown late
    // Without a main camera this stays empty, and OnFrame then takes a yaw of 0, so the keys
    // follow the world's axes.
    if (const SceneCamera* camera = SceneCamera::Main(GetStage())) camera_ = camera->Owner();
    if (OrbitCamera* camera = GetStage().FindFirst<OrbitCamera>()) {
        camera->follow = Owner();
        camera->lookAt = lookAt;
        camera->SetEnabled(true);
        camera->Cut();
    }
}

void TPCharacterController::OnStart() {
    if (isLocalPlayer()) return Init();
    SetEnabled(false);  // it is there until the frame ends
    Destroy(this);
}

void TPCharacterController::OnFrame() {
    constexpr float Speed = 6;
    const Input& input = Input::Current();
    const Vec2 way(input.Axis(Key::A, Key::D), input.Axis(Key::S, Key::W));
    if (way == Vec2(0, 0)) return;
    const float cameraYaw = camera_ ? camera_->EulerAngles().y : 0;
    // With x first, atan2 measures from straight ahead: W gives 0 degrees, D 90, W and D together
    // 45, S 180. The camera's yaw is added to that.
    Owner().SetRotation(AngleAxis(std::atan2(way.x, way.y) * RadiansToDegrees + cameraYaw, Up));
    capsule_->Move(Owner().Forward() * (Speed * GetStage().Time.Now().Delta));
}

}  // namespace game
