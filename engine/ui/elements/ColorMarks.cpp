/*
 * Splits a label's text into letters and the colour changes that its marks ask for, each change
 * tied to the index of the first letter it affects. LettersOf walks the text from the front and
 * takes a mark, an escaped bracket or a run of plain text at each step, with a stack of open
 * colours. Harmless writes text so that this walk finds no marks in it.
 */
#include "engine/ui/elements/ColorMarks.h"

#include "engine/base/ColorText.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

namespace {

constexpr std::string_view Opening = "<color=", Closing = "</color>";
constexpr std::string_view PlainBracket = "<\u2060";  // with a word joiner, which cannot be seen
constexpr size_t LongestColor = 16;

std::optional<Color> ColorCalled(std::string_view name) {
    const Theme& theme = Theme::Current();
    if (const Tone* tone = theme.colorNames.Find(std::string(name))) return theme.Of(*tone);
    return ReadHexColor(name);
}

// Takes a mark from the front of the text, if one stands there.
bool TakeMark(std::string_view& text, std::vector<Color>& open) {
    if (text.starts_with(Closing) && !open.empty()) {
        text.remove_prefix(Closing.size());
        open.pop_back();
        return true;
    }
    if (!text.starts_with(Opening)) return false;
    // The '>' has to be among the 16 bytes after the opening, so a name has 15 at the most. For
    // "red" the length is 3, and 7 + 3 + 1 = 11 bytes go.
    const size_t length = text.substr(Opening.size(), LongestColor).find('>');
    if (length == std::string_view::npos) return false;
    const std::optional<Color> color = ColorCalled(text.substr(Opening.size(), length));
    if (!color) return false;
    text.remove_prefix(Opening.size() + length + 1);
    open.push_back(*color);
    return true;
}

}  // namespace

MarkedText LettersOf(const LabelLook& label) {
    std::string_view text = label.text;
    if (!label.hasColorMarks) return {DecodeUtf8(text)};
    MarkedText marked;
    std::vector<Color> open;
    while (!text.empty()) {
        if (TakeMark(text, open)) {
            const auto letter = static_cast<uint32_t>(marked.Letters.size());
            marked.Colors.push_back({letter, open.empty() ? std::nullopt : std::optional(open.back())});
        } else if (text.starts_with(PlainBracket)) {
            marked.Letters += U'<';
            text.remove_prefix(PlainBracket.size());
        } else {
            // A bracket at the front was refused as a mark by now, so the search starts behind it.
            // That takes at least one byte and lets the loop end.
            const std::string_view plain = text.substr(0, text.find('<', 1));
            marked.Letters += DecodeUtf8(plain);
            text.remove_prefix(plain.size());
        }
    }
    return marked;
}

// Meant for labels with colour marks; without them LettersOf would keep the joiner as a letter.
std::string Harmless(std::string_view text) {
    std::string harmless;
    for (const char byte : text) {
        if (byte == '<') harmless += PlainBracket;
        else harmless += byte == '\n' ? ' ' : byte;
    }
    return harmless;
}

}  // namespace engine::ui
