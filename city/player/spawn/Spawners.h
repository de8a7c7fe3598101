#pragma once

#include "city/npc/NpcFactories.h"
#include "city/player/PlayerSpawn.h"
#include "city/player/triggers/LevelTriggers.h"

namespace city {

class PlayerCarSpawner;
struct CarData;

// Who has that place in the session's band: the player is 0. Null: nobody can come.
SceneObject* SpawnOnFoot(PlayerSession& session, INpcFactory* factory, int index, const RigidTransform& at);

// The player and the band as characters that are entities, on foot or in a car.
class DefaultPlayerCitySpawner final : public IPlayerEntitySpawner {
public:
    DefaultPlayerCitySpawner(PlayerSession& playerSession, PlayerCarSpawner& playerCarSpawner,
                             IPlayerEntityTriggerProccesor& triggerProccesor, IPlayerNpcFactory* playerNpcFactory,
                             IPlayerMobNpcFactory* playerMobNpcFactory)
        : playerSession_(playerSession),
          playerCarSpawner_(playerCarSpawner),
          triggerProccesor_(triggerProccesor),
          playerNpcFactory_(playerNpcFactory),
          playerMobNpcFactory_(playerMobNpcFactory) {}
    SceneObject* Spawn(const PlayerSpawnDataConfig& config, const Vec3& spawnPosition, const Quat& spawnRotation) override;

private:
    SceneObject* SpawnBand(const RigidTransform& around);
    // Null: nobody could get into it, and it is gone. Friends without a seat stand on the pavement.
    SceneObject* SpawnInCar(const CarData& car, const Vec3& pavement);
    // By the place in the band: the player is 0.
    SceneObject* SpawnOnFoot(int index, const RigidTransform& around, std::vector<Vec3>& taken);

    PlayerSession& playerSession_;
    PlayerCarSpawner& playerCarSpawner_;
    IPlayerEntityTriggerProccesor& triggerProccesor_;
    INpcFactory* playerNpcFactory_;
    INpcFactory* playerMobNpcFactory_;
};

// One character that moves itself. If it is an NPC, it gets the weapons of the session.
class HybridScenePlayerSpawner final : public IPlayerEntitySpawner {
public:
    HybridScenePlayerSpawner(PlayerSession& playerSession, PlayerCarSpawner& playerCarSpawner,
                             IPlayerEntityTriggerProccesor& triggerProccesor, IPlayerNpcFactory* playerNpcFactory,
                             const NpcArmoury& armoury)
        : playerSession_(playerSession),
          playerCarSpawner_(playerCarSpawner),
          triggerProccesor_(triggerProccesor),
          playerNpcFactory_(playerNpcFactory),
          armoury_(armoury) {}
    SceneObject* Spawn(const PlayerSpawnDataConfig& config, const Vec3& spawnPosition, const Quat& spawnRotation) override;

private:
    SceneObject* SeatInCar(SceneObject& player, const CarData& car);  // null: there is no such car, and nothing happens

    PlayerSession& playerSession_;
    PlayerCarSpawner& playerCarSpawner_;
    IPlayerEntityTriggerProccesor& triggerProccesor_;
    INpcFactory* playerNpcFactory_;
    NpcArmoury armoury_;
};

class FreeFlyCameraCitySpawner final : public IPlayerEntitySpawner {
public:
    // `sticks` are those on the screen, if they are in use.
    FreeFlyCameraCitySpawner(FreeFlyCameraFactory& factory, const IMotionInput* sticks) : factory_(factory), sticks_(sticks) {}
    SceneObject* Spawn(const PlayerSpawnDataConfig& config, const Vec3& spawnPosition, const Quat& spawnRotation) override;

private:
    FreeFlyCameraFactory& factory_;
    const IMotionInput* sticks_;
};

// The scene brings the player itself.
class EmptySpawner final : public IPlayerEntitySpawner {
public:
    SceneObject* Spawn(const PlayerSpawnDataConfig&, const Vec3&, const Quat&) override { return nullptr; }
};

}  // namespace city
