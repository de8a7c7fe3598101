/*
 * Tests trains and trams on a few hand-drawn paths, where the exact place of each car can be
 * worked out. Most tests set a vehicle on a line or let the spawner do it, run until a condition
 * holds and measure meanwhile how far cars stray from the line or from each other. Others check
 * where a train may appear, who gets out at which side, and what happens when the track ahead is
 * missing. The last one calls the rail movement directly with single states and needs no city.
 */
#include "city/traffic/TrafficStateExtension.h"
#include "city/transport/rails/TramRailMovementUtils.h"
#include "city/transport/trains/Tracks.h"
#include "engine/base/Log.h"
#include "tests/city/pedestrians/TestStreet.h"
#include "tests/city/transport/TestLines.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Points of a circle to the right, which begins at the origin along z.
std::vector<Vec3> Arc(int fromDegrees, int toDegrees, float radius = 40) {
    // The centre is 40 m to the right: 0 degrees gives the origin and 90 degrees (40, 0, 40). Both
    // ends are included, so arcs that meet at 45 degrees share that point and join without a gap.
    std::vector<Vec3> points;
    for (int angle = fromDegrees; angle <= toDegrees; angle += 5)
        points.push_back(Right * radius - AngleAxis(static_cast<float>(angle), Up) * Right * radius);
    return points;
}

// A straight, a bend of two paths, and a long straight. A waypoint of the bend is there twice.
struct Bend : TestLines {
    int before = Roads.Path({{0, 0, -100}, {0, 0, 0}}, 10), first = Roads.Path(Arc(0, 45), 10),
        second = Roads.Path(Arc(45, 90), 10);
    int after = Roads.Path({Arc(90, 90)[0], {600, 0, 40}}, 10);

    explicit Bend(PathOptions options = PathOptions::None) {
        // Doubles the fourth point, the one at 15 degrees, which leaves a stretch of no length.
        // Movement that divides by the length of a stretch would turn into not-a-number there.
        Roads[first].RouteNodes.insert(Roads[first].RouteNodes.begin() + 3, Roads[first].RouteNodes[3]);
        for (const int path : {before, first, second, after}) {
            // Options and groups are set before Build, which turns the paths into what the
            // vehicles use.
            Roads[path].Options = options;
            Roads[path].TrafficGroup |= TrafficGroupType::Tram;
        }
        Roads.Build();
    }
    Entity LineOf(int model) { return Line({before, first, second, after}, model); }

    // Distance to the nearest point of any of the four paths, so a car counts as on the line even
    // while it passes from one path to the next.
    float OffLine(Entity car) {
        float least = INFINITY;
        for (const int path : {before, first, second, after}) {
            std::vector<Vec3> line;
            for (const RouteNodeData& node : Roads[path].RouteNodes) line.push_back(node.Position);
            const int i = PathHelper::NearestStretch(line, Position(car));
            least = std::min(least, Distance(Position(car), PathHelper::NearestPoint(line[i], line[i + 1], Position(car))));
        }
        return least;
    }
};

TEST(Trains, StayOnTheLineThroughAStopInABendAndCloseUpAgain) {
    for (const float frame : {1 / 60.0f, 1 / 12.0f}) {
        Bend city;
        const Entity head = city.Vehicle(city.LineOf(Bend::Train), 50);
        const std::vector<Entity> cars = Tracks::CarsOf(city.Entities, head);
        city.World.Frame(frame);
        float worst = 0;
        // Measures the cars in every frame until the condition holds. The fatal check leaves only
        // this lambda, so the test goes on after a timeout.
        const auto runUntil = [&](const std::function<bool()>& isThere) {
            const auto watch = [&] {
                for (const Entity car : cars) worst = std::max(worst, city.OffLine(car));
                return isThere();
            };
            ASSERT_LT(city.RunUntil(watch, 60, frame), 59);
        };
        // Halts the head as it enters the second half of the bend, so that the train stands across
        // the joint, with the first wagon still on the first half.
        runUntil([&] { return city.PathOf(head) == city.second; });
        TrafficStateExtension::SetIdleState(city.Entities, head, TrafficIdleState::UserCreated, true);
        runUntil([&] { return city.Speed(head) == 0; });
        city.Run(2);
        EXPECT_EQ(city.PathOf(cars[1]), city.first);
        TrafficStateExtension::SetIdleState(city.Entities, head, TrafficIdleState::UserCreated, false);
        runUntil([&] { return city.PathOf(cars.back()) == city.after && city.Speed(head) == 10; });
        // Run takes frames per second here, hence the inverse of the frame length. The extra
        // second lets the gaps settle.
        city.Run(1, 1 / frame);

        EXPECT_LT(worst, 0.001f);
        // 10 m of car and a gap of 0.5 m. The last path is straight, so the direct distance equals
        // the one along the track.
        for (size_t i = 1; i < cars.size(); ++i)
            EXPECT_NEAR(Distance(city.Position(cars[i - 1]), city.Position(cars[i])), 10.5f, 0.005f);
        EXPECT_EQ(city.Figures().Overlaps + city.Figures().NotANumber, 0);
    }
}

// Drivers pass beside it there.
TEST(Trains, KeepTheirEndsNearTheRailAtAKink) {
    TestLines city;
    const Vec3 ahead = AngleAxis(17, Up) * Forward;
    const int before = city.Roads.Path({{0, 0, -150}, Zero}, 10), after = city.Roads.Path({Zero, ahead * 200.0f}, 10);
    for (const int path : {before, after}) city.Roads[path].TrafficGroup |= TrafficGroupType::Tram;
    city.Roads.Build();
    const Entity head = city.Vehicle(city.Line({before, after}, TestLines::Train), 100);
    city.World.Frame(0.02f);  // places the wagons
    float worst = 0;
    const auto passes = [&] {
        for (const Entity car : Tracks::CarsOf(city.Entities, head)) {
            const LocalTransform& at = city.Entities.Get<LocalTransform>(car);
            const float half = city.Entities.Get<BoundsComponent>(car).Size.z / 2;
            for (const Vec3& end : {at.Position + at.Forward() * half, at.Position - at.Forward() * half}) {
                // Both rails pass through the origin, so a direction is enough to describe them.
                // Without its part along the rail, an end at (0.5, 0, -3) keeps (0.5, 0, 0) and is
                // half a metre off.
                const Vec3 rail = end.z < 0 ? Forward : ahead;
                worst = std::max(worst, Length(Flat(end - rail * Dot(end, rail))));
            }
        }
        // The head is then about 84 m past the kink and the last wagon, 31.5 m behind it, about 52
        // m, so the whole train has gone through.
        return city.Position(head).z > 80;
    };
    ASSERT_LT(city.RunUntil(passes, 60), 59);
    EXPECT_LT(worst, 1);
}

// A train to the north, with a platform on either side. Its wagon has come out of the west.
TEST(Trains, LetNobodyOutWhereTheTrainBarsTheWayToThePlatform) {
    TestStreet street;
    TransportInitializer::CreateSystems(GeneralSettingDataSimulation());
    EntityManager& entities = street.Entities;
    const Entity left = street.Node({-4, 0, 8}), right = street.Node({4, 0, 8}), stop = entities.Create(LocalTransform());
    for (const Entity platform : {left, right})
        entities.AddBuffer<ConnectedPedestrianNodeElement>(stop).Add({.PedestrianNodeEntity = platform});

    // The wagon faces east, so its right side looks south: its door is at (-3.5, 0, -5.6), while
    // that of the head is at (1.6, 0, 0).
    const Entity head = street.Car({0, 0, 0}), wagon = street.Car({-3.5f, 0, -4}, LookRotation(Right));
    entities.Add(head, TrafficNodeLinkedComponent{.LinkedPlace = stop});
    entities.Add(wagon, TrafficWagonComponent{.OwnerEntity = head});
    entities.Add(head, TrainComponent{.IsParent = true});
    entities.Add(wagon, TrainComponent{.NextEntity = head});
    for (const Entity car : {head, wagon}) {
        const Vec3 door = entities.Get<LocalToWorld>(car).ToWorld(Right * 1.6f);
        entities.AddBuffer<VehicleEntryElement>(car).Add(
            {.EntryPointEntity = entities.Create(LocalTransform{door}, LocalToWorld{door}), .RightSide = true});
    }
    // Only the wagon has a passenger to let out. That person must nevertheless come out at the
    // head's door and make for the platform on the right.
    entities.Add(wagon, CarCapacityComponent{10, 0});
    entities.Add(wagon, TrafficPublicExitSettingsComponent{.LastExitTimestamp = 0.1f, .CurrentPedestrianExitCount = 1});
    entities.Add(wagon, ComponentSet::Of<TrafficPublicProccessExitTag, TrafficPublicExitCompleteTag>());

    Query<const LocalTransform, const DestinationComponent> people(entities);
    ASSERT_TRUE(street.RunUntil(1, [&] { return people.Count() == 1; }));
    people.Each([&](const LocalTransform& at, const DestinationComponent& aim) {
        EXPECT_LT(Distance(at.Position, {1.6f, 0, 0}), 0.1f) << "not at the door of the head";
        EXPECT_EQ(aim.DestinationNode, right);
    });
    street.Run(2);
    people.Each([&](const LocalTransform& at, const DestinationComponent&) {
        EXPECT_GT(at.Position.x, 2.8f) << "not yet clear of the wagons, which swing out";
    });
}

TEST(Trains, EndAtTheLastWagonThatHasRoom) {
    Bend city;
    // The path starts at 0 and nothing leads into it. With the head at 15 m the first wagon fits
    // at 4.5 m, but the second would be at -6 m, so it and the third are dropped.
    const Entity head = city.Vehicle(city.LineOf(Bend::Train), 15);
    const std::vector<Entity> cars = Tracks::CarsOf(city.Entities, head);
    city.Run(3);
    EXPECT_EQ(city.Entities.Get<TrafficWagonElement>(head).size(), 1u);
    EXPECT_FALSE(city.Entities.Exists(cars[2]) || city.Entities.Exists(cars[3]));
    // The head owns what is left of the train, so its wagon must go with it.
    city.Entities.Destroy(head);
    EXPECT_FALSE(city.Entities.Exists(cars[1]));
}

TEST(Trains, DoNotAppearBeforeACarThatCannotStop) {
    Bend city;
    const Entity line = city.LineOf(Bend::Train);
    // This car is already moving at full speed, so the free track in front of it is shorter than
    // it looks.
    city.Car(city.before, 65, 10);
    city.World.CreateSystem<TrafficPublicSpawnerSystem>();
    city.RunUntil([&] { return city.CountOf(line) == 1; }, 60);
    city.Run(5);
    EXPECT_EQ(city.CountOf(line), 1);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

TEST(Trains, ComeWhereverThereIsRoomAndElseALineSaysSo) {
    LogCapture log;
    Bend city;
    const Entity line = city.LineOf(Bend::Train);
    // A train is 3 * 10.5 + 10 = 41.5 m long, and the cars parked here leave less than that
    // between them: 40 m from centre to centre at most.
    for (const float place : {5.0f, 45.0f, 85.0f}) city.ParkedCar(city.before, place);
    for (const int path : {city.first, city.second}) city.ParkedCar(path, 15);
    std::vector<Entity> parked;
    for (float place = 20; place < 560; place += 20) parked.push_back(city.ParkedCar(city.after, place));
    city.World.CreateSystem<TrafficPublicSpawnerSystem>();
    city.Run(130, 10);
    EXPECT_EQ(city.CountOf(line), 0);
    // A line without room tries again and again for 130 s, but may complain only once.
    EXPECT_EQ(log.Count(LogLevel::Warning), 1);
    // Clears the places from 20 to 80 m on the long straight, which is room enough for one train.
    for (size_t i = 0; i < 4; ++i) city.Entities.Destroy(parked[i]);
    city.Run(5);
    EXPECT_EQ(city.CountOf(line), 1);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

// One looks at the middle of a long track, whose ends are out of view. A street crosses the line, and somebody is on the rails.
TEST(Trains, AppearWhereNobodySeesThemAndNothingIsInTheirWay) {
    TestLines city;
    const int before = city.Roads.Path({{-250, 0, 0}, {-10, 0, 0}}), crossing = city.Roads.Path({{-10, 0, 0}, {10, 0, 0}}),
              after = city.Roads.Path({{10, 0, 0}, {350, 0, 0}}),
              back = city.Roads.Path({{350, 0, 0}, {350, 0, 900}, {-250, 0, 900}, {-250, 0, 0}});
    city.Roads.Path({{0, 0, -50}, {0, 0, 50}});
    city.Roads.Build();
    const Vec3 viewer(180, 0, 0), walker(-100, 0, 0);
    // Distances are squared: trains live within 400 m of the viewer and must not appear within 120
    // m. On the track along x that leaves -220 to 60 and 300 to 350. The checks below grant a
    // metre either way.
    city.Config<CullSystemConfigReference>(CullSystemConfig{.MaxDistanceSQ = 400 * 400, .VisibleDistanceSQ = 120 * 120});
    city.Entities.Create(CullPointTag(), LocalTransform{viewer});
    city.Entities.Create(NpcTypeComponent(), LocalTransform{walker});
    const Entity line = city.Line({before, crossing, after, back}, TestLines::Train);
    city.World.CreateSystem<TrafficPublicSpawnerSystem>();
    // Repeated because the place may differ each time. The train is destroyed at the end of a
    // round and the line gets a moment to notice before the next.
    for (int round = 0; round < 20; ++round) {
        city.RunUntil([&] { return city.CountOf(line) == 1; }, 10);
        const std::vector<Entity> heads = Query<On<TrainParentTag>>(city.Entities).Snapshot();
        ASSERT_EQ(heads.size(), 1u);
        for (const Entity car : Tracks::CarsOf(city.Entities, heads[0])) {
            const Vec3 place = city.Position(car);
            EXPECT_GT(Distance(place, viewer), 119);
            EXPECT_LT(Distance(place, viewer), 401);
            EXPECT_GT(Distance(place, walker), 5);
            EXPECT_NE(city.PathOf(car), crossing);
        }
        city.Entities.Destroy(heads[0]);
        city.Run(0.1f);
    }
}

TEST(Trains, TakeTheirPlacesBeforeBusesAndCarsAppear) {
    Bend city;
    const Entity buses = city.LineOf(Bend::Bus),
                 trains = city.Line({city.before, city.first, city.second, city.after}, Bend::Train, 2);
    city.Entities.Edit<TrafficPublicRouteSettings>(buses).IgnoreCamera = false;
    auto& spawner = *city.World.CreateSystem<TrafficPublicSpawnerSystem>();
    // Stops the spawner's own updates, so that whatever appears here comes from the direct calls
    // below.
    spawner.Enabled = false;
    city.Run(0.1f);
    // The line wants two trains. Two calls find one to place, and the third reports that there is
    // nothing left to do, while the bus line stays empty throughout.
    for (const bool isWanted : {true, true, false}) {
        EXPECT_EQ(spawner.SpawnBeforeCars(), isWanted);
        city.Run(0.1f);
    }
    EXPECT_EQ(city.CountOf(trains), 2);
    EXPECT_EQ(city.CountOf(buses), 0);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

TEST(Trains, ComeToAStandTogetherBeforeASectionThatIsNotLoaded) {
    for (const float brakePower : {8.0f, 3.0f}) {
        Bend city;
        const Entity line = city.LineOf(Bend::Train), head = city.Vehicle(line, 50);
        const std::vector<Entity> cars = Tracks::CarsOf(city.Entities, head);
        city.Entities.Edit<TrafficSettingsComponent>(head).BrakePower = brakePower;
        city.RunUntil([&] { return city.PathOf(head) == city.first; });
        // Imitates a section that is unloaded: its path data is emptied and its end nodes vanish.
        // The nodes go first, because the loop below finds the line's stale references by asking
        // which nodes still exist.
        for (const int path : {city.second, city.after}) {
            (*city.Entities.Single<RuntimePathDataRef>().PathDataHashMap)[path] = {};
            city.Entities.Destroy(city.Roads.EndLane(path));
        }
        for (FixedRouteNodeElement& element : city.Entities.Buffer<FixedRouteNodeElement>(line))
            if (!city.Entities.Exists(element.TrafficNodeEntity)) element.TrafficNodeEntity = {};
        city.RunUntil([&] {
            for (size_t i = 1; i < cars.size(); ++i)
                EXPECT_NEAR(Distance(city.Position(cars[i - 1]), city.Position(cars[i])), 10.5f, 0.4f);
            // A failed distance ends the run as well, so that one error isn't reported again in
            // every frame up to the limit.
            return city.Speed(head) == 0 || testing::Test::HasFailure();
        });
        EXPECT_EQ(city.PathOf(head), city.first);
    }
}

TEST(Trains, PutTheirWagonsOnTheirOwnTrackWhereTracksJoin) {
    TestLines city;
    // A second track that also ends where the joined one begins, drawn first so that a search for
    // just any predecessor would come upon it.
    city.Roads.Path({{60, 0, -60}, {0, 0, 0}});
    const int own = city.Roads.Path({{0, 0, -100}, {0, 0, 0}}), joined = city.Roads.Path({{0, 0, 0}, {0, 0, 200}});
    const int back = city.Roads.Path({{0, 0, 200}, {-80, 0, 50}, {0, 0, -100}});
    city.Roads.Build();
    const Entity head = city.Vehicle(city.Line({joined, back, own}, TestLines::Train), 5);
    // A frame of no length places the wagons without moving the head, which keeps the numbers
    // exact: with the head at 5 m they are at -5.5, -16 and -26.5.
    city.World.Frame(0);
    const std::vector<Entity> cars = Tracks::CarsOf(city.Entities, head);
    for (size_t i = 1; i < cars.size(); ++i) {
        EXPECT_EQ(city.PathOf(cars[i]), own);
        EXPECT_NEAR(city.Position(head).z - city.Position(cars[i]).z, 10.5f * static_cast<float>(i), 0.01f);
    }
    EXPECT_LT(city.RunUntil([&] { return city.PathOf(cars.back()) == joined; }), 10);
}

TEST(Trams, FollowTheirRailThroughABendAndCarsSteerOverIt) {
    for (const float frame : {1 / 60.0f, 1 / 10.0f}) {
        Bend city(PathOptions::Rail);
        const Entity car = city.Car(city.before, 90), tram = city.Vehicle(city.LineOf(Bend::Tram), 50);
        float worst = 0;
        const auto isThrough = [&] {
            worst = std::max(worst, city.OffLine(tram));
            // Both use the same railed path, but only the tram may be bound to the rail.
            EXPECT_FALSE(city.Entities.Has<TrafficRailMovementTag>(car));
            return city.Position(tram).x > 80;
        };
        EXPECT_LT(city.RunUntil(isThrough, 60, frame), 30);
        EXPECT_TRUE(city.Entities.Has<TrafficRailMovementTag>(tram));
        EXPECT_LT(worst, 0.5f);
        // In the bend the tram may be up to half a metre off its rail; once it is 40 m along the
        // straight, it has to be back within 7 cm.
        EXPECT_LT(city.OffLine(tram), 0.07f);
    }
}

TEST(Trams, ArePulledBackOnlyWhenTheyRollBesideTheirRail) {
    // The rail runs along z at x = 0, so Aside is the distance from it. At 5 cm nothing happens,
    // while at 7 cm a sideways speed of 0.4 m/s towards the rail is added. A tram that hardly
    // moves or has an obstacle isn't pulled even at half a metre. On a backward path the negative
    // speed and the reversed direction cancel out, so -5 gives +5 along z.
    const struct {
        float Aside, Speed;
        PathForwardType Direction;
        bool HasObstacle;
        Vec3 Velocity;
    } cases[] = {
        {0.05f, 10, PathForwardType::Forward, false, {0, 0, 10}},
        {0.07f, 10, PathForwardType::Forward, false, {-0.4f, 0, 10}},
        {0.5f, 0.05f, PathForwardType::Forward, false, {0, 0, 0.05f}},
        {0.5f, 10, PathForwardType::Forward, true, {0, 0, 10}},
        {0, -5, PathForwardType::Backward, false, {0, 0, 5}},
    };
    for (const auto& [aside, speed, direction, hasObstacle, velocity] : cases) {
        const TrafficPathComponent path{
            .DestinationWayPoint = {0, 0, 50}, .PreviousDestination = {0, 0, 1}, .PathDirection = direction};
        const auto motion = TramRailMovementUtils::CalculateRailMovement(
            {{.Position = {aside, 0, 10}}, path, {}, {}, speed, hasObstacle}, {}, 0.02f);
        EXPECT_LT(Distance(motion.Velocity, velocity), 1e-4f) << aside << " m aside at " << speed << " m/s";
    }
}

}  // namespace
}  // namespace city
