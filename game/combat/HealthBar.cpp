#include "game/combat/HealthBar.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/combat/Health.h"

namespace game {

COMPONENT(HealthBar) { field("fill", &HealthBar::fill).Hidden(); }

SCREEN(HealthBar) {
    const ui::Box place = screen.InWorld();
    ui::Rect& rect = place.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.letsPointerThrough = true;
    self.fill = place.Bar(ui::Tone::Good);
    self.fill->Owner().Parent()->Get<ui::Rect>()->size.x = ui::Theme::Current().slotSize;
}

void HealthBar::Show(int32_t health) {
    constexpr float Weak = 0.35f;
    const float share = std::clamp(static_cast<float>(health) / Health::maxHealth, 0.0f, 1.0f);
    fill->fill = share;
    fill->color = ui::Theme::Current().Of(share > Weak ? ui::Tone::Good : ui::Tone::Bad);
}

}  // namespace game
