/*
 * Carries packets between peers of one process by putting them straight into the other side's
 * inbox. A listening transport registers its port, and a calling one looks for that port at each
 * Flush until it can open a link at both ends. What is sent then waits for the far side's next
 * Receive. Nothing here takes a lock, so peers must not use their transports at the same time.
 */
#include "engine/net/Loopback.h"

#include "engine/base/Peer.h"
#include "engine/net/transport/Transport.h"

#include <fmt/core.h>

#include <map>

namespace engine::net {

namespace {

class LoopbackTransport;
int loopbacks = 0;
std::map<int, LoopbackTransport*> listeners;  // by port, of all peers

class LoopbackTransport final : public Transport {
public:
    enum class Role : uint8_t { Listening, Calling, Connected };

    LoopbackTransport(Role role, int port) : role_(role), port_(port), address_(Loopback::OwnAddress()) {
        if (role == Role::Listening) listeners[port] = this;
    }
    // The far ends lose their links too, or they would keep pointers to a dead transport. They get
    // no Closed packet, and what they send afterwards is dropped.
    ~LoopbackTransport() override {
        if (role_ == Role::Listening) listeners.erase(port_);
        for (const auto& [link, far] : links_) far.Side->links_.erase(far.Link);
    }

    void Receive(std::vector<Packet>& arrived) override {
        std::ranges::move(inbox_, std::back_inserter(arrived));
        inbox_.clear();
    }
    void Send(Packet packet) override {
        const auto link = links_.find(packet.Link);
        if (link == links_.end()) return;
        // A copy, since closing erases the entry.
        const FarEnd far = link->second;
        if (packet.What == Packet::Kind::Closed) {
            links_.erase(link);
            far.Side->links_.erase(far.Link);
        }
        // Each side counts its own links: a server's second client has link 1 at home and link 2
        // there.
        packet.Link = far.Link;
        far.Side->inbox_.push_back(std::move(packet));
    }
    // A client calls until somebody listens.
    void Flush() override {
        if (role_ != Role::Calling || !listeners.contains(port_)) return;
        // From now on Flush does nothing, so a client opens just one link.
        role_ = Role::Connected;
        LoopbackTransport& server = *listeners[port_];
        const int here = ++lastLink_, there = ++server.lastLink_;
        Open(here, {&server, there}, server.address_);
        server.Open(there, {this, here}, address_);
    }
    int Port() const override { return port_; }

private:
    struct FarEnd {
        LoopbackTransport* Side;
        int Link;
    };

    void Open(int link, FarEnd far, const std::string& address) {
        links_[link] = far;
        inbox_.push_back({Packet::Kind::Opened, link, Bytes(address.begin(), address.end())});
    }

    Role role_;
    int port_;
    std::string address_;
    int lastLink_ = 0;
    std::map<int, FarEnd> links_;
    std::vector<Packet> inbox_;
};

}  // namespace

bool HasLoopback() { return loopbacks > 0; }

std::unique_ptr<Transport> ListenOnLoopback(int port) {
    constexpr int FirstFreePort = 49152;
    if (listeners.contains(port)) throw std::runtime_error(fmt::format("port {} is taken", port));
    // Port 0 is never registered, so it passes the check above. With 49152 and 49153 taken, it
    // becomes 49154.
    if (port == 0) {
        for (port = FirstFreePort; listeners.contains(port);) ++port;
    }
    return std::make_unique<LoopbackTransport>(LoopbackTransport::Role::Listening, port);
}

std::unique_ptr<Transport> ConnectOverLoopback(int port) {
    return std::make_unique<LoopbackTransport>(LoopbackTransport::Role::Calling, port);
}

}  // namespace engine::net

engine::Loopback::Loopback() { ++net::loopbacks; }
engine::Loopback::~Loopback() { --net::loopbacks; }

// A transport copies this when it is made, so a change shows only in later ones.
std::string& engine::Loopback::OwnAddress() {
    struct Own {
        std::string Address = "127.0.0.1";
    };
    static PerPeer<Own> own;
    return own->Address;
}
