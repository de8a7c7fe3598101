#pragma once

#include "engine/scene/Routine.h"

#include <optional>
#include <string>
#include <string_view>

namespace engine {

// Where a server is reached, and the public key that it proves itself by: "203.0.113.5:5230/1f0c..."
struct ServerAddress {
    std::string Host;
    int Port = 0;
    std::string Key;

    static std::optional<ServerAddress> Parse(std::string_view text);
    std::string Text() const;
};

// For a server that all games on this machine share: starts the command unless its HTTP port answers, and asks it there how it
// is reached. The answer stays empty when it has not started. The start holds up a frame; before that, a waiting note is drawn.
Routine AskOwnServer(std::string command, int usualPort, std::string& answer);

}  // namespace engine
