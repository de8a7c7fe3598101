#include "city/run/CityBuilder.h"
#include "city/traffic/ConfigAuthorings.h"
#include "city/traffic/TrafficCarPool.h"
#include "city/traffic/TrafficInitializer.h"
#include "city/traffic/TrafficSettings.h"
#include "city/traffic/spawning/TrafficCarPoolPreset.h"
#include "city/vehicles/NavMeshObstacleAuthoring.h"

#include "engine/scene/Layers.h"
namespace city {

static TrafficCarSpawnerConfig& SpawnerFor(int count) {
    auto& cars = Assets::Create<TrafficCarSpawnerConfig>("Cars");
    cars.PreferableCount = count;
    // Streets fill up as quickly as the fastest driver comes to see them.
    cars.MaxSpawnCountByIteration = std::clamp(count / 20, 10, 500);
    cars.MinSpawnDelay = 0.1f;
    cars.MaxSpawnDelay = 0.3f;
    cars.MaxParkingCarsCount = std::clamp(count / 5, 0, 200);
    return cars;
}

// A copy: the asset is shared with later loads.
static TrafficCarSettingsConfig& WithBodies(const TrafficCarSettingsConfig& shared, CarBodies bodies) {
    auto& cars = Assets::Create<TrafficCarSettingsConfig>(shared.Name());
    static_cast<TrafficSettingsConfigBlob&>(cars) = shared;
    static_cast<TrafficCommonSettingsConfigBlob&>(cars) = shared;
    cars.rotationSpeed = shared.rotationSpeed;
    cars.rotationSpeedCurve = shared.rotationSpeedCurve;
    cars.EntityType = bodies == CarBodies::Sprung   ? EntityType::PureEntityCustomPhysics
                      : bodies == CarBodies::Simple ? EntityType::PureEntitySimplePhysics
                                                    : EntityType::PureEntityNoPhysics;
    return cars;
}

CITY_PART(Traffic, 20) {
    auto& settings = city.Add<TrafficSettings>(city.Stage().Create("Traffic", &city.Root()));
    if (!settings.trafficCarSettingsConfig)
        settings.trafficCarSettingsConfig = Assets::Load<TrafficCarSettingsConfig>("City/TrafficCarSettings");
    if (plan.Bodies.IsOn && settings.trafficCarSettingsConfig)
        settings.trafficCarSettingsConfig = WithBodies(*settings.trafficCarSettingsConfig, plan.Bodies.Value);
    if (!settings.trafficCarSpawnerConfig) settings.trafficCarSpawnerConfig = SpawnerFor(plan.Cars);

    city.AddConfig<TrafficNavConfigAuthoring>();
    city.AddConfig<TrafficApproachConfigAuthoring>();
    city.AddConfig<TrafficCustomDestinationConfigAuthoring>();
    city.AddConfig<TrafficChangeLaneConfigAuthoring>();
    city.AddConfig<TrafficObstacleConfigAuthoring>();
    city.AddConfig<TrafficAvoidanceConfigAuthoring>();
    city.AddConfig<TrafficAntistuckConfigAuthoring>();
    city.AddConfig<TrafficCollisionConfigAuthoring>();
    city.AddConfig<TrafficHornConfigAuthoring>();
    city.AddConfig<TrafficParkingConfigAuthoring>();
    if (settings.trafficCarSettingsConfig && settings.trafficCarSettingsConfig->HasNavMeshObstacle)
        city.AddConfig<TrafficNavMeshLoaderConfigAuthoring>();
    city.AddConfig<TrafficRaycastConfigAuthoring>([](auto& casts) {
        casts.MaxRayLength = 40;  // the city's brakes need 25 m at full speed, and the next cast may be 5 m away
        casts.HybridModeLayer = casts.RaycastOnlyLayer = Layers::MaskOf("Car");
    });
    // No wider than a lane: people who wait at the kerb hold nobody up.
    city.AddConfig<TrafficNpcObstacleConfigAuthoring>([](auto& people) {
        people.SideOffsetX = 0.7f;
        people.SquareLength = 4;
    });
    city.AddInitializer<TrafficInitializer>();

    auto& pool = city.Add<TrafficEntityPoolBakerRef>(city.Stage().Create("Cars", &city.SubScene()), [](auto& models) {
        models.vehicleDataCollection = Assets::Load<VehicleDataCollection>("City/Vehicles");
        for (const char* preset : {"City/TrafficCars", "City/LightTrafficCars", "City/SprungTrafficCars",
                                   "City/HybridSimpleTrafficCars", "City/HybridSprungTrafficCars", "City/ArcadeTrafficCars"})
            models.presets.emplace_back(Assets::Load<TrafficCarPoolPreset>(preset));
    });
    city.Add<VehicleDataHolder>(pool.Owner(), [&](auto& holder) { holder.vehicleDataCollection = pool.vehicleDataCollection; });
    city.Add<TrafficCarPoolGlobal>(city.Stage().Create("Hulls", &city.Root()), [&](auto& hulls) {
        hulls.trafficSettings = settings;
        hulls.vehicleDataCollection = pool.vehicleDataCollection;
        hulls.presets = pool.presets;
    });
}

}  // namespace city
