#pragma once

#include "engine/base/Peer.h"
#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

#include <map>

namespace game {

class NetPlayer;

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

    static Instance* Find(const std::string& uniqueName);
    static Instance* Create(std::string uniqueName);  // it takes the name from one that has it; null without a server
    static void CreateWorldObjects(Instance& instance);
    void AddPlayer(int32_t id, NetPlayer& netPlayer);
    void RemovePlayer(int32_t id);  // when none is left the instance ends, with all that lies in its place

    // Of the objects tagged "PlayerSpawnPoint" the first that nobody stands near, or else the one with most room.
    const SceneObject& FreeSpawnPoint() const;

    void OnDestroy() override { Unregister(); }

private:
    static Vec3 FirstFreeOrigin();
    SceneObject* SpawnWorldObject(const std::string& entry, const SceneObject* prefab, const SceneObject* point);
    void Unregister();
};

}  // namespace game
