#pragma once

#include "engine/net/Wire.h"

#include <memory>

namespace engine::net {

// What a transport carries, or reports, on one of its links.
struct Packet {
    enum class Kind : uint8_t {
        Opened,    // only reported; the data is the other side's address, as text
        Stream,    // arrives once and in order
        Datagram,  // may be lost, and may overtake
        Closed,    // comes after the stream's last packet
    };
    // Below ENet's limit, beyond which it would cut a packet into fragments and make a datagram reliable.
    static constexpr size_t MostBytes = 1200;

    Kind What = Kind::Stream;
    int Link = 0;  // counted from 1 and never used again; a client has only the first
    Bytes Data;    // of Closed: empty, unless the server has refused the link
};

// A server lets one address have so many links that are being made or ended, and so many that wait to be admitted. Without
// that, one machine with no account could take every place.
inline constexpr int MostStrangersPerAddress = 64;

// Moves packets between peers, and knows nothing of what is in them. A packet for a link that is gone is dropped.
class Transport {
public:
    virtual ~Transport() = default;
    virtual void Receive(std::vector<Packet>& arrived) = 0;
    virtual void Send(Packet packet) = 0;
    virtual void Flush() = 0;
    virtual int Port() const = 0;
    // A server moves to another address of its machine. Port and links stay. Throws as the start does, and stays where it was.
    virtual void MoveTo(const std::string& /*address*/) {}
    virtual void Expect(int /*link*/, double /*bytesPerSecond*/) {}      // so much, and not the usual amount
    virtual void SetLongestSilence(int /*link*/, double /*seconds*/) {}  // it must not give up before
    // The uptime at which the other side's machine gave a sign, even if its game stalls. 0: it doesn't know.
    virtual double LastHeard(int /*link*/) { return 0; }
    virtual ByteCounts Traffic() { return {}; }
};

// These throw a std::runtime_error when the address or the port cannot be had. Port 0 listens on a free one.
// At most `mostBacklog` bytes wait for one address.
std::unique_ptr<Transport> ListenOnUdp(const std::string& address, int port, int mostLinks, size_t mostBacklog);
std::unique_ptr<Transport> ConnectOverUdp(const std::string& address, int port);
std::unique_ptr<Transport> ListenOnLoopback(int port);
std::unique_ptr<Transport> ConnectOverLoopback(int port);
bool HasLoopback();

std::unique_ptr<Transport> WithConditions(std::unique_ptr<Transport> inner);  // the peer's LinkConditions

}  // namespace engine::net
