#include "city/traffic/driving/TrafficMovement.h"

#include <gtest/gtest.h>

namespace city {
namespace {

constexpr float Step = 0.02f;

TrafficSettingsComponent Saloon() {
    return {.MaxSpeed = 60 / KmhPerMps,
            .Acceleration = 5,
            .BackwardAcceleration = 2.5f,
            .BrakePower = 80,
            .MaxSteerAngle = 35 * DegreesToRadians,
            .MaxSteerDirectionAngle = 20 * DegreesToRadians,
            .SteeringDamping = 0.1f,
            .AdditionalSettings = TrafficAdditionalSettings::HasRotationLerp};
}

struct MovingCar {
    TrafficSettingsComponent Settings = Saloon();
    LocalTransform At;
    SpeedComponent Speed{.CurrentLimit = 60 / KmhPerMps};
    VelocityComponent Velocity;
    TrafficMovementComponent Movement;
    TrafficMovement::Mover MovedBy = TrafficMovement::Mover::Transform;
    bool IsToReverse = false;

    void Drive(float throttle, const Vec3& to, int steps) {
        for (int i = 0; i < steps; ++i) {
            TrafficMovement::Plan({Settings, At, throttle, to, 6.4f, MovedBy, IsToReverse},
                                  SimplePhysicsSimulationType::CarInput, Step, Speed, Velocity, Movement);
            At.Position += Movement.LinearVelocity * Step;
            At.Rotation = Movement.CurrentCalculatedRotation;
        }
    }
};

TEST(TrafficMovement, ReachesTopSpeedAsItShould) {
    MovingCar car;
    car.Drive(1, {0, 0, 1000}, 166);
    EXPECT_LT(car.Speed.Value, 60 / KmhPerMps);
    car.Drive(1, {0, 0, 1000}, 1);
    EXPECT_EQ(car.Speed.Value, 60 / KmhPerMps);
    car.Drive(1, {0, 0, 1000}, 333);
    EXPECT_NEAR(car.At.Position.z, 139.06f, 0.01f);
}

TEST(TrafficMovement, BrakesToAStopAndBacksUp) {
    MovingCar car;
    car.Drive(1, {0, 0, 1000}, 500);
    car.Drive(0, {0, 0, 1000}, 12);
    EXPECT_EQ(car.Speed.Value, 0);
    const float stopped = car.At.Position.z;
    car.Drive(-1, {0, 0, stopped - 100}, 50);
    EXPECT_LT(car.Speed.Value, -2);
    EXPECT_LT(car.At.Position.z, stopped - 1);
    EXPECT_GT(car.At.Forward().z, 0.99f);
}

TEST(TrafficMovement, BacksAlongASlope) {
    for (const float rise : {-0.2f, 0.2f}) {
        MovingCar car;
        car.Drive(-1, Vec3(1, 100 * rise, -100), 100);
        EXPECT_NEAR(car.At.Position.y, -car.At.Position.z * rise, 0.1f);
    }
}

// The ends of a lorry lie on the road where a hill begins, and its middle high above the next waypoint.
TEST(TrafficMovement, DoesNotDiveForAPointBelow) {
    MovingCar lorry{.At = {.Position = {0, 0.8f, 0}}, .MovedBy = TrafficMovement::Mover::Body};
    lorry.Drive(1, {0, 0, 0.2f}, 1);
    EXPECT_GT(lorry.Movement.TargetDirection.y, -0.4f);
}

TEST(TrafficMovement, KeepsItsHeadingWhenItGoesOnAfterBackingOff) {
    MovingCar car;
    car.Settings.BrakePower = 8;
    for (const float throttle : {0.0f, 1.0f}) {
        car.Drive(-1, car.At.Position - car.At.Forward() * 4.0f, 50);
        car.Drive(throttle, car.At.Position + Vec3(2, 0, 20), 100);
        EXPECT_GT(car.At.Forward().z, 0.95f);
    }
}

// As after a crash that has thrown it round.
TEST(TrafficMovement, KeepsItsHeadingWhenALongFrameCarriesItPastItsWaypoint) {
    MovingCar car;
    car.Drive(1, {0, 0, 1000}, 200);
    car.Drive(1, car.At.Position + Vec3(0.01f, 0, 0.6f), 5);
    EXPECT_GT(car.At.Forward().z, 0.99f);
}

TEST(TrafficMovement, TurnsNoTighterThanACarCan) {
    MovingCar car{.MovedBy = TrafficMovement::Mover::Body};
    for (int i = 0; i < 300; ++i) {
        const LocalTransform before = car.At;
        car.Drive(1, {0, 0, -100}, 1);
        const float turned = std::acos(std::min(Dot(before.Forward(), car.At.Forward()), 1.0f));
        ASSERT_LT(turned, Distance(before.Position, car.At.Position) / 4 + 1e-3f) << "in step " << i;
    }
    EXPECT_LT(car.At.Forward().z, -0.99f);
}

TEST(TrafficMovement, BrakesStraightBeforeItBacksUp) {
    MovingCar car{.MovedBy = TrafficMovement::Mover::Body};
    car.Settings.BrakePower = 8;
    car.Drive(1, {0, 0, 1000}, 100);
    const Vec3 behind = car.At.Position + Vec3(1, 0, -4);
    car.IsToReverse = true;
    for (const float throttle : {0.9f, 0.0f, -1.0f}) car.Drive(throttle, behind, 20);
    EXPECT_GT(car.At.Forward().z, 0.98f);
}

TEST(TrafficMovement, SteersFullyBeyondTheAngleAndToTheRightSide) {
    const TrafficSettingsComponent settings = Saloon();
    const auto steering = [&](float degrees) {
        const Vec3 to = AngleAxis(degrees, Up) * Forward;
        return TrafficMovement::SteerTowards(settings, Forward, to, 1) * RadiansToDegrees;
    };
    EXPECT_NEAR(steering(15), 15, 1e-3f);
    EXPECT_NEAR(steering(-15), -15, 1e-3f);
    EXPECT_NEAR(steering(30), 35, 1e-3f);
    EXPECT_NEAR(steering(-120), -35, 1e-3f);
}

TEST(TrafficMovement, TheQuickestSteeringDoesNotSwingUp) {
    MovingCar car;
    car.Settings.SteeringDamping = 5;
    car.Drive(1, {100, 0, 1000}, 500);
    EXPECT_NEAR(car.At.Position.x, car.At.Position.z / 10, 1);
}

TEST(TrafficMovement, WithoutASpeedToTurnAtABusKeepsItsTailInItsLane) {
    constexpr float Tail = 5.75f;
    MovingCar bus;
    bus.Settings.AdditionalSettings = TrafficAdditionalSettings::None;
    for (int i = 0; i < 150; ++i) {
        bus.Drive(1, {10, 0, 40}, 1);
        EXPECT_GT((bus.At.Position - bus.At.Forward() * Tail).x, -0.7f);
    }
    EXPECT_NEAR(bus.At.Forward().x, 0.24f, 0.05f);
}

// Zeroed settings make a car that stands, not one that is nowhere.
TEST(TrafficMovement, NothingTurnsIntoNotANumber) {
    MovingCar car;
    car.Settings = {};
    car.Speed = {};
    car.Drive(1, car.At.Position, 10);
    EXPECT_EQ(car.At, LocalTransform());
}

}  // namespace
}  // namespace city
