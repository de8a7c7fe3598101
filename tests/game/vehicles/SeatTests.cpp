/*
 * Checks how car seats are offered, taken, contested and left, and that server and players agree
 * on it. Most tests put somebody at a door on the server, let a peer ask for a seat by key or by
 * request, and wait a little over a second for the getting in. Those of Seats run on a server and
 * on a host; the others need a single setting, such as a wall, a crowd or passing traffic. The
 * last one plays the random SeatGame and compares everybody's view.
 */
#include "engine/physics/Colliders.h"
#include "engine/scene/Layers.h"
#include "engine/ui/OnScreen.h"
#include "game/rig/ThirdPersonController.h"
#include "game/vehicles/VehicleEnter.h"
#include "game/vehicles/harm/ExplodedVehicle.h"
#include "tests/game/vehicles/SeatGame.h"

#include <gtest/gtest.h>

namespace game {
namespace {

constexpr LinkConditions Slow{.Delay = 0.05};

struct Seats : testing::TestWithParam<bool> {  // whether the server is a host
    TestWorld world{TestNetwork::Over::Loopback, GetParam() ? 9 : 0};
};
INSTANTIATE_TEST_SUITE_P(OnAServer, Seats, testing::Values(false));
INSTANTIATE_TEST_SUITE_P(OnAHost, Seats, testing::Values(true));

// One seat passes through three hands: ann takes it, bob pulls her out, and cleo gets it after
// bob's connection is killed at speed. Each step starts from the state that the last one left, so
// their order matters.
TEST_P(Seats, ChangeHands) {
    TestPeer &ann = world.Join(1, "Alpha", Slow), &bob = world.Join(2, "Alpha", Slow);
    world.Server.Do([] { PutAtDoor(1), PutAtDoor(2, 2); });
    world.Run(0.5f);
    ann.Do([] { Input::Current().Press(Key::E); });
    world.Run(0.95f);
    // Getting in takes about a second: after 0.95 she can't drive yet, after 1.25 she can.
    EXPECT_FALSE(ann.Do([] { return Controls().canDrive; }));
    world.Run(0.3f);
    EXPECT_TRUE(ann.Do([] { return Controls().canDrive; }));
    EXPECT_EQ(world.Server.Do([] { return *Car().DriverUsername; }), "P1");

    bob.Do([] { AskFor(0); });
    // Pulling somebody out takes about five seconds. Ann still sits there after 4.8 and is out
    // after 5.1, and half a second later bob can drive.
    world.Run(4.8f);
    EXPECT_TRUE(ann.Do([] { return Person(1).IsInVehicle(); }));
    world.Run(0.3f);
    EXPECT_FALSE(ann.Do([] { return Person(1).IsInVehicle(); }));
    EXPECT_LT(ann.Do([] { return BesideCar(1); }), 3);
    world.Run(0.5f);
    EXPECT_TRUE(bob.Do([] { return Controls().canDrive; }));

    // Cleo joins after all this has happened, so she must be told who sits where instead of having
    // watched it.
    TestPeer& cleo = world.Join(3, "Alpha", Slow);
    world.Run(0.5f);
    EXPECT_EQ(cleo.Do([] { return DriverOf(); }), "P2");
    EXPECT_LT(cleo.Do([] { return BesideCar(2); }), 1);

    world.Server.Do([] { PutOnTrack(); });
    bob.Do([] { Input::Current().Press(Key::W); });
    // Stops at speed 60 or after ten seconds, whichever comes first.
    for (int i = 0; i < 600 && bob.Do([] { return Controls().currentSpeed; }) < 60; ++i) world.Frame();
    world.Kill(bob);
    world.Run(11);
    // Eleven seconds after the kill the server must have emptied the seat. What follows shows that
    // the car isn't bound to its lost driver: cleo gets in and drives it.
    EXPECT_EQ(world.Server.Do([] { return Car().People().size(); }), 0U);
    world.Run(3);
    world.Server.Do([] { PutAtDoor(3); });
    world.Run(0.3f);
    cleo.Do([] { AskFor(0); });
    world.Run(1.3f);
    cleo.Do([] { Input::Current().Press(Key::W); });
    world.Run(3);
    EXPECT_GT(world.Server.Do([] { return Controls().currentSpeed; }), 20);
}

TEST_P(Seats, AreOpenToWhoStandsBesideTheDoor) {
    TestPeer& ann = world.Join(1);
    // He is put exactly on the enter point and looks the way the car does, not at the door, and
    // the key must work even so.
    world.Server.Do([] {
        PlayerNumber(1).Owner().Get<NetworkTransform>()->Teleport(Car().seats[0].EnterPoint->Position(),
                                                                  Car().Owner().Rotation());
    });
    world.Run(0.5f);
    ann.Do([] { Input::Current().Press(Key::E); });
    world.Run(1.3f);
    EXPECT_TRUE(ann.Do([] { return Controls().canDrive; }));
}

TEST_P(Seats, AreFreeAfterADeath) {
    TestPeer& ann = world.Join(1);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(1.5f);
    ASSERT_EQ(world.Server.Do([] { return DriverOf(); }), "P1");
    // The server harms him while he sits at the wheel. Nine seconds later he must be up again
    // elsewhere, more than 8 m away, and no longer counted among the car's people.
    world.Server.Do([] { HealthOf(1).TakeDamage(100, AttackType::Gun, "X"); });
    world.Run(9);
    EXPECT_FALSE(ann.Do([] { return Person(1).IsInVehicle(); }));
    EXPECT_GT(ann.Do([] { return BesideCar(1); }), 8);  // where he got up again
    EXPECT_TRUE(world.Server.Do([] { return Car().People().empty(); }));
}

TEST_P(Seats, LetAFastRiderJump) {
    TestPeer& ann = world.Join(1);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(1.3f);
    world.Server.Do([] { PutOnTrack(); });
    ann.Do([] { Input::Current().Press(Key::W); });
    world.Run(4);
    ann.Do([] {
        // W is let go before E, so what carries him on after the jump is the speed of the car.
        Input::Current().ReleaseAll();
        Input::Current().Press(Key::E);
    });
    world.Run(0.7f);
    EXPECT_TRUE(ann.Do([] { return HealthOf(1).isFallingFromCar; }));
    EXPECT_FALSE(ann.Do([] { return Person(1).IsInVehicle(); }));
    const auto place = [] { return PlaceOf(1).z; };
    const float jumpedOut = ann.Do(place);
    world.Run(6);
    EXPECT_FALSE(ann.Do([] { return HealthOf(1).isFallingFromCar; }));
    EXPECT_GT(ann.Do(place), jumpedOut + 1) << "it gets up where it has rolled to";
    // Where he comes to rest has to be the same place for the server, within 10 cm.
    EXPECT_NEAR(world.Server.Do(place), ann.Do(place), 0.1f);
}

// The quay is on the driver's side, and behind its parapet there is room.
TEST(SeatsAtAWall, LetPeopleOutOnThisSideOfIt) {
    TestWorld world;
    TestPeer &ann = world.Join(1), &bob = world.Join(2);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(1.4f);
    world.Server.Do([] {
        // The car stands at x = 54.6, so the limit of 55.8 below leaves 1.2 m on the side of the
        // wall. Bob's request pulls ann out, and eight seconds are more than the five or so that
        // this takes.
        const Vec3 quay = Car().Place()->Origin() + Vec3(54.6f, 0.1f, 75);
        Car().Owner().Get<NetworkTransform>()->Teleport(quay, AngleAxis(180, Up));
        PlayerNumber(2).Owner().Get<NetworkTransform>()->Teleport(quay + Vec3(0.5f, 0, -2.8f), Identity);
    });
    world.Run(0.5f);
    bob.Do([] { AskFor(0); });
    world.Run(8);
    EXPECT_EQ(bob.Do([] { return DriverOf(); }), "P2");
    EXPECT_LT(bob.Do([] { return PlaceOf(1).x; }), 55.8f);
}

// A friend stands before the door.
TEST(SeatsInACrowd, LetPeopleOutBesideOthers) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    world.Join(2);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(1.4f);
    // Sent to the very door by which ann will leave, so she needs another place to stand. Her exit
    // is then run on the server directly, and 0.55 m between the two means that they don't stand
    // inside each other.
    world.Server.Do([] { PutAtDoor(2); });
    world.Run(0.3f);
    world.Server.Do([] { Person(1).CmdRequestExiting(); });
    world.Run(2.5f);
    EXPECT_FALSE(ann.Do([] { return Person(1).IsInVehicle(); }));
    EXPECT_GT(ann.Do([] { return Distance(PlaceOf(1), PlaceOf(2)); }), 0.55f);
}

// Three sit in the car, and the free seat is on the other side.
TEST(SeatsForFour, AreFoundFromAnyDoor) {
    TestWorld world;
    // Puts a player at a door and returns the seat that he would be offered, or -1 if there is no
    // door near him. It takes no seat, so the same player can be tried at several doors.
    const auto seatAt = [&](int id, TestPeer& peer, int door) {
        world.Server.Do([&] { PutAtDoor(id, door); });
        world.Run(0.4f);
        return peer.Do([&] { return Person(id).Door() ? Person(id).Door()->SeatToAskFor() : -1; });
    };
    for (int id = 1; id <= 3; ++id) {
        TestPeer& peer = world.Join(id);
        // All three come to door 2, but the first is offered seat 0, the second 1 and the third 2.
        // Each one sits down before the next is asked.
        EXPECT_EQ(seatAt(id, peer, 2), id - 1) << "friends sit side by side";
        peer.Do([&] { AskFor(id - 1); });
        world.Run(1.4f);
    }
    TestPeer& last = world.Join(4);
    for (const int door : {2, 1, 3, 0})  // at the driver's own, he would pull him out
        EXPECT_EQ(seatAt(4, last, door), door == 0 ? 0 : 3) << "at door " << door;
}

// Behind the car, and a few steps before its doors.
TEST(SeatsOfOthers, AreOfferedToWhoStandsAtTheCar) {
    TestWorld world;
    TestPeer &ann = world.Join(1), &bob = world.Join(2);
    // -1 stands for no offer from this car, be it that no door is near or that the near one
    // belongs to another car.
    const auto offeredSeat = [] {
        const VehicleEnter* door = Person(2).Door();  // or that of the free car at his back
        return door && door->vehicle == &Car() ? door->SeatToAskFor() : -1;
    };
    const auto seatAt = [&](const Vec3& place) {
        world.Server.Do([&] {
            const SceneObject& car = Car().Owner();
            // He faces a point on the car's middle line at half his own z: from {0.9, 0, -2.9} he
            // looks towards {0, 0, -1.45}.
            const Vec3 from = car.ToWorld(place), way = Flat(car.ToWorld({0, 0, place.z / 2}) - from);
            PlayerNumber(2).Owner().Get<NetworkTransform>()->Teleport(from, LookRotation(way));
        });
        world.Run(0.4f);
        return bob.Do(offeredSeat);
    };
    constexpr Vec3 BehindIt{0.9f, 0, -2.9f}, FromAfar{3.2f, 0, -0.8f}, BesideIt{1.4f, 0, -0.8f};
    EXPECT_EQ(seatAt(BehindIt), 0);
    EXPECT_EQ(seatAt(FromAfar), 0);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(1.4f);
    EXPECT_EQ(seatAt(FromAfar), 1) << "where he could have taken the wheel";
    EXPECT_EQ(seatAt(BesideIt), 1);

    // Standing still 3.2 m away he was offered a seat, but while he runs he mustn't be until he is
    // within 2.6 m. The check after the loop makes sure that he got there and the 200 frames
    // didn't just run out.
    seatAt({4.8f, 0, -0.8f});
    bob.Do([] {
        PlayerNumber(2).Owner().Get<ThirdPersonController>()->LookAhead();
        Input::Current().Press(Key::W);
    });
    const auto wayToCar = [] { return Car().Owner().ToLocal(PlaceOf(2)).x; };
    for (int frame = 0; frame < 200 && bob.Do(wayToCar) > 2.6f; ++frame) {
        world.Frame();
        ASSERT_EQ(bob.Do(offeredSeat), -1) << "he may run past, " << bob.Do(wayToCar) << " m away";
    }
    EXPECT_LT(bob.Do(wayToCar), 2.7f);
}

// Ann stands with her back to a car that she could take, and a car of the traffic stops before her.
TEST(SeatsBesideTheTraffic, AreOfferedBeforeItIsCalledLocked) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    // He stands with his back to the car, the given metres away, and the taxi is put 1.5 m before
    // him, on ann's peer alone. Earlier taxis remain, so the distances must grow: 4, 8 and 12 m
    // leave the old ones behind him.
    const auto look = [&](float metres, bool isWreck) {
        world.Server.Do([&] {
            const SceneObject& car = Car().Owner();
            PlayerNumber(1).Owner().Get<NetworkTransform>()->Teleport(car.ToWorld({-metres, 0, 0}),
                                                                      car.Rotation() * AngleAxis(-90, Up));
        });
        world.Run(0.4f);
        EXPECT_FALSE(ann.Do([] { return Person(1).Door(); }));
        ann.Do([&] {
            SceneObject& taxi = Stage::Current().Create("Taxi", &Me().Place()->Owner());
            taxi.SetLayer(Layers::IndexOf("Car"));
            taxi.SetPosition(PlayerNumber(1).Owner().Position() - Car().Owner().Right() * 1.5f);
            taxi.Add<BoxCollider>().SetSize({1.8f, 2, 1.8f});
            if (isWreck) taxi.Add<ExplodedVehicle>();
        });
        world.Run(0.1f);
        return ann.Do([] { return std::pair(ui::IsOnScreen("Get in ("), ui::IsOnScreen("Locked")); });
    };
    // At 4 m the car behind him wins over the taxi. At 8 m it is too far to be offered, so the
    // taxi is called locked. A wreck at 12 m brings up neither text.
    EXPECT_EQ(look(4, /*isWreck=*/false), std::pair(true, false));
    EXPECT_EQ(look(8, /*isWreck=*/false), std::pair(false, true));
    EXPECT_EQ(look(12, /*isWreck=*/true), std::pair(false, false));
}

// bench/game/vehicles plays it for five minutes, with sixteen.
TEST(SeatsForSix, AreWhereEverybodySaysInTheEnd) {
    SeatGame game(6);
    game.Play(10);
    const auto places = game.Places(game.world.Server);
    EXPECT_EQ(places.size(), 6U);
    for (auto& [id, peer] : game.peers) {
        // The server's places are the measure for all. CanWalk moves a player, but he stays "on
        // foot" in the places, so the peers that follow can still be compared. Whoever sits in a
        // car isn't asked to walk.
        EXPECT_EQ(game.Places(*peer), places) << id;
        EXPECT_LT(game.FurthestApart(*peer), 1) << id;
        EXPECT_TRUE(places.at(id) != "on foot" || game.CanWalk(id)) << id;
    }
}

}  // namespace
}  // namespace game
