/*
 * Turns the body of a request into UTF-8 by way of iconv. A name outside the short list, or bytes
 * that do not convert, yields nothing.
 */
#include "engine/hosting/HttpListener.h"

#include <iconv.h>

#include <algorithm>

namespace engine {

// The library would look for a file of any name, so a stranger's never reaches it.
std::optional<std::string> HttpQuestion::Text() const {
    constexpr const char* Known[] = {"utf-8", "us-ascii", "iso-8859-1", "windows-1252", "utf-16", "utf-16le", "utf-16be"};
    const auto* known = std::ranges::find(Known, Encoding.empty() ? "utf-8" : Encoding);
    if (known == std::end(Known)) return std::nullopt;
    constexpr size_t LongestLetter = 4;
    // No encoding listed here has letters of less than one byte, and UTF-8 takes at most four, so
    // the converter cannot run out of room.
    std::string text(Body.size() * LongestLetter, '\0');
    char *from = const_cast<char*>(Body.data()), *to = text.data();
    size_t left = Body.size(), room = text.size();
    const iconv_t converter = ::iconv_open("UTF-8", *known);
    const bool worked = ::iconv(converter, &from, &left, &to, &room) != static_cast<size_t>(-1);
    ::iconv_close(converter);
    text.resize(text.size() - room);
    return worked ? std::optional(text) : std::nullopt;
}

}  // namespace engine
