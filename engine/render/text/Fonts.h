#pragma once

#include "engine/render/Text.h"

// The font files, read through HarfBuzz and FreeType. Any thread may call. A font that is missing is reported once, and
// its texts have no glyphs.
namespace engine {

struct GlyphRun {
    std::vector<Glyph> Glyphs;
    float Width = 0;
};
GlyphRun ShapeLetters(std::u32string_view letters, Typeface face, Digits digits);

struct GlyphForm {
    Typeface Face;
    uint32_t Index;
    bool IsRim = false;  // grown on all sides, to lie behind the glyph itself
};

struct GlyphImage {
    Int2 Size{0, 0};
    Int2 UpperLeft{0, 0};           // pixels right and up from the pen
    std::vector<uint8_t> Coverage;  // rows from the top
};
// `shift` moves the glyph right by a part of a pixel. Heights are hinted to whole pixels.
GlyphImage RasterizeGlyph(const GlyphForm& form, float pixelsPerEm, float shift);

// Closed outlines in ems, with y up; holes wind the other way. They stay valid for good.
using Contour = std::vector<Vec2>;
const std::vector<Contour>& ContoursOf(const GlyphForm& form);

}  // namespace engine
