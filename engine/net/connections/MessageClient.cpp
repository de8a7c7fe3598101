/*
 * Joins a server either across a transport or, by ConnectLocal, in the same process. Across a
 * transport, Connect adds the connection, Linked gives it encryption, and Secured compares the
 * server's key before it opens anything. From then on Tend sends pings whenever the clock asks for
 * one, and the pongs set the clock that ServerTime and RoundTrip read.
 */
#include "engine/base/Log.h"
#include "engine/net/ServerAddress.h"
#include "engine/net/connections/Line.h"
#include "engine/net/connections/ServerClock.h"
#include "engine/net/transport/Transport.h"

namespace engine {

MessageClient::MessageClient() : Endpoint(NetReader::Source::Server), clock_(std::make_unique<net::ServerClock>()) {
    Handle<net::PongMessage>(nullptr, [this](const auto& pong) { clock_->Add(pong.ClientTime, pong.ServerTime, Uptime()); });
    Handle<net::GoodbyeMessage>(nullptr, [this](const auto& goodbye) { Sender()->Close(goodbye.Reason); });
}

MessageClient::~MessageClient() = default;

bool MessageClient::Connect(const ConnectOptions& options) {
    Stop();
    try {
        if (options.Key.empty() && !options.TakesAnyKey) throw std::runtime_error("name the server's key, or take any");
        transport_ = WithConditions(net::HasLoopback() ? net::ConnectOverLoopback(options.Port)
                                                       : net::ConnectOverUdp(options.Address, options.Port));
    } catch (const std::runtime_error& error) {
        Log::Error("Cannot connect to {}:{}: {}", options.Address, options.Port, error.what());
        return false;
    }
    // Without an expected key Secured skips the comparison; the check above lets that happen only
    // with TakesAnyKey.
    expectedKey_ = options.Key.empty() ? std::nullopt : std::optional(options.Key);
    *clock_ = net::ServerClock(options.PingInterval);
    longestSilence_ = options.LongestSilence;
    Add(1, options.Address);
    return true;
}

void MessageClient::ConnectLocal(MessageServer& server) {
    Stop();
    server.ReceiveLocal();  // ends an earlier one
    *clock_ = net::ServerClock();
    // Each end holds the other as its Twin, and no transport is made for them.
    NetworkConnection &here = Add(0, "127.0.0.1"), &there = server.Add(0, "127.0.0.1");
    here.line_->Twin = there;
    there.line_->Twin = here;
}

NetworkConnection* MessageClient::Connection() const {
    return connections_.empty() ? nullptr : connections_.begin()->second.get();
}

bool MessageClient::IsConnected() const { return Connection() && Connection()->IsOpen() && Connection()->line_->HasOpened; }

double MessageClient::ServerTime() const { return Uptime() + clock_->Offset(); }

double MessageClient::RoundTrip() const { return clock_->RoundTrip(); }

void MessageClient::Linked(int, std::string) {
    if (Connection()) Connection()->line_->Encryption.emplace();
}

void MessageClient::Secured(NetworkConnection& connection) {
    if (expectedKey_ && !IsExpectedKey(connection.line_->Encryption->ServerKey(), *expectedKey_))
        return Refuse(connection, std::string(HasAnotherKey));
    // SendPacked drops messages while HasOpened is false, so the first ping goes straight into the
    // Outbox, and on the stream it can't get lost.
    connection.line_->Outbox.WriteSized(Pack(net::PingMessage{Uptime()}));
    Open(connection);
}

void MessageClient::Tend(NetworkConnection& connection) {
    // A lost ping costs the clock one sample and nothing else, so these needn't be reliable.
    if (clock_->Advance(Uptime())) connection.Send(net::PingMessage{Uptime()}, Delivery::Unreliable);
}

void MessageClient::Ended(NetworkConnection& connection) {
    transport_.reset();
    OnClosed(connection);
}

}  // namespace engine
