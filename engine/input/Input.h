#pragma once

#include "engine/base/Maths.h"

#include <cstdint>
#include <set>
#include <string_view>

namespace engine {

// Keys are named by what stands on them: Letter('W'), Key::Escape.
enum class Key : int32_t {
    Escape = 27,
    Space = 32,
    Tab = 9,
    Enter = 13,
    Left = 256,
    Right,
    Up,
    Down,
    Shift,
    Control,
    F1,
    F12 = F1 + 11
};
constexpr Key Letter(char letter) { return static_cast<Key>(letter); }  // 'A' to 'Z', '0' to '9'

enum class MouseButton : uint8_t { Left, Middle, Right };

// What a person does with keyboard and mouse, frame by frame. A window reports it; a test does so by hand:
//
//   input.BeginFrame();
//   input.Press(Letter('W'));
class Input {
public:
    static Input& Current();  // that of the current peer

    void BeginFrame();  // forgets what was said about the last one; what is held stays held

    void Press(Key key);
    void Release(Key key);
    void Press(MouseButton button) { buttons_.insert(button); }
    void Release(MouseButton button) { buttons_.erase(button); }
    void MoveMouse(Vec2 pixels) { moved_ += pixels; }
    void TurnWheel(float notches) { wheel_ += notches; }
    void ReleaseAll();  // the window lost the keyboard

    bool IsHeld(Key key) const { return held_.contains(key); }
    bool IsHeld(MouseButton button) const { return buttons_.contains(button); }
    bool WasPressed(Key key) const { return pressed_.contains(key); }  // in this frame
    float Axis(Key less, Key more) const { return static_cast<float>(IsHeld(more) - IsHeld(less)); }
    Vec2 MouseMotion() const { return moved_; }  // pixels right and down
    float Wheel() const { return wheel_; }       // notches, away from the person

private:
    std::set<Key> held_, pressed_;
    std::set<MouseButton> buttons_;
    Vec2 moved_{0, 0};
    float wheel_ = 0;
};

}  // namespace engine
