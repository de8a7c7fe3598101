#include "game/matchmaking/side/PlayerActionData.h"

#include "game/accounts/JsonRecord.h"

namespace game {

namespace {

// The record as it stands in the text.
struct Members {
    std::string PlayerName;
    int Action = 0;
    std::string ServerName;
};
void ListMembers(Members& record, auto&& member) {
    member("playerName", record.PlayerName);
    member("playerAction", record.Action);
    member("serverName", record.ServerName);
}

}  // namespace

std::string PlayerActionData::Write() const {
    return fmt::format(R"({{"playerName" :{}, "playerAction" :{}, "serverName" :{}}})", Json(playerName).Write(),
                       static_cast<int>(playerAction), Json(serverName).Write());
}

std::optional<PlayerActionData> PlayerActionData::Read(std::string_view text, std::string& why) {
    const std::optional<Members> members = ReadRecord<Members>(text, why);
    if (!members) return std::nullopt;
    return PlayerActionData{members->PlayerName, static_cast<PlayerActions>(members->Action), members->ServerName};
}

}  // namespace game
