#pragma once

#include "engine/base/Peer.h"
#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

#include <map>

namespace game {

class NetPlayer;
struct Account;

// For the component that drives a vehicle without a player.
class WaypointFollower {
public:
    virtual ~WaypointFollower() = default;
    virtual void StartAt(SceneObject& waypoint) = 0;
};

// What an instance is filled with. The points are objects of its own template.
struct VehicleEntry {
    std::string name = "Vehicle0";
    Ref<SceneObject> vehiclePrefab, vehicleSpawnPoint, vehicleWayPoint;
    bool isNpc = false;  // these two are only kept
    Ref<SceneObject> vehicleNpcSpawnPoint;
};
struct WorldObjectEntry {
    std::string name = "WorldObject0";
    Ref<SceneObject> worldObjectPrefab, worldObjectSpawnPoint;
};
struct NpcEntry {  // only kept
    std::string name = "Npc0";
    Ref<SceneObject> npcPrefab, npcSpawnPoint, npcWayPoint;
};

// One named world on a server, in a NetworkPlace of its own. Its template holds what stands still, and clients make the same
// copy of that. Networked things can't lie in the template: they are listed in `vehicles` and `worldObjects`.
class Instance final : public NetworkComponent {
public:
    static constexpr int32_t MaxNumOfPlayersPerInstance = 16, MaxNumOfInstances = 32;
    // For every so many connections that an address may have, it may open a world, and take a place in one where somebody else
    // was first. So one stranger keeps nobody out.
    static constexpr int32_t ConnectionsForAWorld = 16;
    static constexpr Vec3 BoundsSize{130, 130, 1500};  // instances stand in a row along z

    std::vector<VehicleEntry> vehicles;
    std::vector<WorldObjectEntry> worldObjects;
    std::vector<NpcEntry> npcs;
    Ref<SceneObject> botSpawnerPrefab;  // only kept

    // All that follows is the server's.
    static inline PerPeer<std::map<std::string, Ref<Instance>>> instances;
    std::string uniqueName;
    std::vector<Ref<SceneObject>> instancedServerWorldObjects;
    std::map<int32_t, Ref<NetPlayer>> players;

    // For a manager that adds and loses players. `Enter` finds the instance of that name, or makes it from the template, and
    // brings the account's player in, as a copy of the manager's `playerPrefab`.
    static NetPlayer& Enter(NetworkConnection& client, const Account& account, const std::string& uniqueName,
                            const SceneObject* prefab);
    static void Leave(const NetworkConnection& client);

    static Instance* Find(const std::string& uniqueName);
    // It takes the name from one that has it. Null without a server, or when the template has no Instance.
    static Instance* Create(std::string uniqueName, const SceneObject* prefab);
    static void CreateWorldObjects(Instance& instance);
    void AddPlayer(int32_t id, NetPlayer& netPlayer);
    void RemovePlayer(int32_t id);  // when none is left the instance ends, with all that lies in its place

    // Of the objects tagged "PlayerSpawnPoint" the first that lies outside of everybody's view from behind his back, or else
    // the one with most room. With INFINITY it is the one furthest from everybody.
    const SceneObject& FreeSpawnPoint(float enoughRoom = 5) const;

    void OnDestroy() override { Unregister(); }

private:
    static Vec3 FirstFreeOrigin();
    NetPlayer& MakePlayer(const SceneObject& prefab, const Account& account);
    SceneObject* SpawnWorldObject(const std::string& entry, const SceneObject* prefab, const SceneObject* point);
    void Unregister();
};

}  // namespace game
