/*
 * Builds a car from one box body and four wheel colliders and checks how it steers, brakes, sleeps
 * and wakes on ground, slopes and a moving platform. Car fills the list of wheels that Brake and
 * Drive go through, so it has to be called before them. Each change of torque is followed by Run
 * or Steps, which give it time to act.
 */
#include "engine/physics/Queries.h"
#include "engine/physics/WheelCollider.h"
#include "engine/scene/Layers.h"
#include "tests/engine/physics/TestYard.h"

namespace engine {
namespace {

struct Wheels : TestYard {
    std::vector<WheelCollider*> wheels;  // the front ones first

    RigidBody& Car(const Quat& rotation = Identity) {
        RigidBody& car = Crate(Up * 0.8f, {1.8f, 0.8f, 4.2f});
        car.SetMass(1500);
        // Drops the pointers to an earlier car's wheels, which may be destroyed by now.
        wheels.clear();
        for (const float z : {1.3f, -1.3f}) {
            for (const float x : {-0.8f, 0.8f}) {
                wheels.push_back(&Put<WheelCollider>({x, 0.35f, z}));
                // The wheels become children before the car is turned, so the turn below takes
                // them along.
                wheels.back()->Owner().SetParent(&car.Owner());
            }
        }
        // Turns the position about the origin as well, so the car stands on a slope through the
        // origin just as it would on level ground.
        car.Owner().SetPositionAndRotation(rotation * car.Owner().Position(), rotation);
        return car;
    }
    void Brake(float torque) {
        for (WheelCollider* wheel : wheels) wheel->SetBrakeTorque(torque);
    }
    void Drive(float torque) {
        for (const int rear : {2, 3}) wheels[rear]->SetMotorTorque(torque);
    }
};

TEST_F(Wheels, CarryACarRoundACircle) {
    Ground();
    RigidBody& car = Car();
    Run(3);
    EXPECT_TRUE(car.IsSleeping());
    EXPECT_THAT(wheels[0]->WorldPose().Position, IsNear(Vec3(-0.8f, 0.35f, 1.3f), 0.005f));

    // The axles of all wheels point to the middle of the circle.
    const float radius = 8;
    // The left wheel is 8.8 from the middle of the circle and the right one 7.2. Over the 2.6
    // between the axles this gives 16.5 and 19.9 degrees.
    wheels[0]->SetSteerAngle(std::atan(2.6f / (radius + 0.8f)) * RadiansToDegrees);
    wheels[1]->SetSteerAngle(std::atan(2.6f / (radius - 0.8f)) * RadiansToDegrees);
    // The rear wheels don't steer, so the middle lies on the line of their axle at z = -1.3.
    const Vec3 center(radius, car.Position().y, -1.3f);
    float turned = 0;
    // A round of about 50 at a speed of 5 takes some 10 seconds. The limit of 1000 steps is 20.
    for (int step = 0; step < 1000 && turned < 2 * Pi; ++step) {
        Drive(Length(car.Velocity()) < 5 ? 500 : 0);
        Steps(1);
        turned += car.AngularVelocity().y * StepSeconds;
        ASSERT_NEAR(Distance(car.Position(), center), radius, 0.4f) << step;
    }
    EXPECT_GE(turned, 2 * Pi);
    EXPECT_THAT(car.Position(), IsNear(Up * 0.8f, 0.6f));
    // 5 / 0.35 radians a second are about 136 turns a minute. This wheel runs on the outside, 8.8
    // / 8 as fast, which makes about 150.
    EXPECT_NEAR(wheels[2]->Rpm(), 5 / 0.35f * 60 / (2 * Pi), 20);
    EXPECT_THAT(Conjugate(car.Rotation()) * wheels[0]->WorldPose().Rotation * Right,
                IsNear(AngleAxis(wheels[0]->SteerAngle(), Up) * Right, 1e-3f));
}

TEST_F(Wheels, HoldACarOnASlopeWhileTheBrakeIsOn) {
    const Quat slope = AngleAxis(-10, Right);
    Put<PlaneCollider>(Zero).Owner().SetRotation(slope);
    for (const float heading : {0.0f, 90.0f, 215.0f}) {
        for (const float torque : {1000.0f, Endless}) {
            RigidBody& car = Car(slope * AngleAxis(heading, Up));
            Brake(torque);
            Run(2);
            const Vec3 parked = car.Position();
            for (int second = 0; second < 10; ++second) {
                // Keeps sleep from hiding a slow creep.
                car.WakeUp();
                Run(1);
            }
            EXPECT_THAT(car.Position(), IsNear(parked, 0.01f)) << heading << " degrees, " << torque << " N m";
            Brake(0);
            Run(2);
            // Only this car points straight along the slope and can roll freely down it, reaching
            // 2 * 9.81 * sin 10 degrees = 3.4.
            if (heading == 0) {
                EXPECT_NEAR(Length(car.Velocity()), 2 * 9.81f * std::sin(10 * DegreesToRadians), 0.1f);
            }
            DestroyNow(&car.Owner());
        }
    }
}

TEST_F(Wheels, LetAPlatformCarryASleepingCar) {
    RigidBody& ferry = Crate(-Up, {10, 2, 10});
    ferry.SetKinematic(true);
    RigidBody& car = Car();
    Brake(Endless);
    Run(3);
    ASSERT_TRUE(car.IsSleeping());
    for (int step = 0; step < 100; ++step) {
        // A hundred of these add up to (1, -1, 2), which takes the car from a height of 0.8 to
        // -0.2.
        ferry.MovePosition(ferry.Position() + Vec3(0.01f, -0.01f, 0.02f));
        Steps(1);
    }
    Run(3);
    EXPECT_THAT(car.Position(), IsNear(Vec3(1, -0.2f, 2), 0.1f));
    EXPECT_TRUE(car.IsSleeping());
}

// Such as a post that the car has just knocked over.
TEST_F(Wheels, DoNotClimbWhatLetsTheCarPass) {
    Ground();
    RigidBody& car = Car();
    Run(1);
    // Lies in the path of the left wheels. If they rested on it, the car would tilt by more than
    // the 2.6 degrees allowed below.
    Block({-0.8f, 0.15f, 8}, {0.3f, 0.3f, 3}).LetPass(Layers::MaskOf("Default"));
    car.SetVelocity(Forward * 16.0f);
    for (int step = 0; step < 50; ++step) {
        Steps(1);
        EXPECT_GT(car.Owner().Up().y, 0.999f);
    }
    EXPECT_GT(car.Position().z, 12);
}

TEST_F(Wheels, TakeInfiniteTorquesAndNoticeTheGroundGo) {
    Collider& ground = Ground();
    RigidBody& car = Car();
    Drive(Endless);
    Run(2);
    EXPECT_GT(car.Velocity().z, 8);
    // The motor torque is still endless, so the brake has to win against it.
    Brake(Endless);
    Run(4);
    EXPECT_TRUE(car.IsSleeping());
    EXPECT_GT(car.Owner().Up().y, 0.999f);

    // The pointer in the list is dead from here on, so Brake and Drive can't be used any more.
    DestroyNow(&wheels[3]->Owner());
    Run(4);
    // The car may be asleep here, and must wake to fall.
    ground.SetEnabled(false);
    Run(1);
    EXPECT_LT(car.Position().y, -3);
    EXPECT_FALSE(wheels[0]->IsGrounded());
}

}  // namespace
}  // namespace engine
