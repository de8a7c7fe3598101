#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace engine {

// Where a server is reached, and what it proves itself by: its whole public key, or the code that stands for it. Programs write
// "203.0.113.5:5230/1f0c..." and people "203.0.113.5 K7QM-2XTR-9BWD-5HNP"; either of them can read both.
struct ServerAddress {
    std::string Host;
    int Port = 0;
    std::string Key;

    // Without a port the text means the usual one, if there is one.
    static std::optional<ServerAddress> Parse(std::string_view text, int usualPort = 0);
    // What a person has mistyped, as a sentence. Empty when it can be read.
    static std::string WhatIsWrong(std::string_view text);
    std::string Text() const;
    std::string Line(int usualPort) const;  // for people
};

// Whether the server that has proved to hold a key is the one that the client was told to expect. Nothing else decides it.
bool IsExpectedKey(std::string_view proven, std::string_view expected);

}  // namespace engine
