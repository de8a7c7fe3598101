#pragma once

#include "game/world/CustomNetManager.h"

#include <map>

namespace game {

// Who serves which world. Servers are known by their public keys, and times are seconds.
class WorldList {
public:
    // That players of one address may be about to open: somebody with many accounts could else keep all others from it.
    explicit WorldList(int mostNewWorldsOfAddress) : mostNewWorldsOfAddress_(mostNewWorldsOfAddress) {}

    void Add(const std::string& server, std::string address);
    void Report(const std::string& server, std::vector<InstanceInfo> worlds);
    void Lose(const std::string& server);  // its connection has ended, and its worlds leave the list
    void ForgetPromises(double now);       // of worlds that nobody has opened

    bool HasServer(const std::string& server) const { return servers_.contains(server); }
    const std::string& AllAsJson();
    std::vector<InstanceInfo> All() const;
    bool IsOpen(const std::string& world) const;  // or about to be
    // Where the player finds a world, or opens it: on a server that keeps houses there, if one of those serves. Else it is each
    // time the same one, unless that is full or gone. "full" when there is no place, and empty for a name that no world can
    // have.
    std::string AddressFor(const std::string& world, int32_t player, const std::string& from, double now,
                           const std::vector<std::string>& keepers = {});
    // Where the player meets others: in the world of his wish if it is open, or another one, or one that somebody is about to
    // open. It is his wish when there are none.
    std::string WorldWithOthers(const std::string& wish, int32_t player) const;

private:
    struct Server {
        std::string Address;
        std::vector<InstanceInfo> Worlds;
    };
    struct Promise {
        std::string World, Server, From;
        double Since = 0;
    };
    size_t CountWorldsOf(const std::string& server) const;  // with those that it was promised and has not reported yet
    const std::string* ServerForNew(const std::string& world, const std::vector<std::string>& keepers) const;  // null: all full

    const int mostNewWorldsOfAddress_;
    std::map<std::string, Server> servers_;
    std::map<int32_t, Promise> promises_;  // by player: nobody can hold more than one place for a new world
    std::string json_;                     // empty once something has changed
};

}  // namespace game
