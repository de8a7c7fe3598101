#include "city/run/CityRun.h"
#include "city/traffic/TrafficSettings.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/base/Random.h"
#include "engine/entities/Query.h"
#include "tests/city/traffic/TestCity.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// A ring of four streets. The first has three places beside it, 12 m apart.
struct ParkingRing : TestCity {
    static constexpr float Aside = 3.4f, Slowly = 4;
    int street = Roads.Path({{0, 0, 0}, {0, 0, 100}});
    int before = Roads.Path({{-100, 0, 0}, {0, 0, 0}});
    std::vector<int> ways;  // into each place
    std::vector<Entity> places;

    explicit ParkingRing(const std::function<void(GeneralSettingDataSimulation&)>& change = {}) : TestCity(8, change) {
        Roads.Path({{0, 0, 100}, {-100, 0, 100}});
        Roads.Path({{-100, 0, 100}, {-100, 0, 0}});
        for (const float z : {40.0f, 52.0f, 64.0f}) {
            ways.push_back(Roads.Path({{0, 0, 0}, {0, 0, z - 10}, {Aside, 0, z - 3}, {Aside, 0, z}}, Slowly));
            Roads[ways.back()].RouteNodes[0].SpeedLimit = 14;
            Roads.Join(Roads.Path({{Aside, 0, z}, {Aside, 0, z + 2}, {0, 0, z + 9}}, Slowly), street);
        }
        Roads.Build();
        for (const int way : ways) places.push_back(Roads.Place(Roads.EndLane(way), TrafficNodeType::Parking));
        Config<TrafficParkingConfigReference>(TrafficParkingConfig());
    }
    Entity HolderOf(Entity place) const { return Entities.Get<TrafficNodeCapacityComponent>(place).CarEntity; }
};

// The places wait for pedestrians, but none can come to them.
TEST(Parking, FiveCarsShareThreePlacesAndEachStandsTrueForItsTime) {
    ParkingRing city;
    std::map<Entity, double> since;
    for (int i = 0; i < 5; ++i) since[city.Car(city.before, 10 + 15 * static_cast<float>(i))] = 0;
    int stays = 0;
    for (double now = 0; now < 120; now += 0.02) {
        city.World.Frame(0.02f);
        for (auto& [car, parked] : since) {
            if (city.Entities.Has<HasDriverTag>(car)) {
                if (parked == 0) continue;
                EXPECT_NEAR(now - std::exchange(parked, 0), 12.5, 2.6);
                ++stays;
            } else if (parked == 0) {
                parked = now;
                const Entity place = city.Entities.Get<TrafficNodeLinkedComponent>(car).LinkedPlace;
                EXPECT_EQ(city.HolderOf(place), car);
                EXPECT_LE(Distance(city.Position(car), city.Position(place)), 0.2f);
                EXPECT_GT(city.Entities.Get<LocalTransform>(car).Forward().z, std::cos(2 * DegreesToRadians));
            }
        }
    }
    EXPECT_GE(stays, 6);
    EXPECT_EQ(city.Figures().Overlaps, 0);
    EXPECT_LE(city.Figures().HardestBraking, 8.01f);
}

// Whether a car is eased exactly into its place is a setting. It never sticks out.
TEST(Parking, ACarThatNeedNotStandExactlyStandsInsideItsPlace) {
    for (const TrafficParkingConfig& config : {TrafficParkingConfig{.AligmentAtNode = false}, {.PrecisePosition = false}}) {
        ParkingRing city;
        city.Config<TrafficParkingConfigReference>(config);
        const Entity car = city.Car(city.ways[1], 30), place = city.places[1];
        city.Run(10);
        ASSERT_FALSE(city.Entities.Has<HasDriverTag>(car));
        EXPECT_LE(Distance(city.Position(car), city.Position(place)), 0.4f);
        EXPECT_GT(city.Entities.Get<LocalTransform>(car).Forward().z, std::cos(4 * DegreesToRadians));
    }
}

TEST(Parking, WhoFindsItsPlaceTakenDrivesOnAndWhoIsGoneFreesIt) {
    ParkingRing city;
    const Entity first = city.Car(city.ways[0], 25), second = city.Car(city.ways[0], 5), place = city.places[0];
    city.Run(12);
    ASSERT_EQ(city.HolderOf(place), first);
    city.Entities.Destroy(first);
    city.Run(0.05f);
    EXPECT_EQ(city.Entities.Get<TrafficNodeCapacityComponent>(place).Capacity, 1);
    EXPECT_FALSE(city.Entities.Exists(first));

    city.Entities.Set(place, TrafficNodeCapacityComponent{.Capacity = 0, .CarEntity = city.places[1]});
    city.Run(10);
    EXPECT_GT(city.Position(second).z, 55);
    EXPECT_EQ(city.HolderOf(place), city.places[1]);
}

TEST(Parking, NoBusAppearsOverACarThatTurnsIntoItsPlace) {
    ParkingRing city;
    const Entity parker = city.Car(city.ways[0], 5);
    const Vec3 bus{2.5f, 3, 11.5f};
    int appearances = 0;
    for (int frame = 0; frame < 600; ++frame) {
        city.Run(0.02f);
        const LocalTransform at = city.Entities.Get<LocalTransform>(parker);
        if (!TrafficSpawnUtils::HasRoom(city.World, bus, city.street, at.Position.z)) continue;
        ++appearances;
        const Vec3 size = city.Entities.Get<BoundsComponent>(parker).Size;
        ASSERT_FALSE(
            ObstacleLayout(Forward * at.Position.z, Identity, bus * 0.5f).Intersects({at.Position, at.Rotation, size * 0.5f}))
            << "frame " << frame;
    }
    EXPECT_GT(appearances, 0) << "once it is in";
}

TEST(Parking, AQueueLetsOutWhoWaitsForAGap) {
    ParkingRing city;
    const Entity parker = city.Car(city.ways[2], 50);
    for (const Entity place : {city.places[0], city.places[1]})
        city.Entities.Edit<TrafficNodeSettingsComponent>(place).Weight = 0;
    city.Run(8);
    for (float distance = 55; distance > -100; distance -= 11.5f) {
        const Entity car = distance > 0 ? city.Car(city.street, distance) : city.Car(city.before, 100 + distance);
        city.Entities.Edit<TrafficSettingsComponent>(car).MaxSpeed = 2;
    }
    city.Run(32);
    EXPECT_GT(city.Position(parker).z, 72);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

TEST(Parking, ASteadyStreamLetsACarOutNowAndThen) {
    ParkingRing city;
    const Entity parker = city.Car(city.ways[2], 50);
    for (const Entity place : city.places) city.Entities.Edit<TrafficNodeSettingsComponent>(place).Weight = 0;
    city.Run(8);
    for (int path = 0; path < 4; ++path)
        for (const float distance : {5.0f, 30.0f, 55.0f, 80.0f}) city.Car(path, distance, 14);
    city.Run(85);
    EXPECT_GT(Distance(city.Position(parker), city.Position(city.places[2])), 5);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

TEST(Parking, WhoComesUpToAQueueLeavesRoomForACarThatWantsOut) {
    ParkingRing city;
    const Entity parker = city.Car(city.ways[2], 50);
    for (const Entity place : city.places) city.Entities.Edit<TrafficNodeSettingsComponent>(place).Weight = 0;
    city.Run(8);
    city.ParkedCar(city.street, 70);
    city.Run(20);
    const Entity comer = city.Car(city.street, 5, 14);
    city.Run(10);
    EXPECT_LT(city.Position(comer).z, city.Position(parker).z - 6);
    city.Run(70);
    EXPECT_GT(city.Position(comer).z, city.Position(parker).z - 6) << "the gap could be the only one in a full ring";
}

TEST(Parking, NobodyPullsOutBeforeAPlayerWhoComesFast) {
    ParkingRing city;
    const Entity car = city.Car(city.ways[1], 30);
    city.PutPlayer({0, 0, 25}, Identity, 14);
    city.Run(40);
    EXPECT_LT(Distance(city.Position(car), city.Position(city.places[1])), 1);
    city.PutPlayer(Right * 500.0f, Identity, 0);
    city.Run(10);
    EXPECT_GT(Distance(city.Position(car), city.Position(city.places[1])), 10);
}

// A queue moves up by one car at a time.
TEST(Parking, WhoPullsOutNeedsAGapForOneCarOnly) {
    ParkingRing city;
    const Entity parker = city.Car(city.ways[2], 50);
    for (const Entity place : city.places) city.Entities.Edit<TrafficNodeSettingsComponent>(place).Weight = 0;
    city.Run(8);
    const Entity ahead = city.ParkedCar(city.street, 73);
    city.Run(20);
    EXPECT_GT(city.Position(parker).z, 65);
    EXPECT_LT(city.Position(parker).z, city.Position(ahead).z - 6);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

TEST(Parking, WhoWaitsForAGapInVainParksAgainAndLeavesLater) {
    ParkingRing city;
    const Entity parker = city.Car(city.ways[2], 50), place = city.places[2];
    for (const Entity other : city.places) city.Entities.Edit<TrafficNodeSettingsComponent>(other).Weight = 0;
    city.Run(8);
    const Entity beside = city.ParkedCar(city.street, 66);
    city.Run(20);
    EXPECT_TRUE(city.Entities.Has<HasDriverTag>(parker));
    EXPECT_EQ(city.HolderOf(place), parker) << "nobody else may want to come in";
    city.Run(82);
    EXPECT_FALSE(city.Entities.Has<HasDriverTag>(parker));
    EXPECT_EQ(city.HolderOf(place), parker);
    EXPECT_EQ(city.Figures().Stuck, 0);
    city.Run(530, 20);
    EXPECT_EQ(city.Figures().Stuck, 1) << "nobody can leave this place";
    city.Entities.Destroy(beside);
    city.Run(25);
    EXPECT_GT(Distance(city.Position(parker), city.Position(place)), 20);
    EXPECT_FALSE(city.Entities.Get<TrafficNodeCapacityComponent>(place).HasCar());
}

TEST(Parking, WhoHasItsNoseOutOfItsPlaceRollsBackToParkAgain) {
    ParkingRing city;
    const Entity parker = city.Car(city.ways[2], 50), place = city.places[2];
    for (const Entity other : city.places) city.Entities.Edit<TrafficNodeSettingsComponent>(other).Weight = 0;
    const auto way = [&] { return Distance(city.Position(parker), city.Position(place)); };
    city.Run(8);
    for (int frame = 0; frame < 2000 && way() < 0.3f; ++frame) city.Run(0.02f);
    const Entity ahead = city.ParkedCar(city.street, 70);
    city.Run(80);
    EXPECT_GT(way(), 0.3f);
    EXPECT_TRUE(city.Entities.Has<HasDriverTag>(parker));
    city.Run(15);
    EXPECT_LT(way(), 0.2f);
    EXPECT_FALSE(city.Entities.Has<HasDriverTag>(parker));

    city.Run(105);
    city.Entities.Destroy(ahead);
    city.Run(25);
    EXPECT_GT(way(), 20);
    EXPECT_EQ(city.Figures().Stuck, 0);
}

TEST(Parking, WhoseCarWasShovedAheadBacksIntoItsPlaceFirst) {
    ParkingRing city;
    const Entity parker = city.Car(city.ways[1], 35), place = city.places[1];
    city.Run(11);
    ASSERT_FALSE(city.Entities.Has<HasDriverTag>(parker));
    city.Entities.Edit<LocalTransform>(parker).Position.z += 3.5f;
    float nearest = INFINITY;
    for (int frame = 0; frame < 1200; ++frame) {
        city.Run(0.02f);
        nearest = std::min(nearest, Distance(city.Position(parker), city.Position(place)));
    }
    EXPECT_LT(nearest, 1);
    EXPECT_GT(Distance(city.Position(parker), city.Position(place)), 20);
}

struct PlaceAcross {
    int In, Out;  // its ways
};
// Beside a street that begins at the origin and leads north.
PlaceAcross AddPlaceAcross(SmallRoads& roads, int street, float z) {
    const int in = roads.Path({{0, 0, 0}, {0, 0, z - 4.5f}, {1.3f, 0, z - 1.3f}, {4.5f, 0, z}, {8, 0, z}}, 4);
    const int out =
        roads.Path({{8, 0, z}, {4.5f, 0, z}, {1.3f, 0, z - 1.3f}, {0, 0, z - 4.5f}, {0, 0, z - 6.5f}, {0, 0, z}}, 4);
    for (int node = 0; node < 4; ++node) roads[out].RouteNodes[node].ForwardNodeDirection = false;
    roads.Join(out, street);
    return {in, out};
}

TEST(Parking, ACarBacksOutOfAPlaceAcrossTheRoadBetweenOthers) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 400}}, 8), before = city.Roads.Path({{0, 0, -400}, {0, 0, 0}}, 8);
    const int in = AddPlaceAcross(city.Roads, street, 50).In;
    city.Roads.Build();
    const Entity place = city.Roads.Place(city.Roads.EndLane(in), TrafficNodeType::Parking), parker = city.Car(in, 35);
    city.Entities.Edit<LocalTransform>(place).Rotation = LookRotation(Right);
    city.Entities.Edit<TrafficNodeSettingsComponent>(place).Weight = 0;
    city.Config<TrafficParkingConfigReference>(TrafficParkingConfig());
    for (float distance = 380; distance > 100; distance -= 35) city.Car(before, distance, 8);
    city.Run(12);
    EXPECT_FALSE(city.Entities.Has<HasDriverTag>(parker));
    city.Run(35);
    EXPECT_EQ(city.PathOf(parker), street);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

// The place is as near to the lane's start as the end of its first leg.
TEST(Parking, ACarGoesOnAlongAStreetThatBendsBack) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {-150, 0, 0}, {-150, 0, -60}, {0, 0, -60}, {200, 0, -60}}, 8);
    const int out = city.Roads.Path({{-80, 0, -64}, {-78, 0, -64}, {-70, 0, -60}}, 4);
    city.Roads.Join(out, street);
    city.Roads.Build();
    const Entity car = city.Car(out, 0);
    for (int second = 0; second < 20; ++second) {
        city.Run(1);
        ASSERT_NEAR(city.Position(car).z, -62, 3);
    }
    EXPECT_GT(city.Position(car).x, 0);
}

// The one before it finds no gap, and would take part of the same ground.
TEST(Parking, ACarLeavesItsPlaceWhileItsNeighbourCannot) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 400}}, 8);
    const int out = AddPlaceAcross(city.Roads, street, 50).Out, outBefore = AddPlaceAcross(city.Roads, street, 54).Out;
    city.Roads.Build();
    const Entity held = city.Car(outBefore, 0);
    for (int i = 0; i < 7; ++i) city.Entities.Create(CarTag());
    const Entity free = city.Car(out, 0);
    city.ParkedCar(street, 57);
    city.Run(20);
    EXPECT_GT(city.Position(held).x, 7);
    EXPECT_LT(city.Position(free).x, 3);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

// The first one stops halfway for a while, as it does for somebody who walks there.
TEST(Parking, TwoCarsBackOutOfPlacesAcrossTheRoadOneAfterTheOther) {
    constexpr float Apart = 8;
    for (const float later : {1.5f, 2.5f}) {
        SCOPED_TRACE(testing::Message() << "the second one " << later << " s later");
        TestCity city(8);
        const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 400}}, 8);
        std::vector<int> ways;  // out of each place
        for (const float z : {50.0f, 50 + Apart}) ways.push_back(AddPlaceAcross(city.Roads, street, z).Out);
        city.Roads.Build();
        const Entity first = city.Car(ways[0], 0);
        city.Run(later);
        const float speed = std::exchange(city.Entities.Edit<TrafficSettingsComponent>(first).MaxSpeed, 0.05f);
        const Entity second = city.Car(ways[1], 0);
        for (const Entity car : {first, second}) city.Entities.Edit<BoundsComponent>(car).Size.z = 5.6f;
        city.Run(10);
        city.Entities.Edit<TrafficSettingsComponent>(first).MaxSpeed = speed;
        city.Run(40);
        for (const Entity car : {first, second}) EXPECT_EQ(city.PathOf(car), street);
        EXPECT_EQ(city.Figures().Overlaps, 0);
    }
}

// Who backs out behind it would stay clear of it by more than there is room for.
TEST(Parking, ACarThatHasBackedOutAndStandsNoLongerCountsAsReversing) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 400}}, 8);
    city.Roads.Build();
    city.ParkedCar(street, 50);
    const Entity car = city.Car(street, 43);
    city.Run(2);
    city.Entities.Switch<TrafficBackwardMovementTag>(car, true);
    city.Run(0.1f);
    EXPECT_FALSE(city.Entities.IsOn<TrafficBackwardMovementTag>(car));
}

TEST(Parking, WhoBacksOutWaitsForABusWhoseTailIsStillInTheStreet) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 54}}, 8), next = city.Roads.Path({{0, 0, 54}, {0, 0, 400}}, 8);
    const int out = AddPlaceAcross(city.Roads, street, 50).Out;
    city.Roads.Build();
    const Entity parker = city.Car(out, 0), bus = city.Car(next, 1);
    city.Entities.Edit<BoundsComponent>(parker).Size.z = 5.6f;
    city.Entities.Edit<BoundsComponent>(bus).Size.z = 11.5f;
    const float speed = std::exchange(city.Entities.Edit<TrafficSettingsComponent>(bus).MaxSpeed, 0.0f);
    city.Run(10);
    EXPECT_GT(city.Position(parker).x, 7);
    city.Entities.Edit<TrafficSettingsComponent>(bus).MaxSpeed = speed;
    city.Run(30);
    EXPECT_EQ(city.PathOf(parker), next);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

TEST(Parking, WhoTurnsIntoAPlaceWaitsForABusWhoseTailIsStillThere) {
    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 54}}, 8), next = city.Roads.Path({{0, 0, 54}, {0, 0, 400}}, 8);
    const int in = AddPlaceAcross(city.Roads, street, 50).In;
    city.Roads.Build();
    const Entity parker = city.Car(in, 5), bus = city.Car(next, 1);
    city.Entities.Edit<BoundsComponent>(bus).Size.z = 11.5f;
    const float speed = std::exchange(city.Entities.Edit<TrafficSettingsComponent>(bus).MaxSpeed, 0.0f);
    city.Run(20);
    EXPECT_LT(city.Position(parker).x, 1);
    city.Entities.Edit<TrafficSettingsComponent>(bus).MaxSpeed = speed;
    city.Run(4);
    EXPECT_GT(city.Position(parker).x, 3);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

TEST(Parking, NobodyParksWhenItIsOff) {
    ParkingRing city([](auto& settings) { settings.trafficParkingSupport = false; });
    const Entity car = city.Car(city.ways[0], 25);
    for (int second = 0; second < 90; ++second) {
        city.Run(1, 20);
        ASSERT_GT(city.Speed(car), 0.5f);
    }
}

TEST(Stops, OnlyVehiclesThatHaltThereBookThem) {
    for (const bool halts : {false, true}) {
        TestCity city(8);
        const int before = city.Roads.Path({{0, 0, 0}, {0, 0, 20}}, 3), to = city.Roads.Path({{0, 0, 20}, {0, 0, 40}}, 3);
        city.Roads.Path({{0, 0, 40}, {0, 0, 300}});
        city.Roads.Build();
        city.Config<TrafficParkingConfigReference>(TrafficParkingConfig());
        const Entity stop = city.Roads.Place(city.Roads.EndLane(to), TrafficNodeType::TrafficPublicStop),
                     car = city.Car(before, 5);
        if (halts) city.Entities.Add<TrafficPublicIdleSettingsComponent>(car);
        for (const float seconds : {8.0f, 12.0f}) {
            city.Run(seconds);
            EXPECT_EQ(city.Entities.Get<TrafficNodeCapacityComponent>(stop).HasCar(), halts);
        }
        EXPECT_EQ(city.Entities.Has<TrafficPublicIdleComponent>(car), halts);
        EXPECT_EQ(Distance(city.Position(car), city.Position(stop)) <= 0.2f, halts);
    }
}

TEST(IdleNodes, ACarRestsForItsDrawnTimeAndGoesOn) {
    EXPECT_FLOAT_EQ(GetRandomValue(5, 10, 20.4f, 7), 5.921886f);
    EXPECT_FLOAT_EQ(GetRandomValue(10, 15, 20.4f, 7), 10.921886f);

    TestCity city(8);
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 40}});
    city.Roads.Path({{0, 0, 40}, {0, 0, 300}});
    city.Roads.Build();
    city.Entities.Edit<TrafficNodeSettingsComponent>(city.Roads.EndLane(street)).TrafficNodeType = TrafficNodeType::Idle;
    const Entity car = city.Car(street, 5);
    float began = 0, rested = 0;
    for (int frame = 1; frame <= 1000; ++frame) {
        city.World.Frame(0.02f);
        if (!city.Entities.IsOn<TrafficIdleTag>(car)) continue;
        if (began == 0) began = 0.02f * static_cast<float>(frame);
        rested += 0.02f;
    }
    EXPECT_NEAR(rested, GetRandomValue(5, 10, began, car.Index), 0.05f);
    EXPECT_GT(city.Position(car).z, 50);
}

TEST(Parking, ACityStartsWithCarsInItsPlacesAndOnTheirStreets) {
    constexpr int Cars = 120;  // far fewer are parked, and most nodes are places
    CityRun city({.Roads = {.Columns = 4, .Rows = 4}, .ParkingStreets = 1, .Cars = Cars});
    ASSERT_TRUE(city.Start());
    city.Run(2);
    EntityManager& entities = city.Entities();
    Query<const TrafficNodeLinkedComponent, const LocalTransform, Absent<HasDriverTag>> parked(entities);
    EXPECT_EQ(parked.Count(), entities.Single<TrafficSpawnerConfigBlobReference>().Reference->MaxParkingCarsCount);
    parked.Each([&](const TrafficNodeLinkedComponent& link, const LocalTransform& at) {
        EXPECT_LT(Distance(at.Position, entities.Get<LocalToWorld>(link.LinkedPlace).Position), 0.05f);
    });
    EXPECT_EQ(Query<On<TrafficTag>>(entities).Count(), Cars);

    city.Stage().FindFirst<TrafficSettings>()->ChangeDensity(0, /*destroyOnReduce=*/true);
    city.Run(0.1);
    Query<const TrafficNodeCapacityComponent>(entities).Each([](auto& place) { EXPECT_TRUE(place.HasSlots()); });
}

}  // namespace
}  // namespace city
