#include "game/matchmaking/MatchMaster.h"

#include "game/accounts/JsonRecord.h"

namespace game {

std::optional<MatchMaster> MatchMaster::Parse(std::string_view text) {
    const size_t last = text.rfind('/');
    const bool hasSidePort = last != text.find('/');
    const std::optional<int> port = hasSidePort ? ParseDecimal(text.substr(last + 1)) : 0;
    const std::optional<ServerAddress> server = ServerAddress::Parse(hasSidePort ? text.substr(0, last) : text, UsualPort);
    if (!server || !port || *port < (hasSidePort ? 1 : 0) || *port > UINT16_MAX) return std::nullopt;
    return MatchMaster{*server, *port};
}

std::string MatchMaster::Text() const { return SidePort == 0 ? Server.Text() : fmt::format("{}/{}", Server.Text(), SidePort); }

}  // namespace game
