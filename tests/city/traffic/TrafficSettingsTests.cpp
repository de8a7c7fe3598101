/*
 * Checks how many cars a town has, which templates they come from and which values their config
 * ends up with. SmallTown brings up a town of 40 cars; a test either changes assets before Start
 * or calls TrafficSettings while the town runs, and then counts the tagged entities. Where a
 * faulty asset has to be reported, a LogCapture is made ahead of the town, so that it holds what
 * is logged from there on. The first test needs no town, since the rule for entity types takes
 * plain data.
 */
#include "city/traffic/TrafficSettings.h"

#include "city/run/CityRun.h"
#include "city/traffic/ConfigAuthorings.h"
#include "city/traffic/spawning/TrafficCarPoolPreset.h"
#include "city/vehicles/CarEntityAuthoringBase.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/render/MeshRenderer.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct SmallTown : CityRun {
    SmallTown() : CityRun({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 40, .LivingDistance = 1000}) {}
    // Dereferences what the search finds at once, so the town must hold a TrafficSettings below
    // its root.
    TrafficSettings& Traffic() const { return *Root().GetInChildren<TrafficSettings>(); }
    int Cars() const {
        const Query<On<TrafficTag>> cars(Entities());
        return cars.Count();
    }
};

TEST(TrafficSettings, CarsNeedNoPhysicsThatTheWorldDoesNotHave) {
    GeneralSettingDataCore world;
    // Reads world through a reference, so each change below counts for the next call.
    const auto inForce = [&](EntityType wanted) { return TrafficSettings::EntityTypeInForce(wanted, world); };
    EXPECT_EQ(inForce(EntityType::PureEntitySimplePhysics), EntityType::PureEntitySimplePhysics);
    world.physicsSimulationType = PhysicsSimulationType::NoPhysics;
    EXPECT_EQ(inForce(EntityType::PureEntitySimplePhysics), EntityType::PureEntityNoPhysics);
    // NoPhysics still holds from the step before. In a hybrid scene the wanted pure type gives way
    // to a hybrid one all the same.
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
    // Surplus cars are gone within 0.1 s, but the 15 that are missing now get 20 s to appear.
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
    // Entries 0 and 2 are the faulty ones: one has no template, the other is a Bus whose model is
    // missing from the collection below, which lists only Taxi. Entry 1 is left to fill all 40
    // places, and the errors come to two.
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

TEST(TrafficSettings, AnUnfinishedCarIsNamedAndTheOthersDrive) {
    LogCapture log;
    SmallTown city;
    SceneObject &taxi = *Assets::LoadTemplate("City/Cars/Taxi"), &pattern = *Assets::LoadTemplate("City/Hulls/Driving");
    auto& preset = Assets::Create<TrafficCarPoolPreset>("Hulls");
    preset.prefabDatas = {{.EntityPrefab = taxi, .HullPrefab = pattern}};
    const std::function<void(SceneObject&)> removals[] = {
        [](SceneObject& car) { DestroyNow(car.Get<MeshRenderer>()); },
        [](SceneObject& car) { DestroyNow(car.Get<PhysicsShapeAuthoring>()); },
        [](SceneObject& car) { DestroyNow(car.Get<PhysicsBodyAuthoring>()); },
        [](SceneObject& car) { car.Get<CarWheelAuthoring>()->wheels.clear(); }};
    for (const auto& remove : removals) {
        // Each removal works on a copy of its own, so the taxi stays whole and each sketch lacks
        // just one part.
        SceneObject& car = city.Stage().MakeTemplate(city.Stage().Copy(taxi));
        car.SetName("Sketch");
        remove(car);
        preset.prefabDatas.push_back({.EntityPrefab = car, .HullPrefab = pattern});
    }
    // Five entries went in and only the whole taxi comes out. The town is not started for this;
    // the preset itself is asked.
    EXPECT_EQ(preset.Cars().size(), 1u);
    for (const char* missing : {"MeshRenderer", "PhysicsShapeAuthoring", "PhysicsBodyAuthoring", "CarWheelAuthoring"})
        EXPECT_TRUE(log.Contains(fmt::format("because it has no {}", missing))) << missing;
}

TEST(TrafficSettings, ASceneThatSetsOneValueKeepsThoseOfTheCity) {
    // The config is returned by value, so it outlives the town that it was taken from, and the two
    // compared below come from separate towns.
    const auto castsOf = [](const std::function<void(CityPlan&)>& edit) {
        CityRun city(CityRun::DefaultScene, edit);
        return city.Stage().FindFirst<TrafficRaycastConfigAuthoring>()->CreateConfigBlob();
    };
    const RaycastConfig usual = castsOf({}),
                        own = castsOf([](CityPlan&) {
                            // Sets two values and leaves HybridModeLayer alone, the field that
                            // must then come from the city.
                            auto& casts = Stage::Current().Create("Casts").Add<TrafficRaycastConfigAuthoring>();
                            casts.CastFrequency = {1, 2};
                            casts.MaxRayLength = 60;
                        });
    EXPECT_EQ(own.CastFrequency, Vec2(1, 2));
    EXPECT_EQ(own.MaxRayLength, 60);
    EXPECT_EQ(own.HybridModeLayer, usual.HybridModeLayer);
    // Two layers of 0 would be equal as well, and the line above would then prove nothing.
    EXPECT_NE(own.HybridModeLayer, 0u);
}

}  // namespace
}  // namespace city
