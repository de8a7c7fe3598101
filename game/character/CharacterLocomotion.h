#pragma once

#include "engine/scene/SceneObject.h"
#include "game/character/Damage.h"
#include "game/screens/Attention.h"

#include <optional>
#include <vector>

namespace engine {
class VirtualCamera;
class WalkingCapsule;
}  // namespace engine

namespace game {

class CharacterAbility;
class CharacterEffect;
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
    bool IsAlive() const;                                           // also without a health
    bool CanAct() const { return hasGameplayInput_ && IsAlive(); }  // and not only look about
    bool IsGrounded() const;
    Vec3 Velocity() const;  // of a local character, seen from its platform
    float Radius() const;
    float Height() const;
    uint32_t SolidObjectLayers() const;  // on which it stands and that are in its way
    void SetCollisionLayer(int layer);
    VirtualCamera* Camera() const { return camera_.Get(); }  // of a local character

    // What carries it. A local character finds it anew whenever it lands, unless it was told; null ends that.
    SceneObject* MovingPlatform() const { return platform_.Get(); }
    void SetMovingPlatform(SceneObject* platform);

    // At once, without riding or falling there.
    void SetPositionAndRotation(const Vec3& position, const Quat& rotation, bool snapAnimator = true);
    void AddForce(const Vec3& force, int frames) override;  // on a copy, its owner's peer does that

    // Abilities and effects are components of its object.
    bool StartAbility(CharacterAbility& ability);  // false when it can't start now; one that runs goes on
    bool StopAbility(CharacterAbility& ability, bool isForced = false);
    CharacterEffect* FindEffect(std::string_view typeName, int index = -1) const;  // the first one for an index below 0
    void StartEffect(CharacterEffect& effect);

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;
    void OnLateFrame() override;
    void OnDestroy() override;
    void OnTriggerEnter(Collider& other) override;
    void OnTriggerExit(Collider& other) override;

private:
    struct Push {
        Vec3 Velocity{0, 0, 0};  // that it gets in each frame
        int FramesLeft = 0;
    };
    bool MayBeLocal() const;
    void SetLocal(bool isLocal);
    void TakeCamera();
    void StartOwnAbilities();
    void StopAbilitiesOfTheLiving();
    void RunAbilities();
    void RunEffects(float seconds);
    void Steer();
    void TakePushes();
    void Ride();
    void StandOnPlatform();
    void FindPlatform();
    void NoteFall();
    void ShareCursor();

    Ref<ThirdPersonController> controller_;
    Ref<InputHandler> input_;
    Ref<WalkingCapsule> capsule_;
    Ref<VirtualCamera> camera_;
    Attention cursor_;  // while the mouse is free
    bool isLocal_ = false, hasGameplayInput_ = true;

    Ref<SceneObject> platform_;
    bool isPlatformGiven_ = false;
    Vec3 place_{0, 0, 0}, placeOnPlatform_{0, 0, 0};  // the same place, when it last stood there
    float platformHeading_ = 0;
    std::optional<float> highest_;  // since it left the ground
    std::vector<Push> pushes_;
    std::vector<Ref<CharacterAbility>> abilities_;  // that are active
    std::vector<Ref<CharacterEffect>> effects_;
};

}  // namespace game
