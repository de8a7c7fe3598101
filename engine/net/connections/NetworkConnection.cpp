#include "engine/net/NetworkConnection.h"

#include "engine/net/connections/Line.h"
#include "engine/net/transport/Transport.h"

namespace engine {

NetworkConnection::NetworkConnection(int id, std::string address)
    : id_(id), address_(std::move(address)), line_(std::make_unique<net::Line>()) {}

NetworkConnection::~NetworkConnection() = default;

void NetworkConnection::SendPacked(ByteView message, Delivery delivery) {
    constexpr size_t LengthBytes = 2, Room = net::Packet::MostBytes - net::Tls::MostSealBytes - LengthBytes;
    if (!IsOpen() || !line_->HasOpened) return;
    if (delivery == Delivery::Reliable || message.size() > Room || IsLocal()) return line_->Outbox.WriteSized(message);
    std::vector<NetWriter>& datagrams = line_->Datagrams;
    if (datagrams.empty() || datagrams.back().Size() + message.size() > Room) datagrams.emplace_back();
    datagrams.back().WriteSized(message);
}

void NetworkConnection::Close(std::string reason) {
    constexpr size_t LongestReason = 200;
    if (!IsOpen()) return;
    Send(net::GoodbyeMessage{reason.substr(0, LongestReason)});
    closeReason_ = std::move(reason);
}

}  // namespace engine
