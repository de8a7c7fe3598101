#include "game/screens/PlayerText.h"

#include "engine/base/Letters.h"
#include "engine/render/Text.h"

namespace game {

namespace {

std::u32string_view Trimmed(std::u32string_view letters) {
    while (!letters.empty() && IsBlank(letters.front())) letters.remove_prefix(1);
    while (!letters.empty() && IsBlank(letters.back())) letters.remove_suffix(1);
    return letters;
}

}  // namespace

bool IsName(std::string_view text) { return engine::IsName(DecodeUtf8(text)); }

bool IsWorldName(std::string_view text) { return IsName(text) && text.find_first_of("<>") == std::string_view::npos; }

std::string AsName(std::string_view text) {
    constexpr size_t Longest = 32;
    std::u32string letters = DecodeUtf8(text);
    std::erase_if(letters, [](char32_t letter) { return letter != ' ' && !engine::IsName({&letter, 1}); });
    return EncodeUtf8(Trimmed(Trimmed(letters).substr(0, Longest)));
}

std::string AsChatLine(std::string_view text, size_t mostLetters) {
    std::u32string letters = DecodeUtf8(text);
    std::ranges::replace_if(letters, std::not_fn(IsPrintable), U' ');
    return EncodeUtf8(Trimmed(Trimmed(letters).substr(0, mostLetters)));
}

}  // namespace game
