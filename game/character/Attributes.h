#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

#include <optional>
#include <string>
#include <vector>

namespace game {

enum class AttributeChange : uint8_t { None, Decrease, Increase };

// A number of a character or a thing, such as its health.
class Attribute {
public:
    Attribute() = default;
    explicit Attribute(std::string name, float start = 100) : Name(std::move(name)), Start(start) {}

    std::string Name;
    float Min = 0, Max = 100;
    float Start = 100;  // what it begins with, and returns to at a respawn

    // It changes by itself, from a while after it was last set.
    AttributeChange AutoUpdate = AttributeChange::None;
    float AutoUpdateDelay = 1, AutoUpdateInterval = 0.1f;  // s
    float AutoUpdateAmount = 0.2f;                         // in each interval

    float Value() const { return value_.value_or(Start); }
    void SetValue(float value);  // kept between Min and Max
    void Reset() { SetValue(Start); }
    void CancelAutoUpdate() { secondsLeft_.reset(); }  // until it is set again

private:
    friend class AttributeManager;
    void Advance(float seconds);

    std::optional<float> value_;  // none until it is first set
    std::optional<float> secondsLeft_;
};

class AttributeManager final : public Component {
public:
    std::vector<Attribute> attributes;

    Attribute* Find(std::string_view name);  // null without it, and for an empty name; good until attributes are added

    void OnFrame() override;
};

}  // namespace game
