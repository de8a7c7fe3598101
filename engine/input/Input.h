#pragma once

#include "engine/base/Maths.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Object.h"

#include <array>
#include <bitset>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

struct Finger {
    int Id = 0;  // 0 or more; the same from touching to lifting
    Vec2 Position{0, 0};
    Vec2 Motion{0, 0};                  // in this frame
    bool Began = false, Ended = false;  // in this frame; a short tap has both
};

// One thing that the mouse or a finger did.
struct PointerReport {
    static constexpr int Mouse = -1;
    enum class Kind : uint8_t {
        Down,
        Move,
        Up,
        Cancel,  // let go without meaning it: the window lost the focus
    };
    Kind What;
    int Pointer;  // Mouse, or a finger's id
    Vec2 Position;
    MouseButton Button = MouseButton::Left;  // fingers count as the left one
};

// What a text field hears: either a key, also when the keyboard repeats it, or text.
struct Keystroke {
    Key Pressed = Key::None;
    std::string Text;  // UTF-8
    bool Shift = false, Control = false;
};

// What a person does with keyboard, mouse, fingers and game pad. Points count in pixels from the screen's lower left.
// A device that is absent reads as at rest. A window, a script or a test reports between two frames, and the next frame
// sees it:
//
//     Input::Current().Press(Key::W);
//     stage.Frame();
class Input {
public:
    static Input& Current();  // that of the current peer

    // A button that goes down and up between two frames was pressed and released, and counts as held for one frame: those may
    // be long.
    bool WasPressed(DeviceButton button) const { return pressed_[button.Index()]; }
    bool IsHeld(DeviceButton button) const { return IsHeldAt(button.Index()); }
    bool WasReleased(DeviceButton button) const { return released_[button.Index()]; }
    // The buttons "Jump" and "Fire3", and the axes "Horizontal", "Vertical" and "Pedals" from -1 to 1. Other names throw. The
    // pedals are the keys of "Vertical", and on a pad its triggers: the right one accelerates.
    bool WasPressed(std::string_view button) const;
    bool IsHeld(std::string_view button) const;
    bool WasReleased(std::string_view button) const;
    float Axis(std::string_view axis) const;  // keys take a third of a second from 0 to 1, and back
    float RawAxis(std::string_view axis) const;
    float Axis(Key less, Key more) const;  // of A and D, and of S and W, the left stick does the same

    // None while the mouse is outside the window, or rests while the pad is in hand. A locked cursor lies in the middle of the
    // screen.
    std::optional<Vec2> MousePosition() const;
    std::optional<Vec2> CursorPosition() const;                   // the same, but a locked cursor is where it will come back
    Vec2 MouseMotion() const { return motion_; }                  // pixels right and up, also while the cursor is locked
    float Wheel() const { return wheel_; }                        // notches, away from the person
    std::span<const Finger> Fingers() const { return fingers_; }  // in the order in which they touched
    // This frame's, in the order in which they happened. A locked cursor neither moves nor presses.
    std::span<const PointerReport> PointerReports() const { return pointerReports_; }
    bool CursorLocked = false;  // it stays where it is, unseen, while the mouse turns the view
    bool CursorVisible = true;

    // The player used the pad last, and neither a key nor the mouse since. Screens then name its buttons: see KeyNames.h.
    bool IsPadInHand() const { return isPadInHand_; }
    PadSigns SignsOfPad() const { return padSigns_; }
    // Called in every frame in which the pad walks through a menu: some of its buttons do other things there.
    void NoteMenu() { isInMenu_ = true; }
    Vec2 Stick(PadStick stick) const { return sticks_[static_cast<size_t>(stick)]; }  // right and up; without a dead zone
    float PadPedals() const;  // how much further the right trigger is pulled than the left one, from -1 to 1

    // While a text field has the keyboard, only Return and Escape reach the game. It keeps it until it gives it back,
    // another takes it, or it is destroyed. The key that made it take the keyboard is not typed into it.
    void TakeKeyboard(const Object& field);
    void GiveKeyboardBack(const Object& field);
    bool IsKeyboardTaken() const { return static_cast<bool>(field_); }
    std::span<const Keystroke> Keystrokes() const { return keystrokes_; }         // this frame's, in order
    bool IsShiftDown() const { return down_[DeviceButton(Key::Shift).Index()]; }  // also in a text field
    const std::string& Clipboard() const { return clipboard_; }  // a window fetches the desktop's when the player pastes
    void Copy(std::string text);

    // For devices, and for the scripts and tests that stand in for them.

    void Press(DeviceButton button);  // pressing a held key again is the keyboard's repeat
    void Release(DeviceButton button);
    void Press(std::string_view button);  // for controls on the screen
    void Release(std::string_view button);
    void Type(std::string text);
    void MoveMouse(Vec2 pixels);
    void PlaceMouse(std::optional<Vec2> position);
    void TurnWheel(float notches);
    void Touch(int finger, Vec2 position);  // puts it down, or moves it
    void Lift(int finger);
    void ConnectPad(bool isThere, PadSigns signs = PadSigns::Letters);
    void Tilt(PadStick stick, Vec2 value);
    void Pull(PadButton trigger, float way);  // from 0 to 1. A trigger that is only pressed is pulled the whole way
    void ReleaseAll();                        // the window lost the focus
    void SetClipboard(std::string text) { clipboard_ = std::move(text); }
    std::optional<std::string> TakeCopied() { return std::exchange(copied_, std::nullopt); }

    // The stage calls both for the current peer's input. What is held stays held.
    void BeginFrame(float seconds);
    void EndFrame();

private:
    static constexpr int NamedButtonCount = 2, AxisCount = 3;
    using Bits = std::bitset<DeviceButton::Count + NamedButtonCount>;

    void Set(int index, bool isDown);
    void SetForGame(int index, bool isHeld);
    bool IsHeldAt(int index) const { return held_[index] || tapped_[index]; }
    void SetTwins(PadButton button, bool isDown);
    void UpdateCombinations();
    void ReportMouse(PointerReport::Kind what, int index);
    void EndFinger(Finger& finger, PointerReport::Kind how);
    Finger* FindFinger(int id);
    float KeysOfAxis(size_t axis) const;
    float WithPad(size_t axis, float keys) const;

    Bits down_;                       // on the devices
    Bits twinsDown_;                  // keys that a button of the pad holds
    Bits held_, pressed_, released_;  // as the game sees them
    Bits tapped_;                     // pressed and let go in this frame
    std::array<float, AxisCount> smoothed_{};
    Vec2 mouse_{0, 0}, motion_{0, 0};
    bool isMouseInside_ = false;
    float wheel_ = 0;
    std::vector<Finger> fingers_;
    std::vector<PointerReport> pointerReports_;
    bool isPadInHand_ = false, isInMenu_ = false;
    PadSigns padSigns_ = PadSigns::Letters;
    std::array<Vec2, 2> sticks_{Vec2(0), Vec2(0)};
    std::array<float, 2> triggers_{};
    Ref<const Object> field_;
    std::vector<Keystroke> keystrokes_;
    std::optional<size_t> strokesBeforeClick_;  // none while nothing was clicked in this frame
    std::string clipboard_;
    std::optional<std::string> copied_;
};

// A stick at rest never reads exactly zero, nor a tilted one exactly one: the way between is stretched to the whole range.
Vec2 WithDeadZone(Vec2 stick);

}  // namespace engine
