/*
 * Flies, fires, lands and wrecks an aeroplane in a simulated world of one server and a few peers,
 * and checks what the server, the pilot and an onlooker each see of it. Tests act through a peer's
 * Do, by key and mouse input, by a command or by a change made on the server. Time passes in calls
 * of Run and Frame, so a change made on one peer needs such a call before another is asked about
 * it. The Flying fixture seats player 1 in the aeroplane before each of its tests, with player 2
 * looking on.
 */
#include "engine/render/SceneCamera.h"
#include "engine/ui/OnScreen.h"
#include "game/combat/Projectile.h"
#include "game/rig/ThirdPersonController.h"
#include "game/vehicles/AeroplaneController.h"
#include "game/vehicles/AeroplaneWeapons.h"
#include "tests/game/vehicles/Garage.h"

#include <gtest/gtest.h>

namespace game {
namespace {

constexpr size_t Plane = 3;  // among the vehicles of an instance

// Both helpers look the vehicle up anew at each call and dereference the component unchecked, so
// they belong inside a peer's Do, where Car finds that peer's own copy.
const AeroplaneController& Aeroplane() { return *Car(Plane).Owner().Get<AeroplaneController>(); }
AeroplaneWeapons& Weapons() { return *Car(Plane).Owner().Get<AeroplaneWeapons>(); }

// Starts with ann in seat 0 of the parked aeroplane. She is put at its door first, as she couldn't
// ask for a seat from wherever she joined, and 1.3 seconds cover the getting in.
struct Flying : testing::Test {
    TestWorld world;
    // The references are bound by joining the world, which works because world is declared above
    // them and so is constructed first.
    TestPeer &ann = world.Join(1), &bob = world.Join(2);

    Flying() {
        world.Server.Do([] { PutAtDoor(1, 0, Plane); });
        ann.Do([] { AskFor(0, Plane); });
        world.Run(1.3f);
    }
    // W is still held when this returns, so the power stays on in the rest of a test until
    // ReleaseAll is called.
    void TakeOff() {
        ann.Do([] { Input::Current().Press(Key::W); });
        world.Run(8);
    }
    // Hands the peer's own aeroplane to the question within Do. The plain auto return copies the
    // answer, so nothing refers into that peer afterwards.
    template <typename Question>
    auto Ask(TestPeer& peer, const Question& question) {
        return peer.Do([&] { return question(Aeroplane()); });
    }
    // RollAngle is in radians, and the tests compare degrees: 0.5 becomes about 28.6.
    static float Bank(const AeroplaneController& plane) { return plane.RollAngle * RadiansToDegrees; }
    static float Height(const AeroplaneController& plane) { return plane.Altitude; }
    // Counts what the current peer has in player 1's place. The tests run it on the server, whose
    // count shows whether a shot was accepted.
    static int RocketsInTheAir() { return static_cast<int>(PlayerNumber(1).Place()->FindAll<NetworkRocket>().size()); }
};

TEST(AeroplaneDoor, OpensFromAnySide) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    // Points in the aeroplane's own axes, with z towards the nose: one at each side, then the tail
    // at -5.8 and the nose at 4.5.
    for (const Vec3& place : {Vec3(-4, 0, -1.5f), Vec3(4, 0, 1.5f), Vec3(0, 0, -5.8f), Vec3(0, 0, 4.5f)}) {
        world.Server.Do([&] {
            const SceneObject& plane = Car(Plane).Owner();
            PlayerNumber(1).Owner().Get<NetworkTransform>()->Teleport(plane.ToWorld(place), Identity);
        });
        world.Run(0.3f);
        // The same key gets him in and then out again, so each place ends with an empty seat,
        // ready for the next teleport.
        for (const bool isIn : {true, false}) {
            ann.Do([] { Input::Current().Press(Key::E); });
            world.Run(1.3f);
            ann.Do([] { Input::Current().ReleaseAll(); });
            EXPECT_EQ(ann.Do([] { return Car(Plane).Driver() != nullptr; }), isIn) << place.x << " " << place.z;
        }
    }
}

// At the nose, a wing and the tail of the aeroplane, and at the side and the bumper of a car.
TEST(ParkedVehicles, StopWhoeverWalksIntoThem) {
    // From and To are in the vehicle's own axes, so a way stays right however the vehicle is
    // parked. He starts at From, facing To.
    struct Way {
        size_t Vehicle;
        Vec3 From, To;
    };
    TestWorld world;
    TestPeer& ann = world.Join(1);
    for (const Way& way : {Way{Plane, {0, 0, 6}, {0, 0, 0}}, Way{Plane, {3, 0, 3}, {3, 0, 0}},
                           Way{Plane, {0, 0, -7}, {0, 0, -3}}, Way{0, {3, 0, 0}, {0, 0, 0}}, Way{0, {0, 0, -5}, {0, 0, 0}}}) {
        world.Server.Do([&] {
            const SceneObject& vehicle = Car(way.Vehicle).Owner();
            const Vec3 from = vehicle.ToWorld(way.From);
            PlayerNumber(1).Owner().Get<NetworkTransform>()->Teleport(from, LookRotation(Flat(vehicle.ToWorld(way.To) - from)));
        });
        world.Run(0.5f);
        ann.Do([] {
            Ref(PlayerNumber(1).Owner().Get<ThirdPersonController>())->LookAhead();
            Input::Current().Press(Key::W);
        });
        world.Run(4);
        ann.Do([] { Input::Current().ReleaseAll(); });
        const float left = ann.Do([&] {
            const SceneObject& vehicle = Car(way.Vehicle).Owner();
            // How far he still is from To, measured along the way, so that sliding sideways along
            // a hull doesn't count. From {0, 0, 6} to the origin it begins at 6 and must end
            // between 0.9 and 5.5: stopped by the vehicle, but not stuck at the start.
            return Dot(vehicle.ToLocal(PlayerNumber(1).Owner().Position()) - way.To, Normalized(way.From - way.To));
        });
        EXPECT_GT(left, 0.9f) << way.Vehicle << " from " << way.From.x << " " << way.From.z;
        EXPECT_LT(left, Distance(way.From, way.To) - 0.5f) << "he has walked";
    }
}

// From the promenade, with a single key.
TEST_F(Flying, TakesOffByItselfAndStaysLevel) {
    TakeOff();
    EXPECT_FALSE(ann.Do([] { return SceneCamera::Main(Stage::Current())->opensFor; })) << "its wings would thin out";
    EXPECT_GT(Ask(ann, Height), 6);
    // The onlooker's copy may differ a little while the aeroplane climbs, hence the tolerance of
    // 1.5 m.
    EXPECT_NEAR(Ask(bob, Height), Ask(ann, Height), 1.5f);
    // W is still down and nothing steers, so ten more seconds show that it keeps climbing and
    // stays level without help.
    world.Run(10);
    EXPECT_GT(Ask(ann, Height), 10);
    EXPECT_LT(std::abs(Ask(ann, Bank)), 5);
    EXPECT_EQ(*ann.Do([] { return Car(Plane).Owner().Get<VehicleHealth>()->currentHealth; }), VehicleHealth::maxHealth);
}

// Both hold it in a bank that isn't too steep, and it levels when they are let go.
TEST_F(Flying, TurnsByMouseAndByStick) {
    TakeOff();
    world.Server.Do([] {
        // Open air, far from where it took off, so that no obstacle disturbs the turns. The server
        // moves it, and the second that follows lets the pilot's peer take over the new place.
        const Vec3 free = Car(Plane).Place()->Origin() + Vec3(0, 80, 600);
        Car(Plane).Owner().Get<NetworkTransform>()->Teleport(free, Car(Plane).Owner().Rotation());
    });
    world.Run(1);
    // Repeats the input on each of 180 frames, three seconds at 60 a second, because a mouse
    // movement counts for one frame. The bank is read before the stick is centred; four seconds
    // later less than 8 degrees may be left.
    const auto hold = [&](const auto& turn) {
        for (int frame = 0; frame < 180; ++frame) ann.Do(turn), world.Frame();
        const float bank = Ask(ann, Bank);
        ann.Do([] { Input::Current().Tilt(PadStick::Right, {0, 0}); });
        world.Run(4);
        EXPECT_LT(std::abs(Ask(ann, Bank)), 8);
        return bank;
    };
    // The two inputs point opposite ways, so the banks must have opposite signs, and each must lie
    // between 25 and 65 degrees.
    const float byMouse = hold([] { Input::Current().MoveMouse({8, 0}); });
    const float byStick = hold([] { Input::Current().Tilt(PadStick::Right, {-1, 0}); });
    EXPECT_GT(byMouse, 25);
    EXPECT_LT(byMouse, 65);
    EXPECT_LT(byStick, -25);
    EXPECT_GT(byStick, -65);
}

TEST_F(Flying, ShowsItsSightInTheMiddleAlsoInADiveAndAClimb) {
    TakeOff();
    // Each round lifts the aeroplane to 200 m again, so that the dive has height to spend. The
    // stick isn't centred in between: the second round pulls it straight from one end to the
    // other.
    for (const float way : {-1.0f, 1.0f}) {
        world.Server.Do([] {
            const Vec3 high = Car(Plane).Place()->Origin() + Vec3(0, 200, 600);
            Car(Plane).Owner().Get<NetworkTransform>()->Teleport(high, Car(Plane).Owner().Rotation());
        });
        ann.Do([&] { Input::Current().Tilt(PadStick::Right, {0, way}); });
        world.Run(2.5f);
        // 0.4 radians are about 23 degrees, enough to make sure that it really dives or climbs
        // while the sight is measured.
        EXPECT_GT(std::abs(Ask(ann, [](const AeroplaneController& plane) { return plane.PitchAngle; })), 0.4f);
        const Vec3 seen =
            ann.Do([] { return SceneCamera::Main(Stage::Current())->View().ToViewport(Weapons().sight->Position()); });
        // A point behind the camera could also be projected to the middle, so the depth is checked
        // before x and y, whose middle is 0.5.
        EXPECT_GT(seen.z, 0);
        EXPECT_NEAR(seen.x, 0.5f, 0.1f);
        EXPECT_NEAR(seen.y, 0.5f, 0.15f);
    }
}

TEST_F(Flying, FiresTwoRocketsAndThenNoneForThreeSeconds) {
    ann.Do([] {
        // Selected before the trigger is pressed, since the same button fires the guns otherwise.
        Weapons().rocketsSelected = true;
        Input::Current().Press(MouseButton::Left);
    });
    // Asked of bob, so the count must have travelled from the server to an onlooker. Measured from
    // the press, it is 0 after one and after three seconds, and 2 again after four.
    const auto available = [] { return *Weapons().availableRockets; };
    world.Run(1);
    EXPECT_EQ(bob.Do(available), 0);
    EXPECT_EQ(world.Server.Do(RocketsInTheAir), 2);
    ann.Do([] { Input::Current().ReleaseAll(); });
    world.Run(2);
    EXPECT_EQ(bob.Do(available), 0);
    world.Run(1);
    EXPECT_EQ(bob.Do(available), 2);
}

// From high above the meadows, 800 m before what its nose points at.
TEST_F(Flying, ItsRocketsExplodeForAllToSeeWhereItAims) {
    TakeOff();
    world.Server.Do([] {
        const Vec3 high = Car(Plane).Place()->Origin() + Vec3(0, 160, 700);
        // A positive pitch points the nose down, and the yaw of 180 turns it towards negative z.
        // From 160 m up, a slope of 12 degrees meets ground at height 0 after 160 / tan 12°, about
        // 753 m, so near z = -53.
        Car(Plane).Owner().Get<NetworkTransform>()->Teleport(high, FromEuler({12, 180, 0}));
    });
    world.Run(0.2f);
    ann.Do([] {
        Weapons().rocketsSelected = true;
        Input::Current().Press(MouseButton::Left);
    });
    world.Run(0.1f);
    ann.Do([] { Input::Current().Release(MouseButton::Left); });
    world.Run(Projectile::SecondsOfLife);
    // Each peer searches its own stage, so the explosion must have been made on both and not just
    // where the trigger was pulled.
    for (TestPeer* peer : {&ann, &bob}) {
        EXPECT_TRUE(peer->Do([] { return Stage::Current().Find("Blast") != nullptr; }))
            << (peer == &ann ? "the pilot" : "somebody else");
    }
}

// At 47 frames a second some of them begin just before the next two rockets are there.
TEST_F(Flying, FiresRocketsForAsLongAsTheTriggerIsHeld) {
    const auto left = [] { return Weapons().RocketsLeft(); };
    int fired = 0;
    ann.Do([] {
        Weapons().rocketsSelected = true;
        Input::Current().Press(MouseButton::Left);
    });
    // Thirty seconds in steps of 1/47 second. The peers are stepped one by one, the server first,
    // because the step is passed to each of them. A frame adds one to the sum if RocketsLeft
    // differs after it on the pilot's peer, by whatever amount.
    for (int frame = 0; frame < 47 * 30; ++frame) {
        const int before = ann.Do(left);
        for (TestPeer* peer : {&world.Server, &ann, &bob}) peer->Frame(1 / 47.0f);
        fired += ann.Do(left) != before;
    }
    EXPECT_GT(fired, 15);
}

// The guns overheat between 3.2 and 4 seconds of steady fire. Letting go doesn't end the rest at
// once: it still lasts after 4 more seconds and is over after 5.5. Bob is asked, as the state must
// reach those who don't fire.
TEST_F(Flying, RestsItsGunsAfterThirtyOneShots) {
    ann.Do([] { Input::Current().Press(MouseButton::Left); });
    const auto rests = [] { return *Weapons().isOverheating; };
    world.Run(3.2f);
    EXPECT_FALSE(bob.Do(rests));
    world.Run(0.8f);
    for (TestPeer* peer : {&world.Server, &ann, &bob}) EXPECT_TRUE(peer->Do(rests));
    ann.Do([] { Input::Current().ReleaseAll(); });
    world.Run(4);
    EXPECT_TRUE(bob.Do(rests));
    world.Run(1.5f);
    EXPECT_FALSE(bob.Do(rests));
}

// The aeroplane stays on the ground, and the car is put 60 m along its forward axis, so no aiming
// is needed. Two seconds of fire stay below the 3.2 after which the guns haven't yet overheated.
TEST_F(Flying, DestroysACarBeforeItsNose) {
    world.Server.Do([] {
        const SceneObject& plane = Car(Plane).Owner();
        Car().Owner().Get<NetworkTransform>()->Teleport(plane.Position() + plane.Forward() * 60.0f, Identity);
    });
    world.Run(0.5f);
    ann.Do([] { Input::Current().Press(MouseButton::Left); });
    world.Run(2);
    EXPECT_TRUE(bob.Do([] { return PlayerNumber(1).Place()->Find("Wreck") != nullptr; }));
}

// The ground is what kills him, and not the wing that he jumps from.
TEST_F(Flying, FallsToTheGroundWhenItsPilotGetsOut) {
    TakeOff();
    const auto isDead = [] { return *HealthOf(1).isDeath; };
    // Sent as a command instead of a key press, because in the air the first press of E gives just
    // a warning. Then the server and bob run 60 frames without ann, during which nothing she does
    // can reach them.
    ann.Do([] { Person(1).Send<&PlayerInteraction::CmdRequestExiting>(); });
    world.Run(0.6f);
    // While his line is silent, he seems to stand on the wing.
    for (int frame = 0; frame < 60; ++frame) world.Server.Frame(), bob.Frame();
    EXPECT_FALSE(bob.Do(isDead));
    world.Run(4);
    EXPECT_TRUE(bob.Do(isDead));
}

TEST_F(Flying, ThrowsNobodyOutForAPressOfAKey) {
    TakeOff();
    const auto press = [&](float seconds) {
        ann.Do([] { Input::Current().Press(Key::E); });
        world.Run(0.1f);
        ann.Do([] { Input::Current().Release(Key::E); });
        world.Run(seconds);
        return ann.Do([] { return Person(1).State(); });
    };
    EXPECT_EQ(press(3.5f), Ride::Seated);
    EXPECT_EQ(press(0.5f), Ride::Seated);
    EXPECT_EQ(press(0.2f), Ride::BailingOut) << "it was warned just now";
}

// What kills is the height, and not the speed: the server sees none while the pilot's line is silent.
TEST(Pilots, FallToDeathOnlyOutOfTheAir) {
    // Short power leaves him fast but low, and he must live; ten seconds take him up, and he must
    // die. Each round has a world of its own, as a death and a flown aeroplane would spoil the
    // next one.
    for (const float secondsOfPower : {1.8f, 10.0f}) {
        TestWorld world;
        TestPeer &ann = world.Join(1), &bob = world.Join(2);
        world.Server.Do([] { PutAtDoor(1, 0, Plane); });
        ann.Do([] { AskFor(0, Plane); });
        world.Run(1.3f);
        ann.Do([] { Input::Current().Press(Key::W); });
        world.Run(secondsOfPower);
        // Holds in both rounds, so whoever survives the first has got out at more than 20 as well.
        EXPECT_GT(ann.Do([] { return Vehicle::SpeedOf(Car(Plane).Owner()); }), 20);
        // Ann gets no frames here, so the server hears nothing from her just before the command to
        // get out.
        for (int frame = 0; frame < 24; ++frame) world.Server.Frame(), bob.Frame();
        ann.Do([] { Person(1).Send<&PlayerInteraction::CmdRequestExiting>(); });
        world.Run(7);
        EXPECT_EQ(bob.Do([] { return *HealthOf(1).isDeath; }), secondsOfPower > 5) << secondsOfPower;
    }
}

// With the power off it glides down onto its wheels, and the brakes stop it.
TEST_F(Flying, LandsInAMeadow) {
    TakeOff();
    world.Server.Do([] {
        const Vec3 free = Car(Plane).Place()->Origin() + Vec3(0, 12, 900);
        Car(Plane).Owner().Get<NetworkTransform>()->Teleport(free, Car(Plane).Owner().Rotation());
    });
    ann.Do([] {
        Input::Current().ReleaseAll();
        Input::Current().Press(Key::S);
    });
    // Waits at most 30 seconds for the touchdown. If it doesn't come, the loop ends all the same
    // and the checks below decide. The brakes are pressed afterwards, once the wheels are about on
    // the ground.
    for (int frame = 0; frame < 1800 && Ask(ann, Height) > 0.3f; ++frame) world.Frame();
    ann.Do([] { Input::Current().Press(MouseButton::Right); });
    world.Run(8);
    EXPECT_LT(Ask(ann, [](const AeroplaneController& plane) { return plane.ForwardSpeed; }), 0.5f);
    EXPECT_NEAR(Ask(ann, Height), 0, 0.2f);
    // A landing may cost some health, but less than 20 if it begins at 100.
    EXPECT_GT(*ann.Do([] { return Car(Plane).Owner().Get<VehicleHealth>()->currentHealth; }), 80);
}

// Nobody steers, so the way back is the aeroplane's own doing. The hint is shown to its pilot and
// not to bob, is there after one second and gone after six; after thirty it must be flying within
// 800 m of the origin.
TEST_F(Flying, TurnsBackWhereTheLandEnds) {
    TakeOff();
    world.Server.Do([] {
        const Vec3 outside = Car(Plane).Place()->Origin() + Vec3(0, 80, -800);
        Car(Plane).Owner().Get<NetworkTransform>()->Teleport(outside, Car(Plane).Owner().Rotation());
    });
    const auto isTold = [] { return ui::IsOnScreen("The land ends here."); };
    world.Run(1);
    EXPECT_TRUE(ann.Do(isTold));
    EXPECT_FALSE(bob.Do(isTold));
    world.Run(5);
    EXPECT_FALSE(ann.Do(isTold)) << "once is enough";
    world.Run(24);
    const Vec3 place = bob.Do([] { return Car(Plane).Owner().Position() - Car(Plane).Place()->Origin(); });
    EXPECT_LT(Length(Flat(place)), 800);
    EXPECT_GT(place.y, 5);
}

// However it lies there, its pilot stands beside it or on it afterwards, and not below the ground.
TEST_F(Flying, LetsItsPilotOutWhereverItLies) {
    // On either side, on its back, on its nose and on its tail. Every round has to end with the
    // pilot seated again, since the next one begins by letting him out.
    for (const Vec3& angles : {Vec3(0, 0, 90), Vec3(0, 0, -90), Vec3(0, 0, 180), Vec3(80, 0, 0), Vec3(-80, 0, 0)}) {
        world.Server.Do([&] {
            const Vec3 meadow = Car(Plane).Place()->Origin() + Vec3(0, 4.6f, 600);
            Car(Plane).Owner().Get<NetworkTransform>()->Teleport(meadow, FromEuler(angles));
            // Restored each time, so that the damage of several falls doesn't add up and blow it
            // up with him inside.
            Car(Plane).Owner().Get<VehicleHealth>()->currentHealth = VehicleHealth::maxHealth;
        });
        world.Run(5);
        ann.Do([] { Person(1).Send<&PlayerInteraction::CmdRequestExiting>(); });
        world.Run(3);
        EXPECT_FALSE(ann.Do([] { return Person(1).IsInVehicle(); })) << angles.x << " " << angles.z;
        EXPECT_FALSE(ann.Do([] { return *HealthOf(1).isDeath; })) << angles.x << " " << angles.z;
        // Allows heights from -0.2 to 2.8: on the ground or on the hull, but not under it.
        EXPECT_NEAR(ann.Do([] { return PlaceOf(1).y; }), 1.3f, 1.5f) << angles.x << " " << angles.z;
        world.Server.Do([] { PutAtDoor(1, 0, Plane); });
        world.Run(0.2f);
        ann.Do([] { AskFor(0, Plane); });
        world.Run(1.3f);
        EXPECT_TRUE(ann.Do([] { return Person(1).IsInVehicle(); })) << angles.x << " " << angles.z;
    }
}

TEST_F(Flying, StandsOnItsRunwayAgainAfterItExplodedInTheAir) {
    const auto place = [] { return Car(Plane).Owner().Position() - Car(Plane).Place()->Origin(); };
    // Compares the up axes of the leg and the aeroplane, not the world's, so it holds in any
    // attitude. A cosine above 0.99 means that they are within about 8 degrees of each other.
    const auto hasWheelsDown = [] {
        return Dot(PlayerNumber(1).Place()->Find("Nose leg")->Up(), Car(Plane).Owner().Up()) > 0.99f;
    };
    const Vec3 runway = bob.Do(place);
    TakeOff();
    world.Server.Do([] {
        const Vec3 high = Car(Plane).Owner().Position() + Up * 40.0f;
        Car(Plane).Owner().Get<NetworkTransform>()->Teleport(high, FromEuler({-20, 180, 0}));  // it climbs
    });
    world.Run(3);
    EXPECT_FALSE(bob.Do(hasWheelsDown));
    // Done on the server, in mid-air. The wreck has to be down after 5 seconds, and 65 more give
    // the aeroplane time to return.
    world.Server.Do([] { Car(Plane).Owner().Get<VehicleHealth>()->TakeDamage(100, AttackType::Rockets, "X"); });
    world.Run(5);
    EXPECT_LT(bob.Do([] { return PlayerNumber(1).Place()->Find("Hull")->Position().y; }),
              2);  // its wreck lies there, maybe on its back
    world.Run(65);
    for (TestPeer* peer : {&world.Server, &ann, &bob}) {
        EXPECT_LT(Distance(peer->Do(place), runway), 0.5f);
        EXPECT_TRUE(peer->Do(hasWheelsDown));
    }
}

// Who has got out still moves it, but doesn't fire. Nor does a pilot whose muzzle is elsewhere, or behind him.
TEST_F(Flying, FiresForItsPilotAlone) {
    // Offset and way are in the aeroplane's axes and are turned into the world's before sending.
    // The result is the number of rockets on the server, which adds up over calls, so the shots to
    // be refused come before the one that flies.
    const auto shotsAfter = [&](const Vec3& offset, const Vec3& way) {
        ann.Do([&] {
            const SceneObject& plane = Car(Plane).Owner();
            Weapons().Send<&AeroplaneWeapons::CmdShootRocket>(plane.ToWorld(offset), plane.Rotation() * way);
        });
        world.Run(0.2f);
        return world.Server.Do(RocketsInTheAir);
    };
    const Vec3 rack(2.6f, 0.8f, 0);
    EXPECT_EQ(shotsAfter({0, 0, 60}, Forward), 0);
    EXPECT_EQ(shotsAfter(rack, -Forward), 0);
    // A way of length 5 is refused although it points ahead: the direction has to be a unit
    // vector.
    EXPECT_EQ(shotsAfter(rack, Forward * 5.0f), 0);
    EXPECT_EQ(shotsAfter(rack, Forward), 1);
    ann.Do([] { Person(1).Send<&PlayerInteraction::CmdRequestExiting>(); });
    world.Run(1.5f);
    // Shows that ann may still send commands for the aeroplane, so the refusal that follows comes
    // from her having left the seat.
    ASSERT_TRUE(ann.Do([] { return Weapons().hasAuthority(); }));
    const int before = world.Server.Do(RocketsInTheAir);
    EXPECT_EQ(shotsAfter(rack, Forward), before);
}

TEST(Magazine, LastsAndRests) {
    Magazine rockets(2, 0.5f, 3);
    // Two rounds, 0.5 seconds apart, then a rest of 3. At 0.3 it is too soon; 0.6 takes the last
    // round; at 1.2 none is left. The rest runs until 3.6, so 3.5 fails and 3.7 fires.
    const std::pair<double, bool> shots[] = {{0, true}, {0.3, false}, {0.6, true}, {1.2, false}, {3.5, false}, {3.7, true}};
    for (const auto& [when, flies] : shots) EXPECT_EQ(rockets.Take(when), flies) << when;
    // Who always shoots a little early has no more of them in the end.
    Magazine gun(1000, 0.1f, 5);
    int fired = 0;
    // Each shot may come up to 0.2 seconds early. Ten seconds at 0.1 give 100 shots, and the
    // allowance adds 0.2 / 0.1 = 2 once, not per shot. With 1000 rounds and about 500 tries the
    // magazine can't run empty.
    for (double now = 0; now < 10; now += 0.02) fired += gun.Take(now, 0.2);
    EXPECT_NEAR(fired, 102, 2);
}

}  // namespace
}  // namespace game
