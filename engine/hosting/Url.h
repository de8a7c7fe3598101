#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace engine {

struct Url {
    bool IsSecure = false;  // https
    std::string Host;       // without the brackets of an IPv6 address
    int Port = 0;
    std::string Path;  // with its query; at least "/"

    static std::optional<Url> Parse(std::string_view text);  // http and https, without a user name
    std::string Origin() const;                              // "http://127.0.0.1:5226"
    bool IsOnThisMachine() const;                            // "localhost" or a loopback address
};

// A password or a token may go there: over https, or to this machine.
bool IsSafeForSecrets(std::string_view url);

std::string UrlEscaped(std::string_view text);  // percent-encoding of all but letters, digits and -._~
std::string UrlUnescaped(std::string_view text);

}  // namespace engine
