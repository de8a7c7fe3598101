#include "game/rig/Crosshair.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Tween.h"
#include "engine/ui/Blocks.h"

namespace game {

COMPONENT(Crosshair) {
    field("mark", &Crosshair::mark).Hidden();
    field("blockedMark", &Crosshair::blockedMark).Hidden();
}

SCREEN(Crosshair) {
    const ui::Box middle = screen.Corner(ui::Corner::Top);
    middle.Get<ui::Rect>().Anchor({0.5f, 0.5f});
    middle.Get<ui::Rect>().letsPointerThrough = true;
    self.mark = middle.Icon("add");
    self.blockedMark = middle.Icon("block");
    self.blockedMark->Owner().SetActive(false);
}

void Crosshair::SetBlocked(bool isBlocked) {
    mark->Owner().SetActive(!isBlocked);
    blockedMark->Owner().SetActive(isBlocked);
}

void Crosshair::ShowHit() {
    constexpr float Seconds = 0.4f;
    const ui::Theme& theme = ui::Theme::Current();
    StopTweens(*this);
    StartTween(*this, theme.bad, theme.text, {.Seconds = Seconds, .Easing = Ease::InOutQuad},
               [this](const Color& color) { mark->color = blockedMark->color = color; });
}

}  // namespace game
