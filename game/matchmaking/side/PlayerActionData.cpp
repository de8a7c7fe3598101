#include "game/matchmaking/side/PlayerActionData.h"

#include "game/accounts/JsonRecord.h"

namespace game {

namespace {

// The record as it stands in the text.
struct Members {
    std::string PlayerName;
    int Action = 0;
    std::string ServerName;
    int Players = 0;
};
void ListMembers(Members& record, auto&& member) {
    member("playerName", record.PlayerName);
    member("playerAction", record.Action);
    member("serverName", record.ServerName);
    member("players", record.Players);
}

}  // namespace

std::string PlayerActionData::Write() const {
    const std::string count = players > 0 ? fmt::format(R"(, "players" :{})", players) : "";
    return fmt::format(R"({{"playerName" :{}, "playerAction" :{}, "serverName" :{}{}}})", Json(playerName).Write(),
                       static_cast<int>(playerAction), Json(serverName).Write(), count);
}

std::optional<PlayerActionData> PlayerActionData::Read(std::string_view text, std::string& why) {
    const std::optional<Members> members = ReadRecord<Members>(text, why);
    if (!members) return std::nullopt;
    return PlayerActionData{members->PlayerName, static_cast<PlayerActions>(members->Action), members->ServerName,
                            members->Players};
}

}  // namespace game
