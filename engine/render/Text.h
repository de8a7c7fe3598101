#pragma once

#include "engine/base/Maths.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Text, from letters to lines of glyphs. All lengths are ems: a text of size 18 is 18 times as large. They are free of
// hinting, so lines break at the same places on every screen.
namespace engine {

enum class Typeface : uint8_t {
    Regular,
    SemiBold,
    Mono,   // for columns made of blanks
    Icons,  // the text is an icon's name: "directions_car"
};
enum class Digits : uint8_t { Narrow, OfOneWidth };
// What happens to a line that is too long.
enum class Overflow : uint8_t { Ellipsis, Wrap, RunsOn };

constexpr float LineHeightOf(Typeface face) { return face == Typeface::Icons ? 1 : 4 / 3.0f; }
constexpr float CapitalHeightOf(Typeface face) { return face == Typeface::Icons ? 1 : 0.727f; }

// Stands for bad bytes, and is drawn for letters that the font lacks.
inline constexpr char32_t BoxLetter = U'□';
std::u32string DecodeUtf8(std::string_view text);
std::string EncodeUtf8(std::u32string_view letters);

struct Glyph {
    uint32_t Index = 0;   // in its font
    uint32_t Letter = 0;  // the first of the text's letters that it shows
    float Pen = 0;        // from the start of its line
    Vec2 Offset{0, 0};    // from the pen, for accents
};

struct TextLine {
    uint32_t First = 0, Count = 0;  // its glyphs
    float Width = 0;
};

struct TextBlock {
    Typeface Face = Typeface::Regular;
    std::vector<Glyph> Glyphs;
    std::vector<TextLine> Lines;  // at least one
    Vec2 Size{0, 0};

    std::span<const Glyph> GlyphsOf(const TextLine& line) const { return std::span(Glyphs).subspan(line.First, line.Count); }
    // How far a line's base line lies above the block's middle. Capitals stand in the middle of their line.
    float BaseOf(size_t line) const;
    // Where a line's base line starts, from the block's middle, when all lines are centred.
    Vec2 StartAroundMiddle(size_t line) const { return {-Lines[line].Width / 2, BaseOf(line)}; }
};

// A text whose glyphs are chosen and kerned, ready to be set at any width. The first one loads its font.
class ShapedText {
public:
    ShapedText() = default;
    ShapedText(std::u32string letters, Typeface face, Digits digits = Digits::Narrow);

    float Width() const { return width_; }  // of the longest line, when only "\n" breaks lines
    TextBlock Arrange(float width = INFINITY, Overflow overflow = Overflow::RunsOn) const;
    // Where a caret stands before this letter, or after the last one, in a text of one line.
    float PenBefore(size_t letter) const;

private:
    char32_t LetterOf(size_t glyph) const { return letters_[glyphs_[glyph].Letter]; }
    float PenOf(size_t glyph) const { return glyph < glyphs_.size() ? glyphs_[glyph].Pen : end_; }
    size_t EndOfParagraph(size_t first) const;
    size_t EndOfWhatFits(size_t first, size_t end, float width) const;
    size_t EndOfWrappedLine(size_t first, size_t end, float width) const;
    size_t WithoutLastBlanks(size_t first, size_t end) const;
    void AddLine(TextBlock& block, size_t first, size_t end) const;
    void AddShortenedLine(TextBlock& block, size_t first, size_t end, float width) const;
    void AddWrappedLines(TextBlock& block, size_t first, size_t end, float width) const;

    std::u32string letters_;
    Typeface face_ = Typeface::Regular;
    std::vector<Glyph> glyphs_;  // as one endless line
    float end_ = 0, width_ = 0;
};

int LoadedFontCount();  // a process that shows nothing has none

}  // namespace engine
