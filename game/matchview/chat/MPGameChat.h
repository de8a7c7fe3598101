#pragma once

#include "engine/hosting/RateLimit.h"
#include "engine/relay/RoomView.h"
#include "game/Game.h"

namespace game {

enum class AllowedChannels : int32_t { Team, Squad, All };

// What is said in a match. Every peer decides for itself which lines it shows, so a changed game can read them all. Whoever
// comes later gets the earlier lines. It also shows what MPDebug::Log has to say to this player, and only that while it is
// switched off.
//
// Raises "OnGetMessage" (std::string line, MessageType, bool false).
class MPGameChat final : public Component {
public:
    AllowedChannels allowedChannel = AllowedChannels::Team;       // whose lines are shown
    std::vector<int32_t> mutedPlayers;                            // by their numbers in the room
    std::vector<std::string> forbiddenWords{"f00k", "Zorbanax"};  // lines with one of them are not shown

    static MPGameChat* Instance();

    void AddMessage(const std::string& message, bool broadcast);               // a whole line; else it is for this player alone
    void AddChatMessage(const std::string& message, const RoomMessage& info);  // from any player
    bool IsMessageClean(int32_t senderId, std::string_view message) const;

    void OnCreate() override;

private:
    RateLimit rate_{{.Tries = 10, .Seconds = 10}};  // of lines from one player
};

}  // namespace game
