#pragma once

#include "engine/base/Uptime.h"
#include "tests/engine/net/Meddler.h"
#include "tests/game/matchmaking/TestMatch.h"

namespace game {

// Speaks for other players and about other players' games, in whole and in damaged messages, datagrams and reports. It needs
// a peer of its own, whose uptime advances. The reports come from another address than the messages.
class MatchFuzzer {
public:
    int Messages = 0, Datagrams = 0, Reports = 0, Visits = 0;

    MatchFuzzer(MatchMaster master, const std::string& game, const std::string& player, uint32_t seed)
        : master_(std::move(master)), random_(RandomGenerator::FromIndex(seed)) {
        honest_ = {Pack(GameServerPlayerLeftServerRequestMessage{game, player}),
                   Pack(GameServerPlayerReadiedUpMessageRequest{player, game}),
                   Pack(GameServerPlayerReadyCheckMessageRequest{game}),
                   Pack(GameServerAvailabilityRequestMessage()),
                   Pack(GameServerRegistrationMessage{"Fake", 8, "127.0.0.1"}),
                   Pack(GameServerPlayerJoinedServerRequestMessage{"Fake", "", 0, player, true})};
        for (const PlayerActions action :
             {PlayerActions::PlayerLeft, PlayerActions::PlayerJoined, PlayerActions::PlayerBeganHosting})
            reports_.push_back(PlayerActionData{player, action, game}.Write());
    }

    void Frame() {
        for (Liar& liar : liars_) Act(liar);
        const std::string& report = reports_[random_.NextInt(0, static_cast<int>(reports_.size()))];
        const Bytes body =
            random_.NextInt(0, 2) ? Mutated({report.begin(), report.end()}, random_) : Bytes(report.begin(), report.end());
        Post({body.begin(), body.end()});
    }

private:
    struct Liar {
        std::unique_ptr<MatchTalker> Client;
        std::unique_ptr<Meddler> Between;
        double Since = 0;
    };

    void Act(Liar& liar) {
        constexpr double LongestVisit = 2;
        if (!liar.Client || liar.Client->ClosedFor || Uptime() - liar.Since > LongestVisit) Come(liar);
        if (liar.Between) Datagrams += liar.Between->Pass(random_);
        MessageClient& client = liar.Client->Messages;
        client.Receive();
        if (client.IsConnected()) {
            const Bytes& message = honest_[random_.NextInt(0, static_cast<int>(honest_.size()))];
            const bool isWhole = liar.Between || random_.NextInt(0, 4) > 0;
            client.Connection()->SendPacked(isWhole ? message : Mutated(message, random_));
            ++Messages;
        }
        client.Flush();
        if (liar.Between) Datagrams += liar.Between->Pass(random_);
    }

    void Come(Liar& liar) {
        ++Visits;
        const bool isMeddled = &liar == &liars_.back();
        liar = {nullptr, isMeddled ? std::make_unique<Meddler>(master_.Server.Port) : nullptr, Uptime()};
        liar.Client = std::make_unique<MatchTalker>(
            ConnectOptions{.Port = isMeddled ? liar.Between->Port : master_.Server.Port, .Key = master_.Server.Key});
    }

    void Post(const std::string& body) {
        sockaddr_in own{AF_INET, 0, {htonl(INADDR_LOOPBACK + 1)}};
        sockaddr_in there{AF_INET, htons(static_cast<uint16_t>(master_.SidePort)), {htonl(INADDR_LOOPBACK)}};
        const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (::bind(socket, reinterpret_cast<sockaddr*>(&own), sizeof own) == 0 &&
            ::connect(socket, reinterpret_cast<sockaddr*>(&there), sizeof there) == 0) {
            const std::string request =
                fmt::format("POST / HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n{}", body.size(), body);
            Reports += ::send(socket, request.data(), request.size(), MSG_NOSIGNAL) > 0;
        }
        ::close(socket);
    }

    MatchMaster master_;
    RandomGenerator random_;
    std::vector<Bytes> honest_;
    std::vector<std::string> reports_;
    std::array<Liar, 4> liars_;
};

}  // namespace game
