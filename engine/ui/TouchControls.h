#pragma once

#include "engine/ui/Blocks.h"

// What a game is played with on a touch screen.
namespace engine::ui {

struct JoystickFeel {
    enum class Axis : uint8_t { Both, Horizontal, Vertical };

    float handleRange = 1;  // how far the handle travels; 1 is to the rim
    float deadZone = 0;     // tilts up to this one count as none
    Axis axisOptions = Axis::Both;
    bool snapX = false, snapY = false;  // only -1, 0 and 1 come out; a tilt of less than 22.5° towards an axis counts as none
};

// A stick that one finger, or the mouse, tilts. It springs back when it is let go.
class FixedJoystick final : public Widget, public PressListener, public DragListener, public JoystickFeel {
public:
    Ref<Rect> background, handle;

    Vec2 Direction() const;  // right and up, at most 1 long unless it snaps

    void Present() override;
    void OnDisable() override { LetGo(); }
    void OnPointerDown(const Pointer& pointer) override;
    void OnPointerUp(const Pointer& pointer) override;
    bool HasDragThreshold() const override { return false; }
    void OnDrag(const Pointer& pointer) override;

private:
    void LetGo();
    float Snapped(float value, float along) const;

    std::optional<int> pointer_;  // that holds it
    Vec2 input_{0, 0};
};

// Does something as long as it is held.
class HoldButton final : public Button {
public:
    bool IsHeld() const { return isHeld_; }

    void OnDisable() override;
    void OnPointerDown(const Pointer& pointer) override { isHeld_ = Heeds(pointer); }
    void OnPointerUp(const Pointer& pointer) override;

private:
    bool isHeld_ = false;
};

FixedJoystick& AddJoystick(const Box& parent, std::string icon, std::string name);
HoldButton& AddHoldButton(const Box& parent, std::string text);  // a round one

}  // namespace engine::ui
