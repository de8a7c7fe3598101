#pragma once

#include "city/core/Components.h"
#include "city/traffic/TrafficCarPool.h"
#include "city/vehicles/VehicleDataCollection.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/RecordRef.h"
#include "engine/physics/Solid.h"

#include <optional>

// The player's cars: a hull from a pool, with seats, and an entity, which belong together.
namespace city {

struct INpcInteractCarService;
struct IShootTargetProvider;

// The models that the player can have: a single component.
struct PlayerCarCollectionBlob {
    std::vector<int> AvailableIds;
};
struct PlayerCarCollectionReference {
    RecordRef<PlayerCarCollectionBlob> Config;
};

class PlayerCarPool : public TrafficCarPoolBase {
public:
    Ref<TrafficCarPoolPreset> drivingHulls;  // takes the place of the other preset in the hybrid world

    int PoolSize() const override { return 3; }
    void Initialize();          // makes the hulls, and publishes the models
    void OnStart() override {}  // the player's initializer knows the world
    void OnDestroy() override;

private:
    Entity collection_;
};

struct PlayerCarStart {
    std::optional<RigidTransform> At;  // none: where the pool leaves it
    int Health = 0;                    // 0: that of its template
    Vec3 LinearVelocity{0, 0, 0}, AngularVelocity{0, 0, 0};
    bool HasDriver = false;
    std::optional<Color> Paint;  // none: one that people buy
};

// Puts a car elsewhere, with its hull and its body, and stops it.
void PutCar(EntityManager& entities, Entity car, const RigidTransform& at);

class PlayerCarSpawner : public Component {
public:
    Ref<SceneObject> spawnPoint;
    bool customPlayerPrefab = false;  // hulls make their entities themselves
    bool log = false;

    void Construct(PlayerCarPool& playerCarPool, IShootTargetProvider* targetProvider,
                   INpcInteractCarService* npcInteractCarService);
    void Initialize();

    // The hull. Null, after a line in the log that says why, when there is no such car; then nothing is left of it.
    SceneObject* Spawn(int carModel, const PlayerCarStart& start = {});
    void Spawn();  // the first model, at the spawn point
    std::string GetVehicleName(int carModel) const;
    void InspectVehiclePool() const;  // lists the pool in the log

private:
    SceneObject* Refuse(SceneObject* hull) const;
    bool Bind(SceneObject& hull, int carModel, bool hasDriver);
    Entity EntityOf(SceneObject& hull, int carModel) const;  // null: it can have none
    void PutAt(SceneObject& hull, Entity car, const PlayerCarStart& start);
    void Note(std::string_view text) const;

    Ref<PlayerCarPool> playerCarPool_;
    IShootTargetProvider* targetProvider_ = nullptr;
    INpcInteractCarService* npcInteractCarService_ = nullptr;
    std::map<int, Entity> prefabEntities_;  // by model
    bool isInitialized_ = false;
};

// Turns a car of one kind of driver into one of another: the same model in the same place.
struct ICarConverter {
    // The car itself if it is of that type already. Null: there is none for the player, or traffic has it now.
    virtual Entity Convert(CommandBuffer& commands, Entity oldEntity, CarType newType) = 0;

protected:
    ~ICarConverter() = default;
};

class CarConvertService : public ICarConverter {
public:
    explicit CarConvertService(PlayerCarSpawner& playerCarSpawner) : playerCarSpawner_(playerCarSpawner) {}
    Entity Convert(CommandBuffer& commands, Entity oldEntity, CarType newType) override;

private:
    Entity ConvertToPlayer(CommandBuffer& commands, Entity oldEntity);
    PlayerCarSpawner& playerCarSpawner_;
};

}  // namespace city
