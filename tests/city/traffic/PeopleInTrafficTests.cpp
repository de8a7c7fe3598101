/*
 * Runs small cities frame by frame and checks what happens where cars and people meet: on the
 * streets, at a parked car that its driver leaves, and when a car touches a physics body. Each
 * test builds its own CityRun, starts it, lets time pass and reads the outcome from the entities.
 * Two of the tests change settings between construction and Start, so that the city already starts
 * with them.
 */
#include "city/core/CullPhysics.h"
#include "city/pedestrians/PedestrianEntitySpawnerSystem.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"
#include "city/run/CityRun.h"
#include "engine/base/Workers.h"
#include "engine/entities/WorldHash.h"
#include "tests/city/traffic/TestCity.h"

#include <gtest/gtest.h>

namespace city {

struct PedestrianFiguresSystem;

namespace {

std::vector<Entity> PeopleOf(CityRun& city) { return Query<On<PedestrianMovementSettings>>(city.Entities()).Snapshot(); }

TEST(PeopleInTraffic, NobodyIsRunOverWithAnyNumberOfThreads) {
    const auto run = [](int threads) {
        Workers::Shared().SetCount(threads);
        CityRun city({.Roads = {.Columns = 3, .Rows = 3, .StreetLength = 60}, .Cars = 40, .People = 150});
        EXPECT_TRUE(city.Start());
        World::Default().CreateSystem<TrafficFiguresSystem>();
        World::Default().CreateSystem<PedestrianFiguresSystem>();
        city.Run(60, 1 / 20.0f);
        const PedestrianFigures& people = city.Entities().Single<PedestrianFigures>();
        // One sum covers three counters, so a failure shows the total but not which of them was
        // above 0.
        EXPECT_EQ(people.RunOver + people.InHouses + city.Entities().Single<TrafficFigures>().Overlaps, 0);
        // Standing cars would hit nobody either. 4 km over 40 cars is 100 m each.
        EXPECT_GT(city.Entities().Single<TrafficFigures>().DistanceKm, 4);
        EXPECT_GT(PeopleOf(city).size(), 140u);
        return WorldHash::Of(city.Entities()).Total;
    };
    const int threads = Workers::Shared().Count();
    // The compiler may make these two calls in either order, which is harmless because each sets
    // its own thread count and builds a new city.
    EXPECT_EQ(run(1), run(3));
    Workers::Shared().SetCount(threads);
}

TEST(PeopleInTraffic, ADriverWalksAwayAndSomebodyElseTakesTheCar) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .ParkingStreets = 1, .Cars = 12, .People = 1});
    // With the spawner off, the first person to turn up below is one who got out of a car.
    World::Default().FindSystem<PedestrianEntitySpawnerSystem>()->ForceDisable = true;
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    // Checks before each frame and once more after the last, so a condition that comes true in the
    // final frame still counts. 120 seconds are at most 2400 frames.
    const auto runUntil = [&](int seconds, const auto& condition) {
        for (int frame = 0; frame < 20 * seconds && !condition(); ++frame) city.Frame(1 / 20.0f);
        return static_cast<bool>(condition());
    };
    // Cars that appear parked would use up the share of those that may park.
    entities.Destroy(Query<On<TrafficTag>, Absent<HasDriverTag>>(entities).Snapshot());
    entities.EditSingle<TrafficSpawnerConfigBlobReference>().Reference =
        MakeRecord(TrafficSpawnerConfigBlob{.PreferableCount = 0, .MaxParkingCarsCount = 20});
    ASSERT_TRUE(runUntil(120, [&] { return !PeopleOf(city).empty(); }));

    // Whoever has just got out comes from the door node, which leads to the parking place and on
    // to the car standing there.
    const Entity driver = PeopleOf(city).front(), door = entities.Get<DestinationComponent>(driver).PreviuosDestinationNode;
    const Entity place = entities.Get<NodeLinkedTrafficNodeComponent>(door).LinkedEntity;
    const Entity car = entities.Get<TrafficNodeCapacityComponent>(place).CarEntity;
    const Vec3 parked = entities.Get<LocalTransform>(car).Position;
    const auto away = [&](Entity who) { return Distance(entities.Get<LocalTransform>(who).Position, parked); };
    // Taken before the walk goes on, since the next destination may replace the door as the
    // previous node.
    const DestinationComponent wayBack = entities.Get<DestinationComponent>(driver).SwapBack();
    city.Run(3, 1 / 20.0f);
    EXPECT_GT(away(driver), 3);
    EXPECT_TRUE(entities.Get<NodeCapacityComponent>(door).IsAvailable());

    entities.Set(driver, wayBack);
    EXPECT_TRUE(runUntil(60, [&] { return away(car) > 10; }));
    EXPECT_FALSE(entities.Exists(driver));
}

TEST(PeopleInTraffic, ACarThatTouchesABodyIsFoundByPhysics) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 1, .People = 1, .VisibleDistance = 400});
    city.Builder()->Find<PedestrianSpawnerConfigHolder>()->pedestrianSettingsConfig->pedestrianEntityType =
        PedestrianEntityType::Physics;
    city.Settings().healthSystemSupport = false;  // a hit kills nobody
    ASSERT_TRUE(city.Start());
    city.Run(4);
    EntityManager& entities = city.Entities();
    const Entity person = PeopleOf(city).front(), car = Query<On<TrafficTag>>(entities).Single();
    ASSERT_TRUE(IsLiveBody(entities.TryGet<PhysicsWorldIndex>(person)));
    EXPECT_NEAR(entities.Get<LocalTransform>(person).Position.y, 0, 0.05);

    const LocalTransform at = entities.Get<LocalTransform>(car);
    // Half the length reaches the nose, and 0.3 goes beyond it: for a car 4 long the person stands
    // 2.3 ahead of its position.
    entities.Edit<LocalTransform>(person).Position =
        at.Position + at.Forward() * (entities.Get<BoundsComponent>(car).Size.z / 2 + 0.3f);
    city.Run(0.1);
    EXPECT_TRUE(entities.IsOn<HasCollisionTag>(person));
    EXPECT_TRUE(entities.Get<CollisionComponent>(person).IsImpulse);
    // The force may point sideways, which gives 0, but not against the direction the car had
    // before the hit.
    EXPECT_GE(Dot(entities.Get<CollisionComponent>(person).Force, at.Forward()), 0);
}

}  // namespace
}  // namespace city
