#pragma once

#include "game/Game.h"

#include <string>

namespace game {

// All that a player needs to get onto a server. Whoever has it can play as that account.
struct JoinFile {
    std::string Address;
    int Port = 0;
    std::string ServerKey, Token;

    std::string Text() const;
    static JoinFile Read(const std::string& path);  // throws a std::runtime_error
};

}  // namespace game
