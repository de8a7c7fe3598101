#include "engine/ui/HurtFlash.h"

#include "engine/base/Damping.h"
#include "engine/base/Screen.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/OneFrame.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

void HurtFlash::Watch(int health, float seconds) {
    constexpr float Least = 0.3f, Visible = 0.02f;
    constexpr float Lasting = 1, Swelling = 0.5f, Fading = 1.5f;  // seconds
    const int before = std::exchange(last_, health);
    sinceHit_ += seconds;
    if (sinceHit_ > Lasting) pain_ = 0;
    if (health < before) {
        const float hit = 3 * static_cast<float>(before - health) / static_cast<float>(before);
        pain_ = std::clamp(hit, std::max(pain_, Least), 1.0f);
        sinceHit_ = 0;
    }
    strength_ = Lerp(strength_, pain_, DampedShare(pain_ > strength_ ? Swelling : Fading, seconds));
    if (strength_ < Visible) return;
    constexpr int Bands = 16;  // one inside the other
    constexpr float Width = 8, Opacity = 0.07f;
    const float scale = ScreenScale(), width = std::round(Width * scale);  // whole pixels, or stripes show between them
    Color red = Theme::Current().bad;
    for (int band = 0; band < Bands; ++band) {
        const Vec2 inset(width * static_cast<float>(band));
        red.A = 1 - std::pow(1 - Opacity * strength_, static_cast<float>(Bands - band));
        ShowImage({inset, Vec2(Screen::Size()) - inset}, {.color = red, .ring = width / scale});
    }
}

}  // namespace engine::ui
