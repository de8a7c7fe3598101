/*
 * Takes web addresses apart, puts them together again and escapes text for use in them. Url::Parse
 * cuts its view from the front, piece by piece: scheme, host, port, and what is left is the path.
 * The helpers that take a view by reference move it past what they have read, so their order
 * matters.
 */
#include "engine/hosting/Url.h"

#include <arpa/inet.h>
#include <fmt/core.h>

#include <algorithm>
#include <cctype>
#include <charconv>

namespace engine {

namespace {

bool TakePrefix(std::string_view& text, std::string_view prefix) {
    if (!text.starts_with(prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

// Wants all the digits used up: "80x", an empty text, a sign or a number too big for unsigned
// yields nothing.
std::optional<unsigned> WholeNumber(std::string_view digits, int base) {
    unsigned value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
    return error == std::errc() && end == digits.data() + digits.size() ? std::optional(value) : std::nullopt;
}

bool IsUnreserved(unsigned char letter) {
    return (letter < 128 && std::isalnum(letter)) || letter == '-' || letter == '.' || letter == '_' || letter == '~';
}

// Takes the host from the front of "host:port".
std::optional<std::string> TakeHost(std::string_view& authority) {
    const bool isInBrackets = TakePrefix(authority, "[");
    // Without an end mark, find gives npos and the host is all that is left; a bracket that is not
    // closed then fails at TakePrefix.
    const std::string host(authority.substr(0, authority.find(isInBrackets ? ']' : ':')));
    authority.remove_prefix(host.size());
    in6_addr address;
    const bool isValid = isInBrackets ? TakePrefix(authority, "]") && inet_pton(AF_INET6, host.c_str(), &address) == 1
                                      : !host.empty() && std::ranges::all_of(host, IsUnreserved);
    return isValid ? std::optional(host) : std::nullopt;
}

}  // namespace

std::optional<Url> Url::Parse(std::string_view text) {
    if (std::ranges::any_of(text, [](unsigned char letter) { return letter <= ' ' || letter == 127; })) return std::nullopt;
    const bool isSecure = TakePrefix(text, "https://");
    if (!isSecure && !TakePrefix(text, "http://")) return std::nullopt;

    std::string_view authority = text.substr(0, text.find('/'));
    const std::string_view path = text.substr(authority.size());
    const std::optional<std::string> host = TakeHost(authority);
    std::optional<unsigned> port = isSecure ? 443 : 80;
    // Once "a:8080" has lost its host, ":8080" gives 8080. Anything else behind the host, or a
    // colon without a number, refuses the whole address.
    if (!authority.empty()) port = TakePrefix(authority, ":") ? WholeNumber(authority, 10) : std::nullopt;
    if (!host || !port || *port > 65535) return std::nullopt;
    return Url{isSecure, *host, static_cast<int>(*port), path.empty() ? "/" : std::string(path)};
}

std::string Url::Origin() const {
    // Only an IPv6 host holds a colon, and Parse has taken its brackets off.
    const bool needsBrackets = Host.find(':') != std::string::npos;
    return fmt::format("{}://{}:{}", IsSecure ? "https" : "http", needsBrackets ? "[" + Host + "]" : Host, Port);
}

bool Url::IsOnThisMachine() const {
    in_addr four;
    in6_addr six;
    if (inet_pton(AF_INET, Host.c_str(), &four) == 1) return ntohl(four.s_addr) >> 24 == 127;
    if (inet_pton(AF_INET6, Host.c_str(), &six) == 1) return IN6_IS_ADDR_LOOPBACK(&six);
    return Host == "localhost";
}

bool IsSafeForSecrets(std::string_view url) {
    const std::optional<Url> parts = Url::Parse(url);
    return parts && (parts->IsSecure || parts->IsOnThisMachine());
}

std::string UrlEscaped(std::string_view text) {
    std::string escaped;
    for (const unsigned char letter : text) {
        if (IsUnreserved(letter)) escaped += static_cast<char>(letter);
        else escaped += fmt::format("%{:02X}", letter);
    }
    return escaped;
}

std::string UrlUnescaped(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        // A percent sign without two hex digits behind it stays as it is: "%41%4" becomes "A%4".
        const auto code = text[0] == '%' && text.size() >= 3 ? WholeNumber(text.substr(1, 2), 16) : std::nullopt;
        plain += code ? static_cast<char>(*code) : text[0];
        text.remove_prefix(code ? 3 : 1);
    }
    return plain;
}

}  // namespace engine
