/*
 * Puts the touch controls and the pause dialog on the screen, and runs the button that hangs in
 * the world where the player can do something. InputManager builds two joysticks and a brake; a
 * JoystickDecorator turns each tilt into a way on the ground, which callers fetch by index, 0 for
 * left and 1 for right. ResetManager holds the stage's time while it asks whether to leave.
 * PlayerInteractTriggerPresenter copies its button from a template when first needed and
 * afterwards only shows, hides or relabels it.
 */
#include "city/player/ScreenControls.h"

#include "city/core/WorldInteractView.h"
#include "city/player/MotionInputs.h"
#include "city/start/SceneService.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/PersonalControls.h"
#include "engine/ui/TouchControls.h"

namespace city {

COMPONENT(JoystickDecorator) {
    field("joystick", &JoystickDecorator::joystick).Hidden();
    field("cameraTransform", &JoystickDecorator::cameraTransform);
    field("relativeCamera", &JoystickDecorator::relativeCamera).Help("Up is away from the camera");
}
COMPONENT(InputManager) {
    field("walking", &InputManager::walking).Help("The feel of the left joystick");
    field("aiming", &InputManager::aiming).Help("The feel of the right joystick");
}
COMPONENT(ResetManager) { field.Inject<&ResetManager::Construct>(); }
COMPONENT(PlayerInteractTriggerPresenter) {
    using T = PlayerInteractTriggerPresenter;
    field("worldCanvasParent", &T::worldCanvasParent);
    field("worldInteractViewPrefab", &T::worldInteractViewPrefab).Help("Like @City/WorldButton.template");
}

SCREEN(InputManager) {
    const auto addJoystick = [](const ui::Box& corner, std::string icon, std::string name,
                                const ui::JoystickFeel& feel) -> JoystickDecorator& {
        ui::FixedJoystick& joystick = ui::AddJoystick(corner, std::move(icon), std::move(name));
        // Assigns only the part that holds the feel, so the rest of the joystick stays as
        // AddJoystick made it.
        static_cast<ui::JoystickFeel&>(joystick) = feel;
        auto& decorator = joystick.Owner().Add<JoystickDecorator>();
        decorator.joystick = joystick;
        return decorator;
    };
    const ui::Box left = screen.Corner(ui::Corner::BottomLeft);
    self.leftJoystick = addJoystick(left, "directions_run", "Walk", self.walking);
    const ui::Box right = screen.Corner(ui::Corner::BottomRight).Row();
    self.brakeView = ui::AddHoldButton(right, "Brake");
    self.rightJoystick = addJoystick(right, "gps_fixed", "Aim", self.aiming);
    // Inactive parents count too, or the canvas would not be found while it is switched off.
    self.inputCanvas = left.Object().GetInParents<ui::Canvas>(/*includeInactive=*/true);
}

SCREEN(ResetManager) {
    const ui::Box dialog = screen.Dialog("Pause");
    dialog.Note("The city stands still.");
    ui::AddPersonalControls(dialog);
    self.leave = dialog.FooterButton("Leave");
    self.leave->leadsOut = true;
    self.stay = dialog.MainButton("Play on");
    self.question = dialog.Panel();
}

// The joysticks

Vec3 JoystickDecorator::MoveVector() const {
    if (!joystick) return Zero;
    const Vec2 tilt = joystick->Direction();
    const Vec3 way(tilt.x, 0, tilt.y);
    // The tilt's y has become z by now. With the camera turned by 90 degrees, a stick pushed up,
    // (0, 0, 1), becomes (1, 0, 0).
    return relativeCamera && cameraTransform ? AngleAxis(cameraTransform->EulerAngles().y, Up) * way : way;
}

InputManager* InputManager::Instance() { return Stage::Current().FindFirst<InputManager>(); }

void InputManager::SwitchEnabledState(bool isEnabled) { inputCanvas->SetEnabled(isEnabled); }

JoystickDecorator* InputManager::GetJoystick(int index) const {
    // Any other index gives null, which GetMove answers with Zero and SetRelativeCamera passes
    // over.
    return index == 0 ? leftJoystick.Get() : index == 1 ? rightJoystick.Get() : nullptr;
}

Vec3 InputManager::GetMove(int index) const {
    const JoystickDecorator* joystick = GetJoystick(index);
    return joystick ? joystick->MoveVector() : Zero;
}

void InputManager::SetRelativeCamera(int index, bool isRelative) {
    if (JoystickDecorator* joystick = GetJoystick(index)) joystick->relativeCamera = isRelative;
}

bool InputManager::Brake() const { return brakeView && brakeView->IsHeld(); }

// The way back

void ResetManager::Construct(ISceneService* sceneService) { sceneService_ = sceneService; }

void ResetManager::OnStart() {
    // UIManagerCity sets this button from outside, and it has to do so before the start, for it is
    // bound only here. The other two buttons come from the dialog.
    if (resetButton) resetButton->Clicked.Add(this, [this] { Ask(true); });
    stay->Clicked.Add(this, [this] { Ask(false); });
    leave->Clicked.Add(this, [this] { DoReset(); });
    Application::Current().OnFocusLost.Add(this, [this] {
        // Asks whether it is enabled, as the subscription outlasts a switch-off.
        if (Enabled() && !SceneService::IsLoading()) Ask(true);
    });
}

void ResetManager::OnFrame() {
    // An Escape that a control has used up does not open or close the dialog as well.
    const bool isPressed = Input::Current().WasPressed(Key::Escape) && !ui::Control::TookEscape();
    if (isPressed && !SceneService::IsLoading()) Ask(!isAsking_);
}

void ResetManager::Ask(bool isAsking) {
    // Asking twice must not swap twice. A lost focus while the dialog is open would otherwise set
    // the city going behind it.
    if (std::exchange(isAsking_, isAsking) == isAsking) return;
    // The scale in use and the one kept aside change places: 1 and 0 become 0 and 1, and the next
    // change brings the 1 back.
    std::swap(GetStage().Time.Scale, otherTimeScale_);
    if (question) question->SetShown(isAsking);
}

void ResetManager::DoReset() {
    // Closes the dialog first, so that the stage has its own time scale again before the scene
    // changes.
    Ask(false);
    if (sceneService_) sceneService_->LoadScene(Scenes::StartMenu);
    else SceneService::LeaveToMenu();
}

// The button in the world

void PlayerInteractTriggerPresenter::OnStart() { View(); }

WorldInteractView* PlayerInteractTriggerPresenter::View() {
    // Without a template there is no view, and callers get null. They have to check for it.
    if (!worldInteractView_ && worldInteractViewPrefab) {
        SceneObject* parent = worldCanvasParent ? worldCanvasParent.Get() : &Owner();
        worldInteractView_ = GetStage().Copy(*worldInteractViewPrefab, parent);
        worldInteractView_->worldButton->isOfThePlayer = true;
        // A fresh copy starts hidden, until someone switches it on.
        worldInteractView_->SwitchWorldButtonState(false);
    }
    return worldInteractView_.Get();
}

void PlayerInteractTriggerPresenter::SetWorldButton(const Vec3& worldPosition, std::function<void()> onClickAction,
                                                    std::string_view text) {
    if (WorldInteractView* view = View()) view->SetWorldButton(worldPosition, std::move(onClickAction), text);
}

bool PlayerInteractTriggerPresenter::IsShown() const {
    return worldInteractView_ && worldInteractView_->Owner().IsActiveInHierarchy();
}

// Needs a view that exists, so ask IsShown first.
const std::string& PlayerInteractTriggerPresenter::Text() const { return worldInteractView_->worldButton->button->label->text; }

void PlayerInteractTriggerPresenter::NameKey(std::string_view key) {
    // The name is added once. While the button is hidden nothing is remembered, so the caller
    // tries again in a later frame.
    if (keyName_ || !IsShown()) return;
    keyName_ = ui::Box(worldInteractView_->worldButton->button->Owner()).KeyName(key);
}

void PlayerInteractTriggerPresenter::LetPointerThrough(bool isThrough) {
    if (IsShown()) worldInteractView_->worldButton->button->Owner().Get<ui::Rect>()->letsPointerThrough = isThrough;
}

bool PlayerInteractTriggerPresenter::Press() {
    if (!IsShown()) return false;
    // Goes the same way as a click of the pointer. The result tells whether there was a button to
    // press.
    worldInteractView_->worldButton->button->Clicked();
    return true;
}

void PlayerInteractTriggerPresenter::SwitchWorldButtonState(bool isActive) {
    // While a quest holds the button, the ordinary switch has no effect, neither to show nor to
    // hide.
    if (WorldInteractView* view = View(); view && !worldButtonIsLocked_) view->SwitchWorldButtonState(isActive);
}

void PlayerInteractTriggerPresenter::SwitchWorldButtonStateQuest(bool isActive) {
    // One flag does both: true shows the button and locks it, false hides it and gives it back to
    // the ordinary switch.
    worldButtonIsLocked_ = isActive;
    if (WorldInteractView* view = View()) view->SwitchWorldButtonState(isActive);
}

}  // namespace city
