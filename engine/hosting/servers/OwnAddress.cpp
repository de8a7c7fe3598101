#include "engine/hosting/OwnAddress.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

#include <memory>

namespace engine {

std::string OwnAddress() {
    ifaddrs* first = nullptr;
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> all(getifaddrs(&first) == 0 ? first : nullptr, freeifaddrs);
    for (const ifaddrs* card = all.get(); card; card = card->ifa_next) {
        const bool leadsOut = (card->ifa_flags & IFF_RUNNING) && !(card->ifa_flags & IFF_LOOPBACK);
        if (leadsOut && card->ifa_addr && card->ifa_addr->sa_family == AF_INET)
            return inet_ntoa(reinterpret_cast<const sockaddr_in*>(card->ifa_addr)->sin_addr);
    }
    return "127.0.0.1";
}

}  // namespace engine
