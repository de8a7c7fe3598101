#include "game/online/master/WorldList.h"

#include "game/online/Packets.h"
#include "game/screens/PlayerText.h"
#include "game/world/Instance.h"

#include <set>

namespace game {

void WorldList::Add(const std::string& server, std::string address, double now) {
    Server& added = servers_[server];
    added.Address = std::move(address);
    added.LastHeard = now;
}

void WorldList::Report(const std::string& server, std::vector<InstanceInfo> worlds, double now) {
    const auto found = servers_.find(server);
    if (found == servers_.end()) return;
    found->second.LastHeard = now;
    found->second.Worlds = std::move(worlds);
    json_.clear();
    for (const InstanceInfo& world : found->second.Worlds)
        std::erase_if(promises_, [&](const auto& entry) { return entry.second.World == world.uniqueName; });
}

void WorldList::Lose(const std::string& server) {
    if (servers_.erase(server) == 0) return;
    json_.clear();
    std::erase_if(promises_, [&](const auto& entry) { return entry.second.Server == server; });
}

void WorldList::Forget(double now) {
    if (std::erase_if(servers_, [&](const auto& entry) { return now - entry.second.LastHeard > LongestSilence; }))
        json_.clear();
    std::erase_if(promises_, [&](const auto& entry) {
        return now - entry.second.Since > LongestSilence || !servers_.contains(entry.second.Server);
    });
}

const std::string& WorldList::AllAsJson() {
    if (!json_.empty()) return json_;
    std::vector<InstanceInfo> all;
    for (const auto& [key, server] : servers_) all.insert(all.end(), server.Worlds.begin(), server.Worlds.end());
    return json_ = InstancesPacket::Of(all).JSON;
}

std::pair<size_t, size_t> WorldList::PlayersAndWorldsOf(const std::string& key) const {
    const Server& server = servers_.at(key);
    size_t players = 0;
    std::set<std::string_view> promised;
    for (const auto& [player, promise] : promises_) {
        if (promise.Server == key) ++players, promised.insert(promise.World);
    }
    for (const InstanceInfo& world : server.Worlds) players += world.numberOfPlayers;
    return {players, server.Worlds.size() + promised.size()};
}

std::string WorldList::AddressFor(const std::string& name, int32_t player, const std::string& from, double now) {
    if (!IsWorldName(name)) return {};
    for (const auto& [key, server] : servers_) {
        const auto world = std::ranges::find(server.Worlds, name, &InstanceInfo::uniqueName);
        if (world == server.Worlds.end()) continue;
        return world->numberOfPlayers < Instance::MaxNumOfPlayersPerInstance ? server.Address : ConnectionInfoPacket::Full;
    }
    for (const auto& [other, promise] : promises_) {
        if (promise.World != name) continue;
        const std::string server = promise.Server;
        promises_[player] = {name, server, from, now};
        return servers_.at(server).Address;
    }

    promises_.erase(player);
    std::set<std::string_view> newOfAddress;
    for (const auto& [other, promise] : promises_) {
        if (promise.From == from) newOfAddress.insert(promise.World);
    }
    if (std::ssize(newOfAddress) >= mostNewWorldsOfAddress_) return ConnectionInfoPacket::Full;
    const std::string* best = nullptr;
    size_t fewest = 0;
    for (const auto& [key, server] : servers_) {
        const auto [players, worlds] = PlayersAndWorldsOf(key);
        if (worlds >= Instance::MaxNumOfInstances || (best && players >= fewest)) continue;
        best = &key;
        fewest = players;
    }
    if (!best) return ConnectionInfoPacket::Full;
    promises_[player] = {name, *best, from, now};
    return servers_.at(*best).Address;
}

}  // namespace game
