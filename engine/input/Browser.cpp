/*
 * Checks an address and keeps it until TakeWish fetches it and leaves none; another Open before
 * that replaces it.
 */
#include "engine/input/Browser.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"

#include <algorithm>

namespace engine::Browser {

namespace {

PerPeer<std::optional<std::string>> wish;

// The desktop would also start programs and open files by their addresses.
bool IsPlainWebAddress(std::string_view address) {
    constexpr size_t Longest = 2000;
    const size_t scheme = address.starts_with("https://") ? 8 : address.starts_with("http://") ? 7 : 0;
    const auto isOdd = [](char letter) {
        // Leaves visible ASCII without quotes, backslashes and angle brackets.
        return letter <= ' ' || letter > '~' || std::string_view("\"'`\\<>").find(letter) != std::string_view::npos;
    };
    return scheme && address.size() > scheme && address.size() <= Longest && std::ranges::none_of(address, isOdd);
}

}  // namespace

bool Open(std::string_view address) {
    if (!IsPlainWebAddress(address)) {
        Log::Warning("The browser opens only http and https addresses");
        return false;
    }
    *wish = std::string(address);
    return true;
}

std::optional<std::string> TakeWish() { return std::exchange(*wish, std::nullopt); }

}  // namespace engine::Browser
