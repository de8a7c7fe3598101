/*
 * Runs the server's separate copies of the world, each in a place of its own with its own players
 * and objects. Enter finds the instance of a name or creates it, makes the player there, restores
 * its account into it and only then lists it among the players. When the last player is removed,
 * the instance gives up its name, its objects are destroyed and its place ends. The map of
 * instances is what ties a name to the one that is live.
 */
#include "game/world/Instance.h"

#include "engine/base/Log.h"
#include "engine/net/NetworkIdentity.h"
#include "engine/net/NetworkManager.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/Networked.h"
#include "game/world/NetPlayer.h"

#include <cassert>

namespace game {

RECORD(VehicleEntry) {
    field("name", &VehicleEntry::name);
    field("vehiclePrefab", &VehicleEntry::vehiclePrefab);
    field("vehicleSpawnPoint", &VehicleEntry::vehicleSpawnPoint);
    field("vehicleWayPoint", &VehicleEntry::vehicleWayPoint).Help("Where its driver, if it has one, goes first");
    field("isNpc", &VehicleEntry::isNpc);
    field("vehicleNpcSpawnPoint", &VehicleEntry::vehicleNpcSpawnPoint);
}

RECORD(WorldObjectEntry) {
    field("name", &WorldObjectEntry::name);
    field("worldObjectPrefab", &WorldObjectEntry::worldObjectPrefab);
    field("worldObjectSpawnPoint", &WorldObjectEntry::worldObjectSpawnPoint);
}

RECORD(NpcEntry) {
    field("name", &NpcEntry::name);
    field("npcPrefab", &NpcEntry::npcPrefab);
    field("npcSpawnPoint", &NpcEntry::npcSpawnPoint);
    field("npcWayPoint", &NpcEntry::npcWayPoint);
}

COMPONENT(Instance) {
    field("vehicles", &Instance::vehicles);
    field("worldObjects", &Instance::worldObjects);
    field("npcs", &Instance::npcs);
    field("botSpawnerPrefab", &Instance::botSpawnerPrefab);
}
NETWORKED(Instance, "Instance") {}

// Players

NetPlayer& Instance::Enter(NetworkConnection& client, const Account& account, const std::string& uniqueName,
                           const SceneObject* prefab) {
    assert(account.Id > 0);  // 0 would make it a bot
    const NetworkManager* manager = NetworkManager::Active();
    const SceneObject* playerPrefab = manager ? manager->playerPrefab.Get() : nullptr;
    // Checked before an instance is looked for, so that a wrong setup does not leave an empty one
    // behind.
    if (!playerPrefab || !playerPrefab->Get<NetPlayer>())
        throw std::runtime_error("the manager needs a playerPrefab with a NetPlayer");
    Instance* const found = Find(uniqueName);
    const Ref instance = found ? found : Create(uniqueName, prefab);

    NetPlayer& player = instance->MakePlayer(*playerPrefab, account);
    NetworkServer::AddPlayer(client, player.Owner());
    // The key has to be the account's id, because the check for a double login looks for that
    // among the players.
    instance->AddPlayer(player.id, player);
    player.Send<&NetPlayer::RpcJoined>();
    Log::Information("{} has joined {}", *player.username, instance->uniqueName);
    return player;
}

NetPlayer& Instance::MakePlayer(const SceneObject& prefab, const Account& account) {
    const SceneObject& spawnPoint = FreeSpawnPoint();
    SceneObject& made = NetworkServer::Make(prefab, Place(), spawnPoint.Position(), spawnPoint.Rotation());
    NetPlayer& player = *made.Get<NetPlayer>();
    // Set before the parts are restored, so they can already reach the instance while they read
    // the account.
    player.instance = this;
    try {
        // Inactive parts are included, as they are when the account is saved. Otherwise what they
        // hold would not come back.
        for (AccountPart* part : made.GetAllInChildren<AccountPart>(/*includeInactive=*/true)) part->Restore(account);
    } catch (...) {  // one damaged account could else fill the server with empty instances
        Destroy(&made);
        // The player is not listed yet, so nothing is erased. What matters is the check that
        // follows in there: it ends the instance if nobody else is in it, and leaves it alone
        // otherwise.
        RemovePlayer(account.Id);
        throw;
    }
    return player;
}

void Instance::Leave(const NetworkConnection& client) {
    const SceneObject* object = NetworkServer::PlayerOf(client);
    NetPlayer* player = object ? object->Get<NetPlayer>() : nullptr;
    // A connection that never got as far as a player has nothing to leave.
    if (!player) return;
    player->Send<&NetPlayer::RpcLeft>();
    player->OnLeaving(*player);
}

// Life

Instance* Instance::Find(const std::string& uniqueName) {
    const auto found = instances->find(uniqueName);
    // An entry whose instance is gone gives null like an unknown name, and Create then overwrites
    // it.
    return found == instances->end() ? nullptr : found->second.Get();
}

Instance* Instance::Create(std::string uniqueName, const SceneObject* prefab) {
    if (!NetworkServer::Expect("Instance Instance::Create(std::string)")) return nullptr;
    // Checked before the place is created, so a failure leaves nothing to clean up.
    if (!prefab || !prefab->Get<Instance>()) {
        Log::Error("No instance can be made. Give the network manager an instancePrefab with an Instance on its root.");
        return nullptr;
    }
    // A player has chosen the name, so it must not pass for that of a scene or of an object.
    NetworkPlace& place = NetworkServer::CreatePlace("Instance " + uniqueName, FirstFreeOrigin());
    Instance& instance = *NetworkServer::Make(*prefab, &place, place.Origin()).Get<Instance>();
    // The parameter is empty from here on, so the lines below take the name from the instance.
    instance.uniqueName = std::move(uniqueName);
    NetworkServer::Spawn(instance.Owner());
    CreateWorldObjects(instance);
    (*instances)[instance.uniqueName] = instance;
    return &instance;
}

// One that has ended keeps its place until the frame ends.
Vec3 Instance::FirstFreeOrigin() {
    std::vector<float> taken;
    for (const NetworkPlace* place : Stage::Current().FindAll<NetworkPlace>()) taken.push_back(place->Origin().z);
    // Goes along z in steps of one world's depth until a step is free. With a depth of 1000 and
    // places at 0 and 2000, the new one lies at 1000. Comparing the floats exactly works for
    // origins made here, since they come from the same additions.
    float z = 0;
    while (std::ranges::count(taken, z) > 0) z += BoundsSize.z;
    return Forward * z;
}

void Instance::CreateWorldObjects(Instance& instance) {
    if (!NetworkServer::Expect("void Instance::CreateWorldObjects(Instance&)")) return;
    for (const VehicleEntry& entry : instance.vehicles) {
        const SceneObject* vehicle =
            instance.SpawnWorldObject(entry.name, entry.vehiclePrefab.Get(), entry.vehicleSpawnPoint.Get());
        // An entry that could not be spawned gives null and is passed over, so one bad entry does
        // not stop the rest.
        WaypointFollower* driver = vehicle ? vehicle->Get<WaypointFollower>() : nullptr;
        if (driver && entry.vehicleWayPoint) driver->StartAt(*entry.vehicleWayPoint);
    }
    for (const WorldObjectEntry& entry : instance.worldObjects)
        instance.SpawnWorldObject(entry.name, entry.worldObjectPrefab.Get(), entry.worldObjectSpawnPoint.Get());
    Log::Detail("Instanced world objects: {}", instance.instancedServerWorldObjects.size());
}

SceneObject* Instance::SpawnWorldObject(const std::string& entry, const SceneObject* prefab, const SceneObject* point) {
    if (!prefab || !prefab->Get<NetworkIdentity>() || !point) {
        Log::Error("{}: the entry \"{}\" needs a template with a NetworkIdentity, and a spawn point", Name(), entry);
        return nullptr;
    }
    SceneObject& made = Make(*prefab, point->Position(), point->Rotation());
    NetworkServer::Spawn(made);
    // Remembered so that RemovePlayer can destroy it when the instance ends.
    instancedServerWorldObjects.emplace_back(made);
    Log::Detail("World object '{}' instantiated", made.Name());
    return &made;
}

void Instance::AddPlayer(int32_t id, NetPlayer& netPlayer) {
    if (NetworkServer::Expect("void Instance::AddPlayer(int32_t, NetPlayer&)")) players[id] = netPlayer;
}

void Instance::RemovePlayer(int32_t id) {
    if (!NetworkServer::Expect("void Instance::RemovePlayer(int32_t)")) return;
    players.erase(id);
    if (!players.empty()) return;
    // The name is given up first. Whoever asks for it in the same frame then gets a new instance
    // and not the one that is ending.
    Unregister();
    for (const Ref<SceneObject>& object : instancedServerWorldObjects) NetworkServer::Destroy(object.Get());
    if (Place()) NetworkServer::EndPlace(*Place());
}

// A later instance may have taken its name.
void Instance::Unregister() {
    const auto found = instances->find(uniqueName);
    // An empty reference is removed too, since it stands for no live instance.
    if (found != instances->end() && (found->second == this || !found->second)) instances->erase(found);
}

// Rates each spawn point by the distance to its nearest player, but never above enoughRoom, and
// takes the best. Points with enough room are therefore equal and the first of them wins: with an
// enoughRoom of 5 and nearest players at 2, 8 and 30, the ratings are 2, 5 and 5, and the second
// point is taken. If all are crowded, it is the one with the most room.
const SceneObject& Instance::FreeSpawnPoint(float enoughRoom) const {
    const auto roomAt = [&](const SceneObject* point) {
        float room = enoughRoom;
        for (const auto& [id, player] : players) {
            if (player) room = std::min(room, Distance(player->Owner().Position(), point->Position()));
        }
        return room;
    };
    const std::vector<SceneObject*> points = Place()->FindAllWithTag("PlayerSpawnPoint");
    if (!points.empty()) return **std::ranges::max_element(points, {}, roomAt);
    Log::Error("{} has no object tagged \"PlayerSpawnPoint\", so players appear at its origin", Name());
    // The instance's own object stands in for a spawn point, so a player can still be placed.
    return Owner();
}

}  // namespace game
