#include "city/core/Trackers.h"
#include "city/traffic/collisions/TrafficCollisionUtils.h"
#include "city/vehicles/Configs.h"
#include "engine/entities/Query.h"
#include "tests/city/traffic/TestBodies.h"

#include <gtest/gtest.h>

namespace city {

struct TrafficObstacleSystem;
struct SoundEventPlaybackSystem;

namespace {

// Its drivers see nothing, and its sounds stay in their queue.
struct BlindCity : TestCity {
    explicit BlindCity(bool hasAvoidance = true, bool driversStop = true)
        : TestCity(8, [=](auto& settings) {
              settings.avoidanceSupport = hasAvoidance;
              settings.carHitCollisionReaction = driversStop;
          }) {
        World.SwitchSystem<TrafficObstacleSystem>(false);
        World.SwitchSystem<SoundEventPlaybackSystem>(false);
        Config<CarSoundCommonConfigReference>(CarSoundCommonConfig{.CollisionSoundId = 1});
        AddGround(Entities);
    }
    size_t Bangs() const { return Entities.Single<SoundEventQueue>().EventQueue->size(); }
    bool Stands(Entity car) const { return Entities.Has<TrafficCollidedTag>(car); }
    // Gives the seconds until it holds.
    float RunUntil(const std::function<bool()>& holds) {
        float seconds = 0;
        for (; !holds() && seconds < 20; seconds += 0.02f) World.Frame(0.02f);
        return seconds;
    }
};

TEST(Collisions, EachCarKnowsWhereItWasHit) {
    using enum TrafficCollisionDirectionType;
    const struct {
        Vec3 Place;
        float Heading;
        TrafficCollisionUtils::Sides Sides;
    } cases[] = {{{0, 0, 4}, 0, {Front, Back}},   {{0, 0, -4}, 10, {Back, Front}},  {{0, 0, 4}, 180, {Front, Front}},
                 {{0, 0, 3}, 90, {Front, Right}}, {{3, 0, 0}, -90, {Right, Front}}, {{2.5f, 0, 3}, 90, {Front, Back}},
                 {{0, 0, 0}, 90, {Back, Back}}};
    for (const auto& [place, heading, sides] : cases) {
        const LocalTransform other{place, AngleAxis(heading, Up)};
        EXPECT_TRUE(TrafficCollisionUtils::CalculateDirection({}, {}, other) == sides) << heading;
        EXPECT_EQ(TrafficCollisionUtils::CalculateDirection({}, other, {}).Source, sides.Target) << heading;
    }
}

TEST(Collisions, WhoRunsIntoTheCarAheadStandsThreeSecondsAndThatDrivesOn) {
    for (const bool hasAvoidance : {true, false}) {
        BlindCity city(hasAvoidance);
        const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}}, 10);
        city.Roads.Build();
        const Entity ahead = GiveBody(city.Entities, city.Car(street, 40)), car = GiveBody(city.Entities, city.Car(street, 10));
        city.Entities.Edit<TrafficSettingsComponent>(ahead).MaxSpeed = 4;
        EXPECT_LT(city.RunUntil([&] { return city.Stands(car); }), 10);
        EXPECT_EQ(Query<On<TriggerComponent>>(city.Entities).Count(), 1) << "it frightens nobody";
        EXPECT_NEAR(city.RunUntil([&] { return !city.Stands(car); }), 3, 0.05);
        EXPECT_EQ(city.Speed(car), 0);
        EXPECT_NEAR(city.Speed(ahead), 4, 0.01);
        EXPECT_EQ(city.Bangs(), 1u);
        city.Run(0.5f);
        EXPECT_GT(city.Speed(car), 1);
    }
}

TEST(Collisions, WhoIsRammedSkidsAndThenGoesBackToItsLane) {
    for (const bool driversStop : {true, false}) {
        SCOPED_TRACE(driversStop);
        BlindCity city(/*hasAvoidance=*/true, driversStop);
        const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 100}, {0, 0, 500}}, 10);
        city.Roads.Build();
        const Entity car = GiveBody(city.Entities, city.Car(street, 40)),
                     other = GiveBody(city.Entities, city.ParkedCar(street, 30));
        city.Entities.Edit<LocalTransform>(other).Position.x = -1.5f;
        city.Entities.Edit<BodyVelocity>(other).Linear = Forward * 20.0f;
        city.Run(0.7f);
        EXPECT_GT(city.Position(car).z, 43);
        city.Run(10);
        EXPECT_NEAR(city.Position(car).x, 0, 0.2f);
        EXPECT_GT(city.Speed(car), 5);
    }
}

TEST(Collisions, WhoIsThrownPastAWaypointDrivesOn) {
    BlindCity city;
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 46}, {0, 0, 500}}, 10);
    city.Roads.Build();
    const Entity car = GiveBody(city.Entities, city.Car(street, 40)),
                 other = GiveBody(city.Entities, city.ParkedCar(street, 30), 9000);
    for (const Entity one : {car, other}) city.Entities.Edit<LocalTransform>(one).Position.x = 8;
    city.Entities.Edit<BodyVelocity>(other).Linear = Forward * 25.0f;
    city.Run(4);
    const float thrownTo = city.Position(car).z;
    ASSERT_GT(thrownTo, 56);
    city.Run(5);
    EXPECT_GT(city.Position(car).z, thrownTo + 20);
}

TEST(Collisions, WhoIsHitByThePlayerStandsThreeSeconds) {
    BlindCity city;
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}}, 10);
    city.Roads.Build();
    const Entity car = GiveBody(city.Entities, city.Car(street, 40)),
                 other = GiveBody(city.Entities, city.ParkedCar(street, 30));
    city.Entities.Add(other, PlayerTag());
    city.Entities.Edit<TrafficSettingsComponent>(car).MaxSpeed = 0;
    city.Run(2);  // after which drivers mind collisions
    city.Entities.Edit<BodyVelocity>(other).Linear = Forward * 11.0f;
    EXPECT_LT(city.RunUntil([&] { return city.Stands(car); }), 2);
    constexpr float Rolling = 0.18f;
    EXPECT_NEAR(city.RunUntil([&] { return !city.Stands(car); }), Rolling + 3, 0.05);
}

TEST(Collisions, WhoIsShovedByThePlayerDrivesAway) {
    BlindCity city;
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}}, 10);
    city.Roads.Build();
    const Entity car = GiveBody(city.Entities, city.Car(street, 40)),
                 other = GiveBody(city.Entities, city.ParkedCar(street, 35));
    city.Entities.Add(other, PlayerTag());
    const auto shove = [&](float maxSpeed, float metres) {
        city.Entities.Edit<TrafficSettingsComponent>(car).MaxSpeed = maxSpeed;
        const float from = city.Position(car).z;
        return city.RunUntil([&] {
            Vec3& velocity = city.Entities.Edit<BodyVelocity>(other).Linear;
            velocity.z = std::min(velocity.z + 0.1f, 10.0f);  // 5 m/s²
            return city.Position(car).z > from + metres;
        });
    };
    EXPECT_GT(shove(0, 5), 5) << "it waits at a light";
    EXPECT_LT(shove(10, 50), 8);

    city.Entities.Remove<VehicleInputReader>(car);  // a wagon has no pedals
    EXPECT_GT(shove(0, 1), 0);
}

TEST(Collisions, WhoStaysPressedAgainstACrossingCarBacksOffAndThenLooksAgain) {
    BlindCity city;
    const int north = city.Roads.Path({{0, 0, -60}, {0, 0, 100}}, 6), east = city.Roads.Path({{-50, 0, 0}, {50, 0, 0}});
    city.Roads.Build();
    GiveBody(city.Entities, city.ParkedCar(east, 50), std::nullopt);
    const Entity car = GiveBody(city.Entities, city.Car(north, 0));
    const auto backsOff = [&] { return city.Entities.Has<TrafficCustomDestinationComponent>(car); };

    EXPECT_NEAR(city.RunUntil([&] { return city.Stands(car); }), 10, 0.2);
    EXPECT_NEAR(city.RunUntil(backsOff), 1.03, 0.03);
    const Vec3 crashed = city.Position(car);
    EXPECT_LT(Distance(city.Entities.Get<TrafficCustomDestinationComponent>(car).Destination, crashed - Forward * 4.0f), 0.05f);

    const float backing = city.RunUntil([&] { return !backsOff(); });
    EXPECT_LT(city.Position(car).z, crashed.z - 1.4f);
    EXPECT_EQ(city.Entities.Get<TrafficObstacleComponent>(car).IgnoreType, IgnoreType::None);
    EXPECT_GE(backing + city.RunUntil(backsOff), 6);
}

}  // namespace
}  // namespace city
