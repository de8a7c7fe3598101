#pragma once

#include "game/Game.h"

#include <optional>
#include <string>
#include <string_view>

namespace game {

enum class PlayerActions : int { PlayerJoined, PlayerLeft, PlayerCheating, PlayerBeganHosting };

// What a host reports to the master server, as JSON on one line.
struct PlayerActionData {
    std::string playerName;
    PlayerActions playerAction = PlayerActions::PlayerJoined;
    std::string serverName;
    int players = 0;  // who are at the host now, itself included; 0: it doesn't say

    std::string Write() const;
    // None, with the reason in `why`, for what is no such record.
    static std::optional<PlayerActionData> Read(std::string_view text, std::string& why);
};

}  // namespace game
