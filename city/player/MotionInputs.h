#pragma once

#include "city/player/InputServices.h"
#include "city/player/ScreenControls.h"
#include "engine/render/SceneCamera.h"

#include <array>
#include <vector>

// The input services by device. None keeps anything: each answer is what the device says at that moment.
namespace city {

// The direction as the camera's picture shows it: forward is up on the screen.
Vec3 TurnedWithCamera(const SceneCamera& camera, const Vec3& direction);
// What the pressed mouse points at: the person or the car under it, else the ground.
struct PointedAt {
    Vec3 Place{0, 0, 0};  // on the ground; zero: nothing, or the interface
    Vec3 Velocity{0, 0, 0};
};
PointedAt FindUnderMouse(const SceneCamera& camera);

// The pad's right trigger shoots where the camera looks, and the crosshair catches who is near that way. In a car the trigger
// is a pedal, and the button above it shoots.
bool ShootsByPad();

class EmptyInput final : public IMotionInput {
public:
    Vec3 MovementInput() const override { return Zero; }
    Vec3 FireInput() const override { return Zero; }
};
class EmptyCarInput final : public ICarMotionInput {
public:
    Vec2 GetMovementInput(const Vec3&) const override { return Vec2(0); }
    Vec3 FireInput() const override { return Zero; }
    bool Brake() const override { return false; }
};
class EmptyInputManager final : public IKeyboardInputManager {
public:
    void AddListener(IKeyListener&, Key, KeyEventType) override {}
    void RemoveListener(IKeyListener&, Key, KeyEventType) override {}
};

// --- on foot ---

// The left joystick on the screen walks, the right one aims.
class MobileMotionInput final : public IMotionInput {
public:
    explicit MobileMotionInput(InputManager& inputManager) : inputManager_(inputManager) {}
    Vec3 MovementInput() const override;
    Vec3 FireInput() const override;

private:
    Ref<InputManager> inputManager_;
};
// ... and it walks as the camera sees it.
class TopDownMobileMotionInput final : public IMotionInput {
public:
    TopDownMobileMotionInput(InputManager& inputManager, SceneCamera& mainCamera)
        : inputManager_(inputManager), mainCamera_(mainCamera) {}
    Vec3 MovementInput() const override;
    Vec3 FireInput() const override;

private:
    Ref<InputManager> inputManager_;
    Ref<SceneCamera> mainCamera_;
};

// Keys walk, and the pressed mouse aims.
class PcMotionInput : public IMotionInput {
public:
    explicit PcMotionInput(SceneCamera& mainCamera) : mainCamera_(mainCamera) {}
    Vec3 MovementInput() const override;
    Vec3 FireInput() const override;

protected:
    Ref<SceneCamera> mainCamera_;
};
class TopDownPCMotionInput final : public PcMotionInput {
public:
    using PcMotionInput::PcMotionInput;
    Vec3 MovementInput() const override;
};

// --- in a car ---

// x steers and y is the throttle. The car turns towards where the stick points, and backs up when that is behind it.
Vec2 DriveTowards(const Vec3& stick, const Vec3& forward);

// The stick is the wheel and the throttle.
class MobileCarMotionInput final : public ICarMotionInput {
public:
    explicit MobileCarMotionInput(InputManager& inputManager) : inputManager_(inputManager) {}
    Vec2 GetMovementInput(const Vec3& forward) const override;
    Vec3 FireInput() const override;
    bool Brake() const override;

private:
    Ref<InputManager> inputManager_;
};
// The stick says where to drive, as the camera sees it.
class TopDownMobileCarMotionInput final : public ICarMotionInput {
public:
    TopDownMobileCarMotionInput(InputManager& inputManager, SceneCamera& mainCamera)
        : inputManager_(inputManager), mainCamera_(mainCamera) {}
    Vec2 GetMovementInput(const Vec3& forward) const override;
    Vec3 FireInput() const override;
    bool Brake() const override;

private:
    Ref<InputManager> inputManager_;
    Ref<SceneCamera> mainCamera_;
};
// The same along the axes of the world.
class TopDownOrbitalMobileCarMotionInput final : public ICarMotionInput {
public:
    explicit TopDownOrbitalMobileCarMotionInput(InputManager& inputManager) : inputManager_(inputManager) {}
    Vec2 GetMovementInput(const Vec3& forward) const override;
    Vec3 FireInput() const override;
    bool Brake() const override;

private:
    Ref<InputManager> inputManager_;
};

class PcCarMotionInputBase : public ICarMotionInput {
public:
    Vec2 GetMovementInput(const Vec3& forward) const override;
    bool Brake() const override;  // Space, or the pad's lower button
};
class TopDownPCCarMotionInput final : public PcCarMotionInputBase {
public:
    explicit TopDownPCCarMotionInput(SceneCamera& mainCamera) : mainCamera_(mainCamera) {}
    Vec3 FireInput() const override;

private:
    Ref<SceneCamera> mainCamera_;
};

// --- single keys ---

// Asks in each frame only for the keys that somebody listens to. In one frame it reports a key as down before it reports it
// as held.
class KeyboardInputManager : public Component, public IKeyboardInputManager {
public:
    void Construct(IInputSettings& inputSettings);
    void AddListener(IKeyListener& listener, Key key, KeyEventType keyEventType) override;
    void RemoveListener(IKeyListener& listener, Key key, KeyEventType keyEventType) override;
    void OnFrame() override;

private:
    struct Entry {
        engine::Key Key;
        IKeyListener* Listener;
    };
    std::array<std::vector<Entry>, 3> listeners_;  // by event
};

}  // namespace city
