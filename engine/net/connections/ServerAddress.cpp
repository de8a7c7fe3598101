#include "engine/net/ServerAddress.h"

#include "engine/base/Peer.h"
#include "engine/hosting/Http.h"
#include "engine/hosting/Servers.h"

#include <fmt/core.h>

#include <charconv>

namespace engine {

std::optional<ServerAddress> ServerAddress::Parse(std::string_view text) {
    const size_t slash = text.find('/'), colon = text.substr(0, slash).rfind(':');
    if (slash == std::string_view::npos || colon == std::string_view::npos || colon == 0) return std::nullopt;
    ServerAddress address{.Host = std::string(text.substr(0, colon)), .Key = std::string(text.substr(slash + 1))};
    const auto [end, error] = std::from_chars(text.data() + colon + 1, text.data() + slash, address.Port);
    const bool isPort = error == std::errc() && end == text.data() + slash && address.Port > 0 && address.Port <= UINT16_MAX;
    return isPort && !address.Key.empty() ? std::optional(address) : std::nullopt;
}

std::string ServerAddress::Text() const { return fmt::format("{}:{}/{}", Host, Port, Key); }

// A peer that keeps nothing shares its server with nobody, so that takes a free port.
Routine AskOwnServer(std::string command, int usualPort, std::string& answer) {
    co_await NextFrame();
    co_await NextFrame();
    const int port = Peer::Current().DataFolder().empty() ? 0 : usualPort;
    HttpRequest question;
    question.Url = LocalServers::Ensure(command, fmt::format("http://127.0.0.1:{}", port));
    const HttpCall call(std::move(question));
    co_await Until([&] { return call.IsDone(); });
    if (!call.Response().Failed()) answer = call.Response().Body;
}

}  // namespace engine
