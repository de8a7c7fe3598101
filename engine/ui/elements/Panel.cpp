/*
 * Drives panels that fade in and out, toasts that leave by themselves, the list of keys and the
 * column of toasts. Show and Hide set the direction of a fade, and Panel::OnFrame carries it out
 * and switches the object off at its end. Toasts, columns and key lists can also shift along the
 * screen's height each frame, by KeepOffNeighbours, to clear what shares their border.
 */
#include "engine/ui/Panel.h"

#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/storage/PlayerSettings.h"
#include "engine/ui/Controls.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

// What comes and goes makes way for what stays, and of two that are alike the later one. Two that both do would chase each
// other across the screen.
static int Fleetingness(const SceneObject& corner) { return corner.Get<ToastColumn>() ? 2 : corner.Get<Toast>() ? 1 : 0; }

// Finds how far the neighbours at the same border reach into the screen and moves the corner past
// the farthest. It writes position.y anew at each call, so a corner slides back once its
// neighbours are gone.
void KeepOffNeighbours(SceneObject& corner) {
    Rect& rect = *Ref(corner.Get<Rect>());
    const Area own = ScreenArea(corner);
    const float border = rect.anchorMin.y, height = static_cast<float>(Screen::Size().y);
    if (border != 0 && border != 1) return;  // marks in the world lie in the middle, too, and move with the view
    float taken = 0;                         // pixels from the border
    const auto keepOff = [&](const SceneObject& other) {
        const Rect* beside = other.Get<Rect>();
        // Both anchors must lie on the border, so a panel stretched over the height is no
        // neighbour.
        if (!beside || beside == &rect || beside->anchorMin.y != border || beside->anchorMax.y != border) return;
        const Area area = ScreenArea(other);
        if (own.IsEmpty() || area.IsEmpty() || area.High.x <= own.Low.x || own.High.x <= area.Low.x) return;
        taken = std::max(taken, border == 0 ? area.High.y : height - area.Low.y);
    };
    const int fleeting = Fleetingness(corner);
    // True until the walk comes to the corner itself. Of two toasts just the later one then
    // yields, while plain panels, which do not move here, are kept off in either order.
    bool isEarlier = true;
    for (const Panel* other : corner.GetStage().FindAll<Panel>()) {
        if (&other->Owner() == &corner) isEarlier = false;
        const int others = Fleetingness(other->Owner());
        if (!other->IsLeaving() && (others < fleeting || (others == fleeting && (others == 0 || isEarlier))))
            keepOff(other->Owner());
    }
    for (const ToastColumn* other : corner.GetStage().FindAll<ToastColumn>()) {
        // Columns yield to the columns found before them; a corner without one leaves the loop at
        // once.
        if (!corner.Get<ToastColumn>() || &other->Owner() == &corner) break;
        keepOff(other->Owner());
    }
    const Theme& theme = Theme::Current();
    // Pixels become canvas units first. With 120 pixels taken, a scale of 2, a large gap of 20 and
    // a gap of 10, the offset is 60 - 20 + 10 = 50.
    const float off = taken > 0 ? taken / ScreenScale() - theme.largeGap + theme.gap : 0;
    rect.position.y = border == 0 ? off : -off;
}

COMPONENT(Panel) { field("isModal", &Panel::isModal); }

COMPONENT(KeyList) {  // copies of a template need all
    field("keys", &KeyList::keys).Hidden();
    field("reminder", &KeyList::reminder).Hidden();
    field("toggles", &KeyList::toggles).Hidden();
    field("hiddenKey", &KeyList::hiddenKey).Hidden();
}
COMPONENT(Toast) {
    field.Base<Panel>();
    field("label", &Toast::label);
    field("icon", &Toast::icon);
    field("keepsOffControls", &Toast::keepsOffControls);
}

COMPONENT(ToastColumn) {
    field("original", &ToastColumn::original);
    field("newestFirst", &ToastColumn::newestFirst);
}

// Clearing the flag turns a running fade-out around from where it stands.
void Panel::Show() {
    isLeaving_ = false;
    Owner().SetActive(true);
}

void Panel::Hide() {
    // The fade needs OnFrame to finish it, so a panel that gets no frames, or has not begun to
    // appear, is switched off directly.
    const bool canFade = IsActiveAndEnabled() && GetStage().IsPlaying() && faded_ > 0;
    if (!canFade) return Owner().SetActive(false);
    isLeaving_ = true;
    // Focus goes at once, not at the end of the fade, so that typing does not reach a panel on its
    // way out.
    if (Control* focused = Control::Focused(); focused && focused->Owner().IsBelow(Owner())) focused->Unfocus();
}

// Quick at first and slow at the end: halfway through, the opacity is 0.75.
float Panel::Opacity() const { return faded_ * (2 - faded_); }

void Panel::OnEnable() {
    faded_ = 0;
    // A modal panel takes the focus from controls outside it, but leaves it to its own.
    if (Control* focused = Control::Focused(); isModal && focused && !focused->Owner().IsBelow(Owner())) focused->Unfocus();
}

void Panel::OnFrame() {
    const float seconds = Theme::Current().fadeSeconds;
    // Unscaled time keeps fades running while the game is paused. At 0.2 seconds a frame of 0.05
    // moves the fade by 0.25; a time of 0 finishes it in one frame.
    const float step = seconds > 0 ? GetStage().Time.Now().UnscaledDelta / seconds : 1;
    faded_ = std::clamp(faded_ + (isLeaving_ ? -step : step), 0.0f, 1.0f);
    if (isLeaving_ && faded_ == 0) Owner().SetActive(false);
}

void Toast::Say(std::string text, Tone tone, std::optional<float> seconds) {
    label->text = std::move(text);
    label->color = Theme::Current().Of(tone);
    secondsLeft_ = seconds.value_or(Theme::Current().toastSeconds);
    Show();
}

void KeyList::OnStart() {
    if (SwitchSetting{hiddenKey}.Get()) SetShown(false);
}

void KeyList::SetShown(bool isShown) {
    constexpr float LongEnough = 5;  // seconds to read a line
    keys->SetActive(isShown);
    // Hiding the keys starts the five seconds of the reminder, and showing them ends it.
    secondsToRemind_ = isShown ? 0 : LongEnough;
}

void KeyList::OnFrame() {
    constexpr float LongEnough = 60;  // seconds to learn them by heart
    const bool isPressed = std::ranges::any_of(toggles, [](Key key) { return Input::Current().WasPressed(key); });
    const bool isShown = keys->IsActive();
    const float seconds = GetStage().Time.Now().UnscaledDelta;
    secondsShown_ = isShown ? secondsShown_ + seconds : 0;
    secondsToRemind_ -= seconds;
    // Stored before the switch below, so the old shown state is the new hidden state. Hiding after
    // 60 seconds without a press stores nothing, and the list is back at the next start.
    if (isPressed) SwitchSetting{hiddenKey}.Set(isShown);
    if (isPressed || secondsShown_ > LongEnough) SetShown(!isShown);
    if (reminder) reminder->SetActive(secondsToRemind_ > 0);
    if (IsUpright()) KeepOffNeighbours(Owner());
    else Ref(Owner().Get<Rect>())->position.y = 0;
}

void ToastColumn::OnFrame() { KeepOffNeighbours(Owner()); }

// Where every place lies on one, the last stays.
void Toast::MakeRoom() {
    constexpr Vec2 Places[] = {{0.5f, 1}, {0.5f, 0}, {0, 1}, {1, 0}};
    // A toast that covers no control stays where it is, even if an earlier place in the list has
    // become free.
    if (!CoversControl(Owner())) return;
    for (const Vec2 place : Places) {
        Ref(Owner().Get<Rect>())->Anchor(place);
        if (!CoversControl(Owner())) return;
    }
}

void Toast::OnFrame() {
    Panel::OnFrame();
    if (keepsOffControls) {
        // The place comes first, because KeepOffNeighbours reads the border from the anchors it
        // sets.
        MakeRoom();
        KeepOffNeighbours(Owner());
    }
    // An empty optional means that no countdown runs, so Hide is called once per Say.
    if (!secondsLeft_ || (*secondsLeft_ -= GetStage().Time.Now().UnscaledDelta) > 0) return;
    secondsLeft_.reset();
    Hide();
}

// Takes an inactive toast if there is one, else copies the original, and with five in use takes
// over the oldest. The returned toast may therefore carry another text later.
Toast& ToastColumn::Say(std::string text, Tone tone, std::optional<float> seconds) {
    constexpr int MostAtOnce = 5;  // more would leave the screen, so the oldest goes
    // A copy of the list, since the calls below add and reorder children.
    const std::vector<SceneObject*> toasts(Owner().Children().begin(), Owner().Children().end());
    auto free = std::ranges::find_if(toasts, [](const SceneObject* toast) { return !toast->IsActive(); });
    // The oldest is at the end that new ones do not join: last with the newest first, otherwise
    // first.
    if (free == toasts.end() && std::ssize(toasts) == MostAtOnce) free = newestFirst ? toasts.end() - 1 : toasts.begin();
    Toast& toast = free == toasts.end() ? GetStage().Copy(*original, &Owner()) : *(*free)->Get<Toast>();
    toast.Owner().SetSiblingIndex(newestFirst ? 0 : Owner().ChildCount() - 1);
    toast.Say(std::move(text), tone, seconds);
    return toast;
}

}  // namespace engine::ui
