#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace engine {

// Every key with its number. Keys that print a sign have its ASCII code, so digits and letters can be counted through.
// clang-format off
#define ENGINE_KEYS(KEY) \
    KEY(None, 0) KEY(Backspace, 8) KEY(Tab, 9) KEY(Return, 13) KEY(Pause, 19) KEY(Escape, 27) KEY(Space, 32) \
    KEY(Quote, 39) KEY(Comma, 44) KEY(Minus, 45) KEY(Period, 46) KEY(Slash, 47) \
    KEY(Digit0, 48) KEY(Digit1, 49) KEY(Digit2, 50) KEY(Digit3, 51) KEY(Digit4, 52) \
    KEY(Digit5, 53) KEY(Digit6, 54) KEY(Digit7, 55) KEY(Digit8, 56) KEY(Digit9, 57) \
    KEY(Semicolon, 59) KEY(Equals, 61) KEY(LeftBracket, 91) KEY(Backslash, 92) KEY(RightBracket, 93) KEY(BackQuote, 96) \
    KEY(A, 97) KEY(B, 98) KEY(C, 99) KEY(D, 100) KEY(E, 101) KEY(F, 102) KEY(G, 103) KEY(H, 104) KEY(I, 105) \
    KEY(J, 106) KEY(K, 107) KEY(L, 108) KEY(M, 109) KEY(N, 110) KEY(O, 111) KEY(P, 112) KEY(Q, 113) KEY(R, 114) \
    KEY(S, 115) KEY(T, 116) KEY(U, 117) KEY(V, 118) KEY(W, 119) KEY(X, 120) KEY(Y, 121) KEY(Z, 122) KEY(Delete, 127) \
    KEY(Keypad0, 256) KEY(Keypad1, 257) KEY(Keypad2, 258) KEY(Keypad3, 259) KEY(Keypad4, 260) \
    KEY(Keypad5, 261) KEY(Keypad6, 262) KEY(Keypad7, 263) KEY(Keypad8, 264) KEY(Keypad9, 265) \
    KEY(KeypadPeriod, 266) KEY(KeypadDivide, 267) KEY(KeypadMultiply, 268) KEY(KeypadMinus, 269) KEY(KeypadPlus, 270) \
    KEY(KeypadEnter, 271) KEY(Up, 273) KEY(Down, 274) KEY(Right, 275) KEY(Left, 276) \
    KEY(Insert, 277) KEY(Home, 278) KEY(End, 279) KEY(PageUp, 280) KEY(PageDown, 281) \
    KEY(F1, 282) KEY(F2, 283) KEY(F3, 284) KEY(F4, 285) KEY(F5, 286) KEY(F6, 287) \
    KEY(F7, 288) KEY(F8, 289) KEY(F9, 290) KEY(F10, 291) KEY(F11, 292) KEY(F12, 293) \
    KEY(NumLock, 300) KEY(CapsLock, 301) KEY(ScrollLock, 302) KEY(RightShift, 303) KEY(LeftShift, 304) \
    KEY(RightControl, 305) KEY(LeftControl, 306) KEY(RightAlt, 307) KEY(LeftAlt, 308) KEY(LeftSuper, 311) \
    KEY(RightSuper, 312) KEY(Print, 316) KEY(Menu, 319) \
    KEY(Shift, 320) KEY(Control, 321) KEY(Alt, 322)
// clang-format on

// Shift, Control and Alt stand for either side; pressing one of them presses the left key.
enum class Key : uint16_t {
#define ENGINE_KEY(name, number) name = number,
    ENGINE_KEYS(ENGINE_KEY)
#undef ENGINE_KEY
};

enum class MouseButton : uint8_t { Left, Right, Middle };

// The four face buttons are named by their places. A trigger is held from half of its way on.
// clang-format off
enum class PadButton : uint8_t {
    South, East, West, North, Select, Start, LeftStick, RightStick, LeftShoulder, RightShoulder,
    Up, Down, Left, Right, LeftTrigger, RightTrigger
};
// clang-format on
enum class PadStick : uint8_t { Left, Right };
enum class PadSigns : uint8_t { Letters, Shapes };  // what stands on the face buttons

// Content and scripts call keys as the code does. The list goes by number and has gaps.
std::span<const std::string_view> ChoicesOf(Key);
std::span<const std::string_view> ChoicesOf(PadButton);
std::string_view NameOf(Key key);
std::optional<Key> FindKey(std::string_view name);

// A key, a button of the mouse or one of the pad.
class DeviceButton {
public:
    static constexpr int FirstOfMouse = static_cast<int>(Key::Alt) + 1;
    static constexpr int FirstOfPad = FirstOfMouse + static_cast<int>(MouseButton::Middle) + 1;
    static constexpr int Count = FirstOfPad + static_cast<int>(PadButton::RightTrigger) + 1;

    // Content may hold any number for a key; an unknown one is never pressed.
    constexpr DeviceButton(Key key) : index_(key <= Key::Alt ? static_cast<int>(key) : 0) {}
    constexpr DeviceButton(MouseButton button) : index_(FirstOfMouse + static_cast<int>(button)) {}
    constexpr DeviceButton(PadButton button) : index_(FirstOfPad + static_cast<int>(button)) {}

    constexpr int Index() const { return index_; }
    friend bool operator==(DeviceButton, DeviceButton) = default;

private:
    int index_;
};

}  // namespace engine
