/*
 * Drives a car in a simulated world of a server and up to two clients and checks how it
 * accelerates, brakes, steers, collides and looks to others. The fixture leaves player 1 at the
 * wheel on the empty track; a test then sets the held keys with Press, lets time pass with
 * world.Run or world.Frame, and measures. Do chooses the peer whose stage, input and car a lambda
 * sees, so the driver, the server and an onlooker can be asked the same question. Teleports are
 * done on the server, velocities are set on ann's client, which moves the car.
 */
#include "engine/physics/Colliders.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Layers.h"
#include "tests/game/vehicles/Garage.h"

#include <gtest/gtest.h>

namespace game {
namespace {

struct Driving : testing::Test {
    TestWorld world;
    // Has to stand after world, since members are initialised in the order of their declaration.
    TestPeer& ann = world.Join(1);

    Driving() {
        world.Server.Do([] { PutAtDoor(1); });
        ann.Do([] { AskFor(0); });
        // She asks from the door, so the seat must be hers before the car leaves for the track.
        world.Run(1.3f);
        world.Server.Do([] { PutOnTrack(); });
        world.Run(0.5f);
    }
    // The list is the whole set of keys held from now on: the old ones are let go first, and the
    // new ones stay down until the next call.
    void Press(std::initializer_list<Key> keys) {
        ann.Do([&] {
            Input::Current().ReleaseAll();
            for (const Key key : keys) Input::Current().Press(key);
        });
    }
    float Speed() {
        return ann.Do([] { return Controls().currentSpeed; });
    }
};

TEST_F(Driving, ReachesItsSpeedAtAnyFrameRate) {
    std::vector<float> speeds;
    for (const float rate : {30.0f, 60.0f, 144.0f}) {
        world.Server.Do([] { PutOnTrack(); });
        // Each round has to start from rest, or the speed of the last one would count.
        ann.Do([] { Car().Owner().Get<RigidBody>()->SetVelocity(Zero); });
        world.Run(0.5f);
        Press({Key::W});
        // Five seconds at each rate: 150, 300 and 720 frames, stepped by hand because the length
        // of a frame is what varies here.
        for (int i = 0; i < std::lround(5 * rate); ++i) ann.Frame(1 / rate), world.Server.Frame(1 / rate);
        speeds.push_back(Speed());
        Press({});
    }
    // Without this, a car that barely crawls at all three rates would pass the comparison.
    EXPECT_GT(speeds[1], 50);
    EXPECT_NEAR(speeds[0] / speeds[1], 1, 0.02f);
    EXPECT_NEAR(speeds[2] / speeds[1], 1, 0.02f);
}

TEST_F(Driving, GetsToEightyInEightSecondsAndStops) {
    Press({Key::W});
    float seconds = 0;
    // The limit of 20 seconds makes a car that is too weak fail instead of running for ever.
    for (; seconds < 20 && Speed() < 80; seconds += 1 / 60.0f) world.Frame();
    EXPECT_NEAR(seconds, 8, 1);
    EXPECT_NEAR(world.Server.Do([] { return Controls().currentSpeed; }), 80, 8);
    Press({Key::S});
    float braking = 0;
    // Ends at 5 and not at 0, as S held on drives the car backwards.
    for (; braking < 10 && Speed() > 5; braking += 1 / 60.0f) world.Frame();
    EXPECT_LT(braking, 4);
}

TEST_F(Driving, BrakesAPoliceCarAsAnyOtherAndTapsForItsSiren) {
    ann.Do([] { Controls().isPoliceCar = true; });
    const auto wails = [&] { return world.Server.Do([] { return Controls().signs->isLightbarOn; }); };
    Press({Key::W});
    while (Speed() < 30) world.Frame();
    // Space is brake and siren switch in one: three seconds of it only brake, while the taps of
    // 0.1 seconds below switch.
    Press({Key::Space});
    world.Run(3);
    Press({});
    world.Run(0.5f);
    EXPECT_LT(Speed(), 1);
    EXPECT_FALSE(wails());
    for (const bool isOn : {true, false}) {
        Press({Key::Space});
        world.Run(0.1f);
        Press({});
        world.Run(0.5f);
        EXPECT_EQ(wails(), isOn);
    }
}

TEST_F(Driving, ShovesAnEmptyCarOutOfTheWay) {
    TestPeer& bob = world.Join(2, "Alpha", {.Delay = 0.05});
    const auto shove = [&](float between, float turn, float seconds) {  // metres between their middles; degrees
        Press({});
        world.Server.Do([&] {
            PutOnTrack();
            const Vec3 ahead = Car().Owner().Position() + Forward * between;
            Car(1).Owner().Get<NetworkTransform>()->Teleport(ahead, AngleAxis(turn, Up));
        });
        // She may still be rolling from the shove before.
        ann.Do([] { Car().Owner().Get<RigidBody>()->SetVelocity(Zero); });
        world.Run(1);
        // Seen by bob, so the shove must have reached an onlooker with a delayed connection.
        const auto place = [&] { return bob.Do([] { return Car(1).Owner().Position(); }); };
        const Vec3 parked = place();
        Press({Key::W});
        world.Run(seconds);
        Press({Key::Space});
        world.Run(2);
        return Distance(place(), parked);
    };
    EXPECT_GT(shove(4.6f, 0, 4), 1) << "the server moved it until now";
    // Bob sits down in car 1 and leaves it again, so that the next shove meets a car that has had
    // a driver of its own.
    world.Server.Do([] { PutAtDoor(2, 0, 1); });
    world.Run(0.2f);
    bob.Do([] { AskFor(0, 1); });
    world.Run(1.5f);
    world.Server.Do([] { Car(1).RequestExiting(Person(2)); });
    world.Run(1.5f);
    EXPECT_GT(shove(3.3f, 90, 4), 1) << "Bob has left it there";
    // With 15 metres of run-up the car is hit at speed; it has to give way without being flung
    // off.
    const float struck = shove(15, 90, 3);
    EXPECT_GT(struck, 1.5f);
    EXPECT_LT(struck, 10);
}

TEST(ParkedCars, StayOnASlope) {
    TestWorld world;
    world.Join(1);
    for (const float degrees : {7.0f, 20.0f}) {
        const auto place = [&] { return world.Server.Do([] { return Car().Owner().Position(); }); };
        world.Server.Do([&] {
            PutOnTrack();
            const Quat slope = AngleAxis(degrees, Right);
            SceneObject& ramp = Stage::Current().Create("Ramp", &Car().Place()->Owner());
            ramp.SetLayer(Layers::IndexOf("Ground"));
            ramp.SetPositionAndRotation(Car().Owner().Position() + Up * 8.0f, slope);
            ramp.Add<BoxCollider>().SetSize({10, 1, 30});
            // The ramp is 1 thick, so 0.6 along its normal puts the car's origin 0.1 above the
            // surface.
            Car().Owner().Get<NetworkTransform>()->Teleport(ramp.Position() + slope * Up * 0.6f, slope);
        });
        world.Run(2);
        const Vec3 parked = place();
        EXPECT_GT(parked.y, 5);
        world.Run(10);
        EXPECT_LT(Distance(place(), parked), 0.02f) << degrees;
    }
}

TEST_F(Driving, IsSeenAtItsSpeedWithinAThirdOfASecond) {
    TestPeer& bob = world.Join(2, "Alpha", {.Delay = 0.05});
    std::vector<float> speeds;
    Press({Key::W});
    for (int frame = 0; frame < 300; ++frame) {
        world.Frame();
        speeds.push_back(Speed());
        const float shown = bob.Do([] { return Controls().currentSpeed; });
        // 18 frames are 0.3 seconds: at frame 100 bob must show at least what ann had at frame 82,
        // less 0.5. A lower bound is enough while the car gains speed. Up to frame 18 the
        // yardstick is frame 0.
        EXPECT_GE(shown, speeds[std::max(0, frame - 18)] - 0.5f) << frame;
    }
}

TEST_F(Driving, LetsOneLookRoundUntilOneDrivesOn) {
    // Near 1 when the camera looks the way the car points, near -1 when it looks back.
    const auto looksAhead = [&] {
        return ann.Do([] { return Dot(Ref(Stage::Current().FindWithTag("MainCamera"))->Forward(), Car().Owner().Forward()); });
    };
    ann.Do([] { EXPECT_EQ(SceneCamera::Main(Stage::Current())->opensFor, &Car().Owner()); });
    ann.Do([] { Input::Current().MoveMouse({1800, 0}); });
    world.Run(4);
    EXPECT_LT(looksAhead(), -0.9f);
    Press({Key::W});
    world.Run(4);
    EXPECT_GT(looksAhead(), 0.9f);
    Press({Key::S});
    while (Speed() > -15) world.Frame();
    world.Run(1);
    EXPECT_GT(looksAhead(), 0.9f) << "backwards, too";
}

TEST_F(Driving, TakesAStreetCornerAtForty) {
    Press({Key::W});
    while (Speed() < 40) world.Frame();
    const Vec3 start = ann.Do([] { return Car().Owner().Position(); });
    Press({Key::D});
    float least = 1;
    // The corner is done once the car points 79 degrees away from its start, the sine of which is
    // 0.98. The 600 frames bound a car that cannot turn.
    for (int frame = 0; frame < 600 && ann.Do([] { return Car().Owner().Forward().x; }) < 0.98f; ++frame) {
        // Throttle below 38 only, which holds the car close to forty through the bend.
        Press(Speed() < 38 ? std::initializer_list<Key>{Key::D, Key::W} : std::initializer_list<Key>{Key::D});
        world.Frame();
        least = std::min(least, ann.Do([] { return Car().Owner().Up().y; }));
    }
    const Vec3 way = ann.Do([] { return Car().Owner().Position(); }) - start;
    // How far it still went in its old direction, that is, how wide it took the corner.
    EXPECT_LT(way.z, 16);
    EXPECT_GT(least, 0.97f);
}

TEST_F(Driving, ScrapesAlongWhatItsNoseStandsAgainst) {
    const struct {
        const char* What;
        Vec3 Corner;    // seen from the car; the wall's right one, and its nearest
        float Degrees;  // between the wall and the car's way
    } cases[] = {{"wall", {-0.9f, 1, 2.4f}, 30}, {"quay", {-0.9f, 1, 2.4f}, 60}, {"corner of a house", {-0.3f, 1, 2.4f}, 0}};
    for (const auto& [what, corner, degrees] : cases) {
        SCOPED_TRACE(what);
        Press({});
        ann.Do([] { Car().Owner().Get<RigidBody>()->SetVelocity(Zero); });
        world.Server.Do([] { PutOnTrack(); });
        world.Run(0.5f);
        // Only ann's stage gets the wall: her client moves the car, so that is where it must be
        // stopped.
        Ref<SceneObject> wall = ann.Do([&] {
            SceneObject& made = Stage::Current().Create("Wall", &Car().Place()->Owner());
            const Quat turned = AngleAxis(degrees, Up);
            // Places the box's middle so that its near right corner falls on the given one. At 0
            // degrees, a corner at x -0.3 and z 2.4 gives a wall from x -10.3 to -0.3 and from z
            // 2.4 to 22.4, seen from the car.
            made.SetPositionAndRotation(Car().Owner().ToWorld(corner) + turned * Vec3(-5, 0, 10), turned);
            made.Add<BoxCollider>().SetSize({10, 3, 20});
            return Ref(made);
        });
        Press({Key::W});
        world.Run(1);
        EXPECT_LT(Speed(), 8);
        Press({Key::W, Key::D});
        world.Run(2.5f);
        EXPECT_GT(Speed(), 8);
        // Gone at once, before the next round puts the car back on the same spot.
        ann.Do([&] { DestroyNow(wall.Get()); });
    }
}

// Whoever drives badly still drives.
TEST_F(Driving, IsHardToTurnOver) {
    float leastUp = 1;
    for (int turn = 0; turn < 16; ++turn) {
        // Of four turns, three swerve at full throttle, right, left and right, and the fourth
        // holds S; each lasts 1.5 seconds.
        Press(turn % 4 == 3 ? std::initializer_list<Key>{Key::S}
                            : std::initializer_list<Key>{Key::W, turn % 2 ? Key::A : Key::D});
        for (int i = 0; i < 90; ++i) {
            world.Frame();
            leastUp = std::min(leastUp, ann.Do([] { return Car().Owner().Up().y; }));
        }
    }
    // 0.9 allows a lean of about 26 degrees.
    EXPECT_GT(leastUp, 0.9f);
}

TEST_F(Driving, GoesOnAfterFallingOnItsSide) {
    for (const float degrees : {90.0f, -90.0f}) {
        world.Server.Do([&] {
            const Vec3 place = Car().Place()->Origin() + Vec3(0, 1.2f, Track);
            Car().Owner().Get<NetworkTransform>()->Teleport(place, AngleAxis(degrees, Forward));
        });
        const auto up = [&] { return ann.Do([] { return Car().Owner().Up().y; }); };
        world.Run(1);
        // After one second it still lies on its side; it has to come upright in the next four
        // without a key being pressed.
        EXPECT_NEAR(up(), 0, 0.1f);
        world.Run(4);
        EXPECT_GT(up(), 0.95f);
        Press({Key::W});
        world.Run(2);
        EXPECT_GT(Speed(), 10);
        Press({});
        EXPECT_EQ(world.Server.Do([] { return *Car().Owner().Get<VehicleHealth>()->currentHealth; }), 100)
            << "it isn't on its roof";
    }
}

}  // namespace
}  // namespace game
