#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/run/CityRun.h"
#include "city/traffic/driving/TrafficHorn.h"
#include "city/vehicles/CarFootprint.h"
#include "tests/city/sound/SoundScene.h"
#include "tests/city/traffic/TestBodies.h"
#include "tests/city/traffic/TestLights.h"

// What cars notice beside each other: people, and what keeps to no path.
namespace city {
namespace {

// People who stand still. Those who are no obstacle are pedestrians without a state.
struct Bystanders {
    EntityManager& Entities;
    std::vector<Entity> People;

    explicit Bystanders(EntityManager& entities) : Entities(entities) {}
    void StandAt(const std::vector<Vec3>& places, bool isObstacle = true) {
        for (const Entity person : std::exchange(People, {})) Entities.Destroy(person);
        const NpcTypeComponent type{isObstacle ? NpcType::Player : NpcType::Pedestrian};
        for (const Vec3& place : places) People.push_back(Entities.Create(type, LocalTransform{place}));
    }
};

TEST(Lookout, ACarStopsInTimeForAPersonOnItsRoadOnly) {
    const struct {
        const char* Where;
        Vec3 Place;
        bool IsObstacle, Stops;
        float Length = 4;
    } cases[] = {{"on the road", {0.5f, 0, 100}, true, true},
                 {"before a bus", {0.5f, 0, 100}, true, true, 12},
                 {"on a bridge", {0, 2, 100}, true, false},
                 {"on the pavement", {2.5f, 0, 100}, true, false},
                 {"in a state that does not count", {0, 0, 100}, false, false}};
    for (const auto& [where, place, isObstacle, stops, length] : cases) {
        SCOPED_TRACE(where);
        TestCity city(8);
        const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}});
        city.Roads.Build();
        Bystanders people(city.Entities);
        people.StandAt({place}, isObstacle);
        const Entity car = city.Car(street, 10, 16);
        city.Entities.Edit<BoundsComponent>(car).Size.z = length;
        city.Run(12);
        EXPECT_EQ(city.Speed(car) == 0, stops);
        if (!stops) continue;
        EXPECT_NEAR(place.z - city.Position(car).z - length / 2, 3.4f, 1.1f);
        people.StandAt({});
        city.Run(4);
        EXPECT_GT(city.Position(car).z, place.z);
    }
}

// They may wait there for a green light.
TEST(Lookout, WhoWasShovedOntoThePavementPassesThoseWhoStandBesideHim) {
    for (const float aside : {0.0f, 4.0f}) {
        SCOPED_TRACE(aside);
        TestCity city(8);
        const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}});
        city.Roads.Build();
        Bystanders people(city.Entities);
        people.StandAt({{aside + 1.8f, 0, 53}});
        const Entity car = city.Car(street, 50);
        city.Entities.Edit<LocalTransform>(car).Position.x = aside;
        city.Run(5);
        EXPECT_EQ(city.Speed(car), 0);
        city.Run(5);
        EXPECT_EQ(city.Position(car).z > 60, aside > 0);
    }
}

// He is boxed in on the other lane, and could only back up onto the ground of those who wait for him.
TEST(Lookout, WhoWasShovedOutOfHisLaneIsLetBackByHisQueue) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}}), oncoming = city.Roads.Path({{-4, 0, 500}, {-4, 0, 0}});
    city.Roads.Build();
    const Entity shoved = city.Car(street, 100);
    city.Entities.Edit<LocalTransform>(shoved).Position.x = -4;
    AddMarkedCar(city.Entities, {-4, 0, 105.5f});
    city.ParkedCar(oncoming, 500 - 92.2f);
    std::vector<Entity> queue;
    for (const float behind : {6.0f, 16.0f, 26.0f, 36.0f}) queue.push_back(city.Car(street, 100 - behind));
    city.Run(20);
    EXPECT_GT(city.Position(shoved).z, 150);
}

TEST(Lookout, ACarStopsShortOfAShootoutUnlessItIsInItAlready) {
    const struct {
        const char* What;
        Vec3 Place;
        float Reach;
        bool Stops;
    } cases[] = {{"shots beside the road ahead", {5, 0, 100}, AreaTriggerUtils::ShotFrightens, true},
                 {"shots right before the car", {5, 0, 30}, AreaTriggerUtils::ShotFrightens, false},
                 {"shots in the next street", {25, 0, 100}, AreaTriggerUtils::ShotFrightens, false},
                 {"a crash", {5, 0, 100}, 12, false}};
    for (const auto& [what, place, reach, stops] : cases) {
        SCOPED_TRACE(what);
        TestCity city(8);
        const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}});
        city.Roads.Build();
        const Entity danger = city.Entities.Create(TriggerComponent{place, reach * reach, TriggerAreaType::FearPointTrigger});
        const Entity car = city.Car(street, 10, 16);
        city.Run(10);
        EXPECT_EQ(city.Speed(car) == 0, stops);
        if (!stops) continue;
        EXPECT_NEAR(city.Position(car).z, 84, 2);
        city.Entities.Destroy(danger);
        city.Run(4);
        EXPECT_GT(city.Position(car).z, 90);
    }
}

TEST(Lookout, ACarThatHasStoodForPeopleIsLetPassUntilItHasDrivenOn) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}});
    city.Roads.Build();
    Bystanders people(city.Entities);
    people.StandAt({{0, 0, 30}});
    const Entity car = city.Car(street, 10);
    const auto isLetPass = [&](float after) {
        city.Run(after);
        return city.Entities.Get<TrafficNpcObstacleComponent>(car).IsLetPass();
    };
    EXPECT_FALSE(isLetPass(6));
    EXPECT_TRUE(isLetPass(8));
    EXPECT_FALSE(isLetPass(12)) << "somebody stays there, and others want to cross";
    EXPECT_TRUE(isLetPass(6));
    people.StandAt({});
    EXPECT_TRUE(isLetPass(4));
    EXPECT_FALSE(isLetPass(4));
}

// Leads north, turns right on an arc of this radius, and goes on east at z = 67.
int StreetThatTurns(TestCity& city, float radius) {
    std::vector<Vec3> way{{0, 0, 0}};
    for (int degrees = 0; degrees <= 90; degrees += 15)
        way.push_back(Vec3(radius, 0, 67 - radius) - AngleAxis(static_cast<float>(degrees), Up) * Right * radius);
    way.push_back({100, 0, 67});
    return city.Roads.Path(way, 8);
}

TEST(Lookout, ABusThatTurnsStopsForAPersonInsideTheBendOrWhereItsTailSwingsOut) {
    for (const Vec3& place : {Vec3(5.5f, 0, 65.5f), Vec3(-2.6f, 0, 59)}) {
        TestCity city(8);
        const int street = StreetThatTurns(city, 7);
        city.Roads.Build();
        Bystanders people(city.Entities);
        people.StandAt({place});
        const Entity bus = city.Car(street, 10, 8);
        city.Entities.Edit<BoundsComponent>(bus).Size.z = 12;
        city.Run(12);
        EXPECT_EQ(city.Speed(bus), 0);
        const LocalTransform& at = city.Entities.Get<LocalTransform>(bus);
        const ObstacleSquare ground({.Position = at.Position, .Rotation = at.Rotation, .BoundsSize = {2, 1.4f, 12}}, 0.3f);
        EXPECT_FALSE(ground.Contains(place)) << place.x;
    }
}

TEST(Lookout, WhoStandsAtTheRearCornerOfACarDoesNotKeepItThere) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}});
    city.Roads.Build();
    Bystanders people(city.Entities);
    people.StandAt({{1.2f, 0, 48.2f}});  // behind the ground on which people stop it
    const Entity car = city.Car(street, 50);
    city.Run(5);
    EXPECT_GT(city.Position(car).z, 60);
}

TEST(Lookout, ACarThatIsHeldBeforeTheLineGivesItsTurnBack) {
    TestCity city(8);
    const int north = city.Roads.Path({{0, 0, -60}, {0, 0, -8}}), east = city.Roads.Path({{-60, 0, 0}, {-8, 0, 0}});
    for (const Vec3& way : {Forward, Right}) {
        city.Roads[city.Roads.Path({way * -8.0f, way * 8.0f})].Options = PathOptions::EnterOfCrossroad;
        city.Roads.Path({way * 8.0f, way * 200.0f});
    }
    city.Roads.Build();
    Bystanders people(city.Entities);
    people.StandAt({{0, 0, -8}});
    city.Car(north, 44);
    const Entity other = city.Car(east, 40);
    city.Run(4.5f);
    EXPECT_GT(city.Position(other).x, 0);
}

TEST(Lookout, ACarStopsBehindAMarkedCarAndGoesOnWhenThatIsGone) {
    // The last one has the brakes of a train, and needs more room than the settings let it see.
    const struct {
        float BrakePower, Speed, MaxRayLength, Seconds, Marked;
    } cases[] = {{80, 30 / KmhPerMps, 15, 14, 80}, {8, 60 / KmhPerMps, 40, 14, 80}, {3, 60 / KmhPerMps, 40, 40, 200}};
    for (const auto& [brakePower, speed, maxRayLength, seconds, place] : cases) {
        for (const float start : {10.0f, 11.3f, 12.6f, 13.9f}) {
            TestCity city(brakePower);
            city.Config<RaycastConfigReference>(RaycastConfig{.MaxRayLength = maxRayLength});
            const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}}, speed);
            city.Roads.Build();
            const Entity marked = AddMarkedCar(city.Entities, {0, 0, place}), car = city.Car(street, start, speed);
            city.Run(seconds);
            EXPECT_EQ(city.Speed(car), 0);
            EXPECT_NEAR(place - city.Position(car).z, 8.3f, 0.1f) << speed;
            city.Entities.Destroy(marked);
            city.Run(4);
            EXPECT_GT(city.Position(car).z, place);
        }
    }
}

TEST(Lookout, ACarSweepsAllTheGroundThatItNeeds) {
    const struct {
        const char* What;
        Vec3 Place;
        float LaneAt, Width;
        bool Stops;
    } cases[] = {{"two wheels on the pavement", {1.8f, 0, 80}, 0, 2, true},
                 {"beside the lane", {2.2f, 0, 80}, 0, 2, false},
                 {"beside the lane, before a lorry", {2.2f, 0, 80}, 0, 2.6f, true},
                 {"in the next cell of a lane on a border", {79.5f, 0, 80}, std::nextafter(80.0f, 0.0f), 2, true}};
    for (const auto& [what, place, laneAt, width, stops] : cases) {
        SCOPED_TRACE(what);
        TestCity city(8);
        city.Config<RaycastConfigReference>(RaycastConfig{.MaxRayLength = 40});
        const int street = city.Roads.Path({{laneAt, 0, 0}, {laneAt, 0, 500}});
        city.Roads.Build();
        AddMarkedCar(city.Entities, place);
        const Entity car = city.Car(street, 10, 14);
        city.Entities.Edit<BoundsComponent>(car).Size.x = width;
        city.Run(12);
        EXPECT_EQ(city.Position(car).z < 76, stops);
    }
}

TEST(Lookout, ABusThatTurnsStopsForACarOnItsWayButNotForOneInTheOncomingLane) {
    for (const auto& [place, stops] : {std::pair(Vec3(25, 0, 67), true), std::pair(Vec3(13, 0, 71), false)}) {
        TestCity city(8);
        const int street = StreetThatTurns(city, 9);
        city.Roads.Build();
        AddMarkedCar(city.Entities, place, LookRotation(-Right));
        const Entity bus = city.Car(street, 10, 8);
        city.Entities.Edit<BoundsComponent>(bus).Size = {2.5f, 3, 11.5f};
        city.Run(20);
        EXPECT_EQ(city.Position(bus).x < place.x, stops) << city.Position(bus).x;
    }
}

TEST(Lookout, ACarThatStandsBeforeABendIsNotInItsOwnWay) {
    TestCity city(8);
    const Quat turn = AngleAxis(20, Up);
    const Vec3 bend(0, 0, 62.5f);
    const int street = city.Roads.Path({{0, 0, 0}, bend, bend + turn * Forward * 100.0f}, 8);
    city.Roads.Build();
    AddMarkedCar(city.Entities, bend + turn * Forward * 4.5f, turn);
    const Entity car = GiveBody(city.Entities, city.Car(street, 60));
    city.Run(0.5f);
    EXPECT_NEAR(city.Position(car).z, 60, 0.05f);
}

TEST(Lookout, OnlyWhoMayChangeLanesKeepsRoomToTurnOut) {
    const struct {
        float Length;
        PathOptions Options;
        float Gap;
    } cases[] = {{4, {}, 7.3f}, {11, {}, 8.0f}, {4, PathOptions::EnterOfCrossroad, 4.3f}};
    for (const auto& [length, options, gap] : cases) {
        TestCity city(8);
        city.Config<RaycastConfigReference>(RaycastConfig{.MaxRayLength = 40});
        const int left = city.Roads.Path({{0, 0, 0}, {0, 0, 500}}), right = city.Roads.Path({{4, 0, 0}, {4, 0, 500}});
        city.Roads.Parallel(left, right);
        city.Roads[left].Options = options;
        city.Roads.Build();
        for (const float x : {0.0f, 4.0f}) AddMarkedCar(city.Entities, {x, 0, 80});
        const Entity car = city.Car(left, 10, 14);
        city.Entities.Edit<BoundsComponent>(car).Size.z = length;
        city.Run(14);
        EXPECT_NEAR(78 - city.Position(car).z - length / 2, gap, 0.2f) << length;
    }
}

TEST(Lookout, CarsThatAlwaysCastStopForAnyBodyButTheGround) {
    for (const auto mode : {DetectObstacleMode::RaycastOnly, DetectObstacleMode::CalculateOnly}) {
        TestCity city;
        city.Config<TrafficCommonSettingsConfigBlobReference>(
            TrafficCommonSettingsConfigBlob{.DetectObstacleMode = mode, .DetectNpcMode = DetectNpcMode::Raycast});
        const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}}, 8);
        city.Roads.Build();
        AddGround(city.Entities);
        city.Entities.Remove<TrafficCustomRaycastTargetTag>(AddMarkedCar(city.Entities, {0, 0, 50}));
        const Entity car = GiveBody(city.Entities, city.Car(street, 10));
        city.Run(10);
        EXPECT_NEAR(50 - city.Position(car).z, 8.3f, 0.1f);
    }
}

TEST(Lookout, ACarIsATargetWhileItGoesBackwards) {
    TestCity city;
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}});
    city.Roads.Build();
    const Entity car = city.Car(street, 50);
    city.Entities.Add(car, TrafficCustomDestinationComponent{.Destination = {0, 0, 45}});
    city.Run(0.5f);
    EXPECT_TRUE(city.Entities.Has<TrafficCustomRaycastTargetTag>(car));
    city.Run(4);
    EXPECT_FALSE(city.Entities.Has<TrafficCustomRaycastTargetTag>(car));
}

// He was shoved over two lanes, and goes back over them.
TEST(Lookout, WhoComesBackToHisLaneLetsOthersPass) {
    for (const bool backsUp : {true, false}) {
        for (const float metres : {15.0f, 30.0f, 45.0f}) {
            SCOPED_TRACE(fmt::format("{} before somebody {} m away", backsUp ? "backs up" : "drives", metres));
            TestCity city(8);
            const int own = city.Roads.Path({{8, 0, -100}, {8, 0, 3}, {8, 0, 300}}),
                      other = city.Roads.Path({{0, 0, 200}, {0, 0, -200}}, 14);
            city.Roads.Build();
            const Entity shoved = city.Car(own, 100), passing = city.Car(other, 200 - metres, 14);
            city.Entities.Set(shoved, LocalTransform{{-5, 0, 0}, AngleAxis(backsUp ? -90 : 90, Up)});
            city.Entities.Add<TrafficCustomRaycastTargetTag>(shoved);
            if (backsUp) city.Entities.Add(shoved, TrafficCustomDestinationComponent{.Destination = {8, 0, 0}});
            city.Run(20);
            EXPECT_EQ(city.Figures().Overlaps, 0);
            EXPECT_LT(city.Position(passing).z, -100);
            EXPECT_GT(city.Position(shoved).x, 6);
        }
    }
}

TEST(Horn, TakesItsSeedUnmixed) {
    const HornAttempt attempt = DrawHornAttempt({}, 12, 5);
    EXPECT_FLOAT_EQ(attempt.Delay, 5.500737f);
    EXPECT_FLOAT_EQ(attempt.Duration, 2.072785f);
    EXPECT_TRUE(attempt.Sounds);
    EXPECT_FALSE(DrawHornAttempt({.ChanceToStart = 0}, 12, 5).Sounds);
}

TEST(Horn, ALongWayToGoTakesPatience) {
    EXPECT_FLOAT_EQ(PatienceOf({.IdleTimeToStart = 4}, /*remaining=*/0), 4);
    EXPECT_FLOAT_EQ(PatienceOf({.IdleTimeToStart = 4}, /*remaining=*/100), 24);
}

TEST(Horn, WhoIsHeldUpHonksNowAndThenButNobodyAtRed) {
    for (const bool isRed : {false, true}) {
        CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = isRed ? 30 : 1, .VisibleDistance = 450});
        Assets::Load<SoundLevelConfig>("City/SoundLevel")->crowdSound = false;
        city.Settings().antiStuckSupport = false;
        ASSERT_TRUE(city.Start());
        EntityManager& entities = city.Entities();
        HoldAllLights(entities, isRed ? LightState::Red : LightState::Green);
        if (!isRed) {
            const LocalTransform at = entities.Get<LocalTransform>(Query<On<TrafficTag>>(entities).Single());
            AddMarkedCar(entities, at.Position + at.Forward() * 8.0f, at.Rotation);
        }
        std::vector<double> horns;
        bool honks = false;
        for (double now = 0; now < 60; now += 0.1) {
            city.Frame(0.1f);
            if (!std::exchange(honks, !Playing("Horn").empty()) && honks) horns.push_back(now);
        }
        EXPECT_EQ(horns.empty(), isRed);
        EXPECT_TRUE(isRed || horns.size() >= 4);
        for (size_t i = 1; i < horns.size(); ++i) EXPECT_NEAR(horns[i] - horns[i - 1], 7.5, 2.7);
    }
}

}  // namespace
}  // namespace city
