#include "city/run/CityRun.h"
#include "city/traffic/ConfigAuthorings.h"
#include "city/traffic/TrafficInitializer.h"
#include "city/traffic/TrafficSettings.h"
#include "city/traffic/spawning/TrafficCarPoolPreset.h"

namespace city {

CITY_PART(Traffic, 20) {
    SceneObject& traffic = city.Stage().Create("Traffic", &city.Root());
    auto& settings = traffic.Add<TrafficSettings>();
    settings.trafficCarSettingsConfig = Assets::Load<TrafficCarSettingsConfig>("City/TrafficCarSettings");
    settings.trafficCarSpawnerConfig = Assets::Create<TrafficCarSpawnerConfig>("Cars");
    TrafficCarSpawnerConfig& cars = *settings.trafficCarSpawnerConfig;
    cars.PreferableCount = plan.Cars;
    // Streets fill up as quickly as the fastest driver comes to see them.
    cars.MaxSpawnCountByIteration = std::clamp(plan.Cars / 20, 10, 500);
    cars.MinSpawnDelay = 0.1f;
    cars.MaxSpawnDelay = 0.3f;

    city.AddConfig<TrafficNavConfigAuthoring>();
    city.AddConfig<TrafficApproachConfigAuthoring>();
    city.AddConfig<TrafficCustomDestinationConfigAuthoring>();
    city.AddConfig<TrafficChangeLaneConfigAuthoring>();
    city.AddConfig<TrafficObstacleConfigAuthoring>();
    city.AddConfig<TrafficAvoidanceConfigAuthoring>();
    city.AddConfig<TrafficAntistuckConfigAuthoring>();
    city.AddInitializer<TrafficInitializer>();

    auto& models = city.Stage().Create("Cars", &city.SubScene()).Add<TrafficEntityPoolBakerRef>();
    models.vehicleDataCollection = Assets::Load<VehicleDataCollection>("City/Vehicles");
    models.presets = {Assets::Load<TrafficCarPoolPreset>("City/TrafficCars")};
}

}  // namespace city
