#pragma once

#include "engine/base/Dictionary.h"
#include "engine/base/Maths.h"
#include "engine/scene/Assets.h"

namespace engine::ui {

// What a colour means. Screens name these, and the theme says how they look.
enum class Tone : uint8_t { Text, Note, Accent, Good, Bad, Blue };

// The look of all screens: content/Interface/Theme.asset. Lengths are canvas units.
class Theme : public SettingsAsset {
public:
    static const Theme& Current();
    static Theme& Edit();  // for all screens of the peer, until its stage ends. Those that are there keep their sizes

    Color panel, card, popup, control, text, note, accent, good, bad, blue;
    Color shade, backdropTint, rim, hovered, pressed;
    float disabledOpacity = 0;
    Dictionary<std::string, Tone> colorNames;

    float noteSize = 0, textSize = 0, headingSize = 0, titleSize = 0, iconSize = 0;
    float smallGap = 0, gap = 0, largeGap = 0;
    float corner = 0, stroke = 0, controlHeight = 0, barHeight = 0, slotSize = 0, mapSize = 0, logHeight = 0;
    float captionWidth = 0, longCaptionWidth = 0, fieldWidth = 0, numberWidth = 0;
    float cornerWidth = 0, dialogWidth = 0, narrowestPage = 0, widestPage = 0;
    Vec2 smallestCanvas{1, 1};
    float narrowestCanvas = 1;  // in a window that is higher than wide
    float fadeSeconds = 0, toastSeconds = 0;

    Color Of(Tone tone) const;
};

constexpr Color WithOpacity(const Color& color, float opacity) { return {color.R, color.G, color.B, color.A * opacity}; }

}  // namespace engine::ui
