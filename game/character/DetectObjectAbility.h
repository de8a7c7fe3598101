#pragma once

#include "engine/input/Buttons.h"
#include "game/character/CharacterAbility.h"

namespace game {

// Finds an object in front of its character, where the player looks, and starts when the player presses the key for it. While
// something is found, the screen shows the key with `AbilityMessage`.
class DetectObjectAbility : public CharacterAbility {
public:
    float reach = 2;       // m, from the chest
    float radius = 0.25f;  // m, by which the view may miss it
    uint32_t layers = ~0u;
    Key key = Key::F;
    std::string message;  // "Open"

    SceneObject* Detected() const { return detected_.Get(); }  // null without one; while it is active, the one it started with
    virtual std::string AbilityMessage() const { return message; }

    void OnFrame() override;

protected:
    virtual bool IsValid(SceneObject& object) const = 0;  // the object of a collider
    bool CanStart() const override { return static_cast<bool>(detected_); }
    bool IsKeyHeld() const;  // and no window is open
    void Forget() { detected_ = nullptr; }

private:
    SceneObject* Detect() const;

    Ref<SceneObject> detected_;
};

}  // namespace game
