/*
 * Turns UTF-8 into letters and back, and lays shaped letters out in lines. The constructor shapes
 * the whole text once into one run of glyphs, and Arrange cuts that run into paragraphs and lines
 * for a given width without shaping the text again. Where a pair of positions is called first and
 * end, both are indices into glyphs_, and end is one past the last glyph.
 */
#include "engine/render/Text.h"

#include "engine/render/text/Fonts.h"

namespace engine {

namespace {

// A width that was measured, scaled to units and back must still hold its text.
constexpr float Slack = 0.001f;

// Takes one letter from the front. A bad sequence loses only its first byte.
char32_t TakeLetter(std::string_view& text) {
    const auto lead = static_cast<uint8_t>(text.front());
    text.remove_prefix(1);
    const int length = std::countl_one(lead);
    if (length == 0) return lead;
    const auto following = static_cast<size_t>(length - 1);
    // A single leading 1 bit marks a following byte, which cannot begin a letter. The bytes after
    // the lead are taken away at the very end, so after a bad sequence each of them is looked at
    // again as a beginning.
    if (length == 1 || length > 4 || text.size() < following) return BoxLetter;

    char32_t letter = lead & (0x7F >> length);
    for (const char byte : text.substr(0, following)) {
        if ((byte & 0xC0) != 0x80) return BoxLetter;
        letter = letter << 6 | (byte & 0x3F);
    }
    // The least letter that needs one, two or three following bytes. C0 80 would decode to 0,
    // which is below 0x80, so such a longer spelling is refused.
    constexpr char32_t Least[] = {0, 0x80, 0x800, 0x10000};
    const bool isSurrogate = letter >= 0xD800 && letter <= 0xDFFF;
    if (letter < Least[following] || letter > 0x10FFFF || isSurrogate) return BoxLetter;
    text.remove_prefix(following);
    return letter;
}

bool IsBlank(char32_t letter) { return letter == ' ' || letter == '\t'; }

}  // namespace

std::u32string DecodeUtf8(std::string_view text) {
    std::u32string letters;
    letters.reserve(text.size());
    while (!text.empty()) letters += TakeLetter(text);
    return letters;
}

std::string EncodeUtf8(std::u32string_view letters) {
    std::string text;
    for (const char32_t letter : letters) {
        const int following = letter < 0x80 ? 0 : letter < 0x800 ? 1 : letter < 0x10000 ? 2 : 3;
        constexpr uint32_t Lead[] = {0, 0xC0, 0xE0, 0xF0};
        text += static_cast<char>(Lead[following] | letter >> 6 * following);
        for (int i = following - 1; i >= 0; --i) text += static_cast<char>(0x80 | (letter >> 6 * i & 0x3F));
    }
    return text;
}

float TextBlock::BaseOf(size_t line) const {
    return Size.y / 2 - (static_cast<float>(line) + 0.5f) * LineHeightOf(Face) - CapitalHeightOf(Face) / 2;
}

ShapedText::ShapedText(std::u32string letters, Typeface face, Digits digits) : letters_(std::move(letters)), face_(face) {
    if (letters_.empty()) return;
    GlyphRun run = ShapeLetters(letters_, face, digits);
    glyphs_ = std::move(run.Glyphs);
    end_ = run.Width;
    for (size_t first = 0; first < glyphs_.size();) {
        const size_t end = EndOfParagraph(first);
        width_ = std::max(width_, PenOf(end) - PenOf(first));
        first = end + 1;
    }
}

float ShapedText::PenBefore(size_t letter) const {
    // Needs glyphs_ in the order of their letters. A letter without a glyph of its own, as in a
    // ligature, gets the pen of the next glyph.
    return PenOf(static_cast<size_t>(std::ranges::lower_bound(glyphs_, letter, {}, &Glyph::Letter) - glyphs_.begin()));
}

TextBlock ShapedText::Arrange(float width, Overflow overflow) const {
    TextBlock block{.Face = face_};
    block.Glyphs.reserve(glyphs_.size());
    size_t first = 0;
    // Runs at least once, so an empty text still has one line and its height.
    do {
        const size_t end = EndOfParagraph(first);
        const bool fits = first == end || PenOf(end) - PenOf(first) <= width + Slack;
        if (fits || overflow == Overflow::RunsOn) AddLine(block, first, end);
        else if (overflow == Overflow::Ellipsis) AddShortenedLine(block, first, end, width);
        else AddWrappedLines(block, first, end, width);
        first = end + 1;
    } while (first < glyphs_.size());  // a "\n" at the very end begins no line

    for (const TextLine& line : block.Lines) block.Size.x = std::max(block.Size.x, line.Width);
    block.Size.y = static_cast<float>(block.Lines.size()) * LineHeightOf(face_);
    return block;
}

size_t ShapedText::EndOfParagraph(size_t first) const {
    while (first < glyphs_.size() && LetterOf(first) != '\n') ++first;
    return first;
}

// A letter is never parted from its accents.
size_t ShapedText::EndOfWhatFits(size_t first, size_t end, float width) const {
    size_t fits = first;
    for (size_t next = first + 1; next <= end && PenOf(next) - PenOf(first) <= width + Slack; ++next) {
        if (next == glyphs_.size() || glyphs_[next].Letter != glyphs_[next - 1].Letter) fits = next;
    }
    return fits;
}

// A line breaks at a blank or after a hyphen, and inside a word only when that is longer than the line.
size_t ShapedText::EndOfWrappedLine(size_t first, size_t end, float width) const {
    const size_t fits = EndOfWhatFits(first, end, width);
    if (fits == end) return end;
    // "ab cd" with room for four glyphs goes back from 4 to the blank at 2. AddWrappedLines then
    // skips that blank and goes on at "cd".
    for (size_t at = fits; at > first; --at) {
        if (IsBlank(LetterOf(at)) || LetterOf(at - 1) == '-') return at;
    }
    // One glyph goes on the line even when none fits, or AddWrappedLines would never come to an
    // end.
    return std::max(fits, first + 1);
}

size_t ShapedText::WithoutLastBlanks(size_t first, size_t end) const {
    while (end > first && IsBlank(LetterOf(end - 1))) --end;
    return end;
}

void ShapedText::AddLine(TextBlock& block, size_t first, size_t end) const {
    const float start = PenOf(first);
    block.Lines.push_back({static_cast<uint32_t>(block.Glyphs.size()), static_cast<uint32_t>(end - first), PenOf(end) - start});
    // Pens count from the start of the whole run, so each line takes off its own start to begin at
    // 0.
    for (size_t i = first; i < end; ++i) block.Glyphs.emplace_back(glyphs_[i]).Pen -= start;
}

void ShapedText::AddShortenedLine(TextBlock& block, size_t first, size_t end, float width) const {
    const GlyphRun dots = ShapeLetters(U"…", face_, Digits::Narrow);
    // Searching to end - 1 leaves out at least one glyph, so glyphs_[cut] below exists. When the
    // dots leave no room, they are all that the line shows.
    const size_t cut = WithoutLastBlanks(first, EndOfWhatFits(first, end - 1, width - dots.Width));
    AddLine(block, first, cut);
    TextLine& line = block.Lines.back();
    for (const Glyph& dot : dots.Glyphs) {
        // The dots stand for the first letter that was cut, which keeps the block's glyphs in the
        // order of their letters.
        block.Glyphs.push_back({.Index = dot.Index, .Letter = glyphs_[cut].Letter, .Pen = line.Width + dot.Pen});
        ++line.Count;
    }
    line.Width += dots.Width;
}

void ShapedText::AddWrappedLines(TextBlock& block, size_t first, size_t end, float width) const {
    do {
        const size_t lineEnd = EndOfWrappedLine(first, end, width);
        AddLine(block, first, WithoutLastBlanks(first, lineEnd));
        first = lineEnd;
        while (first < end && IsBlank(LetterOf(first))) ++first;
    } while (first < end);
}

}  // namespace engine
