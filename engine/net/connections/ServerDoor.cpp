/*
 * Links a game server to the outside: an HTTP listener answers questions about it, and the server
 * can be opened to the network or closed again while it runs. Each call of Follow may count the
 * guests and carry out an invitation, and the HTTP answers and announced addresses go by what it
 * left. The scene comes in by HTTP and goes out to whoever asks the message server for it, both
 * under one lock.
 */
#include "engine/net/ServerDoor.h"

#include "engine/base/Log.h"
#include "engine/hosting/OwnAddress.h"
#include "engine/net/connections/Line.h"

#include <fmt/core.h>

namespace engine {

namespace {

constexpr const char *ThisMachine = "127.0.0.1", *AllMachines = "0.0.0.0";

}  // namespace

ServerDoor::ServerDoor(MessageServer& server, Facts facts, std::function<std::string(const ServerDoor&)> tell)
    : server_(server),
      facts_(std::move(facts)),
      port_(server.Port()),
      isOpen_(facts_.Host != ThisMachine),
      ownAddress_(OwnAddress()),
      listener_({.Port = facts_.HttpPort},
                {{"GET", "/",
                  [this, tell = std::move(tell)](const HttpQuestion&) {
                      return HttpAnswer{200, tell(*this)};
                  }},
                 {"GET", "/guests",
                  [this](const HttpQuestion&) {
                      return HttpAnswer{200, std::to_string(guests_)};
                  }},
                 {"PUT", "/scene", [this](const HttpQuestion& question) { return SetScene(question.Body); }},
                 {"GET", "/line", [this](const HttpQuestion&) {
                      return HttpAnswer{200, IsOpen() ? Public().Line(facts_.UsualPort) : ""};
                  }}}) {
    const auto answer = [this](NetworkConnection& asking, const net::AskForPlayerMessage&) {
        const std::scoped_lock lock(sceneLock_);
        asking.Send(net::PlayerIsInMessage{scene_});
    };
    server_.Handle<net::AskForPlayerMessage>(nullptr, answer, MessageServer::From::Anybody);
}

HttpAnswer ServerDoor::SetScene(const std::string& scene) {
    // A scene of exactly LongestScene bytes still passes; 413 is HTTP's status for a body that is
    // too large.
    if (scene.size() > LongestScene) return {413};
    const std::scoped_lock lock(sceneLock_);
    scene_ = scene;
    return {};
}

ServerAddress ServerDoor::Here() const {
    return {facts_.Host == AllMachines ? ThisMachine : facts_.Host, port_, facts_.PublicKey};
}

ServerAddress ServerDoor::Public() const {
    // facts_.Host keeps its first value, so a server that began on loopback and was opened later
    // is told by IsOpen. A configured Address wins over both.
    const bool isEverywhere = facts_.Host == AllMachines || (facts_.Host == ThisMachine && IsOpen());
    const std::string host = isEverywhere ? OwnAddress() : facts_.Host;
    return {facts_.Address.empty() ? host : facts_.Address, port_, facts_.PublicKey};
}

void ServerDoor::Announce(ServerEnd& end, bool isLocal) const {
    const ServerAddress address = Public();
    if (isLocal) return end.Announce(facts_.Command, listener_.Address(), facts_.PublicKey);
    if (IsOpen())
        Log::Information("Friends choose \"Join a friend\" in the start menu, and type {}", address.Line(facts_.UsualPort));
    end.Announce(facts_.Command, fmt::format("{}:{}", address.Host, address.Port), facts_.PublicKey);
}

void ServerDoor::Follow(ServerEnd& end) {
    const auto isGuest = [this](const NetworkConnection* each) {
        return !each->Address().starts_with("127.") && each->Address() != ownAddress_;
    };
    if (facts_.HostsGames) guests_ = static_cast<int>(std::ranges::count_if(server_.Admitted(), isGuest));
    const std::optional<bool> invitation = end.TakeInvitation();
    if (!invitation || facts_.Host != ThisMachine || *invitation == isOpen_) return;
    // isOpen_ changes only when ListenAt succeeds, so after a failure the same invitation can be
    // tried again.
    if (server_.ListenAt(*invitation ? AllMachines : ThisMachine)) isOpen_ = *invitation;
    ownAddress_ = OwnAddress();  // the machine may have come into another network
}

}  // namespace engine
