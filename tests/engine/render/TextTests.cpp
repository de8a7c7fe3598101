/*
 * Checks how text becomes glyphs: decoding damaged UTF-8, boxes for unknown letters, widths,
 * wrapping, the dots at a cut, and quads whose glyphs have left the atlas. Shaped() builds the
 * text under test and GlyphsOf() reduces its layout to glyph indexes, so the tests compare one
 * text with another and need no numbers from a font. The atlas is shared between quad lists: the
 * last test fills it through one list until another goes stale.
 */
#include "engine/render/QuadList.h"
#include "engine/render/Text.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

ShapedText Shaped(std::string_view text, Typeface face = Typeface::Regular, Digits digits = Digits::Narrow) {
    return {DecodeUtf8(text), face, digits};
}

std::vector<uint32_t> GlyphsOf(std::string_view text, Typeface face = Typeface::Regular) {
    std::vector<uint32_t> indexes;
    for (const Glyph& glyph : Shaped(text, face).Arrange().Glyphs) indexes.push_back(glyph.Index);
    return indexes;
}

TEST(Text, BadBytesBecomeBoxesAndTakeNoLetterWithThem) {
    // A byte that belongs to no valid letter becomes one box, and decoding goes on right behind
    // it. In E2 82 z the third byte of the letter is missing, so two boxes appear and the z
    // survives.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"Zoë Жанна €😀", "Zoë Жанна €😀"},  {"a\xC3", "a□"}, {"\xE2\x82z", "□□z"}, {"\xC0\xAF", "□□"}, {"\xED\xA0\x80", "□□□"},
        {"\xF4\x90\x80\x80\xFF", "□□□□□"},
    };
    for (const auto& [bytes, read] : cases) EXPECT_EQ(EncodeUtf8(DecodeUtf8(bytes)), read);
}

TEST(Text, UnknownLettersAndIconsShowAsABox) {
    for (const Typeface face : {Typeface::Regular, Typeface::Mono}) EXPECT_EQ(GlyphsOf("車\x07", face), GlyphsOf("□□", face));
    EXPECT_THAT(GlyphsOf("ëЖ"), testing::Each(testing::Ne(GlyphsOf("□")[0])));
    EXPECT_EQ(GlyphsOf("directions_car", Typeface::Icons).size(), 1u);
    EXPECT_NE(GlyphsOf("directions_car", Typeface::Icons), GlyphsOf("no_such_icon", Typeface::Icons));
    EXPECT_EQ(GlyphsOf("no_such_icon", Typeface::Icons).size(), 1u);
}

TEST(Text, DigitsAndColumnsCanHaveOneWidth) {
    const auto widthOf = [](const char* text) { return Shaped(text, Typeface::Regular, Digits::OfOneWidth).Width(); };
    EXPECT_LT(Shaped("111").Width(), Shaped("408").Width());
    EXPECT_EQ(widthOf("111"), widthOf("408"));
    EXPECT_EQ(Shaped("i ->", Typeface::Mono).Width(), Shaped("WWWW", Typeface::Mono).Width());
}

TEST(Text, WrapsAtBlanksAndInsideWordsOnlyWhenItMust) {
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"", {""}},
        {"one two three", {"one two", "three"}},
        {"one\n\ntwo\n", {"one", "", "two"}},
        {"seventy     x", {"seventy", "x"}},
        {"well-known", {"well-", "known"}},
        {"a abcdefghij", {"a", "abcdefg", "hij"}},
    };
    // Room for seven letters of equal width: "one two three" breaks after "one two", and
    // "abcdefghij" has to break after "abcdefg".
    const float width = Shaped("1234567", Typeface::Mono).Width();
    for (const auto& [text, expected] : cases) {
        const TextBlock block = Shaped(text, Typeface::Mono).Arrange(width, Overflow::Wrap);
        std::vector<std::string> lines;
        for (const TextLine& line : block.Lines) {
            lines.emplace_back();
            // Letter is used as a byte index into text, which fits because the cases are plain
            // ASCII.
            for (const Glyph& glyph : block.GlyphsOf(line)) lines.back() += text[glyph.Letter];
        }
        EXPECT_EQ(lines, expected);
    }
    // With no room at all a line still takes one letter, so wrapping comes to an end.
    EXPECT_EQ(Shaped("abc").Arrange(0, Overflow::Wrap).Lines.size(), 3u);
}

TEST(Text, EndsWithDotsWhereItIsCut) {
    const ShapedText name = Shaped("Alexandra Konstantinovna");
    // A text that fits exactly is not cut: it still ends with its own "a".
    EXPECT_EQ(name.Arrange(name.Width(), Overflow::Ellipsis).Glyphs.back().Index, GlyphsOf("a")[0]);
    const TextBlock cut = name.Arrange(5, Overflow::Ellipsis);
    EXPECT_EQ(cut.Glyphs.back().Index, GlyphsOf("…")[0]);
    EXPECT_THAT(cut.Size.x, testing::AllOf(testing::Le(5), testing::Gt(4)));
    // Even a negative width leaves one glyph.
    EXPECT_EQ(name.Arrange(-1, Overflow::Ellipsis).Glyphs.size(), 1u);
}

TEST(Text, AListKnowsWhenItsGlyphsHaveLeftTheAtlas) {
    const TextBlock text = Shaped("ABCDEFGHIJKLMNOPQRSTUVWXYZ").Arrange();
    QuadList early, large;
    early.AddGlyphs(FlatPlace().At({0, 0}, 18), text.Glyphs, {});
    // Each size needs new glyphs in the atlas. The lower bound ends the loop if the early list
    // never goes stale.
    for (float size = 250; size > 200 && !early.IsStale(); --size)
        large.AddGlyphs(FlatPlace().At({0, 0}, size), text.Glyphs, {});
    EXPECT_TRUE(early.IsStale());
    // A stale list recovers by being cleared and filled again.
    early.Clear();
    early.AddGlyphs(FlatPlace().At({0, 0}, 18), text.Glyphs, {});
    EXPECT_FALSE(early.IsStale());
}

}  // namespace
}  // namespace engine
