/*
 * Decides on which game server a player finds or opens a world. Servers come in through Add and
 * replace their list of worlds through Report. Between the moment a player is sent to open a world
 * and the report that shows it, a promise stands in for it, so that others who ask for the same
 * world are sent to the same server. Promises end when the world is reported, when its server is
 * lost, when they grow too old or when the player is sent to open another world.
 */
#include "game/online/master/WorldList.h"

#include "engine/hosting/Secrets.h"
#include "game/online/Packets.h"
#include "game/screens/PlayerText.h"
#include "game/world/Instance.h"

#include <set>

namespace game {

// For a server already listed only the address changes, and its worlds stay until it reports
// again.
void WorldList::Add(const std::string& server, std::string address) { servers_[server].Address = std::move(address); }

void WorldList::Report(const std::string& server, std::vector<InstanceInfo> worlds) {
    // The server must have been added, or at() throws.
    Server& reporting = servers_.at(server);
    reporting.Worlds = std::move(worlds);
    json_.clear();
    // Once a world is reported, it can be found in the list itself, so its promises go, whoever
    // holds them.
    for (const InstanceInfo& world : reporting.Worlds)
        std::erase_if(promises_, [&](const auto& entry) { return entry.second.World == world.uniqueName; });
}

void WorldList::Lose(const std::string& server) {
    if (servers_.erase(server) == 0) return;
    json_.clear();
    std::erase_if(promises_, [&](const auto& entry) { return entry.second.Server == server; });
}

void WorldList::ForgetPromises(double now) {
    constexpr double Patience = 30;
    std::erase_if(promises_, [&](const auto& entry) { return now - entry.second.Since > Patience; });
}

const std::string& WorldList::AllAsJson() { return json_.empty() ? json_ = InstancesPacket::Of(All()).JSON : json_; }

std::vector<InstanceInfo> WorldList::All() const {
    std::vector<InstanceInfo> all;
    for (const auto& [key, server] : servers_) all.insert(all.end(), server.Worlds.begin(), server.Worlds.end());
    return all;
}

bool WorldList::IsOpen(const std::string& world) const {
    const auto isIt = [&](const auto& entry) { return entry.second.World == world; };
    const auto hasIt = [&](const auto& entry) {
        return std::ranges::find(entry.second.Worlds, world, &InstanceInfo::uniqueName) != entry.second.Worlds.end();
    };
    return std::ranges::any_of(promises_, isIt) || std::ranges::any_of(servers_, hasIt);
}

size_t WorldList::CountWorldsOf(const std::string& server) const {
    // Several players may hold promises for one world, which counts once: 3 reported worlds, two
    // promises for "a" and one for "b" make 5.
    std::set<std::string_view> promised;
    for (const auto& [player, promise] : promises_) {
        if (promise.Server == server) promised.insert(promise.World);
    }
    return servers_.at(server).Worlds.size() + promised.size();
}

std::string WorldList::WorldWithOthers(const std::string& wish, int32_t player) const {
    std::map<std::string, int> open, promised;  // with their players
    for (const auto& [key, server] : servers_) {
        for (const InstanceInfo& world : server.Worlds) open[world.uniqueName] = world.numberOfPlayers;
    }
    for (const auto& [other, promise] : promises_) {
        // His own promise is no company for him, so it doesn't count.
        if (other != player) ++promised[promise.World];
    }
    // Open worlds come first, and promised ones count only if no open one has room. Full worlds
    // are struck out, then the wish wins if it is left, else the first by name. If he wishes for
    // "c" while "a" and "b" have room, he gets "a".
    for (std::map<std::string, int>* worlds : {&open, &promised}) {
        std::erase_if(*worlds, [](const auto& world) { return world.second >= Instance::MaxNumOfPlayersPerInstance; });
        if (!worlds->empty()) return worlds->contains(wish) ? wish : worlds->begin()->first;
    }
    return wish;
}

// Rendezvous hashing: it spreads the worlds evenly, and a server that comes or goes moves no worlds between the others.
const std::string* WorldList::ServerForNew(const std::string& world, const std::vector<std::string>& keepers) const {
    // As soon as one keeper is connected, the others are out of the question, even if all keepers
    // are full: the world would otherwise open without its houses.
    const bool isKept = std::ranges::any_of(keepers, [this](const std::string& server) { return HasServer(server); });
    const std::string* best = nullptr;
    std::string highest;
    for (const auto& [key, server] : servers_) {
        const bool mayKeepIt = !isKept || std::ranges::find(keepers, key) != keepers.end();
        if (!mayKeepIt || CountWorldsOf(key) >= Instance::MaxNumOfInstances) continue;
        // The rank depends on nothing but the two names, so the same world goes to the same server
        // as long as that one is there and has room.
        std::string rank = Secrets::ToHex(Secrets::Sha256(world + key));
        if (best && rank <= highest) continue;
        best = &key;
        highest = std::move(rank);
    }
    return best;
}

std::string WorldList::AddressFor(const std::string& name, int32_t player, const std::string& from, double now,
                                  const std::vector<std::string>& keepers) {
    if (!IsWorldName(name)) return {};
    for (const auto& [key, server] : servers_) {
        const auto world = std::ranges::find(server.Worlds, name, &InstanceInfo::uniqueName);
        if (world == server.Worlds.end()) continue;
        // A world that is open and full isn't opened a second time elsewhere.
        return world->numberOfPlayers < Instance::MaxNumOfPlayersPerInstance ? server.Address : ConnectionInfoPacket::Full;
    }
    for (const auto& [other, promise] : promises_) {
        if (promise.World != name) continue;
        // This has to be a copy: if the promise found is the player's own, the next line
        // overwrites the entry to which `promise` refers. Joining a promise also starts its time
        // anew for this player.
        const std::string server = promise.Server;
        promises_[player] = {name, server, from, now};
        return servers_.at(server).Address;
    }

    // His earlier promise goes before anything is counted, so that changing his mind uses up
    // neither the share of his address nor room on a server.
    promises_.erase(player);
    std::set<std::string_view> newOfAddress;
    for (const auto& [other, promise] : promises_) {
        if (promise.From == from) newOfAddress.insert(promise.World);
    }
    // Different worlds are counted, not players: ten friends at one address who open the same
    // world take one place.
    if (std::ssize(newOfAddress) >= mostNewWorldsOfAddress_) return ConnectionInfoPacket::Full;
    const std::string* best = ServerForNew(name, keepers);
    if (!best) return ConnectionInfoPacket::Full;
    promises_[player] = {name, *best, from, now};
    return servers_.at(*best).Address;
}

}  // namespace game
