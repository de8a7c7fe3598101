#include "city/run/CityBuilder.h"
#include "city/traffic/ConfigAuthorings.h"
#include "city/traffic/TrafficInitializer.h"
#include "city/traffic/TrafficSettings.h"
#include "city/traffic/spawning/TrafficCarPoolPreset.h"

namespace city {

static TrafficCarSpawnerConfig& SpawnerFor(int count) {
    auto& cars = Assets::Create<TrafficCarSpawnerConfig>("Cars");
    cars.PreferableCount = count;
    // Streets fill up as quickly as the fastest driver comes to see them.
    cars.MaxSpawnCountByIteration = std::clamp(count / 20, 10, 500);
    cars.MinSpawnDelay = 0.1f;
    cars.MaxSpawnDelay = 0.3f;
    return cars;
}

CITY_PART(Traffic, 20) {
    auto& settings = city.Add<TrafficSettings>(city.Stage().Create("Traffic", &city.Root()));
    if (!settings.trafficCarSettingsConfig)
        settings.trafficCarSettingsConfig = Assets::Load<TrafficCarSettingsConfig>("City/TrafficCarSettings");
    if (!settings.trafficCarSpawnerConfig) settings.trafficCarSpawnerConfig = SpawnerFor(plan.Cars);

    city.AddConfig<TrafficNavConfigAuthoring>();
    city.AddConfig<TrafficApproachConfigAuthoring>();
    city.AddConfig<TrafficCustomDestinationConfigAuthoring>();
    city.AddConfig<TrafficChangeLaneConfigAuthoring>();
    city.AddConfig<TrafficObstacleConfigAuthoring>();
    city.AddConfig<TrafficAvoidanceConfigAuthoring>();
    city.AddConfig<TrafficAntistuckConfigAuthoring>();
    city.AddInitializer<TrafficInitializer>();

    auto& pool = city.Add<TrafficEntityPoolBakerRef>(city.Stage().Create("Cars", &city.SubScene()), [](auto& models) {
        models.vehicleDataCollection = Assets::Load<VehicleDataCollection>("City/Vehicles");
        models.presets = {Assets::Load<TrafficCarPoolPreset>("City/TrafficCars")};
    });
    city.Add<VehicleDataHolder>(pool.Owner(), [&](auto& holder) { holder.vehicleDataCollection = pool.vehicleDataCollection; });
}

}  // namespace city
