#include "city/traffic/TrafficInitializer.h"

#include "city/core/Groups.h"
#include "city/core/SystemTable.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/traffic/spawning/TrafficEntityBakingUtils.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

struct CarSimpleWheelSystem;
struct TrafficCullStuckedSystem;
struct TrafficSimpleMovementSystem;
struct TrafficSpeedLimitSystem;
struct TrafficSpeedRotationSystem;
struct TrafficExplodedInputSystem;
struct TrafficLightStateSystem;
struct TrafficChangeLaneSystem;
struct TrafficChangeLaneTargetSystem;
struct TrafficChangeLaneReachSystem;
struct TrafficWaitForChangeLaneEventSystem;
struct TrafficAvoidanceSystem;
struct TrafficSpawnerSystem;

COMPONENT(TrafficInitializer) { field.Inject<&TrafficInitializer::Construct>(); }

namespace {

struct TrafficChoice {
    const GeneralSettingDataSimulation& Settings;
    const TrafficSettingsConfigBlob& Driving;
    const TrafficCommonSettingsConfigBlob& Common;

    // Buses change lanes to reach their stops, even where others may not.
    bool ChangeLaneOnOrder() const { return Settings.changeLaneSupport || Settings.trafficPublicSupport; }
    // Cars whose physics rests while they are out of view go on without.
    bool MovesWithoutPhysics() const { return Common.EntityType == EntityType::PureEntityNoPhysics || Common.CullPhysics; }
};

template <typename TSystem, typename TGroup>
constexpr SystemRow<TrafficChoice> When(bool (*when)(const TrafficChoice& on)) {
    return Row<TSystem, TGroup, TrafficChoice>(when);
}
constexpr auto Always = [](const TrafficChoice&) { return true; };

// Those that are not here come with every world.
constexpr SystemRow<TrafficChoice> trafficSystems[] = {
    When<TrafficSpeedLimitSystem, EarlyJobGroup>(Always),
    When<TrafficSpeedRotationSystem, PreEarlyJobGroup>([](auto& on) { return on.Driving.HasRotationLerp; }),
    When<TrafficSimpleMovementSystem, TrafficFixedUpdateGroup>([](auto& on) { return on.MovesWithoutPhysics(); }),
    When<CarSimpleWheelSystem, TrafficFixedUpdateGroup>([](auto& on) { return on.Settings.wheelSystemSupport; }),
    When<TrafficCullStuckedSystem, LateEventGroup>([](auto& on) { return on.Settings.antiStuckSupport; }),
    When<TrafficExplodedInputSystem, TrafficInputGroup>([](auto& on) { return on.Settings.healthSystemSupport; }),
    When<TrafficLightStateSystem, PreEarlyJobGroup>(Always),
    When<TrafficChangeLaneSystem, TrafficSimulationGroup>([](auto& on) { return on.Settings.changeLaneSupport; }),
    When<TrafficChangeLaneTargetSystem, TrafficLateSimulationGroup>([](auto& on) { return on.ChangeLaneOnOrder(); }),
    When<TrafficChangeLaneReachSystem, LateEventGroup>([](auto& on) { return on.ChangeLaneOnOrder(); }),
    When<TrafficWaitForChangeLaneEventSystem, MainThreadEventGroup>([](auto& on) { return on.ChangeLaneOnOrder(); }),
    When<TrafficAvoidanceSystem, SimulationGroup>([](auto& on) { return on.Settings.avoidanceSupport; }),
};

}  // namespace

void TrafficInitializer::CreateSystems(const GeneralSettingDataSimulation& settings) {
    const EntityManager& entities = DefaultWorldUtils::EntityManager();
    city::CreateSystems(trafficSystems, {settings, *entities.Single<TrafficSettingsConfigBlobReference>().Reference,
                                         *entities.Single<TrafficCommonSettingsConfigBlobReference>().Reference});
}

void TrafficInitializer::Initialize() {
    if (generalSettings_ && generalSettings_->hasTraffic) CreateSystems(*generalSettings_);
}

void TrafficInitializer::LateInitialize() {
    if (!generalSettings_ || !generalSettings_->hasTraffic) return;
    World& world = DefaultWorldUtils::DefaultWorld();
    const Query<On<TrafficTag, TemplateTag>, IncludeTemplates> templates(world.Entities());
    for (const Entity car : templates.Snapshot()) TrafficEntityBakingUtils::Bake(world.Entities(), car);
    if (TrafficSpawnUtils::GetPrefabs(world.Entities()).empty())
        Log::Error("TrafficInitializer. No cars can appear: no preset of TrafficEntityPoolBakerRef is for the type in force");
    world.CreateSystem<TrafficSpawnerSystem>();
    world.Update<TrafficSpawnerSystem>();
    const Query<On<TrafficTag>> cars(world.Entities());
    if (cars.IsEmpty() && world.Entities().Single<TrafficSpawnerConfigBlobReference>().Reference->PreferableCount > 0)
        Log::Warning("TrafficInitializer. No car found a place: are there roads around the cull point?");
}

}  // namespace city
