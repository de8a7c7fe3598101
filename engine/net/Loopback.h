#pragma once

#include <cstdint>
#include <string>

namespace engine {

// While one lives, servers and clients that start in this process use no sockets: they find each other by their port alone.
// Everything above the sockets is the real thing, encryption too.
class Loopback {
public:
    Loopback();
    ~Loopback();
    Loopback(const Loopback&) = delete;

    // From which the current peer's next clients call.
    static std::string& OwnAddress();
};

// A bad line, simulated in the peer's own time. It holds for what the peer sends and for what it receives, on the loopback
// and on real sockets alike. A lost reliable packet comes a round trip later, and holds up those behind it.
struct LinkConditions {
    float Delay = 0;    // seconds, each way
    float Jitter = 0;   // up to this many seconds more
    float Loss = 0;     // the share of packets; at 1 the line is cut
    uint32_t Seed = 1;  // read when a server or client starts; the others may change at any time

    static LinkConditions& OfPeer();
};

}  // namespace engine
