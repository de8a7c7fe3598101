#pragma once

#include "engine/net/Wire.h"
#include "engine/scene/Object.h"

#include <any>
#include <memory>

namespace engine {

namespace net {
struct Line;
}

enum class Delivery : uint8_t {
    Reliable,    // once, and in the order of sending
    Unreliable,  // at most once, in any order; a message that is too long for a datagram goes reliably
};

// One end of an encrypted connection. Keep it as a Ref: it is gone soon after it has closed.
class NetworkConnection final : public Object {
public:
    ~NetworkConnection() override;

    int Id() const { return id_; }                           // on a server no two have the same; a host's own is 0
    const std::string& Address() const { return address_; }  // the other side's
    bool IsLocal() const { return id_ == 0; }
    bool IsOpen() const { return !closeReason_; }
    bool IsAdmitted() const { return isAdmitted_; }

    // It leaves when the frame ends. A closed connection sends nothing.
    template <NetMessage T>
    void Send(const T& message, Delivery delivery = Delivery::Reliable) {
        SendPacked(Pack(message), delivery);
    }
    void SendPacked(ByteView message, Delivery delivery = Delivery::Reliable);

    // What was sent still arrives, and a client is told the reason. Nothing more is handled, and the owner hears of it later.
    void Close(std::string reason);
    const std::optional<std::string>& CloseReason() const { return closeReason_; }

    std::any Data;  // the game's, such as the account that was admitted

private:
    friend class Endpoint;
    friend class MessageClient;
    friend class MessageServer;
    NetworkConnection(int id, std::string address);

    int id_;
    std::string address_;
    bool isAdmitted_ = false;
    std::optional<std::string> closeReason_;
    std::unique_ptr<net::Line> line_;
};

}  // namespace engine
