#include "game/online/MasterServer.h"

#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"

#include <charconv>

namespace game {

ASSET(MasterServerSettings) {
    field("connectionKey", &MasterServerSettings::connectionKey).Help("Without it the master server doesn't listen");
    field("passwordSalt", &MasterServerSettings::passwordSalt).Help("Another one makes all passwords wrong");
    field("mailProviders", &MasterServerSettings::mailProviders).Help("How the domains begin whose mail addresses may sign up");
}

const MasterServerSettings& MasterServerSettings::Current() {
    static PerPeer<Ref<MasterServerSettings>> settings;
    if (!*settings) *settings = Assets::Load<MasterServerSettings>("World/MasterServer");
    if (!*settings) *settings = Assets::Create<MasterServerSettings>("Master server");  // the log has said why
    return **settings;
}

std::optional<ServerAddress> ServerAddress::Parse(std::string_view text) {
    const size_t slash = text.find('/'), colon = text.substr(0, slash).rfind(':');
    if (slash == std::string_view::npos || colon == std::string_view::npos || colon == 0) return std::nullopt;
    ServerAddress address{.Host = std::string(text.substr(0, colon)), .Key = std::string(text.substr(slash + 1))};
    const auto [end, error] = std::from_chars(text.data() + colon + 1, text.data() + slash, address.Port);
    const bool isPort = error == std::errc() && end == text.data() + slash && address.Port > 0 && address.Port <= UINT16_MAX;
    return isPort && !address.Key.empty() ? std::optional(address) : std::nullopt;
}

std::string ServerAddress::Text() const { return fmt::format("{}:{}/{}", Host, Port, Key); }

}  // namespace game
