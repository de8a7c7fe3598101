#include "engine/ui/HitMarks.h"

#include "engine/base/Screen.h"
#include "engine/render/ScreenArrow.h"
#include "engine/ui/OneFrame.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

static constexpr float Shown = 1.6f, Fading = 0.6f;  // seconds

// Further shots from the same side only make its mark last.
void HitMarks::Add(const Vec3& way) {
    constexpr float SameSide = 0.9f;  // the cosine between both ways
    const Vec3 flat = NormalizedSafe(Flat(way));
    if (flat == Zero) return;
    std::erase_if(marks_, [&](const Mark& mark) { return Dot(mark.Way, flat) > SameSide; });
    marks_.push_back({flat, Shown});
}

void HitMarks::Show(const SceneCamera& camera, float seconds) {
    constexpr float Radius = 0.3f, Width = 8, Degrees = 32;  // of the picture's height; canvas units
    const Vec2 screen(Screen::Size());
    for (Mark& mark : marks_) {
        mark.Left -= seconds;
        Color red = Theme::Current().bad;
        red.A = std::clamp(mark.Left / Fading, 0.0f, 1.0f);
        ShowArc(screen / 2.0f, Radius * screen.y, {DegreesOfArrow(mark.Way, camera), Degrees}, Width, red);
    }
    std::erase_if(marks_, [](const Mark& mark) { return mark.Left <= 0; });
}

}  // namespace engine::ui
