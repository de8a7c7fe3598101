#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <random>

namespace engine {

// For a server that starts later, or comes back. It lies below those that the system hands out to others meanwhile.
inline int FreePort() {
    const auto isFree = [](int port, int kind) {
        const sockaddr_in address{
            .sin_family = AF_INET, .sin_port = htons(static_cast<uint16_t>(port)), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        const int socket = ::socket(AF_INET, kind, 0);
        const bool isBound = ::bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        ::close(socket);
        return isBound;
    };
    std::random_device random;
    int port = 0;
    do port = std::uniform_int_distribution(20'000, 32'000)(random);
    while (!isFree(port, SOCK_STREAM) || !isFree(port, SOCK_DGRAM));
    return port;
}

}  // namespace engine
