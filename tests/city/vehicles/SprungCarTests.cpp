/*
 * One car with springs and wheels is simulated on a plane, and its position, speed and lean are
 * compared with measured ranges. Track builds the ground, the car and the systems in the default
 * world and takes that world down again. Requests go in through Drive, which advances the world in
 * fixed steps of 0.02 seconds, and the other helpers are built on it. Only one Track may exist at
 * a time, as they would share the default world.
 */
#include "city/core/CullPhysics.h"
#include "city/vehicles/VehicleAuthoring.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// One car of 1,500 kg on an endless plane.
struct Track {
    explicit Track(const VehicleTuning& tuning = {}, float heading = 0, float slope = 0, const VehicleCurves& curves = {}) {
        // Ground and car get the same tilt. The heading is applied first, about the car's own up
        // axis, so the car stands flat on the slope whichever way it faces.
        const Quat tilt = AngleAxis(-slope, Right);
        Entities.Create(LocalTransform{Zero, tilt}, PhysicsWorldIndex{},
                        BodyCollider{PhysicsShape::Plane(), {.BelongsTo = CollisionCategories::Ground}});
        // The box is 1 high around a centre at 0.9, so its underside is 0.4 above the car's
        // origin.
        const BodyCollider hull{PhysicsShape::Box({1.8f, 1, 4.4f}, {{0, 0.9f, 0}}), {.BelongsTo = CollisionCategories::Cars}};
        Car = Entities.Create(LocalTransform{Zero, tilt * AngleAxis(heading, Up)}, PhysicsWorldIndex{}, hull, BodyVelocity{},
                              MassOf(hull.Shape, 1500, Vec3(0, 0.4f, 0)), BodySmoothingTag{}, VehicleInputReader::GetBrake(),
                              CarWheelsComponent{});
        // The order is front left, front right, rear left, rear right. Tests rely on it when they
        // index the wheels' lift or tune single wheels.
        AddSprings(Entities, Car,
                   {.Radius = 0.4f,
                    .Wheels = {{{-0.8f, 0.4f, 1.4f}, true},
                               {{0.8f, 0.4f, 1.4f}, true},
                               {{-0.8f, 0.4f, -1.4f}},
                               {{0.8f, 0.4f, -1.4f}}}},
                   tuning, curves);
        VehiclePhysics::CreateSystems();
    }
    // Without this the next Track would not begin with a fresh world.
    ~Track() { engine::World::DisposeDefault(); }

    void Drive(const VehicleInputReader& request, float seconds) {
        Entities.Set(Car, request);
        // The request stays set until another replaces it. Rounding keeps a product such as 0.02 ×
        // 50 from falling just below 1 and losing its step.
        for (int step = 0; step < std::lround(seconds * 50); ++step) World.Frame(0.02f);
    }
    // Gives the seconds that it took.
    float DriveUntil(const VehicleInputReader& request, const std::function<bool()>& isDone) {
        float seconds = 0;
        // The condition is tested before each step, so the result is 0 if it already holds. After
        // 20 seconds it gives up, and a car that never gets there fails its test instead of
        // hanging it.
        for (; !isDone() && seconds < 20; seconds += 0.02f) Drive(request, 0.02f);
        return seconds;
    }
    float SpeedUpTo(float speed) {
        return DriveUntil({.Throttle = 1}, [&] { return Speed() >= speed; });
    }
    float StoppingDistance(const VehicleInputReader& request) {
        const Vec3 start = At().Position;
        // Speed is signed, so a car that rolls backwards counts as stopped at once.
        DriveUntil(request, [&] { return Speed() < 0.1f; });
        return Distance(start, At().Position);
    }
    float Speed() const { return Entities.Get<VehicleOutput>(Car).LocalVelocity.z; }
    LocalTransform At() const { return Entities.Get<LocalTransform>(Car); }

    // Members are initialised in this order before the constructor's body runs, and Entities needs
    // World.
    engine::World& World = engine::World::CreateDefault();
    EntityManager& Entities = World.Entities();
    Entity Car;
};

TEST(SprungCar, RestsOnItsSpringsWhereItWasModelled) {
    for (const CastType cast : {CastType::Ray, CastType::Collider}) {
        Track track({.CastType = cast});
        track.Drive(VehicleInputReader::GetBrake(), 3);
        for (const VehicleWheel& wheel : track.Entities.Buffer<VehicleWheel>(track.Car))
            EXPECT_NEAR(wheel.Contact.CurrentSuspensionLength, 0.539f, 0.002f);
        EXPECT_LT(Length(track.At().Position), 0.01f);
        EXPECT_LT(Length(track.Entities.Get<VelocityComponent>(track.Car).Value), 0.25f);
    }
}

TEST(SprungCar, SpeedsUpToItsTopSpeedOrItsLimit) {
    Track track;
    EXPECT_NEAR(track.SpeedUpTo(10), 2.9f, 0.15f);
    track.Drive({.Throttle = 1}, 10);
    EXPECT_NEAR(track.Speed(), 15, 0.2f);
    // The car is going 15 by now, so the limit has to slow it down, not merely keep it from
    // speeding up.
    track.Entities.Edit<SpeedComponent>(track.Car).CurrentLimit = 10;
    track.Drive({.Throttle = 1}, 30);
    EXPECT_NEAR(track.Speed(), 10, 0.1f);
}

TEST(SprungCar, BrakesWithItsNoseDownAndThenBacksUp) {
    Track track;
    track.SpeedUpTo(10);
    // The start is taken before the first 0.4 seconds of braking, so the 4 metres cover the whole
    // way to a standstill.
    const Vec3 start = track.At().Position;
    track.Drive({.Throttle = -1}, 0.4f);
    const Vec4 lift = track.Entities.Get<WheelLiftComponent>(track.Car).Value;
    // The front wheels sit more than 2 cm further up in the body than the rear ones: the nose
    // dips.
    EXPECT_GT(lift[0], lift[2] + 0.02f);
    track.StoppingDistance({.Throttle = -1});
    EXPECT_LT(Distance(start, track.At().Position), 4);
    // The same request that braked now drives backwards. The local speed becomes negative while
    // SpeedComponent keeps the amount without a sign.
    track.Drive({.Throttle = -1}, 2);
    EXPECT_LT(track.Speed(), -4);
    EXPECT_GT(track.Entities.Get<SpeedComponent>(track.Car).Value, 4);
}

TEST(SprungCar, TheHandbrakeStopsItAlikeInEveryDirection) {
    const auto distance = [](float heading) {
        Track track({}, heading);
        track.SpeedUpTo(10);
        return track.StoppingDistance(VehicleInputReader::GetBrake());
    };
    const float north = distance(0);
    EXPECT_LT(north, 4);
    EXPECT_NEAR(distance(90), north, 0.05f);
}

TEST(SprungCar, TheHandbrakeHoldsItOnASlope) {
    Track track({}, 0, /*slope=*/5);
    track.Drive(VehicleInputReader::GetBrake(), 20);
    const Vec3 held = track.At().Position;
    // Some 3 cm of give are expected while the car settles. After that it may not creep even a
    // millimetre in 10 seconds.
    EXPECT_NEAR(Length(held), 0.03f, 0.01f);
    track.Drive(VehicleInputReader::GetBrake(), 10);
    EXPECT_LT(Distance(track.At().Position, held), 0.001f);
}

TEST(SprungCar, LeansOutOfATurn) {
    Track track;
    track.SpeedUpTo(6);
    track.Drive({.Throttle = 0.4f, .SteeringInput = 0.5f}, 1.5f);
    EXPECT_GT(track.At().Forward().x, 0.4f);
    // It turns towards x, its right, and its right side rises, so the body leans to the left, away
    // from the bend.
    EXPECT_GT(track.At().Right().y, 0.01f);
}

TEST(SprungCar, SlidesSidewaysBeforeItFallsOver) {
    Track track({.LateralFriction = 9000});
    track.Entities.Edit<BodyVelocity>(track.Car).Linear = Right * 12.0f;
    float lowest = 1;
    track.DriveUntil(VehicleInputReader::GetBrake(), [&] {
        // The height of the up axis is the cosine of the lean, sampled at every step; 0.95 allows
        // about 18 degrees.
        lowest = std::min(lowest, (track.At().Rotation * Up).y);
        return Length(track.Entities.Get<BodyVelocity>(track.Car).Linear) < 0.1f;
    });
    EXPECT_GT(lowest, 0.95f);
    // Stopping from 12 m/s within 7.5 m is an average of 9.6 m/s², close to gravity.
    EXPECT_NEAR(track.At().Position.x, 7.5f, 1);
}

TEST(SprungCar, PowerSteeringTightensATurnAndASteeringLimitWidensIt) {
    const auto turned = [](const VehicleTuning& tuning, const VehicleCurves& curves, float steering) {
        Track track(tuning, 0, 0, curves);
        // The limit keeps the runs at one speed, so that the angles can be compared.
        track.Entities.Edit<SpeedComponent>(track.Car).CurrentLimit = 4;
        track.SpeedUpTo(3.9f);
        track.Drive({.Throttle = 1, .SteeringInput = steering}, 4);
        // The arcsine gives the heading only while the car has turned by less than 90 degrees.
        return std::asin(track.At().Forward().x);
    };
    const float plain = turned({}, {}, 0.2f);
    EXPECT_GT(plain, 0.3f);
    // Each variant should come down to the plain steering of 0.2: here 0.1 × 2, below 0.4 × 0.5
    // from the end of the limiting curve.
    EXPECT_NEAR(turned({.PowerSteering = 2}, {}, 0.1f), plain, 0.03f);
    EXPECT_NEAR(turned({}, {.CustomSteeringLimit = true, .SteeringLimitCurve = Curve::Linear(0, 1, 2, 0.5f)}, 0.4f), plain,
                0.03f);
}

TEST(SprungCar, WheelsThatAreNotDrivenRollAlong) {
    Track track({.AllWheels = {{}, {}, {.Driving = false}, {.Driving = false}}});
    // With all wheels driven this takes about 2.9 seconds. Half the drive may double that to 5.8,
    // but undriven wheels that dragged would take longer.
    EXPECT_LT(track.SpeedUpTo(10), 6);
}

TEST(SprungCar, RollsOutAndBacksUpAsItIsTuned) {
    const auto rollingOut = [](float engineBraking) {
        // Without drag the engine's braking decides how long it rolls. A quarter of it should take
        // about four times as long, and more than three is asked for.
        Track track({.EngineBraking = engineBraking, .Drag = 0});
        track.SpeedUpTo(10);
        return track.DriveUntil({}, [&] { return track.Speed() < 1; });
    };
    EXPECT_GT(rollingOut(0.25f), 3 * rollingOut(1));
    Track track({.ReverseRate = 0.5f});
    track.Drive({.Throttle = -1}, 10);
    // Half of the top speed of 15, backwards.
    EXPECT_NEAR(track.Speed(), -7.5f, 0.2f);
}

TEST(SprungCar, LiesOnItsHullWithoutTheMarkOfALiveBody) {
    Track track;
    track.Entities.Remove<BodySmoothingTag>(track.Car);
    track.Drive({.Throttle = 1}, 2);
    // Without the tag the springs do not carry the car, so it drops by the 0.4 between its origin
    // and the underside of the hull, and full throttle does not move it.
    EXPECT_NEAR(track.At().Position.y, -0.4f, 0.03f);
    EXPECT_NEAR(track.At().Position.z, 0, 0.03f);
}

}  // namespace
}  // namespace city
