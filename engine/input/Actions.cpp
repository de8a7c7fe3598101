/*
 * Turns the state of the devices into events of named actions. Once a frame UpdateEnabled goes
 * through the enabled maps; Update works out a value for each action, and Report stores it and
 * calls the listeners if it has changed. A listener may disable or destroy the very map that is
 * reporting, so after each report the code asks whether it may go on.
 */
#include "engine/input/Actions.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Peer.h"
#include "engine/input/Input.h"
#include "engine/input/Look.h"
#include "engine/scene/Stage.h"

#include <fmt/core.h>

#include <algorithm>
#include <stdexcept>

namespace engine {

namespace {

constexpr Vec2 AtRest{0, 0}, Pressed{1, 0};

PerPeer<std::vector<Ref<ActionMap>>> enabledMaps;

Vec2 Read(const KeyVector& keys, const Input& input) {
    const auto any = [&](const std::vector<Key>& some) {
        return std::ranges::any_of(some, [&](Key key) { return input.IsHeld(key); });
    };
    // Opposite keys cancel each other: Left and Right together give 0, Up and Right give (1, 1).
    return Vec2(any(keys.Right) - any(keys.Left), any(keys.Up) - any(keys.Down));
}
Vec2 Read(PadStick stick, const Input& input) { return input.Stick(stick); }
Vec2 Read(MouseVector, const Input& input) { return LookMotion(input); }
Vec2 Read(PadLook, const Input& input) { return StickLook(input); }
Vec2 Read(PadDriving, const Input& input) { return {WithDeadZone(input.Stick(PadStick::Left)).x, input.PadPedals()}; }

struct Reading {
    Vec2 Value = AtRest;
    bool IsFromMouse = false;
};

Reading LongestOf(const std::vector<VectorBinding>& bindings, const Input& input) {
    Reading longest;
    for (const VectorBinding& binding : bindings) {
        Vec2 value = std::visit([&](const auto& source) { return Read(source, input); }, binding.Source);
        if (binding.DeadZone) value = WithDeadZone(value);
        value *= Vec2(binding.InvertX ? -1 : 1, binding.InvertY ? -1 : 1) * binding.Scale;
        // Compares squared lengths after scaling. On a tie the earlier binding stays, and with all
        // at zero the reading is at rest and not from the mouse.
        if (Dot(value, value) > Dot(longest.Value, longest.Value))
            longest = {value, std::holds_alternative<MouseVector>(binding.Source)};
    }
    return longest;
}

uint64_t FrameNow() {
    const Stage* stage = Stage::FindCurrent();
    return stage ? stage->Time.Now().Frame : 0;
}

void UpdateActionMaps() { ActionMap::UpdateEnabled(); }
AT_FRAME_POINT(Begin, 15, UpdateActionMaps);

}  // namespace

ActionMap::ActionMap(std::vector<ActionBindings> table) : actions_(table.size()) {
    for (size_t i = 0; i < table.size(); ++i) actions_[i].bindings_ = std::move(table[i]);
}

InputAction& ActionMap::operator[](std::string_view name) {
    for (InputAction& action : actions_) {
        if (action.bindings_.Name == name) return action;
    }
    throw std::invalid_argument(fmt::format("The action map has no action \"{}\"", name));
}

void ActionMap::Enable() {
    if (std::exchange(isEnabled_, true)) return;
    enabledMaps->emplace_back(this);
    enabledIn_ = FrameNow();
}

void ActionMap::Disable() {
    if (!std::exchange(isEnabled_, false)) return;
    // Turns null when a Canceled listener destroys the map, and the loop stops before it touches
    // actions_ again.
    const Ref<ActionMap> self(this);
    std::erase(*enabledMaps, self);
    for (size_t i = 0; self && i < actions_.size(); ++i) Report(actions_[i], AtRest);
}

void ActionMap::UpdateEnabled() {
    std::erase(*enabledMaps, nullptr);
    // Goes through a copy, since listeners may enable or disable maps meanwhile. One disabled on
    // the way is skipped, and one enabled waits for the next frame.
    for (const Ref<ActionMap>& map : std::vector(*enabledMaps)) {
        if (!map || !map->isEnabled_) continue;
        for (InputAction& action : map->actions_) {
            if (!map->Update(action, Input::Current())) break;
        }
    }
}

bool ActionMap::Report(InputAction& action, Vec2 value) {
    const Ref<ActionMap> self(this);
    // The value is stored before the listeners run, so Value() already gives them the new one. A
    // button held over many frames reports just once, as its value stays (1, 0).
    if (std::exchange(action.value_, value) != value) (value == AtRest ? action.Canceled : action.Performed)(value);
    return self && isEnabled_;
}

bool ActionMap::Update(InputAction& action, const Input& input) {
    const std::vector<DeviceButton>& buttons = action.bindings_.Buttons;
    if (buttons.empty()) {
        const Reading longest = LongestOf(action.bindings_.Vectors, input);
        action.isFromMouse_ = longest.IsFromMouse;
        return Report(action, longest.Value);
    }

    if (enabledIn_ == FrameNow()) return true;  // the click that closed a window does nothing else
    // Released and pressed again between frames: stayedHeld is false, so Canceled comes before
    // Performed. Pressed and released: Performed comes first, then the last line reports Canceled.
    // A second button pressed while the first stays held changes nothing.
    bool wasPressed = false, isHeld = false, stayedHeld = false;
    for (const DeviceButton button : buttons) {
        wasPressed |= input.WasPressed(button);
        isHeld |= input.IsHeld(button);
        stayedHeld |= input.IsHeld(button) && !input.WasPressed(button);
    }
    // Between two frames a button may go up and down again, or down and up.
    if (!stayedHeld && !Report(action, AtRest)) return false;
    if (wasPressed && !Report(action, Pressed)) return false;
    return isHeld || Report(action, AtRest);
}

}  // namespace engine
