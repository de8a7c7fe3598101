#pragma once

#include "engine/base/Maths.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Event.h"

#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace engine {

class Input;

// Four directions as a vector. Each direction may have several keys; a diagonal is (1, 1).
struct KeyVector {
    std::vector<Key> Up, Down, Left, Right;
};
struct MouseVector {};  // the degrees that the mouse turns the view in this frame
struct PadLook {};      // the same in a second, for a pad's right stick
struct PadDriving {};   // the left stick steers, and the triggers are the pedals

// Where a vector comes from, and what happens to it on the way.
struct VectorBinding {
    std::variant<KeyVector, PadStick, MouseVector, PadLook, PadDriving> Source;
    bool InvertX = false, InvertY = false;
    bool DeadZone = false;
    Vec2 Scale{1, 1};
};

// A row of an action map's table. It has either buttons or vectors.
struct ActionBindings {
    std::string Name;
    std::vector<DeviceButton> Buttons;
    std::vector<VectorBinding> Vectors;  // the longest counts
};

// Something that a player does, whatever the device.
class InputAction {
public:
    // A button: when the first of its bindings goes down, with (1, 0). A vector: whenever it takes a new value but zero.
    Event<Vec2> Performed;
    // With zero, when it comes to rest or its map is disabled.
    Event<Vec2> Canceled;
    Vec2 Value() const { return value_; }
    // The mouse gives the way that it went in a frame, and keys and sticks give a rate.
    bool IsFromMouse() const { return isFromMouse_; }

private:
    friend class ActionMap;
    ActionBindings bindings_;
    Vec2 value_{0, 0};
    bool isFromMouse_ = false;
};

// Actions that are switched on and off together. They report at the beginning of a frame, before any hook.
//
//     ActionMap movement({
//         {.Name = "Move", .Vectors = {{KeyVector{{Key::W}, {Key::S}, {Key::A}, {Key::D}}}, {PadStick::Left}}},
//         {.Name = "Jump", .Buttons = {Key::Space, PadButton::South}},
//     });
//     movement["Jump"].Performed.Add(this, [this](Vec2) { Jump(); });
//     movement.Enable();
class ActionMap : public Object {
public:
    explicit ActionMap(std::vector<ActionBindings> table);

    InputAction& operator[](std::string_view name);  // throws when there is none
    // A vector that is already off its rest reports in the next frame; a button that is already held waits for a new press.
    void Enable();
    void Disable();
    bool IsEnabled() const { return isEnabled_; }

    static void UpdateEnabled();  // called in every frame

private:
    bool Report(InputAction& action, Vec2 value);  // false when a listener has disabled or destroyed the map
    bool Update(InputAction& action, const Input& input);

    std::vector<InputAction> actions_;
    bool isEnabled_ = false;
    uint64_t enabledIn_ = 0;  // the frame
};

}  // namespace engine
