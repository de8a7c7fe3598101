#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/TouchControls.h"

#include <functional>
#include <string_view>

// What a player touches on the screen. The mouse works it, too.
namespace city {

class WorldInteractView;
struct ISceneService;

// A joystick as a direction on the ground.
class JoystickDecorator : public Component {
public:
    Ref<ui::FixedJoystick> joystick;
    Ref<SceneObject> cameraTransform;
    bool relativeCamera = false;  // up is away from that camera. Services that turn the direction themselves want it off

    Vec3 MoveVector() const;  // at most 1 long
};

// Two joysticks, a brake and the way back to the menu. It makes them itself.
class InputManager : public Component {
public:
    Ref<ui::Canvas> inputCanvas;
    Ref<JoystickDecorator> leftJoystick, rightJoystick;
    Ref<ui::HoldButton> brakeView;
    ui::JoystickFeel walking, aiming;  // of the left joystick and the right one

    static InputManager* Instance();  // null: the scene has none

    void SwitchEnabledState(bool isEnabled);  // shows all of it, or nothing
    // 0 is the left joystick and 1 the right one; there are no others.
    JoystickDecorator* GetJoystick(int index) const;
    Vec3 GetMove(int index) const;
    void SetRelativeCamera(int index, bool isRelative);
    bool Brake() const;
};

// Leads back to the first scene when the player has agreed. Escape asks, also where sticks on the screen are in use, and so do
// a button and a turn to another window. The city stands still meanwhile.
class ResetManager : public Component {
public:
    Ref<ui::Button> resetButton;  // may be missing
    Ref<ui::Panel> question;
    Ref<ui::Button> stay, leave;

    void Construct(ISceneService* sceneService);
    void OnStart() override;
    void OnFrame() override;
    void OnDestroy() override { Ask(false); }
    void Ask(bool isAsking);
    void DoReset();

private:
    Ref<ISceneService> sceneService_;
    float otherTimeScale_ = 0;  // than the one in force
    bool isAsking_ = false;
};

// The one button that floats above whatever the player can use at the moment.
class PlayerInteractTriggerPresenter : public Component {
public:
    Ref<SceneObject> worldCanvasParent;              // none: its own object
    Ref<WorldInteractView> worldInteractViewPrefab;  // content/City/WorldButton.template

    void SetWorldButton(const Vec3& worldPosition, std::function<void()> onClickAction, std::string_view text);
    bool IsShown() const;
    const std::string& Text() const;
    void NameKey(std::string_view key);               // that presses it: it stands on the button
    bool Press();                                     // as a click does; false while there is no button
    void LetPointerThrough(bool isThrough);           // to what stands behind it
    void SwitchWorldButtonState(bool isActive);       // waits while a quest has the button
    void SwitchWorldButtonStateQuest(bool isActive);  // takes it, and gives it back
    void OnStart() override;

private:
    WorldInteractView* View();
    Ref<WorldInteractView> worldInteractView_;
    Ref<ui::Label> keyName_;
    bool worldButtonIsLocked_ = false;
};

}  // namespace city
