// Which control has the keyboard, and what reaches it.
#include "engine/base/FramePoints.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Controls.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/layout/Sheets.h"

namespace engine::ui {

COMPONENT(Control) { field("interactable", &Control::interactable); }

namespace {

PerPeer<Ref<Control>> focused;
// Holds for one frame: HandleKeys() clears it first, and FocusKeys reads it to give the focus back
// after Escape has closed a list.
PerPeer<bool> tookEscape;

// Goes round the controls of its canvas, in the order in which they were made.
void FocusNext(const Control& from, bool goesBack) {
    const Canvas* canvas = LaidOutCanvasOf(from.Owner());
    if (!canvas) return;
    std::vector<Control*> controls;
    for (const Node& node : canvas->GetSheet().Nodes()) {
        if (node.Works && node.Works->interactable && !node.IsThrough) controls.push_back(node.Works);
    }
    // Reversed, the same search for the following control goes backwards.
    if (goesBack) std::ranges::reverse(controls);
    const auto at = std::ranges::find(controls, &from);
    if (at == controls.end()) return;
    // After the last comes the first. A lone control gets itself, and Focus() then does nothing.
    Control& next = at + 1 == controls.end() ? *controls.front() : *at[1];
    ScrollIntoView(next.Owner());
    next.Focus();
}

void HandleKeys() {
    *tookEscape = false;
    // A control may have been switched off while it had the focus; it lets go before the keys are
    // handed out.
    if (*focused && !(*focused)->interactable) (*focused)->Unfocus();
    if (!*focused) return;
    // A field that takes the keyboard changes the input's list.
    const std::vector strokes(Input::Current().Keystrokes().begin(), Input::Current().Keystrokes().end());
    for (const Keystroke& stroke : strokes) {
        // Asked anew for each stroke, as the one before may have moved the focus: after Tab, a
        // letter belongs to the next control.
        Control* control = focused->Get();
        if (!control) return;
        *tookEscape |= stroke.Pressed == Key::Escape && control->IsLeftByEscape();
        if (stroke.Pressed == Key::Tab) FocusNext(*control, /*goesBack=*/stroke.Shift);
        else if (stroke.Pressed == Key::Escape) control->Unfocus();
        else control->OnKey(stroke);
    }
}
AT_FRAME_POINT(Begin, 11, HandleKeys);

}  // namespace

Control* Control::Focused() { return focused->Get(); }
bool Control::TookEscape() { return *tookEscape; }

void Control::Focus() {
    if (HasFocus() || !interactable || !IsActiveAndEnabled()) return;
    // The other one hears of its loss first, while nothing has the focus.
    if (Control* other = Focused()) other->Unfocus();
    *focused = this;
    // Comes after the change, so that HasFocus() already tells the new state.
    OnFocusChanged();
}

void Control::Unfocus() {
    if (!HasFocus()) return;
    *focused = nullptr;
    OnFocusChanged();
}

}  // namespace engine::ui
