#pragma once

#include "game/character/CharacterAbility.h"
#include "game/character/Damage.h"

#include <optional>
#include <vector>

namespace game {

class InputHandler;
class ThirdPersonController;

// A character of a room, with the figure of game/rig. Where it is owned, it becomes the local character: it gets the input and
// the camera, every CharacterMonitor is attached to it, its abilities run, and it rides on moving platforms. Elsewhere it is a
// copy that others move.
//
// On its object it raises "OnCharacterLand" (height of the fall) and "OnCharacterImmediateTransformChange" (whether to snap the
// animator), and hears "OnEnableGameplayInput" (bool): without that input it stands, but can look about.
class CharacterLocomotion final : public Component, public ForceReceiver {
public:
    bool enableCursorWithEscape = true;  // Escape frees the mouse while no window is open, and a click takes it back

    static CharacterLocomotion* Local();  // null without one

    bool IsLocal() const { return isLocal_; }
    bool IsAlive() const;  // also without a health
    bool IsGrounded() const;
    void SetGrounded(bool isGrounded);
    Vec3 Velocity() const;  // of a local character, seen from its platform
    float Radius() const;
    float Height() const;
    uint32_t SolidObjectLayers() const;  // on which it stands and that are in its way
    bool IsOwnCollider(const Collider& collider) const;
    void SetCollisionLayer(int layer);

    // What carries it. An overriding one stays until null is set; otherwise it is found anew in each frame.
    SceneObject* MovingPlatform() const { return platform_.Get(); }
    void SetMovingPlatform(SceneObject* platform, bool overrides = false);

    // At once, without riding or falling there.
    void SetPositionAndRotation(const Vec3& position, const Quat& rotation, bool snapAnimator = true);
    void AddForce(const Vec3& force, int frames) override;

    // Abilities and effects are components of its object.
    bool StartAbility(CharacterAbility& ability);  // false when it can't start now; one that runs goes on
    bool StopAbility(CharacterAbility& ability, bool isForced = false);
    CharacterEffect* FindEffect(std::string_view typeName, int index = -1) const;  // the first one for an index below 0
    void StartEffect(CharacterEffect& effect);

    void OnCreate() override;
    void OnDisable() override;
    void OnFrame() override;
    void OnLateFrame() override;
    void OnTriggerEnter(Collider& other) override;
    void OnTriggerExit(Collider& other) override;

private:
    struct Push {
        Vec3 Velocity;
        int FramesLeft;
    };
    void BecomeLocal();
    void StopBeingLocal();
    void Steer();
    void Ride();
    void FindPlatform();
    void NoteFall();

    Ref<ThirdPersonController> controller_;
    Ref<InputHandler> input_;
    bool isLocal_ = false, hasGameplayInput_ = true;
    Ref<SceneObject> platform_;
    bool platformOverrides_ = false;
    Vec3 placeOnPlatform_{0, 0, 0};
    Quat platformRotation_ = Identity;
    std::optional<float> highest_;  // since it left the ground
    std::vector<Push> pushes_;
};

}  // namespace game
