/*
 * Gathers what devices report between frames into bits, lists and sums that the game reads in the
 * next frame. A button goes through Press or Release to Set, which notes the device's state in
 * down_, hands SetForGame what the game may see, adds the keys that a pad button stands for, and
 * last derives modifiers and named buttons from the rest. BeginFrame moves the smoothed axes on,
 * and EndFrame drops whatever belongs to a single frame while held buttons stay held.
 */
#include "engine/input/Input.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Peer.h"
#include "engine/base/Screen.h"
#include "engine/input/TwinsOfKeys.h"
#include "engine/scene/Stage.h"

#include <fmt/core.h>
#include <glm/geometric.hpp>

#include <algorithm>
#include <stdexcept>

namespace engine {

namespace {

using Kind = PointerReport::Kind;

// Both has no state of its own: UpdateCombinations derives it from Left and Right, and RealIndexOf
// turns a press of it into one of Left.
struct EitherSide {
    Key Both, Left, Right;
};
constexpr EitherSide Modifiers[] = {{Key::Shift, Key::LeftShift, Key::RightShift},
                                    {Key::Control, Key::LeftControl, Key::RightControl},
                                    {Key::Alt, Key::LeftAlt, Key::RightAlt}};

struct NamedButton {
    std::string_view Name;
    DeviceButton Sources[3];
};
constexpr NamedButton NamedButtons[] = {{"Jump", {Key::Space, Key::None, PadButton::South}},
                                        {"Fire3", {Key::LeftShift, MouseButton::Middle, PadButton::West}}};

// The places of the first two are those of x and y of the left stick.
struct NamedAxis {
    std::string_view Name;
    Key Less[2], More[2];
};
constexpr NamedAxis NamedAxes[] = {{"Horizontal", {Key::A, Key::Left}, {Key::D, Key::Right}},
                                   {"Vertical", {Key::S, Key::Down}, {Key::W, Key::Up}},
                                   {"Pedals", {Key::S, Key::Down}, {Key::W, Key::Up}}};
constexpr size_t Pedals = 2;

constexpr PadButton Triggers[] = {PadButton::LeftTrigger, PadButton::RightTrigger};

size_t PlaceOfName(const auto& table, std::string_view name, std::string_view what) {
    for (size_t i = 0; i < std::size(table); ++i) {
        if (table[i].Name == name) return i;
    }
    throw std::invalid_argument(fmt::format("The input has no {} \"{}\"", what, name));
}

// One index serves all the bitsets: keys come first, then the mouse from FirstOfMouse, the pad
// from FirstOfPad, and the named buttons from Count on, so "Fire3" is Count + 1.
int IndexOf(DeviceButton button) { return button.Index(); }
int IndexOf(std::string_view name) { return DeviceButton::Count + static_cast<int>(PlaceOfName(NamedButtons, name, "button")); }
bool IsKey(int index) { return index < DeviceButton::FirstOfMouse; }
bool IsOfMouse(int index) { return index >= DeviceButton::FirstOfMouse && index < DeviceButton::FirstOfPad; }

bool IsKeptByTextField(int index) {
    return IsKey(index) && index != IndexOf(Key::Return) && index != IndexOf(Key::KeypadEnter) && index != IndexOf(Key::Escape);
}

int RealIndexOf(DeviceButton button) {
    for (const EitherSide& modifier : Modifiers) {
        if (button == modifier.Both) return IndexOf(modifier.Left);
    }
    return button.Index();
}

constexpr float FarMotion = 3;  // pixels in a frame: a bump against the table is shorter

// A turn to the other side begins at zero.
float Smooth(float value, float target, float seconds) {
    // In units a second: in a frame of 0.1 s, 0 with a target of 1 becomes 0.3, and 0.6 with a
    // target of -1 becomes -0.3.
    constexpr float Speed = 3;
    if (value * target < 0) value = 0;
    return value + std::clamp(target - value, -Speed * seconds, Speed * seconds);
}

void BeginInputFrame() { Input::Current().BeginFrame(Stage::Current().Time.Now().UnscaledDelta); }
void EndInputFrame() { Input::Current().EndFrame(); }
AT_FRAME_POINT(Begin, 0, BeginInputFrame);
AT_FRAME_POINT(End, 1000, EndInputFrame);

}  // namespace

// Changes the length and keeps the direction: 0.525 becomes (0.525 - 0.125) / 0.8 = 0.5, and from
// 0.925 on it is 1. The early zero also keeps a stick at rest from being divided by a length of 0.
Vec2 WithDeadZone(Vec2 stick) {
    constexpr float Least = 0.125f, Most = 0.925f;
    const float length = std::sqrt(Dot(stick, stick));
    return length <= Least ? Vec2(0) : stick * (std::min((length - Least) / (Most - Least), 1.0f) / length);
}

Input& Input::Current() {
    // The header sizes the bits and the smoothed axes by these counts, so a new row in a table
    // needs its count raised there.
    static_assert(std::size(NamedButtons) == NamedButtonCount && std::size(NamedAxes) == AxisCount);
    static PerPeer<Input> input;
    return *input;
}

void Input::BeginFrame(float seconds) {
    // Cleared here and not in EndFrame: a pad button pressed between two frames is judged by
    // whether the last frame had a menu.
    isInMenu_ = false;
    if (glm::length(motion_) > FarMotion) isPadInHand_ = false;
    for (size_t axis = 0; axis < smoothed_.size(); ++axis) smoothed_[axis] = Smooth(smoothed_[axis], KeysOfAxis(axis), seconds);
}

void Input::EndFrame() {
    pressed_.reset();
    released_.reset();
    tapped_.reset();
    motion_ = {0, 0};
    wheel_ = 0;
    std::erase_if(fingers_, [](const Finger& finger) { return finger.Ended; });
    for (Finger& finger : fingers_) finger = {.Id = finger.Id, .Position = finger.Position};
    pointerReports_.clear();
    keystrokes_.clear();
    strokesBeforeClick_.reset();
}

// Keys and buttons

bool Input::WasPressed(std::string_view button) const { return pressed_[IndexOf(button)]; }
bool Input::IsHeld(std::string_view button) const { return IsHeldAt(IndexOf(button)); }
bool Input::WasReleased(std::string_view button) const { return released_[IndexOf(button)]; }

void Input::Press(DeviceButton button) {
    if (button == Key::None) return;
    const int index = RealIndexOf(button);
    isPadInHand_ = !IsKey(index) && !IsOfMouse(index);
    if (IsOfMouse(index) && !down_[index] && !CursorLocked) ReportMouse(Kind::Down, index);
    Set(index, true);
    // After Set, so that Shift and Control are up to date, and outside it, since Set returns early
    // for a key already down and a repeat must still be heard.
    if (IsKey(index)) {
        keystrokes_.push_back(
            {.Pressed = static_cast<Key>(index), .Shift = IsShiftDown(), .Control = down_[IndexOf(Key::Control)]});
    }
}

void Input::Release(DeviceButton button) {
    const int index = RealIndexOf(button);
    if (IsOfMouse(index) && down_[index]) ReportMouse(Kind::Up, index);
    Set(index, false);
}

void Input::Press(std::string_view button) { Set(IndexOf(button), true); }
void Input::Release(std::string_view button) { Set(IndexOf(button), false); }

void Input::ReleaseAll() {
    for (int index = 0; index < static_cast<int>(down_.size()); ++index) {
        if (IsOfMouse(index) && down_[index]) ReportMouse(Kind::Cancel, index);
        Set(index, false);
    }
    // Letting go marks a button pressed in this same frame as tapped, and it would count as held
    // until EndFrame.
    tapped_.reset();
    for (Finger& finger : fingers_) EndFinger(finger, Kind::Cancel);
    sticks_.fill(Vec2(0));
    triggers_.fill(0);
}

void Input::Set(int index, bool isDown) {
    if (down_[index] == isDown) return;
    down_[index] = isDown;
    for (size_t i = 0; i < triggers_.size(); ++i) {
        if (index == IndexOf(Triggers[i])) triggers_[i] = isDown ? 1.0f : 0.0f;
    }
    if (index < DeviceButton::Count) SetForGame(index, isDown && !(field_ && IsKeptByTextField(index)));
    if (index >= DeviceButton::FirstOfPad && index < DeviceButton::Count)
        SetTwins(static_cast<PadButton>(index - DeviceButton::FirstOfPad), isDown);
    // Last, because it reads the bits set above, those of twins included: in play, with no text
    // field, North holds LeftShift and thereby Shift and "Fire3".
    UpdateCombinations();
}

// A menu may open or close while the button is down, so letting go counts for all that it could have meant.
void Input::SetTwins(PadButton button, bool isDown) {
    for (const TwinOfKey& twin : Twins) {
        // A press takes only the twins that count now, a release goes through all: East pressed in
        // play holds R, and let go in a menu it still frees R.
        if (twin.Button != button || (isDown && !twin.Counts(isInMenu_))) continue;
        const int key = IndexOf(twin.Does);
        twinsDown_[key] = isDown;
        // With E down on the keyboard too, letting go of West leaves E held.
        SetForGame(key, (isDown || down_[key]) && !(field_ && IsKeptByTextField(key)));
        if (isDown && twin.Does == Key::Escape) keystrokes_.push_back({.Pressed = Key::Escape});  // for lists and text fields
    }
}

void Input::SetForGame(int index, bool isHeld) {
    if (held_[index] == isHeld) return;
    held_[index] = isHeld;
    // pressed_ lasts until EndFrame, so it tells whether the press fell in this frame. Pressing
    // again clears the mark, as held_ then says it.
    tapped_[index] = !isHeld && pressed_[index];
    (isHeld ? pressed_ : released_).set(index);
}

// These are held as long as any of the buttons that they stand for.
void Input::UpdateCombinations() {
    for (const auto& [both, left, right] : Modifiers) {
        down_[IndexOf(both)] = down_[IndexOf(left)] || down_[IndexOf(right)];
        SetForGame(IndexOf(both), held_[IndexOf(left)] || held_[IndexOf(right)]);
    }
    for (const auto& [name, sources] : NamedButtons) {
        const int index = IndexOf(name);
        // With Space down, pressing South as well brings no second press of "Jump": SetForGame
        // ignores what changes nothing.
        SetForGame(index,
                   down_[index] || std::ranges::any_of(sources, [this](DeviceButton one) { return held_[IndexOf(one)]; }));
    }
}

// Axes and the pad

float Input::Axis(std::string_view axis) const {
    const size_t place = PlaceOfName(NamedAxes, axis, "axis");
    return WithPad(place, smoothed_[place]);
}

float Input::RawAxis(std::string_view axis) const {
    const size_t place = PlaceOfName(NamedAxes, axis, "axis");
    return WithPad(place, KeysOfAxis(place));
}

float Input::Axis(Key less, Key more) const {
    const auto keys = static_cast<float>(IsHeld(more) - IsHeld(less));
    // Only the first two axes have a stick behind them, and only their first keys match: Left and
    // Right get the keys alone.
    for (size_t axis = 0; axis < sticks_.size(); ++axis) {
        if (NamedAxes[axis].Less[0] == less && NamedAxes[axis].More[0] == more) return WithPad(axis, keys);
    }
    return keys;
}

// Keys for the same side count once and opposite sides cancel: A with Left is -1, A with D is 0.
float Input::KeysOfAxis(size_t axis) const {
    const auto isAnyHeld = [this](const Key(&keys)[2]) { return IsHeld(keys[0]) || IsHeld(keys[1]); };
    return static_cast<float>(isAnyHeld(NamedAxes[axis].More) - isAnyHeld(NamedAxes[axis].Less));
}

float Input::WithPad(size_t axis, float keys) const {
    // The dead zone takes the whole stick before one component is picked, so a slight lean
    // sideways survives while the stick is tilted far up.
    const float pad = axis == Pedals ? PadPedals() : WithDeadZone(Stick(PadStick::Left))[static_cast<int>(axis)];
    return std::abs(pad) > std::abs(keys) ? pad : keys;
}

float Input::PadPedals() const {
    constexpr float Rest = 0.06f;  // a worn trigger does not go back the whole way
    // A way of 0.53 becomes 0.47 / 0.94 = 0.5, and one below Rest becomes 0.
    const auto pulled = [](float way) { return std::max(0.0f, (way - Rest) / (1 - Rest)); };
    return pulled(triggers_[1]) - pulled(triggers_[0]);
}

void Input::ConnectPad(bool isThere, PadSigns signs) {
    padSigns_ = signs;
    if (isThere) return;
    isPadInHand_ = false;
    for (int index = DeviceButton::FirstOfPad; index < DeviceButton::Count; ++index) Set(index, false);
    tapped_.reset();
    sticks_.fill(Vec2(0));
    triggers_.fill(0);
}

void Input::Tilt(PadStick stick, Vec2 value) {
    constexpr float Meant = 0.5f;  // a worn stick leans by itself
    sticks_[static_cast<size_t>(stick)] = value;
    if (glm::length(value) > Meant) isPadInHand_ = true;
}

void Input::Pull(PadButton trigger, float way) {
    triggers_[trigger == PadButton::RightTrigger ? 1 : 0] = std::clamp(way, 0.0f, 1.0f);
}

// Pointers

std::optional<Vec2> Input::MousePosition() const { return CursorLocked ? Vec2(Screen::Size()) / 2.0f : CursorPosition(); }

std::optional<Vec2> Input::CursorPosition() const {
    return isMouseInside_ && !isPadInHand_ ? std::optional(mouse_) : std::nullopt;
}

void Input::MoveMouse(Vec2 pixels) { motion_ += pixels; }

void Input::TurnWheel(float notches) {
    wheel_ += notches;
    isPadInHand_ = false;
}

// A cursor that was locked may come back elsewhere though nobody has moved the mouse: only `MoveMouse` tells that.
void Input::PlaceMouse(std::optional<Vec2> position) {
    isMouseInside_ = position.has_value();
    if (!position || CursorLocked) return;
    mouse_ = *position;
    pointerReports_.push_back({Kind::Move, PointerReport::Mouse, mouse_});
}

void Input::ReportMouse(Kind what, int index) {
    if (what == Kind::Down) strokesBeforeClick_ = keystrokes_.size();
    pointerReports_.push_back(
        {what, PointerReport::Mouse, mouse_, static_cast<MouseButton>(index - DeviceButton::FirstOfMouse)});
}

Finger* Input::FindFinger(int id) {
    // An ended finger stays in the list until EndFrame, so an id that touches again in the same
    // frame must get a new entry.
    const auto found = std::ranges::find_if(fingers_, [id](const Finger& finger) { return finger.Id == id && !finger.Ended; });
    return found == fingers_.end() ? nullptr : &*found;
}

void Input::Touch(int id, Vec2 position) {
    isPadInHand_ = false;
    Finger* finger = FindFinger(id);
    if (finger) finger->Motion += position - std::exchange(finger->Position, position);
    else fingers_.push_back({.Id = id, .Position = position, .Began = true});
    pointerReports_.push_back({finger ? Kind::Move : Kind::Down, id, position});
}

void Input::Lift(int id) {
    if (Finger* finger = FindFinger(id)) EndFinger(*finger, Kind::Up);
}

void Input::EndFinger(Finger& finger, Kind how) {
    // ReleaseAll also passes fingers that were lifted earlier in this frame; the mark keeps them
    // from being reported twice.
    if (!std::exchange(finger.Ended, true)) pointerReports_.push_back({how, finger.Id, finger.Position});
}

// Text

void Input::TakeKeyboard(const Object& field) {
    const bool wasFree = !field_;
    field_ = field;
    if (!wasFree) return;
    // What follows a click within one long frame was meant for the field.
    keystrokes_.erase(keystrokes_.begin(), keystrokes_.begin() + strokesBeforeClick_.value_or(keystrokes_.size()));
    // With 2 of 5 keystrokes before the click, the last 3 remain. The count is then 0, so that
    // taking the keyboard again in this frame drops none of them.
    if (strokesBeforeClick_) strokesBeforeClick_ = 0;
    for (int index = 0; IsKey(index); ++index) {
        if (!IsKeptByTextField(index)) continue;
        SetForGame(index, false);
        pressed_.reset(index);
    }
    // After the loop, because SetForGame has just marked the keys pressed in this frame as tapped,
    // and they would still count as held.
    tapped_.reset();
    UpdateCombinations();
}

void Input::GiveKeyboardBack(const Object& field) {
    // A field that has lost the keyboard to another cannot take it from that one. Repeats of a key
    // that is still down do not bring it back to the game, since Set returns early for them.
    if (field_ == &field) field_ = nullptr;
}

void Input::Type(std::string text) { keystrokes_.push_back({.Text = std::move(text)}); }

void Input::Copy(std::string text) {
    // clipboard_ serves reading, while copied_ waits until TakeCopied hands it out once.
    // SetClipboard leaves copied_ alone, so text from outside is not handed back.
    clipboard_ = text;
    copied_ = std::move(text);
}

}  // namespace engine
