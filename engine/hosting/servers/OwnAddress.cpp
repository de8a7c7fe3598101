/*
 * Finds the IPv4 address that this machine uses towards another, by asking the system which way it
 * would send. OwnAddress tries the way to the given machine, then the way to a far one, then the
 * first running network card, and ends with the loopback address.
 */
#include "engine/hosting/OwnAddress.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <unistd.h>

#include <memory>
#include <optional>

namespace engine {

namespace {

// A UDP socket that is connected has chosen its way. Nothing is sent.
std::optional<std::string> AddressOnTheWayTo(const std::string& other) {
    constexpr uint16_t AnyPort = 9;
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(AnyPort), .sin_addr = {}, .sin_zero = {}};
    // A host name or an IPv6 address ends here, and OwnAddress goes on to its next attempt.
    if (::inet_pton(AF_INET, other.c_str(), &address.sin_addr) != 1) return std::nullopt;
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    socklen_t size = sizeof address;
    const bool isKnown = ::connect(socket, reinterpret_cast<const sockaddr*>(&address), size) == 0 &&
                         ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) == 0;
    ::close(socket);
    // By now getsockname has overwritten the other's address with our own.
    return isKnown ? std::optional(inet_ntoa(address.sin_addr)) : std::nullopt;
}

// Of a network without a way out.
std::optional<std::string> AddressOfFirstCard() {
    ifaddrs* first = nullptr;
    // A unique_ptr does not call its deleter for null, so a failed getifaddrs frees nothing.
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> all(getifaddrs(&first) == 0 ? first : nullptr, freeifaddrs);
    for (const ifaddrs* card = all.get(); card; card = card->ifa_next) {
        const bool leadsOut = (card->ifa_flags & IFF_RUNNING) && !(card->ifa_flags & IFF_LOOPBACK);
        // ifa_addr is null for a card without an address.
        if (leadsOut && card->ifa_addr && card->ifa_addr->sa_family == AF_INET)
            return inet_ntoa(reinterpret_cast<const sockaddr_in*>(card->ifa_addr)->sin_addr);
    }
    return std::nullopt;
}

}  // namespace

std::string OwnAddress(const std::string& other) {
    constexpr const char* FarAway = "203.0.113.1";  // of a network that is only for examples
    std::optional<std::string> own = AddressOnTheWayTo(other);
    if (!own) own = AddressOnTheWayTo(FarAway);
    if (!own) own = AddressOfFirstCard();
    return own.value_or("127.0.0.1");
}

}  // namespace engine
