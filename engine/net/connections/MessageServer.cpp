/*
 * Takes in clients on a port and keeps account of what each address uses. Linked turns a link away
 * if the server or its address is full, and otherwise gives it encryption, limits of its own and a
 * part in the address's share. Tend refuses whoever isn't admitted in time. Advance has to be
 * called as time passes, since it refills the shares and drops those no longer needed.
 */
#include "engine/base/LogCausedBy.h"
#include "engine/hosting/Secrets.h"
#include "engine/net/connections/Line.h"
#include "engine/net/transport/Transport.h"

namespace engine {

struct net::ServerSide {
    TlsContext Context;
    ListenOptions Options;
    std::map<std::string, std::shared_ptr<AddressShare>> Shares;  // each connection of the address holds it, too
};

// Bytes that may wait for one address.
static size_t MostAnswersOf(const ListenOptions& options) {
    // The floor of 16 MiB holds up to 128 connections for each address; beyond that, each adds 128
    // KiB, so that 200 give 25 MiB.
    constexpr size_t Least = 16 << 20, OfEachConnection = 128 << 10;
    return std::max(Least, OfEachConnection * options.MostOfOneAddress);
}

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
        // Linked and ShareOf read side_ without a check, so it is set before there is a transport
        // that could bring them a link.
        side_.reset(new net::ServerSide{net::ServerContext(options.Key.Secret), options, {}});
        longestSilence_ = options.LongestSilence;
        transport_ = WithConditions(net::HasLoopback() ? net::ListenOnLoopback(options.Port)
                                                       : net::ListenOnUdp(options.Address, options.Port,
                                                                          options.MostConnections, MostAnswersOf(options)));
    } catch (const std::runtime_error& error) {
        Log::Error("Cannot serve on {}:{}: {}", options.Address, options.Port, error.what());
    }
    return IsListening();
}

bool MessageServer::ListenAt(const std::string& address) {
    // Whoever can't reach the new address hears why, and doesn't wait in a game that stands still.
    const auto isOfThisMachine = [](const std::string& host) { return host.starts_with("127."); };
    for (const auto& [id, connection] : connections_) {
        if (isOfThisMachine(address) && !connection->IsLocal() && !isOfThisMachine(connection->Address()))
            connection->Close("its player no longer invites friends");
    }
    // Close only queues the goodbyes. They have to go out before MoveTo changes the address.
    Flush();
    try {
        if (transport_) transport_->MoveTo(address);
        return IsListening();
    } catch (const std::runtime_error& error) {
        Log::Error("Cannot serve on {}:{}: {}", address, Port(), error.what());
        return false;
    }
}

int MessageServer::Port() const { return transport_ ? transport_->Port() : 0; }

void MessageServer::Admit(NetworkConnection& connection) {
    // The exchange lets OnAdmitted run on the first call alone; calling Admit again does nothing.
    if (connection.IsOpen() && !std::exchange(connection.isAdmitted_, true)) OnAdmitted(connection);
}

void MessageServer::SetLimits(NetworkConnection& connection, const TrafficLimits& limits) {
    if (connection.IsLocal()) return;
    // New limits start with new budgets. Giving up the share means that this connection no longer
    // draws on what its address may take, nor counts in Linked as one of the address's
    // connections.
    connection.line_->Allowed.emplace(limits);
    connection.line_->Share.reset();
    if (transport_) transport_->Expect(connection.Id(), limits.BytesPerSecond);
}

std::vector<NetworkConnection*> MessageServer::Admitted() const {
    std::vector<NetworkConnection*> admitted;
    for (const auto& [id, connection] : connections_) {
        if (connection->IsAdmitted() && connection->IsOpen()) admitted.push_back(connection.get());
    }
    return admitted;
}

std::shared_ptr<net::AddressShare>& MessageServer::ShareOf(const std::string& address) {
    // Honest players send a twentieth of what they may. Where few may come from one address, a bad line can hold up all of
    // them.
    constexpr double ShareAtFullRate = 1 / 16.0, LeastAtFullRate = 8;
    constexpr double AnswersPerSecond = 32'000;  // for each connection; honest players are told a third
    // The reference points into the map. Adding other addresses leaves it valid, but it ends when
    // Advance erases the entry.
    std::shared_ptr<net::AddressShare>& share = side_->Shares[address];
    if (share) return share;
    const ListenOptions& options = side_->Options;
    // With 64 connections allowed, a sixteenth would be 4, so the least counts and the address may
    // send as much as 8 connections at their full limits. With 320 allowed it is 20.
    const double most = options.MostOfOneAddress, atFullRate = std::max(LeastAtFullRate, most * ShareAtFullRate);
    share = std::make_shared<net::AddressShare>(net::AddressShare{
        .Arrivals = net::Budget(most),
        .Bytes = net::Budget(options.Limits.BytesPerSecond * atFullRate),
        .Messages = net::Budget(options.Limits.MessagesPerSecond * atFullRate),
        .Answers = net::Budget(most * AnswersPerSecond, static_cast<double>(MostAnswersOf(options))),
    });
    return share;
}

void MessageServer::Advance(double seconds) {
    if (!side_) return;
    // A share goes only when no connection holds it and its answers have refilled. If it went with
    // the last connection, an address could get a fresh budget just by connecting again.
    std::erase_if(side_->Shares, [&](const auto& entry) {
        net::AddressShare& share = *entry.second;
        for (net::Budget* budget : {&share.Arrivals, &share.Bytes, &share.Messages, &share.Answers}) budget->Refill(seconds);
        return entry.second.use_count() == 1 && share.Answers.IsFull();
    });
}

void MessageServer::Linked(int link, std::string address) {
    const LogCausedBy sender(address);
    // Connections that are not admitted yet have a limit of their own for each address, apart from
    // the one for all of its connections.
    const auto strangers = std::ranges::count_if(
        connections_, [&](const auto& entry) { return !entry.second->IsAdmitted() && entry.second->Address() == address; });
    const std::shared_ptr<net::AddressShare>& share = ShareOf(address);
    // The map holds one reference itself. If 4 connections are allowed, the fourth finds a count
    // of 4 and may enter, while the fifth finds 5 and may not. This works because share is a
    // reference here; a copy would add to the count.
    const bool isCrowded = share.use_count() > side_->Options.MostOfOneAddress || strangers >= net::MostStrangersPerAddress;
    if (isCrowded) Log::Warning("{} has {} connections and gets no more", address, share.use_count() - 1);
    // Spend stands last, so a link that is turned away for lack of room uses up no arrival.
    if (std::ssize(connections_) >= side_->Options.MostConnections || isCrowded || !share->Arrivals.Spend(1))
        return transport_->Send({net::Packet::Kind::Closed, link, /*isRefused=*/{1}});
    net::Line& line = *Add(link, std::move(address)).line_;
    line.Encryption.emplace(side_->Context);
    line.Allowed.emplace(side_->Options.Limits);
    line.Share = share;
}

// However short a silence the server allows: a game that is just starting has long frames.
void MessageServer::Tend(NetworkConnection& connection) {
    constexpr double Longest = 10;  // seconds
    if (!connection.IsAdmitted() && connection.line_->Age > Longest)
        Refuse(connection, fmt::format("it was not admitted within {} s", Longest));
}

void MessageServer::Ended(NetworkConnection& connection) {
    // Connections that never opened end without a call to OnClosed.
    if (connection.line_->HasOpened) OnClosed(connection);
}

}  // namespace engine
