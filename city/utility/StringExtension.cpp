/*
 * Turns an identifier in camel case into a readable label.
 */
#include "city/utility/StringExtension.h"

namespace city::StringExtension {

std::string CamelToLabel(std::string_view sourceCamelString) {
    const auto isUpper = [](char c) { return c >= 'A' && c <= 'Z'; };
    std::string label;
    for (char c : sourceCamelString) {
        if (c == '_') continue;
        if (label.empty() && c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
        // Every capital gets a blank, so "maxHP" gives "Max H P". The blank before the first one
        // is trimmed below.
        if (isUpper(c)) label += ' ';
        label += c;
    }
    const auto first = label.find_first_not_of(" \t\r\n");
    return first == std::string::npos ? "" : label.substr(first, label.find_last_not_of(" \t\r\n") - first + 1);
}

}  // namespace city::StringExtension
