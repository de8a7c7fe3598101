/*
 * Drives complete cars through the physics of a stage and checks where they end up. TestTrack
 * copies a hull from the content, puts it on a plane and steps time, while the tests act through
 * the car's input, its body or its switches. Results are compared with tolerances because they
 * come out of a simulation. Most tests first let the car run for a moment, so that it rests on its
 * wheels before anything is measured.
 */
#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/CarModel.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// A hull of the city on an endless road.
struct TestTrack {
    explicit TestTrack(std::string_view model = "Saloon")
        : Car(Objects.Copy(MakeHull(*Assets::LoadTemplate("City/Hulls/Driving"),
                                    *Assets::LoadTemplate(fmt::format("City/Cars/{}", model))))) {
        SceneObject& ground = Objects.Create("Ground");
        ground.SetLayer(Layers::IndexOf("Ground"));
        ground.Add<PlaneCollider>();
    }
    void Run(float seconds) {
        // Fixed steps of 0.02 keep the runs alike; a single long frame would be another
        // simulation.
        for (float time = 0; time < seconds; time += 0.02f) Objects.Frame(0.02f);
    }
    // Speed carries no sign, so the direction supplies it: reversing gives a negative number.
    float ForwardSpeed() const { return Controller.Speed() * static_cast<float>(Controller.Direction()); }

    // The stage stands first because the members below are built from it or from the car that
    // lives on it.
    Stage Objects;
    SceneObject& Car;
    ArcadeVehicleController& Controller = *Car.Get<ArcadeVehicleController>();
    IVehicleInput& Input = *Car.Get<IVehicleInput>();
};

TEST(ArcadeCars, StandOnTheirWheelsLevelOffAtTheirGreatestSpeedsAndStop) {
    for (const char* model : {"Saloon", "Hatchback", "Estate", "Pickup", "Taxi", "Van", "Lorry", "Bus"}) {
        SCOPED_TRACE(model);
        TestTrack track(model);
        track.Run(2);
        EXPECT_NEAR(track.Car.Position().y, 0, 0.02f);
        EXPECT_EQ(track.Controller.GroundedWheels(), std::ssize(track.Controller.allWheels));
        track.Input.Throttle = 1;
        track.Run(10);
        EXPECT_NEAR(track.ForwardSpeed(), 22.2f, 0.05f);
        track.Input.Throttle = -1;
        // The car must first lose its forward speed and then gain the reverse one, all within this
        // run.
        track.Run(10);
        EXPECT_NEAR(track.ForwardSpeed(), -12.5f, 0.05f);
        track.Input.Throttle = 0;
        track.Input.Handbrake = true;
        track.Run(3);
        EXPECT_NEAR(track.ForwardSpeed(), 0, 0.01f);
        EXPECT_GT(track.Car.Up().y, 0.999f);
    }
}

TEST(ArcadeCars, SlideToAHaltOnceTheyAreBurnt) {
    // Pushed forwards or sideways, a burnt car must slide equally far, so rolling wheels may not
    // help it.
    for (const float turn : {0.0f, 90.0f}) {
        TestTrack track;
        track.Run(1);
        track.Controller.SetBurnt(true);
        track.Input.Throttle = 1;  // as its driver left it
        track.Car.Get<RigidBody>()->SetVelocity(AngleAxis(turn, Up) * Forward * 5.0f);
        track.Run(2);
        // Stopping from 5 within 2.5 means slowing down by 5² / (2 * 2.5) = 5 per second, so the
        // slide takes about one second of the two.
        EXPECT_NEAR(Length(track.Car.Position()), 2.5f, 0.5f) << turn;
        EXPECT_LT(Length(track.Controller.Velocity()), 0.01f);
    }
}

TEST(ArcadeCars, SlideSidewaysBeforeTheyFallOver) {
    TestTrack track;
    track.Run(1);
    track.Car.Get<RigidBody>()->SetVelocity(Right * 12.0f);
    float lowest = 1;
    // The lean is looked at after every step, since a car that tipped and fell back would pass a
    // check at the end. An upward part of 0.95 is a lean of about 18 degrees.
    for (int step = 0; step < 100; ++step) {
        track.Run(0.02f);
        lowest = std::min(lowest, track.Car.Up().y);
    }
    EXPECT_GT(lowest, 0.95f);
    // Coming from 12 to rest in 7.5 means slowing down by 12² / 15 = 9.6 per second.
    EXPECT_NEAR(track.Car.Position().x, 7.5f, 1);
}

TEST(ArcadeCars, ComeDownFromAWallThatTheyHaveRunUp) {
    for (const float degrees : {30.0f, 40.0f, 50.0f}) {
        TestTrack track;
        const float toNose = track.Car.Get<BoxCollider>()->Size().z / 2;
        SceneObject& house = track.Objects.Create("House");
        // The house is 10 deep, so its front wall stands at the half length times the cosine, just
        // where the raised nose ends.
        house.SetPosition({0, 5, toNose * std::cos(degrees * DegreesToRadians) + 5});
        house.Add<BoxCollider>().SetSize({20, 10, 10});
        // Lifting the car by the half length times the sine puts its tail on the ground while the
        // nose leans on the wall.
        track.Car.SetPositionAndRotation(Up * (toNose * std::sin(degrees * DegreesToRadians)), FromEuler({-degrees, 0, 0}));
        track.Run(4);
        EXPECT_GT(track.Car.Up().y, 0.99f) << degrees;
    }
}

TEST(ArcadeCars, TurnTheWayTheyAreSteeredAndShowIt) {
    TestTrack track;
    track.Input.Throttle = 0.3f;
    track.Input.Steering = 0.5f;
    track.Run(2);
    // More than 0.2 to the right is a turn of over 11 degrees.
    EXPECT_GT(track.Car.Forward().x, 0.2f);
    MeshRenderer& renderer = *track.Car.Get<MeshRenderer>();
    // Half steering shows as wheels turned by 22.5 degrees, which the renderer receives in
    // radians.
    EXPECT_FLOAT_EQ(renderer.values[StandardValue::Steering].AsNumber(), 22.5f * DegreesToRadians);
    EXPECT_GT(renderer.values[StandardValue::WheelTurn].AsNumber(), 0);
}

TEST(ArcadeCars, RestWhileSwitchedOffAndKeepTheirAdapter) {
    TestTrack track;
    auto& scripts = *track.Car.Get<ScriptSwitcher>();
    auto& physics = *track.Car.Get<PhysicsSwitcher>();
    const auto listed = scripts.scripts;
    scripts.Reset();
    EXPECT_EQ(scripts.scripts, listed) << "the content keeps what Reset finds";

    SceneObject& trailer = track.Objects.Create("Trailer", &track.Car);
    trailer.SetLocalPosition({0, 1, -5});
    trailer.Add<RigidBody>();
    // Reset comes after the trailer has its body, because it can gather only what exists by then.
    physics.Reset();
    track.Input.Throttle = 1;
    track.Run(1);
    scripts.Disable();
    physics.Disable();
    const Vec3 parked = track.Car.Position();
    // The throttle is still fully open, so a controller left running would drive the car away in
    // this second.
    track.Run(1);
    EXPECT_LT(Distance(track.Car.Position(), parked), 0.2f);
    EXPECT_LT(Distance(trailer.LocalPosition(), Vec3(0, 1, -5)), 0.2f);
    // The adapter has to stay on while the controller and the collider are off.
    EXPECT_TRUE(track.Car.Get<CarEntityAdapter>()->Enabled());
    EXPECT_FALSE(track.Controller.Enabled() || track.Car.Get<BoxCollider>()->Enabled());
}

}  // namespace
}  // namespace city
