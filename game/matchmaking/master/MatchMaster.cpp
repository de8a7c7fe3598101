#include "game/matchmaking/MatchMaster.h"

#include "game/accounts/JsonRecord.h"

namespace game {

std::optional<MatchMaster> MatchMaster::Parse(std::string_view text) {
    const size_t last = std::min(text.rfind('/'), text.size());
    const std::optional<ServerAddress> server = ServerAddress::Parse(text.substr(0, last));
    const std::optional<int> port = last < text.size() ? ParseDecimal(text.substr(last + 1)) : std::nullopt;
    if (!server || !port || *port < 1 || *port > UINT16_MAX) return std::nullopt;
    return MatchMaster{*server, *port};
}

std::string MatchMaster::Text() const { return fmt::format("{}/{}", Server.Text(), SidePort); }

}  // namespace game
