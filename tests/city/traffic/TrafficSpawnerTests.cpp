/*
 * Checks where and when the spawner puts cars on a road, and how it keeps their number. RingRoad
 * sets up a closed road with a cull point and the spawner system, and its tests run frames,
 * destroy cars and count again. Other tests draw a few paths by hand and ask
 * TrafficSpawnUtils::HasRoom directly, without a spawner. Roads are built before anything is
 * placed on them, and the world runs for a moment before HasRoom is asked. The last test drives
 * the cull point through a whole CityRun.
 */
#include "TestCity.h"
#include "city/core/EntityPools.h"
#include "city/core/culling/CullSystems.h"
#include "city/graph/RouteComponents.h"
#include "city/run/CityRun.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"

#include <gtest/gtest.h>

#include <map>

namespace city {

// Declared outside the unnamed namespace below; inside it, the name would mean another type, local
// to these tests.
struct TrafficSpawnerSystem;

namespace {

// The cull config takes its distances squared, and the braking distance below needs a squared
// speed.
constexpr float Square(float v) { return v * v; }

// A closed road of eight paths, on which cars can drive lap after lap. Both the spawner's config
// and the visible distance can be chosen, since these decide how many cars come and where they may
// appear.
struct RingRoad : TestCity {
    static constexpr int Paths = 8;
    Query<const LocalTransform, const TrafficPathComponent, On<TrafficTag>> Cars{Entities};

    // The cull point lies in the middle.
    explicit RingRoad(TrafficSpawnerConfigBlob spawning = {}, float visible = 100) {
        // The division turns 50 km/h into metres per second, about 13.9.
        Roads.Ring(Paths, 100, 50 / KmhPerMps);
        Roads.Build();
        Config<CullSystemConfigReference>(CullSystemConfig{.MaxDistanceSQ = Square(200), .VisibleDistanceSQ = Square(visible)});
        Config<TrafficSpawnerConfigBlobReference>(spawning);
        Entities.Create(CullPointTag(), LocalTransform());
        CullInitializerSystem::Launch(World);
        // This frame runs before the spawner exists, so the road is still empty when the
        // constructor returns. A test can add vehicles of its own first, and the spawner's first
        // cars come with the first frame that the test runs.
        World.Frame();
        World.CreateSystem<TrafficSpawnerSystem>();
    }
    // Between two cars on one path.
    float ShortestGap() {
        // Grouped by path, so two cars on neighbouring paths are not compared, however close they
        // are. The distance is between positions, not between bumpers.
        std::map<int, std::vector<Vec3>> paths;
        Cars.Each([&](const LocalTransform& at, const TrafficPathComponent& path) {
            paths[path.CurrentGlobalPathIndex].push_back(at.Position);
        });
        // Stays at this value when no path holds two cars, and a check for a minimum gap then
        // passes. The tests therefore check the number of cars too.
        float shortest = std::numeric_limits<float>::max();
        for (const auto& [path, cars] : paths) {
            for (size_t i = 0; i < cars.size(); ++i)
                for (size_t other = 0; other < i; ++other) shortest = std::min(shortest, Distance(cars[i], cars[other]));
        }
        return shortest;
    }
};

TEST(TrafficSpawner, KeepsTheNumberOfCarsOnARingRoad) {
    RingRoad city;
    city.World.Frame();
    ASSERT_EQ(city.Cars.Count(), 10);
    EXPECT_GT(city.ShortestGap(), 8.5f);

    city.Run(180, 15);  // three laps
    const Query<On<TrafficNoTargetTag>> lost(city.Entities);
    EXPECT_EQ(lost.Count(), 0);
    EXPECT_EQ(city.Cars.Count(), 10);

    // The first that go are replaced at once, the next after a while.
    for (const int left : {10, 6}) {
        // Four of ten go each time. In the first round all ten are back after one frame; in the
        // second, six remain, and the 6.1 s below bring the others.
        const std::vector<Entity> cars = city.Cars.Snapshot();
        PoolEntityUtils::DestroyEntity(city.Entities, std::span(cars).first(4));
        city.World.Frame();
        EXPECT_EQ(city.Cars.Count(), left);
    }
    city.Run(6.1f);
    EXPECT_EQ(city.Cars.Count(), 10);
}

TEST(TrafficSpawner, VehiclesOfLinesTakeNoCarsPlace) {
    RingRoad city;
    // Added before the first frame of the spawner, which still brings its full ten: the vehicle is
    // in the count of 11 but not in the number that the spawner keeps.
    city.Entities.Add(city.Car(0, 50), TrafficFixedRouteLinkComponent());
    city.World.Frame();
    EXPECT_EQ(city.Cars.Count(), 11);
}

TEST(TrafficSpawner, CarsComeBackToATownThatIsSeenAsAWhole) {
    // Cars normally have room to appear out of sight. Here there is little or none of that, and
    // the missing four must still be back within 7 s.
    for (const float visible : {130.0f, 190.0f}) {  // at 130 m, only the corners of the ring are out of sight
        SCOPED_TRACE(visible);
        RingRoad city({}, visible);
        city.World.Frame();
        const std::vector<Entity> cars = city.Cars.Snapshot();
        PoolEntityUtils::DestroyEntity(city.Entities, std::span(cars).first(4));
        city.Run(7);
        EXPECT_EQ(city.Cars.Count(), 10);
    }
}

TEST(TrafficSpawner, PutsNoCarInTheWayOfOneThatComesRoundABend) {
    TestCity city;
    std::vector<Vec3> circle;
    // Both 0 and 360 degrees are included, so the last point meets the first and the path closes
    // into a circle of 50 m radius.
    for (int degrees = 0; degrees <= 360; degrees += 10)
        circle.push_back(AngleAxis(static_cast<float>(degrees), Up) * Right * 50.0f);
    const int bend = city.Roads.Path(circle);
    city.Roads.Build();
    // Only 10 m around the centre are visible and the road is 50 m away, so sight rules out no
    // place on it. What keeps a place free is the fast car alone.
    city.Config<CullSystemConfigReference>(CullSystemConfig{.MaxDistanceSQ = Square(200), .VisibleDistanceSQ = Square(10)});
    city.Config<TrafficSpawnerConfigBlobReference>(
        TrafficSpawnerConfigBlob{.PreferableCount = 6, .MinSpawnDelay = 0, .MaxSpawnDelay = 0});
    city.Entities.Create(CullPointTag(), LocalTransform());
    CullInitializerSystem::Launch(city.World);
    // Placed before the spawner is created, so that the very first cars already have to take it
    // into account.
    const Entity fast = city.Car(bend, 0, 16);
    city.World.Frame();
    city.World.CreateSystem<TrafficSpawnerSystem>();

    const Query<On<TrafficTag>> cars(city.Entities);
    int seen = 0;
    for (int frame = 0; frame < 300; ++frame) {
        city.World.Frame();
        for (const Entity car : cars.Snapshot()) {
            if (car == fast) continue;
            ++seen;
            // The braking distance, v * v / (2 * a). With a speed of 10 and a brake power of 5 it
            // would be 100 / 10 = 10 m, and no car could appear less than 18 m ahead.
            const float stop = Square(city.Speed(fast)) / (2 * TrafficSettingsConfigBlob().BrakePower);
            const LocalTransform& at = city.Entities.Get<LocalTransform>(fast);
            const Vec3 way = city.Position(car) - at.Position;
            // Measured in a straight line, not along the bend, and only for cars ahead; one that
            // appears behind the fast car is no obstacle to it.
            ASSERT_FALSE(Dot(way, at.Forward()) > 0 && Length(way) < stop + 8) << Length(way);
            // Removed at once, so that the next frame has to choose a place again. Iterating over
            // a snapshot allows this.
            PoolEntityUtils::DestroyEntity(city.Entities, std::span(&car, 1));
        }
    }
    // Guards against a run in which hardly any car appeared and the check above had nothing to
    // look at.
    EXPECT_GT(seen, 200);
}

// Seven tenths of the 72 that could queue there, and not one into another.
TEST(TrafficSpawner, AFullRoadTakesNoMore) {
    LogCapture log;
    // Far more cars are wanted than fit, in large batches and without delay, so that the room on
    // the road is the only limit.
    RingRoad city({.PreferableCount = 1000, .MaxSpawnCountByIteration = 500, .MinSpawnDelay = 0, .MaxSpawnDelay = 0});
    for (int frame = 0; frame < 20; ++frame) city.World.Frame();
    EXPECT_GT(city.Cars.Count(), 40);
    // 0.7 * 72 is 50.4, hence 51. The bound of 40 shows that the road did fill, and the single
    // warning that it is not repeated in each of the 20 frames.
    EXPECT_LE(city.Cars.Count(), 51);
    EXPECT_EQ(log.Count(LogLevel::Warning), 1);
    EXPECT_GT(city.ShortestGap(), 4);
}

// It would never find it free. A drawn street begins with a short piece, which may have a parking place beside it.
TEST(TrafficSpawner, LeavesALongVehicleTheRoomThatItWaitsFor) {
    for (const bool isDrawn : {false, true}) {
        SCOPED_TRACE(isDrawn);
        TestCity city(8);
        const int entry = city.Roads.Path({{0, 0, -100}, {0, 0, -12}}), across = city.Roads.Path({{0, 0, -12}, {0, 0, 12}});
        const float start = isDrawn ? 17 : 12;
        if (isDrawn) {
            const Vec3 place{3, 0, 14};
            city.Roads.Path({place, {0, 0, start}});
            city.Roads.Path({{0, 0, 12}, place});
            city.Roads.Path({{0, 0, 12}, {0, 0, start}});
        }
        const int street = city.Roads.Path({{0, 0, start}, {0, 0, 112}});
        city.Roads[across].Options = PathOptions::EnterOfCrossroad;
        city.Roads.Build();
        // The parked car stands at z = 32 in both variants, 20 m beyond the crossing, which ends
        // at z = 12.
        city.ParkedCar(street, 32 - start);
        const Vec3 car{2, 1.4f, 4};
        // Asks for a car of 4 m at the very start of the street, the room that the bus will need.
        const auto hasRoom = [&] { return TrafficSpawnUtils::HasRoom(city.World, car, street, 0); };
        city.Run(0.1f);
        EXPECT_TRUE(hasRoom());

        const Entity bus = city.Car(entry, 60, 5);
        // Stretches an ordinary car to 18 m. It starts at z = -40 and drives towards the crossing.
        city.Entities.Edit<BoundsComponent>(bus).Size.z = 18;
        city.Run(15);
        // After 15 s the bus is still on its entry, so it is waiting, and the place that was free
        // before is now kept from others.
        EXPECT_EQ(city.PathOf(bus), entry);
        EXPECT_FALSE(hasRoom());
    }
}

// A drawn street ends with a short piece. Who waits on that reaches back over its start.
TEST(TrafficSpawner, SeesWhoStandsOnTheLastPieceOfAStreet) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 5}});
    city.Roads.Path({{0, 0, 5}, {0, 0, 12}});
    const int last = city.Roads.Path({{0, 0, 12}, {0, 0, 17}});
    city.Roads.Build();
    city.Run(0.1f);
    const auto hasRoom = [&] { return TrafficSpawnUtils::HasRoom(city.World, {2, 1.4f, 4}, street, 0); };
    EXPECT_TRUE(hasRoom());
    // Stands at z = 12.5, two pieces further on than the place asked for, so the answer has to
    // look beyond the street's own path.
    city.ParkedCar(last, 0.5f);
    city.Run(0.1f);
    EXPECT_FALSE(hasRoom());
}

// It may have to wait there for people, and then all behind it do.
TEST(TrafficSpawner, SeesWhoIsNotYetOverTheLineBehindAStreet) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 23}}), across = city.Roads.Path({{0, 0, 23}, {0, 0, 47}});
    city.Roads[across].Options = PathOptions::EnterOfCrossroad;
    city.Roads.Build();
    const auto hasRoom = [&] { return TrafficSpawnUtils::HasRoom(city.World, {2.5f, 3, 20}, street, 0); };
    // At z = 43 this one is well across, and a vehicle of 20 m fits behind it on the 23 m of
    // street.
    const Entity beyond = city.ParkedCar(across, 20);
    city.Run(0.1f);
    EXPECT_TRUE(hasRoom());
    city.Entities.Destroy(beyond);
    // Now it stands right on the line at z = 23, with its rear still over the street. The other is
    // destroyed first, so that only this one can make the difference.
    city.ParkedCar(across, 0);
    city.Run(0.1f);
    EXPECT_FALSE(hasRoom());
}

// It would drive on there without having waited for anybody. The street ends with a short piece.
TEST(TrafficSpawner, LetsNoBusAppearWithItsNoseInABendOrACrossing) {
    for (const bool isBend : {true, false}) {
        TestCity city;
        const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 8}});
        city.Roads.Path({{0, 0, 8}, {0, 0, 12}});
        PathBlobData& beyond = city.Roads[city.Roads.Path({{0, 0, 12}, {0, 0, 40}})];
        if (isBend) beyond.PathRoadType = PathRoadType::TurnRoad;
        else beyond.Options = PathOptions::EnterOfCrossroad;
        city.Roads.Build();
        city.Run(0.1f);
        const auto hasRoom = [&](float place) {
            return TrafficSpawnUtils::HasRoom(city.World, {2.5f, 3, 11.5f}, street, place);
        };
        // The place is the middle of the vehicle. At 6 the nose of 11.5 / 2 = 5.75 m reaches
        // 11.75, just short of the path that begins at 12; at 7 it would reach 12.75.
        EXPECT_TRUE(hasRoom(6));
        EXPECT_FALSE(hasRoom(7));
    }
}

TEST(TrafficSpawner, LetsNoCarAppearOverSomebody) {
    TestCity city;
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 100}});
    city.Roads.Build();
    const Entity person = city.Entities.Create(NpcTypeComponent(), LocalTransform());
    // The car would cover z from 48 to 52 and x from -1 to 1. The first person stands at its front
    // edge, the second half a metre behind it and still too close, the third 1.5 m from its side
    // and out of the way.
    for (const auto& [place, isFree] : {std::pair(Vec3(0.5f, 0, 52), false), {{0, 0, 47.5f}, false}, {{2.5f, 0, 50}, true}}) {
        city.Entities.Edit<LocalTransform>(person).Position = place;
        city.Run(0.1f);
        EXPECT_EQ(TrafficSpawnUtils::HasRoom(city.World, {2, 1.4f, 4}, street, 50), isFree) << place.x << ", " << place.z;
    }
}

TEST(TrafficSpawner, CountsPlacesInASmallTown) {
    RingRoad city({.PreferableCount = 1000, .MaxCarsPerNode = 0.5f});
    city.World.Frame();
    // Half a car for each of the eight paths makes 4, although 1000 are wanted.
    EXPECT_EQ(city.Cars.Count(), RingRoad::Paths / 2);
}

TEST(TrafficSpawner, PutsACarWhereItIsWanted) {
    RingRoad city;
    const Entity left = TrafficSpawnUtils::Spawn(city.Entities, 0, {.Position = {3, 0, 4}, .HasDriver = false});
    // Names no path and keeps its driver, yet must still be where it was put after a second.
    const Entity pathless = TrafficSpawnUtils::Spawn(city.Entities, 0, {.Position = {30, 0, 4}});
    city.Run(1);
    EXPECT_EQ(city.Position(left), Vec3(3, 0, 4));
    EXPECT_EQ(city.Position(pathless), Vec3(30, 0, 4));
    EXPECT_EQ(city.Speed(left), 0);

    // Begins only here, so the single error counted is that of the call with 7, which gives back
    // an empty entity.
    LogCapture log;
    EXPECT_FALSE(TrafficSpawnUtils::Spawn(city.Entities, 7, {}));
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
}

TEST(TrafficSpawner, KeepsUpWithAFastDriver) {
    CityRun city({.Roads = {.Columns = 12, .Rows = 12}, .Cars = 190, .LivingDistance = 200, .VisibleDistance = 60});
    const Query<On<TrafficTag>> cars(city.Entities());
    city.SetCullPoint({-300, 0, 0});
    ASSERT_TRUE(city.Start());
    constexpr float Speed = 30;
    int fewest = 190;
    // Half a metre per frame, 1200 frames or 20 s for the 600 m. Cars left behind have to be
    // replaced ahead at that rate.
    for (float x = -300; x < 300; x += Speed / 60) {
        city.SetCullPoint({x, 0, 0});
        city.Frame();
        fewest = std::min(fewest, cars.Count());
    }
    // The lowest count of all frames is what matters: at no moment may 25 or more of the 190 be
    // missing.
    EXPECT_GT(fewest, 165);
}

}  // namespace
}  // namespace city
