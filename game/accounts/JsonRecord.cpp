#include "game/accounts/JsonRecord.h"

#include <charconv>

namespace game {

std::optional<int> ParseDecimal(std::string_view text) {
    int value = 0;
    const char* end = text.data() + text.size();
    const std::from_chars_result read = std::from_chars(text.data(), end, value);
    return read.ec == std::errc() && read.ptr == end ? std::optional(value) : std::nullopt;
}

bool json::Read(const Json& json, std::map<int, bool>& flags) {
    for (const auto& [name, flag] : json.Members()) {
        const std::optional<int> key = ParseDecimal(name);
        if (!key || !Read(flag, flags[*key])) return false;
    }
    return json.IsObject();
}

}  // namespace game
