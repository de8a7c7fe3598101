/*
 * Queues what a connection sends, in the stream's Outbox or packed into datagrams, and closes it
 * with a goodbye. Nothing is transmitted here.
 */
#include "engine/net/NetworkConnection.h"

#include "engine/base/Log.h"
#include "engine/net/connections/Line.h"
#include "engine/net/transport/Transport.h"

namespace engine {

NetworkConnection::NetworkConnection(int id, std::string address)
    : id_(id), address_(std::move(address)), line_(std::make_unique<net::Line>()) {}

NetworkConnection::~NetworkConnection() = default;

void NetworkConnection::SendPacked(ByteView message, Delivery delivery) {
    constexpr size_t LengthBytes = 2, Room = net::Packet::MostBytes - net::Tls::MostSealBytes - LengthBytes;
    constexpr size_t MostAtOnce = 8 << 20;  // between two frames: half of what its whole address may have
    if (!IsOpen() || !line_->HasOpened) return;
    const bool isTooMuch = line_->Outbox.Size() > MostAtOnce || (line_->Share && !line_->Share->Answers.Spend(message.size()));
    if (isTooMuch && !IsLocal()) {
        closeReason_ = "it asks for more than it can be told";
        Log::Warning("Connection {} ({}) is closed: {}", id_, address_, *closeReason_);
        line_->Outbox = {};
        // What was waiting is dropped, so the goodbye comes first. It is written directly, because
        // SendPacked would put it through the same checks again.
        return line_->Outbox.WriteSized(Pack(net::GoodbyeMessage{*closeReason_}));
    }
    // An unreliable message that fits no datagram takes the stream instead.
    if (delivery == Delivery::Reliable || message.size() > Room || IsLocal()) return line_->Outbox.WriteSized(message);
    std::vector<NetWriter>& datagrams = line_->Datagrams;
    // Size already counts the lengths written before, and Room leaves space for one more.
    if (datagrams.empty() || datagrams.back().Size() + message.size() > Room) datagrams.emplace_back();
    datagrams.back().WriteSized(message);
}

void NetworkConnection::Close(std::string reason) {
    constexpr size_t LongestReason = 200;
    if (!IsOpen()) return;
    // The goodbye goes before closeReason_ is set, as SendPacked drops what a closed connection
    // sends.
    Send(net::GoodbyeMessage{reason.substr(0, LongestReason)});
    closeReason_ = std::move(reason);
}

}  // namespace engine
