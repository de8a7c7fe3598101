/*
 * Parses a hex color into channels from 0 to 1, with opacity 1 unless eight digits are given.
 */
#include "engine/base/ColorText.h"

#include <charconv>

namespace engine {

std::optional<Color> ReadHexColor(std::string_view text) {
    if (!text.starts_with('#')) return std::nullopt;
    text.remove_prefix(1);
    if (text.size() != 3 && text.size() != 6 && text.size() != 8) return std::nullopt;
    const size_t digits = text.size() == 3 ? 1 : 2;
    float channels[] = {0, 0, 0, 1};
    for (size_t i = 0; i * digits < text.size(); ++i) {
        const char* first = &text[i * digits];
        unsigned value = 0;
        // Parsing stops at the first character that isn't a hex digit, so a short read means bad
        // text.
        if (std::from_chars(first, first + digits, value, 16).ptr != first + digits) return std::nullopt;
        // "#AAA" gives 10 / 15, the same as 170 / 255 for "AA".
        channels[i] = static_cast<float>(value) / (digits == 1 ? 15 : 255);
    }
    return Color{channels[0], channels[1], channels[2], channels[3]};
}

}  // namespace engine
