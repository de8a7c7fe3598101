#pragma once

#include "city/npc/Controls.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Assets.h"

// What a player wants, whatever it is pressed or drawn with. On foot it is an IMotionInput.
namespace city {

struct ICarMotionInput {
    virtual ~ICarMotionInput() = default;
    // x: steering, from -1 to 1; y: throttle, negative backwards. `forward` is the car's.
    virtual Vec2 GetMovementInput(const Vec3& forward) const = 0;
    virtual Vec3 FireInput() const = 0;
    virtual bool Brake() const = 0;
};

struct IInputSettings {
    virtual bool CurrentMobilePlatform() const = 0;
    virtual bool InputMobilePlatform() const = 0;  // the controls on the screen are in use

protected:
    ~IInputSettings() = default;
};

enum class KeyEventType : int32_t { Down, Up, Pressing };

struct IKeyListener {
    virtual void Raise(Key keyCode) = 0;

protected:
    ~IKeyListener() = default;
};
struct IKeyboardInputManager {
    virtual ~IKeyboardInputManager() = default;
    // Who is added twice is called twice.
    virtual void AddListener(IKeyListener& listener, Key key, KeyEventType keyEventType) = 0;
    virtual void RemoveListener(IKeyListener& listener, Key key, KeyEventType keyEventType) = 0;
};

class InputSettings final : public IInputSettings {
public:
    InputSettings(bool currentMobilePlatform, bool inputMobilePlatform)
        : currentMobilePlatform_(currentMobilePlatform), inputMobilePlatform_(inputMobilePlatform) {}
    bool CurrentMobilePlatform() const override { return currentMobilePlatform_; }
    bool InputMobilePlatform() const override { return inputMobilePlatform_; }

private:
    bool currentMobilePlatform_, inputMobilePlatform_;
};

class InputSettingsProvider : public SettingsAsset {
public:
    bool forceMobileInput = false;  // the mouse then works the controls on the screen

    // Of all cities that bring none of their own; null where content has none.
    static InputSettingsProvider* OfPlayers() { return Assets::Load<InputSettingsProvider>("City/OnFoot/Controls"); }
    static constexpr bool IsMobilePlatform() { return false; }  // there is no build for phones
    bool IsMobile() const;                                      // or it was started from a touch screen
    IInputSettings& GetInputSettings();                         // always the same object, with the present values

private:
    InputSettings inputSettings_{false, false};
};

}  // namespace city
