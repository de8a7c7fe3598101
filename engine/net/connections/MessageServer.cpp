#include "engine/base/Log.h"
#include "engine/hosting/Secrets.h"
#include "engine/net/connections/Line.h"
#include "engine/net/transport/Transport.h"

namespace engine {

struct net::ServerSide {
    TlsContext Context;
    size_t MostConnections;
    TrafficLimits Limits;
};

ServerKey ServerKey::Random() { return {Secrets::RandomBytes(32)}; }

std::string ServerKey::Public() const { return net::PublicKeyOf(Secret); }

MessageServer::MessageServer() : Endpoint(NetReader::Source::Anybody) {
    const auto answerPing = [](NetworkConnection& client, const net::PingMessage& ping) {
        // The first answer must arrive: it sets the client's clock before anything else comes.
        const bool isFirst = !std::exchange(client.line_->HasPinged, true);
        client.Send(net::PongMessage{ping.ClientTime, Uptime()}, isFirst ? Delivery::Reliable : Delivery::Unreliable);
    };
    Handle<net::PingMessage>(nullptr, answerPing, From::Anybody);
    Handle<net::GoodbyeMessage>(
        nullptr, [](NetworkConnection& client, const auto&) { client.Close("the client has left"); }, From::Anybody);
}

MessageServer::~MessageServer() = default;

bool MessageServer::Listen(const ListenOptions& options) {
    Stop();
    try {
        side_.reset(new net::ServerSide{net::ServerContext(options.Key.Secret), static_cast<size_t>(options.MostConnections),
                                        options.Limits});
        longestSilence_ = options.LongestSilence;
        transport_ =
            WithConditions(net::HasLoopback() ? net::ListenOnLoopback(options.Port)
                                              : net::ListenOnUdp(options.Address, options.Port, options.MostConnections));
    } catch (const std::runtime_error& error) {
        Log::Error("Cannot serve on {}:{}: {}", options.Address, options.Port, error.what());
    }
    return IsListening();
}

int MessageServer::Port() const { return transport_ ? transport_->Port() : 0; }

void MessageServer::Admit(NetworkConnection& connection) {
    if (connection.IsOpen() && !std::exchange(connection.isAdmitted_, true)) OnAdmitted(connection);
}

void MessageServer::SetLimits(NetworkConnection& connection, const TrafficLimits& limits) {
    if (connection.IsLocal()) return;
    connection.line_->Allowed.emplace(limits);
    if (transport_) transport_->Expect(connection.Id(), limits.BytesPerSecond);
}

std::vector<NetworkConnection*> MessageServer::Admitted() const {
    std::vector<NetworkConnection*> admitted;
    for (const auto& [id, connection] : connections_) {
        if (connection->IsAdmitted() && connection->IsOpen()) admitted.push_back(connection.get());
    }
    return admitted;
}

void MessageServer::Linked(int link, std::string address) {
    const auto strangers = std::ranges::count_if(
        connections_, [&](const auto& entry) { return !entry.second->IsAdmitted() && entry.second->Address() == address; });
    if (connections_.size() >= side_->MostConnections || strangers >= net::MostStrangersPerAddress)
        return transport_->Send({net::Packet::Kind::Closed, link, {}});
    net::Line& line = *Add(link, std::move(address)).line_;
    line.Encryption.emplace(side_->Context);
    line.Allowed.emplace(side_->Limits);
}

void MessageServer::Tend(NetworkConnection& connection) {
    if (!connection.IsAdmitted() && connection.line_->Age > longestSilence_)
        Refuse(connection, fmt::format("it was not admitted within {} s", longestSilence_));
}

void MessageServer::Ended(NetworkConnection& connection) {
    if (connection.line_->HasOpened) OnClosed(connection);
}

}  // namespace engine
