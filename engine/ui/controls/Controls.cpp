/*
 * Turns clicks, drags and keys into the state of buttons, toggles, sliders and tabs, and that
 * state into what is drawn. For toggles and sliders, drags and arrow keys end in a setter, which
 * stores the value and calls Changed only if it differs from before. Present() leaves the value
 * alone and copies it to colors, anchors and alignment. Tabs listens to the Clicked of its
 * buttons, and its SetValue() switches the pages itself.
 */
#include "engine/ui/Controls.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

bool IsSideways(Key key) { return key == Key::Left || key == Key::Right; }

// Buttons

void Clickable::OnClick(const Pointer& pointer) {
    if (Heeds(pointer)) Act();
}

// A pad's button arrives here too, since FocusKeys sends it on as Return.
void Clickable::OnKey(const Keystroke& stroke) {
    if (stroke.Pressed == Key::Return || stroke.Pressed == Key::KeypadEnter || stroke.Pressed == Key::Space) Act();
}

COMPONENT(Button) {
    field.Base<Control>();
    field("label", &Button::label);
    field("isChosen", &Button::isChosen);
    field("isMain", &Button::isMain);
    field("mark", &Button::mark);
}

void Button::Present() {
    const Theme& theme = Theme::Current();
    Image* face = Owner().Get<Image>();
    // The color tells whether the button was last drawn as main. One that no longer is gets its
    // plain colors back, and the colors of the others stay untouched.
    const bool wasMain = face && face->color == theme.accent;
    if (face && label && (isMain || wasMain)) {
        const bool stands = isMain && interactable;
        face->color = stands ? theme.accent : theme.control;
        label->color = stands ? theme.panel : theme.text;
    }
    // The mark's own state remembers what was last shown, so the label is recolored only on a
    // change.
    if (!mark || mark->IsActive() == isChosen) return;
    mark->SetActive(isChosen);
    if (label) label->color = theme.Of(isChosen ? Tone::Accent : Tone::Text);
}

COMPONENT(Slot) {
    field.Base<Button>();
    field("picture", &Slot::picture);
    field("amount", &Slot::amount);
    field("badge", &Slot::badge);
    field("cooldown", &Slot::cooldown);
}

COMPONENT(FormRow) { field("caption", &FormRow::caption); }

// Toggles

COMPONENT(Toggle) {
    field.Base<Control>();
    field("track", &Toggle::track);
    field("knob", &Toggle::knob);
    field("isOn", &Toggle::isOn_);
}

void Toggle::SetOn(bool isOn) {
    if (std::exchange(isOn_, isOn) != isOn) Changed(isOn);
}

// The knob goes where the arrow points.
void Toggle::OnKey(const Keystroke& stroke) {
    if (IsSideways(stroke.Pressed)) SetOn(stroke.Pressed == Key::Right);
    else Clickable::OnKey(stroke);
}

void Toggle::Present() {
    if (!track || !knob) return;
    const Theme& theme = Theme::Current();
    track->color = isOn_ ? theme.accent : theme.control;
    knob->color = isOn_ ? theme.panel : theme.note;
    if (Layout* layout = track->Owner().Get<Layout>()) layout->along = isOn_ ? Align::End : Align::Start;
}

// Sliders

COMPONENT(Slider) {
    field.Base<Control>();
    field("track", &Slider::track);
    field("filled", &Slider::filled);
    field("knob", &Slider::knob);
    field("value", &Slider::value_);
    field("min", &Slider::min_);
    field("max", &Slider::max_);
    field("wholeNumbers", &Slider::wholeNumbers_);
}

void Slider::SetValue(float value) {
    // Without this, the comparisons below would turn NaN into min_ and lose the value.
    if (std::isnan(value)) return;
    value = std::max(min_, std::min(wholeNumbers_ ? Round(value) : value, max_));
    if (std::exchange(value_, value) != value) Changed(value);
}

void Slider::SetRange(float min, float max) {
    min_ = min;
    // An upside-down range shrinks to its lower end: 5 to 2 becomes 5 to 5.
    max_ = std::max(min, max);
    SetValue(value_);
}

void Slider::SetWholeNumbers(bool areWhole) {
    wholeNumbers_ = areWhole;
    SetValue(value_);
}

void Slider::Present() {
    // A range without extent would divide by zero. With 10 to 20, a value of 15 gives 5 / 10 =
    // 0.5.
    const float fraction = max_ > min_ ? (value_ - min_) / (max_ - min_) : 0;
    if (filled) filled->anchorMax.x = fraction;
    // With both anchors alike the knob moves and keeps its width, while the filled part is
    // stretched.
    if (knob) knob->anchorMin.x = knob->anchorMax.x = fraction;
}

void Slider::OnDrag(const Pointer& pointer) {
    if (Heeds(pointer)) SetValue(Lerp(min_, max_, track->FractionAt(pointer.Position).x));
}

void Slider::OnKey(const Keystroke& stroke) {
    constexpr float StepsOfTheKeys = 20;
    // 0 to 100 gives steps of 5. With whole numbers, 0 to 10 would give 0.5, which is raised to 1
    // so that a press gets to the next number.
    const float step = std::max((max_ - min_) / StepsOfTheKeys, wholeNumbers_ ? 1.0f : 0.0f);
    if (stroke.Pressed == Key::Left) SetValue(value_ - step);
    if (stroke.Pressed == Key::Right) SetValue(value_ + step);
    if (stroke.Pressed == Key::Home) SetValue(min_);
    if (stroke.Pressed == Key::End) SetValue(max_);
}

// Tabs

COMPONENT(Tabs) {
    field("buttons", &Tabs::buttons);
    field("pages", &Tabs::pages);
    field("value", &Tabs::value_);
}

void Tabs::OnStart() {
    for (int i = 0; i < std::ssize(buttons); ++i) buttons[i]->Clicked.Add(this, [this, i] { SetValue(i); });
}

void Tabs::SetValue(int value) {
    // max() is applied last, so that without buttons the value is 0 and not -1.
    value = std::max(0, std::min(value, static_cast<int>(buttons.size()) - 1));
    if (std::exchange(value_, value) == value) return;
    for (int i = 0; i < std::ssize(buttons); ++i) buttons[i]->isChosen = i == value;
    for (int i = 0; i < std::ssize(pages); ++i) pages[i]->SetActive(i == value);
    Changed(value);
}

}  // namespace engine::ui
