#include "city/run/CityRun.h"
#include "city/traffic/ConfigAuthorings.h"
#include "city/traffic/TrafficCarPoolPreset.h"
#include "city/traffic/TrafficInitializer.h"
#include "city/traffic/TrafficSettings.h"

namespace city {

CITY_PART(Traffic, 20) {
    SceneObject& traffic = city.Stage().Create("Traffic", &city.Root());
    auto& settings = traffic.Add<TrafficSettings>();
    settings.trafficCarSettingsConfig = Assets::Load<TrafficCarSettingsConfig>("City/TrafficCarSettings");
    settings.trafficCarSpawnerConfig = Assets::Create<TrafficCarSpawnerConfig>("Cars");
    settings.trafficCarSpawnerConfig->PreferableCount = plan.Cars;
    // A large city fills up as quickly as a small one.
    settings.trafficCarSpawnerConfig->MaxSpawnCountByIteration = std::clamp(plan.Cars / 20, 10, 500);

    city.AddConfig<TrafficNavConfigAuthoring>();
    city.AddConfig<TrafficApproachConfigAuthoring>();
    city.AddConfig<TrafficCustomDestinationConfigAuthoring>();
    city.AddConfig<TrafficChangeLaneConfigAuthoring>();
    city.AddConfig<TrafficObstacleConfigAuthoring>();
    city.AddConfig<TrafficAvoidanceConfigAuthoring>();
    city.AddConfig<TrafficAntistuckConfigAuthoring>();
    city.AddInitializer<TrafficInitializer>();

    auto& cars = city.Stage().Create("Cars", &city.SubScene()).Add<TrafficEntityPoolBakerRef>();
    cars.vehicleDataCollection = Assets::Load<VehicleDataCollection>("City/Vehicles");
    cars.presets = {Assets::Load<TrafficCarPoolPreset>("City/TrafficCars")};
}

}  // namespace city
