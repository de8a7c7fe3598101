#pragma once

#include "game/world/CustomNetManager.h"

#include <map>

namespace game {

// Who serves which world. Servers are known by their public keys, and times are seconds.
class WorldList {
public:
    static constexpr double LongestSilence = 30;  // then a server's worlds leave the list

    void Add(const std::string& server, std::string address, double now);
    void Report(const std::string& server, std::vector<InstanceInfo> worlds, double now);
    void Lose(const std::string& server);  // its connection has ended; it gets no new worlds
    void Forget(double now);

    const std::string& AllAsJson();
    // Where to find a world, or to open it: the server with the fewest players, and the same one for all who ask before it
    // reports that world. "full" when there is no place, and empty for a name that no world can have.
    std::string AddressFor(const std::string& world, double now);

private:
    struct Server {
        std::string Address;
        bool IsConnected = false;
        double LastHeard = 0;
        std::vector<InstanceInfo> Worlds;
    };
    struct Promise {
        std::string Server;
        double Since = 0;
    };
    // With what it was promised and has not reported yet.
    std::pair<size_t, size_t> PlayersAndWorldsOf(const std::string& server) const;

    std::map<std::string, Server> servers_;
    std::map<std::string, Promise> promises_;  // by world
    std::string json_;                         // empty once something has changed
};

}  // namespace game
