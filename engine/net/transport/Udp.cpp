#include "engine/base/Uptime.h"
#include "engine/net/transport/Budget.h"
#include "engine/net/transport/Transport.h"

#include <enet/enet.h>

#include <cerrno>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

namespace engine::net {

namespace {

constexpr uint8_t StreamChannel = 0, DatagramChannel = 1, Channels = 2;
constexpr uint32_t Refused = 1;               // what a client is told with the end of its link
constexpr double LongestFarewell = 2;         // seconds in which a closed link may still deliver
constexpr size_t MostBacklog = 16 << 20;      // bytes that the other side has not acknowledged
constexpr size_t MostOutOfOrder = 256 << 10;  // bytes that wait for an earlier packet
// Of all that reaches a server on one link, with headers, repeats and acknowledgements. It stops floods that never become
// a message; the limits that a client meets first are its connection's.
constexpr double MostRawBytesPerSecond = 500'000;

// What a raw datagram counts against its link. None when it holds anything that this transport never sends: ENet would
// allocate by the counts in a fragment, and queue empty or sequenced packets without a limit.
std::optional<size_t> CostOf(ByteView datagram) {
    constexpr size_t CostOfAPacket = 200;  // about what it takes in memory
    if (datagram.size() < 2 || datagram[0] << 8 & ENET_PROTOCOL_HEADER_FLAG_COMPRESSED) return std::nullopt;
    size_t cost = datagram.size();
    for (size_t at = datagram[0] << 8 & ENET_PROTOCOL_HEADER_FLAG_SENT_TIME ? 4 : 2; at < datagram.size();) {
        const uint8_t command = datagram[at] & ENET_PROTOCOL_COMMAND_MASK;
        if (command == ENET_PROTOCOL_COMMAND_NONE || command >= ENET_PROTOCOL_COMMAND_COUNT ||
            command == ENET_PROTOCOL_COMMAND_SEND_FRAGMENT || command == ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE_FRAGMENT ||
            command == ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE) {
            return std::nullopt;
        }
        at += enet_protocol_command_size(command);
        if (at > datagram.size()) return std::nullopt;
        if (command != ENET_PROTOCOL_COMMAND_SEND_RELIABLE && command != ENET_PROTOCOL_COMMAND_SEND_UNSEQUENCED) continue;
        const size_t length = datagram[at - 2] << 8 | datagram[at - 1];  // the last field of both
        if (length == 0) return std::nullopt;
        at += length;
        cost += CostOfAPacket;
    }
    return cost;
}

ENetAddress Resolve(const std::string& name, int port) {
    ENetAddress address{.host = 0, .port = static_cast<uint16_t>(port)};
    if (enet_address_set_host(&address, name.c_str()) != 0) throw std::runtime_error("there is no such address");
    return address;
}

// While both of two sockets share their port, one can take it over from the other.
void SharePort(ENetSocket socket, bool doesShare) { enet_socket_set_option(socket, ENET_SOCKOPT_REUSEADDR, doesShare); }

class UdpTransport final : public Transport {
public:
    UdpTransport(const ENetAddress* listensOn, size_t peers, size_t mostBacklogOfAnAddress)
        : slots_(peers), mostBacklogOfAnAddress_(mostBacklogOfAnAddress), isServer_(listensOn != nullptr) {
        [[maybe_unused]] static const int once = enet_initialize();
        host_ = enet_host_create(listensOn, peers, Channels, 0, 0);
        if (!host_) throw std::runtime_error(std::strerror(errno));
        host_->maximumPacketSize = Packet::MostBytes;
        host_->maximumWaitingData = isServer_ ? MostOutOfOrder : MostBacklog;
        host_->intercept = [](ENetHost*, ENetEvent*) { return receiving_->Lets() ? 0 : 1; };
        TakeLargeBuffer();
        standIn_ = std::jthread([this](const std::stop_token& stop) { StandIn(stop); });
    }
    ~UdpTransport() override {
        standIn_ = {};
        enet_host_flush(host_);
        enet_host_destroy(host_);
    }

    void Connect(const ENetAddress& address) {
        const std::lock_guard lock(mutex_);
        ENetPeer* peer = enet_host_connect(host_, &address, Channels, 0);
        if (!peer) throw std::bad_alloc();
        Adopt(*peer);
    }

    void Receive(std::vector<Packet>& arrived) override {
        const std::lock_guard lock(mutex_);
        isGameRunning_ = true;
        std::ranges::move(std::exchange(early_, {}), std::back_inserter(arrived));
        const double passed = Uptime() - std::exchange(lastReceive_, Uptime());
        for (Slot& slot : slots_) slot.Raw.Refill(passed);
        Serve(arrived);
        for (Slot& slot : slots_) {
            slot.IsNew = false;
            if (std::exchange(slot.WasHeard, false)) slot.LastHeard = Uptime();
        }
        DropOverdue(arrived);
    }

    void Send(Packet packet) override {
        const std::lock_guard lock(mutex_);
        const auto link = links_.find(packet.Link);
        if (link == links_.end()) return;
        ENetPeer& peer = *link->second;
        if (packet.What == Packet::Kind::Closed) {
            Forget(peer);
            SlotOf(peer).EndsAt = Uptime() + LongestFarewell;
            return enet_peer_disconnect_later(&peer, packet.Data.empty() ? 0 : Refused);
        }
        const bool isStream = packet.What == Packet::Kind::Stream;
        ENetPacket* sent = enet_packet_create(packet.Data.data(), packet.Data.size(),
                                              isStream ? ENET_PACKET_FLAG_RELIABLE : ENET_PACKET_FLAG_UNSEQUENCED);
        if (!sent) throw std::bad_alloc();
        SlotOf(peer).Backlog += sent->dataLength;
        sent->userData = &SlotOf(peer);
        sent->freeCallback = [](ENetPacket* done) { static_cast<Slot*>(done->userData)->Backlog -= done->dataLength; };
        if (enet_peer_send(&peer, isStream ? StreamChannel : DatagramChannel, sent) != 0) enet_packet_destroy(sent);
    }

    void Flush() override {
        const std::lock_guard lock(mutex_);
        enet_host_flush(host_);
    }
    int Port() const override { return host_->address.port; }
    // The old socket stays until the new one has its port. What is under way is lost, and sent again.
    void MoveTo(const std::string& address) override {
        const std::lock_guard lock(mutex_);
        const ENetAddress next = Resolve(address, host_->address.port);
        enet_host_flush(host_);
        ENetSocket other = enet_socket_create(ENET_SOCKET_TYPE_DATAGRAM);
        for (const ENetSocket socket : {host_->socket, other}) SharePort(socket, true);
        const int error = enet_socket_bind(other, &next) == 0 ? 0 : errno;
        if (error == 0) std::swap(host_->socket, other), host_->address = next;
        enet_socket_destroy(other);
        SharePort(host_->socket, false);
        if (error != 0) throw std::runtime_error(std::strerror(error));
        enet_socket_set_option(host_->socket, ENET_SOCKOPT_NONBLOCK, 1);
        enet_socket_set_option(host_->socket, ENET_SOCKOPT_SNDBUF, ENET_HOST_SEND_BUFFER_SIZE);
        TakeLargeBuffer();
    }
    void Expect(int link, double bytesPerSecond) override {
        constexpr double ShareOfHeadersAndRepeats = 10;
        const std::lock_guard lock(mutex_);
        const auto found = links_.find(link);
        if (found != links_.end())
            SlotOf(*found->second).Raw = Budget(std::max(MostRawBytesPerSecond, ShareOfHeadersAndRepeats * bytesPerSecond));
    }
    void SetLongestSilence(int link, double seconds) override {
        const std::lock_guard lock(mutex_);
        const auto found = links_.find(link);
        if (found != links_.end()) GiveUpAfter(*found->second, seconds);
    }
    double LastHeard(int link) override {
        const std::lock_guard lock(mutex_);
        const auto found = links_.find(link);
        return found == links_.end() ? 0 : SlotOf(*found->second).LastHeard;
    }
    ByteCounts Traffic() override {
        const std::lock_guard lock(mutex_);
        return CountTraffic();
    }

private:
    // What is kept beside each of ENet's peers.
    struct Slot {
        int Link = 0;        // 0: none
        bool IsNew = false;  // the game has not heard of it, which in a long frame takes a while
        size_t Backlog = 0;
        Budget Raw{MostRawBytesPerSecond};
        bool IsFlooding = false, WasHeard = false;
        double LastHeard = 0;
        std::optional<double> EndsAt;
    };

    // Hundreds of clients send between two frames. The system grants what its settings allow.
    void TakeLargeBuffer() {
        if (isServer_) enet_socket_set_option(host_->socket, ENET_SOCKOPT_RCVBUF, 4 << 20);
    }

    // While the program is busy with one long frame, its links are served from a thread of their own, so that the other side
    // hears that it is still there. It must not ask for the uptime, which is the game's.
    void StandIn(const std::stop_token& stop) {
        constexpr std::chrono::seconds Interval(1);
        std::unique_lock lock(mutex_);
        while (!stop.stop_requested()) {
            wake_.wait_for(lock, stop, Interval, [] { return false; });
            if (std::exchange(isGameRunning_, false)) continue;
            for (const auto& [link, peer] : links_) enet_peer_ping(peer);
            Serve(early_);
        }
    }

    void Serve(std::vector<Packet>& arrived) {
        // ENet reads at most 256 datagrams in a call. A flood must not keep the frame from going on.
        constexpr uint32_t MostDatagrams = 16384;
        receiving_ = this;
        CountTraffic();
        for (uint32_t before = ~0u; host_->totalReceivedPackets != before && host_->totalReceivedPackets < MostDatagrams;) {
            before = host_->totalReceivedPackets;
            ENetEvent event;
            if (enet_host_service(host_, &event, 0) <= 0) continue;
            do Report(event, arrived);
            while (enet_host_check_events(host_, &event) > 0);
        }
    }

    // Takes over ENet's counts, which would soon overflow, and sets them to 0.
    ByteCounts CountTraffic() {
        constexpr uint64_t Headers = 28;
        traffic_.Sent += std::exchange(host_->totalSentData, 0) + Headers * std::exchange(host_->totalSentPackets, 0);
        traffic_.Received +=
            std::exchange(host_->totalReceivedData, 0) + Headers * std::exchange(host_->totalReceivedPackets, 0);
        return traffic_;
    }

    Slot& SlotOf(const ENetPeer& peer) { return slots_[peer.incomingPeerID]; }

    void Adopt(ENetPeer& peer) {
        Slot& slot = SlotOf(peer);
        slot = {.Link = ++lastLink_, .IsNew = true, .Backlog = slot.Backlog};
        links_[slot.Link] = &peer;
        GiveUpAfter(peer, /*silence=*/10);
        enet_peer_ping_interval(&peer, 5'000);  // connections have pings of their own
    }

    // Later than a connection gives up by itself: on a bad line the same packet may get lost time after time, and ENet waits
    // twice as long before each.
    static void GiveUpAfter(ENetPeer& peer, double silence) {
        const auto milliseconds = static_cast<uint32_t>(silence * 1000);
        enet_peer_timeout(&peer, 0, milliseconds + 30'000, milliseconds + 40'000);
    }

    int Forget(ENetPeer& peer) {
        const int link = std::exchange(SlotOf(peer).Link, 0);
        links_.erase(link);
        return link;
    }

    // Looks at the datagram that ENet is about to read.
    bool Lets() {
        const ByteView datagram(host_->receivedData, host_->receivedDataLength);
        const std::optional<size_t> cost = CostOf(datagram);
        if (!isServer_) slots_.front().WasHeard |= cost.has_value();
        if (!isServer_) RecognizeServer();
        if (!cost || !isServer_) return cost.has_value();
        // Nothing can be sent to port 0, and an answer that fails holds up those to others.
        if (host_->receivedAddress.port == 0) return false;
        const size_t index = (datagram[0] << 8 | datagram[1]) & ENET_PROTOCOL_MAXIMUM_PEER_ID;
        if (index >= slots_.size()) return NewPeersOf(host_->receivedAddress) < MostStrangersPerAddress;  // a newcomer
        const ENetAddress &from = host_->receivedAddress, &known = host_->peers[index].address;
        if (from.host != known.host || from.port != known.port) return false;  // nobody spends another's budget
        slots_[index].WasHeard = true;
        slots_[index].IsFlooding |= !slots_[index].Raw.Spend(static_cast<double>(*cost));
        return !slots_[index].IsFlooding;
    }

    // A server with several addresses may answer from another one than it was called at. Only its answer to the call, in which
    // ENet looks for the number that the call has named, can tell which.
    void RecognizeServer() {
        const ENetPeer& server = host_->peers[0];
        if (server.state == ENET_PEER_STATE_CONNECTING) answersFrom_ = host_->receivedAddress.host;
        if (host_->receivedAddress.host == answersFrom_ && host_->receivedAddress.port == server.address.port)
            host_->receivedAddress = server.address;
    }

    // Those that are still connecting, or saying farewell, or that the game can't have counted yet.
    ptrdiff_t NewPeersOf(const ENetAddress& address) {
        return std::ranges::count_if(std::span(host_->peers, host_->peerCount), [&](const ENetPeer& peer) {
            const Slot& slot = SlotOf(peer);
            return peer.state != ENET_PEER_STATE_DISCONNECTED && peer.address.host == address.host &&
                   (slot.Link == 0 || slot.IsNew);
        });
    }

    void Report(const ENetEvent& event, std::vector<Packet>& arrived) {
        ENetPeer& peer = *event.peer;
        if (event.type == ENET_EVENT_TYPE_CONNECT) {
            if (isServer_) Adopt(peer);
            peer.packetThrottleDeceleration = 0;  // or ENet drops datagrams by itself when the round trip wobbles
            char address[64] = "";
            enet_address_get_host_ip(&peer.address, address, sizeof(address));
            arrived.push_back({Packet::Kind::Opened, SlotOf(peer).Link, Bytes(address, address + std::strlen(address))});
        } else if (event.type == ENET_EVENT_TYPE_RECEIVE) {
            arrived.push_back({event.channelID == StreamChannel ? Packet::Kind::Stream : Packet::Kind::Datagram,
                               SlotOf(peer).Link, Bytes(event.packet->data, event.packet->data + event.packet->dataLength)});
            enet_packet_destroy(event.packet);
        } else {
            End(peer, arrived, event.data == Refused);
        }
    }

    // What one link of each address may leave unacknowledged: as much as it likes, until all of them together have too much.
    // Then the larger ones have to go.
    std::map<uint32_t, size_t> MostBacklogs() const {
        size_t all = 0;
        for (const Slot& slot : slots_) all += slot.Backlog;
        if (all <= mostBacklogOfAnAddress_) return {};
        std::map<uint32_t, std::pair<size_t, size_t>> sums;  // bytes and links, by address
        for (const ENetPeer& peer : std::span(host_->peers, host_->peerCount)) {
            const size_t backlog = slots_[peer.incomingPeerID].Backlog;
            if (backlog == 0) continue;
            auto& [bytes, links] = sums[peer.address.host];
            bytes += backlog;
            ++links;
        }
        std::map<uint32_t, size_t> most;
        for (const auto& [address, sum] : sums) {
            if (sum.first > mostBacklogOfAnAddress_) most[address] = (sum.first - 1) / sum.second;
        }
        return most;
    }

    void DropOverdue(std::vector<Packet>& arrived) {
        const std::map<uint32_t, size_t> mostBacklogs = MostBacklogs();
        for (ENetPeer& peer : std::span(host_->peers, host_->peerCount)) {
            const Slot& slot = SlotOf(peer);
            const auto found = mostBacklogs.find(peer.address.host);
            const size_t mostBacklog = found == mostBacklogs.end() ? MostBacklog : found->second;
            if (!slot.IsFlooding && slot.Backlog <= mostBacklog && Uptime() < slot.EndsAt.value_or(Uptime() + 1)) continue;
            // After a farewell the slot may already be a newcomer's, who is then still connecting.
            if (slot.IsFlooding || peer.state != ENET_PEER_STATE_ACKNOWLEDGING_CONNECT) enet_peer_disconnect_now(&peer, 0);
            End(peer, arrived);
        }
    }

    void End(ENetPeer& peer, std::vector<Packet>& arrived, bool isRefused = false) {
        if (const int link = Forget(peer)) arrived.push_back({Packet::Kind::Closed, link, Bytes(isRefused ? 1 : 0)});
        SlotOf(peer) = {.Backlog = SlotOf(peer).Backlog};
    }

    static inline thread_local UdpTransport* receiving_ = nullptr;  // ENet's callback has no argument for it
    std::mutex mutex_;                                              // guards all below
    std::vector<Slot> slots_;
    size_t mostBacklogOfAnAddress_;
    bool isServer_;
    ENetHost* host_ = nullptr;
    std::map<int, ENetPeer*> links_;
    enet_uint32 answersFrom_ = 0;  // on a client: the server's address
    int lastLink_ = 0;
    ByteCounts traffic_;
    double lastReceive_ = Uptime();
    bool isGameRunning_ = true;  // since the stand-in has looked
    std::vector<Packet> early_;  // what arrived while it was not
    std::condition_variable_any wake_;
    std::jthread standIn_;
};

}  // namespace

std::unique_ptr<Transport> ListenOnUdp(const std::string& address, int port, int mostLinks, size_t mostBacklog) {
    const ENetAddress local = Resolve(address, port);
    // Those who are still connecting, or saying farewell, need a place too.
    const size_t peers = mostLinks * 3 / 2 + 2 * MostStrangersPerAddress;
    return std::make_unique<UdpTransport>(&local, std::min<size_t>(peers, ENET_PROTOCOL_MAXIMUM_PEER_ID), mostBacklog);
}

std::unique_ptr<Transport> ConnectOverUdp(const std::string& address, int port) {
    auto transport = std::make_unique<UdpTransport>(nullptr, 1, MostBacklog);
    transport->Connect(Resolve(address, port));
    return transport;
}

}  // namespace engine::net
