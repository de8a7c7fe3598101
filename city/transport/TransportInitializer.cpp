#include "city/transport/TransportInitializer.h"

#include "city/core/StartupCommands.h"
#include "city/core/SystemTable.h"
#include "city/transport/TrafficPublicSpawnerSystem.h"
#include "engine/scene/Describe.h"

namespace city {

struct RailSimpleMovementSystem;
struct RailSimplePhysicsMovementSystem;
struct TrafficAreaCleanSystem;
struct TrafficAreaEnterQueueSystem;
struct TrafficAreaExitIdleSystem;
struct TrafficAreaExitWaitSystem;
struct TrafficAreaLockSystem;
struct TrafficAreaObserveDisableSystem;
struct TrafficAreaObserveEnableSystem;
struct TrafficAreaObserveSystem;
struct TrafficAreaProcessNodeSystem;
struct TrafficPublicExitPedestrianSystem;
struct TrafficPublicIdleSystem;
struct TrafficPublicNodeAvailableSystem;
struct TrafficPublicRouteCleanerSystem;
struct TrafficPublicStationCleanupSystem;
struct TrafficSceneWagonInitSystem;
struct TrafficTrainTargetSystem;
struct TrafficWagonInitSystem;
struct TrafficWagonSyncSystem;
struct TrainMovementSystem;
struct TrainPhysicsMovementSystem;
struct TrainSceneMovementSystem;
struct TrainSpeedSystem;

COMPONENT(TransportInitializer) { field.Inject<&TransportInitializer::Construct>(); }

namespace {

using Settings = GeneralSettingDataSimulation;
using Row = SystemRow<Settings>;

bool HasLines(const Settings& on) { return on.trafficPublicSupport; }
bool HasRails(const Settings& on) { return on.RailMovementSupport(); }
bool HasTrains(const Settings& on) { return on.trainSupport; }
bool HasEntityTrains(const Settings& on) { return on.trainSupport && on.PellowSimulation(); }
bool HasSceneTrains(const Settings& on) { return on.trainSupport && !on.PellowSimulation(); }
bool HasAreas(const Settings& on) { return on.trafficParkingSupport; }

constexpr Row transportSystems[] = {
    Row::When<TrafficPublicNodeAvailableSystem>(HasLines),
    Row::When<TrafficPublicRouteCleanerSystem>(HasLines),
    Row::When<TrafficPublicIdleSystem>(HasLines),
    Row::When<TrafficPublicExitPedestrianSystem>(HasLines),
    Row::When<TrafficPublicStationCleanupSystem>(HasLines),

    Row::When<RailSimpleMovementSystem>(HasRails),
    Row::When<RailSimplePhysicsMovementSystem>(HasRails),

    Row::When<TrafficTrainTargetSystem>(HasTrains),
    Row::When<TrainSpeedSystem>(HasTrains),
    Row::When<TrafficWagonSyncSystem>(HasTrains),
    Row::When<TrafficWagonInitSystem>(HasTrains),
    Row::When<TrainMovementSystem>(HasEntityTrains),
    Row::When<TrainPhysicsMovementSystem>(HasEntityTrains),
    Row::When<TrafficSceneWagonInitSystem>(HasSceneTrains),
    Row::When<TrainSceneMovementSystem>(HasSceneTrains),

    Row::When<TrafficAreaProcessNodeSystem>(HasAreas),
    Row::When<TrafficAreaExitIdleSystem>(HasAreas),
    Row::When<TrafficAreaObserveEnableSystem>(HasAreas),
    Row::When<TrafficAreaObserveSystem>(HasAreas),
    Row::When<TrafficAreaObserveDisableSystem>(HasAreas),
    Row::When<TrafficAreaExitWaitSystem>(HasAreas),
    Row::When<TrafficAreaEnterQueueSystem>(HasAreas),
    Row::When<TrafficAreaLockSystem>(HasAreas),
    Row::When<TrafficAreaCleanSystem>(HasAreas),
};

// A train shares streets with cars where a designer lays its line over them. Once these are busy, there is hardly ever room for
// all its wagons, so trains come before the first cars. So do the buses and trams of a short line.
Routine TrainSpawnCommand(Component&) {
    World& world = DefaultWorldUtils::DefaultWorld();
    if (!world.FindSystem<TrafficPublicNodeAvailableSystem>()) co_return;
    DefaultWorldUtils::SwitchActiveManagedSystem<TrafficPublicSpawnerSystem>(false);
    auto& spawner = *world.FindSystem<TrafficPublicSpawnerSystem>();
    while (spawner.SpawnBeforeCars()) {
        co_await NextFrame();  // its wagons get their places
        co_await NextFrame();  // others see them there
    }
}
STARTUP_COMMAND(TrainSpawnCommand, TrainSpawn);

// The first cars are there by now, so that a bus knows where there is room.
void TrafficPublicSpawnCommand(Component&) {
    World& world = DefaultWorldUtils::DefaultWorld();
    if (!world.FindSystem<TrafficPublicNodeAvailableSystem>()) return;
    DefaultWorldUtils::SwitchActiveManagedSystem<TrafficPublicSpawnerSystem>(true);
}
STARTUP_COMMAND(TrafficPublicSpawnCommand, WaitForTraffic);

}  // namespace

void TransportInitializer::CreateSystems(const GeneralSettingDataSimulation& settings) {
    city::CreateSystems(transportSystems, settings);
}

void TransportInitializer::Initialize() {
    if (generalSettings_ && generalSettings_->TrafficSupport()) CreateSystems(*generalSettings_);
}

// The world may outlive the scene.
void TransportInitializer::Dispose() {
    if (World* world = World::FindDefault()) world->SwitchSystem<TrafficPublicSpawnerSystem>(false);
}

}  // namespace city
