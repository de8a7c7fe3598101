#pragma once

#include <string_view>

// Rules for what players write, letter by letter: DecodeUtf8 makes code points of a text.
namespace engine {

bool IsPrintable(char32_t letter);  // neither breaks the line nor turns the direction of the text around it
bool IsBlank(char32_t letter);      // also one without a width

// What an account, a player or a world may be called: 1 to 32 letters that can be seen, with plain blanks only between them.
// So no two names differ by something that nobody sees.
bool IsName(std::u32string_view letters);

}  // namespace engine
