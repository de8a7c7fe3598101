#include "city/traffic/TrafficSettings.h"

#include "city/run/CityRun.h"
#include "city/traffic/spawning/TrafficCarPoolPreset.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct SmallTown : CityRun {
    SmallTown() : CityRun({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 40, .LivingDistance = 1000}) {}
    TrafficSettings& Traffic() const { return *Root().GetInChildren<TrafficSettings>(); }
    int Cars() const {
        const Query<On<TrafficTag>> cars(Entities());
        return cars.Count();
    }
};

TEST(TrafficSettings, CarsNeedNoPhysicsThatTheWorldDoesNotHave) {
    GeneralSettingDataCore world;
    const auto inForce = [&](EntityType wanted) { return TrafficSettings::EntityTypeInForce(wanted, world); };
    EXPECT_EQ(inForce(EntityType::PureEntitySimplePhysics), EntityType::PureEntitySimplePhysics);
    world.physicsSimulationType = PhysicsSimulationType::NoPhysics;
    EXPECT_EQ(inForce(EntityType::PureEntitySimplePhysics), EntityType::PureEntityNoPhysics);
    world.worldSimulationType = WorldSimulationType::HybridScene;
    EXPECT_EQ(inForce(EntityType::PureEntityNoPhysics), EntityType::HybridEntityScenePhysics);
}

TEST(TrafficSettings, ChangeTheNumberOfCarsWhileTheyDrive) {
    SmallTown city;
    ASSERT_TRUE(city.Start());
    EXPECT_EQ(city.Cars(), 40);
    city.Traffic().ChangeDensity(15, true);
    city.Run(0.1);
    EXPECT_EQ(city.Cars(), 15);
    city.Traffic().ChangeDensity(30, true);
    city.Run(20);
    EXPECT_EQ(city.Cars(), 30);
    city.Traffic().ClearCars();
    city.Frame();
    EXPECT_LT(city.Cars(), 20) << "others come a few at a time";
}

TEST(TrafficSettings, CarsThatCannotAppearAreNamed) {
    LogCapture log;
    SmallTown city;
    auto& preset = Assets::Create<TrafficCarPoolPreset>("Odd");
    SceneObject& taxi = *Assets::LoadTemplate("City/Cars/Taxi");
    preset.prefabDatas = {
        {.EntityPrefab = nullptr}, {.EntityPrefab = taxi}, {.EntityPrefab = *Assets::LoadTemplate("City/Cars/Bus")}};
    auto& cars = *city.SubScene().GetInChildren<TrafficEntityPoolBakerRef>();
    cars.presets = {&preset};
    auto& models = Assets::Create<VehicleDataCollection>("Few");
    models.vehicles.emplace_back().ID = "Taxi";
    cars.vehicleDataCollection = models;
    ASSERT_TRUE(city.Start());
    EXPECT_EQ(city.Cars(), 40);
    EXPECT_EQ(log.Count(LogLevel::Error), 2);
    EXPECT_TRUE(log.Contains("Preset 'Odd', entry 0 has no template of a car"));
    EXPECT_TRUE(log.Contains("Preset 'Odd', car 'Bus': its model 'Bus' is not in the collection of vehicles"));
}

}  // namespace
}  // namespace city
