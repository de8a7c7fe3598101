#pragma once

#include "engine/base/Maths.h"

#include <string_view>
#include <vector>

namespace engine {

// A letter as strokes of a pen. Capitals are 1 high and stand on y = 0.
struct Glyph {
    std::vector<std::vector<Vec2>> Strokes;
    float Width = 0;
};

inline constexpr float GlyphGap = 0.27f;  // between two letters
inline constexpr float PenWidth = 0.14f;

const Glyph& GlyphOf(char letter);  // a box for what has no glyph
float TextWidth(std::string_view text);

}  // namespace engine
