#include "game/screens/PlayerText.h"

#include "engine/render/Text.h"

namespace game {

namespace {

// Not the control characters, the separators of lines and paragraphs, or what turns the direction of the text around it.
bool IsPrintable(char32_t letter) {
    const auto isIn = [&](char32_t first, char32_t last) { return letter >= first && letter <= last; };
    return !isIn(0, 0x1F) && !isIn(0x7F, 0x9F) && !isIn(0x2028, 0x202E) && !isIn(0x2066, 0x2069);
}

bool IsBlank(char32_t letter) {
    return (letter >= 0x2000 && letter <= 0x200B) ||
           std::u32string_view(U" \u00A0\u1680\u202F\u205F\u3000\uFEFF").find(letter) != std::u32string_view::npos;
}

std::u32string_view Trimmed(std::u32string_view letters) {
    while (!letters.empty() && IsBlank(letters.front())) letters.remove_prefix(1);
    while (!letters.empty() && IsBlank(letters.back())) letters.remove_suffix(1);
    return letters;
}

}  // namespace

bool IsName(std::string_view text) {
    constexpr size_t Longest = 32;
    const std::u32string letters = DecodeUtf8(text);
    return !letters.empty() && letters.size() <= Longest && std::ranges::all_of(letters, IsPrintable);
}

std::string AsChatLine(std::string_view text) {
    constexpr size_t Longest = 200;
    std::u32string letters = DecodeUtf8(text);
    std::ranges::replace_if(letters, std::not_fn(IsPrintable), U' ');
    return EncodeUtf8(Trimmed(Trimmed(letters).substr(0, Longest)));
}

}  // namespace game
