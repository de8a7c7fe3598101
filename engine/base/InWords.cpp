/*
 * Starts a new word at each capital that follows a character other than a capital, so a run of
 * capitals stays whole and swallows the word behind it: "loadXMLFile" becomes "Load XMLFile".
 */
#include "engine/base/InWords.h"

#include <cctype>

namespace engine {

std::string InWords(std::string_view name) {
    const auto isUpper = [&](size_t at) { return at < name.size() && name[at] >= 'A' && name[at] <= 'Z'; };
    std::string words;
    for (size_t i = 0; i < name.size(); ++i) {
        const auto letter = static_cast<unsigned char>(name[i]);
        if (i == 0) {
            words += static_cast<char>(std::toupper(letter));
        } else if (isUpper(i) && !isUpper(i - 1)) {
            words += ' ';
            // Only a following capital marks an abbreviation, so "planB" becomes "Plan b".
            words += isUpper(i + 1) ? name[i] : static_cast<char>(std::tolower(letter));  // abbreviations stay large
        } else {
            words += name[i];
        }
    }
    return words;
}

}  // namespace engine
