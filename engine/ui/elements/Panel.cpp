#include "engine/ui/Panel.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Controls.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

COMPONENT(Panel) { field("isModal", &Panel::isModal); }

COMPONENT(Toast) {
    field.Base<Panel>();
    field("label", &Toast::label);
}

void Panel::Show() {
    isLeaving_ = false;
    Owner().SetActive(true);
}

void Panel::Hide() {
    const bool canFade = IsActiveAndEnabled() && GetStage().IsPlaying() && faded_ > 0;
    if (!canFade) return Owner().SetActive(false);
    isLeaving_ = true;
    if (Control* focused = Control::Focused(); focused && focused->Owner().IsBelow(Owner())) focused->Unfocus();
}

float Panel::Opacity() const { return faded_ * (2 - faded_); }

void Panel::OnEnable() {
    faded_ = 0;
    if (Control* focused = Control::Focused(); isModal && focused && !focused->Owner().IsBelow(Owner())) focused->Unfocus();
}

void Panel::OnFrame() {
    const float seconds = Theme::Current().fadeSeconds;
    const float step = seconds > 0 ? GetStage().Time.Now().UnscaledDelta / seconds : 1;
    faded_ = std::clamp(faded_ + (isLeaving_ ? -step : step), 0.0f, 1.0f);
    if (isLeaving_ && faded_ == 0) Owner().SetActive(false);
}

void Toast::Say(std::string text) {
    label->text = std::move(text);
    secondsLeft_ = Theme::Current().toastSeconds;
    Show();
}

void Toast::OnFrame() {
    Panel::OnFrame();
    if (!secondsLeft_ || (*secondsLeft_ -= GetStage().Time.Now().UnscaledDelta) > 0) return;
    secondsLeft_.reset();
    Hide();
}

}  // namespace engine::ui
