#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Brings passers-by into a room, around its place. They belong to the room, and its master client creates them.
class PedestrianSpawner final : public Component {
public:
    bool spawnOnStart = true;  // as soon as there is a room
    int spawnAmount = 10;
    Ref<SceneObject> pedestrianToSpawn;  // a template that the room may create
    float spawnRadius = 20;              // m
    int maxAttempts = 10;                // to find ground for one of them, before it waits
    float spawnDelay = 0.05f;            // s

    void OnStart() override;

private:
    Routine SpawnPedestrians(int count);
    std::optional<Vec3> GetRandomPointOnNavMesh() const;
};

}  // namespace game
