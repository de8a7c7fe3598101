#include "engine/ui/HurtFlash.h"

#include "engine/base/Screen.h"
#include "engine/ui/OneFrame.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

void HurtFlash::Watch(int health, float seconds) {
    constexpr float Least = 0.4f, Fading = 0.8f;  // seconds
    const int before = std::exchange(last_, health);
    const float hit = health < before ? 3 * static_cast<float>(before - health) / static_cast<float>(before) : 0;
    strength_ = std::max(strength_ - seconds / Fading, hit > 0 ? std::clamp(hit, Least, 1.0f) : 0);
    if (strength_ <= 0) return;
    constexpr int Bands = 16;  // each lies over the wider ones, so that the red fades towards the middle
    constexpr float Width = 8, Opacity = 0.07f;
    Color red = Theme::Current().bad;
    red.A = Opacity * strength_;
    for (int band = 1; band <= Bands; ++band)
        ShowImage({{0, 0}, Vec2(Screen::Size())}, {.color = red, .ring = Width * static_cast<float>(band)});
}

}  // namespace engine::ui
