#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"
#include "game/rig/ElbowRoom.h"

namespace engine {
class Animator;
class VirtualCamera;
class WalkingCapsule;
}  // namespace engine

namespace game {

class InputHandler;

// Walks, runs and jumps by the InputHandler beside it, tells the animator, and turns what the camera follows. It does nothing
// by itself: whoever drives the local player calls `TPStart` once, and the two ticks in every frame.
class ThirdPersonController final : public Component {
public:
    bool shouldRotateToCameraFaceInputDirection = false;  // it turns with the camera also while it stands
    float MoveSpeed = 2, SprintSpeed = 5.335f;
    float RotationSmoothTime = 0.12f;
    float SpeedChangeRate = 10;
    float Sensitivity = 1;
    float JumpHeight = 1.2f, Gravity = -15;
    float JumpTimeout = 0.5f;   // on the ground, before the next jump
    float FallTimeout = 0.15f;  // in the air, before it looks like falling
    bool Grounded = true;
    float GroundedOffset = -0.14f, GroundedRadius = 0.28f;  // of the ball that feels for the ground; the offset is downwards
    uint32_t GroundLayers = 1;
    Ref<SceneObject> CameraTarget;
    float TopClamp = 70, BottomClamp = -30;  // of the camera's pitch
    float CameraAngleOverride = 0;           // is added to it
    bool LockCameraPosition = false;

    void TPStart();
    void TPStop() { input_ = nullptr; }
    bool IsSteered() const { return static_cast<bool>(input_); }  // here, since `TPStart`
    // Gives it the scene's "PlayerFollowCamera". Null without one.
    VirtualCamera* TakeCamera() const;
    // The camera comes at once, and looks the way that the figure does, or by `yaw` degrees. For one that was put elsewhere.
    void LookAhead();
    void LookAlong(float yaw);
    void TickUpdate();
    void TickLateUpdate();  // CameraRotation, unless the camera is blocked
    void CameraRotation();
    Vec2 HandTurn() const;  // of a view, in this frame: degrees to the right and down

    void BlockPlayer(bool blockMovement, bool blockCamera);  // a blocked player does not fall either
    bool IsCameraBlocked() const { return blockCamera_; }
    // Throws it some way, and up. On the ground that fades within a second.
    void Shove(const Vec3& velocity);
    void AddShove(const Vec3& velocity) { Shove(shove_ + velocity); }  // to what it has
    void SetSensitivity(float value) { Sensitivity = value; }
    void SetRotateOnMove(bool value) { rotateOnMove_ = value; }
    // Right now, and of a copy too. What lies on one of the layers `except` is no ground.
    bool TouchesGround(uint32_t except = 0) const;
    static float ClampAngle(float angle, float min, float max);

    void OnContactEnter(const Contact& contact) override;
    void OnDisable() override { shove_ = Zero; }  // whoever gets up again isn't thrown once more

private:
    void JumpAndGravity(float seconds);
    void GroundedCheck();
    void Move(float seconds);
    void FeelSlope(float seconds);
    float WayOnStairs() const;
    void LookDownStairs();
    float SpeedLeft() const;
    void Accelerate(float targetSpeed, float inputMagnitude, float seconds);
    void TurnBody(float seconds);
    void PassThrough(Collider& other);

    ElbowRoom elbowRoom_;
    Ref<Animator> animator_;
    Ref<WalkingCapsule> capsule_;
    Ref<InputHandler> input_;
    Ref<SceneObject> mainCamera_;
    float cameraTargetYaw_ = 0, cameraTargetPitch_ = 0;
    float pitchOnStairs_ = 0;  // degrees downwards that are added to it
    Vec3 shove_{0, 0, 0};      // m/s along the ground
    Vec3 steps_{0, 0, 0};      // those that it takes as it is pushed, in m/s and seen from itself
    Vec3 ownWay_{0, 0, 0};     // m/s that it last wanted to go by itself, past others
    float slope_ = 0;          // on which it walks: rise by run
    float headway_ = 1;        // the share of its way that it got on
    float speed_ = 0, animationBlend_ = 0, verticalVelocity_ = 0;
    float targetRotation_ = 0, rotationVelocity_ = 0;
    float jumpTimeoutDelta_ = 0, fallTimeoutDelta_ = 0;
    bool rotateOnMove_ = true, blockMovement_ = false, blockCamera_ = false;
};

}  // namespace game
