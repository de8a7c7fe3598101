/*
 * Damages bytes at random and relays UDP datagrams between a client and a server, slipping damaged
 * copies in among the real ones. The client connects to Port instead of the server's port, and
 * nothing moves unless Pass is called again and again. The randomness comes from the caller's
 * generator, so the same generator state gives the same choices.
 */
#pragma once

#include "engine/base/Random.h"
#include "engine/net/Wire.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

namespace engine {

// Makes one to three random changes to its own copy. NextInt excludes its upper bound, so at is a
// valid index. Bytes that are not empty never become so, since a cut keeps at least one.
inline Bytes Mutated(Bytes bytes, RandomGenerator& random) {
    constexpr uint32_t Edges[] = {0,          1,          0x7F,       0x80,       0xFFFF,    0x7FFFFFFF,
                                  0x80000000, 0xFFFFFFFF, 0x7FC00000, 0x7F800000, 0x7F7FFFFF};
    for (int count = random.NextInt(1, 4); count > 0 && !bytes.empty(); --count) {
        const int size = static_cast<int>(bytes.size()), at = random.NextInt(0, size);
        switch (random.NextInt(0, 8)) {
            case 0:
                bytes.resize(at + 1);
                break;
            case 1:
                bytes.insert(bytes.begin() + at, random.NextInt(1, 20), static_cast<uint8_t>(random.NextUInt()));
                break;
            case 2:
                // Cut off at the end: at index 8 of 10 bytes only 2 are written.
                std::memcpy(&bytes[at], &Edges[random.NextInt(0, std::size(Edges))], std::min(4, size - at));
                break;
            case 3:
                bytes[at] = static_cast<uint8_t>(random.NextUInt());
                break;
            case 4:
                bytes[at] += random.NextInt(0, 2) ? 1 : -1;
                break;
            default:
                bytes[at] ^= 1 << random.NextInt(0, 8);
        }
    }
    return bytes;
}

// Sits between one client and a server on this machine, and changes, repeats and drops datagrams in both directions.
class Meddler {
public:
    explicit Meddler(int serverPort) : server_(AddressOf(serverPort)) {
        sockaddr_in own = AddressOf(0);
        socklen_t size = sizeof(own);
        // Port 0 lets the system choose a free port, which getsockname then tells.
        if (::bind(socket_, Generic(own), size) != 0 || ::getsockname(socket_, Generic(own), &size) != 0)
            throw std::runtime_error("the meddler has no socket");
        Port = ntohs(own.sin_port);
    }
    ~Meddler() { ::close(socket_); }
    // The destructor closes the socket, so it must have one owner.
    Meddler(const Meddler&) = delete;

    int Port = 0;

    // Gives the number of datagrams that it has made up.
    int Pass(RandomGenerator& random) {
        for (int madeUp = 0;;) {
            Bytes datagram(1500);
            sockaddr_in from{};
            socklen_t size = sizeof(from);
            const ssize_t count = ::recvfrom(socket_, datagram.data(), datagram.size(), 0, Generic(from), &size);
            // The socket does not block, so a negative count normally means that nothing is
            // waiting.
            if (count < 0) return madeUp;
            datagram.resize(count);
            const bool isFromServer = from.sin_port == server_.sin_port;
            // Whoever is not the server becomes the client, so one Meddler serves one client.
            if (!isFromServer) client_ = from;
            const auto send = [&](const Bytes& bytes) {
                ::sendto(socket_, bytes.data(), bytes.size(), 0, Generic(isFromServer ? client_ : server_), sizeof(from));
            };
            if (random.NextFloat() < 0.1f) send(Mutated(datagram, random)), ++madeUp;
            // The original always goes through, so the real connection can live on among the
            // copies.
            send(datagram);
            // Gives 1.5 further copies on average.
            for (; random.NextFloat() < 0.6f; ++madeUp) send(Mutated(datagram, random));
        }
    }

private:
    static sockaddr_in AddressOf(int port) { return {AF_INET, htons(static_cast<uint16_t>(port)), {htonl(INADDR_LOOPBACK)}}; }
    static sockaddr* Generic(sockaddr_in& address) { return reinterpret_cast<sockaddr*>(&address); }

    int socket_ = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0);
    sockaddr_in server_, client_{};
};

}  // namespace engine
