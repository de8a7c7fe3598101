/*
 * Checks what crashes, bullets, fire and explosions do to cars and people, and what the server,
 * the driver, others and latecomers see of it. Seat puts a player into the first car and
 * SurvivesAt rolls that car at player 2, so ann has to be seated at the wheel before SurvivesAt is
 * called. Many tests deal harm on the server, let time pass and read the outcome on clients. A car
 * that loses its last health to bullets or blows burns for some nine seconds before it explodes,
 * while a rocket sets it off without that delay; the waits between checks follow from this.
 */
#include "engine/people/Person.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "game/combat/Bystander.h"
#include "game/screens/WarningTextManager.h"
#include "game/vehicles/VehicleMeshesDeformation.h"
#include "tests/game/vehicles/Garage.h"

#include <gtest/gtest.h>

namespace game {
namespace {

struct Crashes : testing::Test {
    TestWorld world;
    TestPeer &ann = world.Join(1), &bob = world.Join(2);

    // The player has to be at the door before he asks, and his client gets 0.1 seconds to follow
    // the teleport. The id must be the peer's own number, since AskFor speaks for whoever Me is on
    // that peer.
    void Seat(TestPeer& peer, int id, int32_t seatID) {
        world.Server.Do([&] { PutAtDoor(id, seatID); });
        world.Run(0.1f);
        peer.Do([&] { AskFor(seatID); });
        world.Run(1.3f);
    }
    // The driver's car rolls towards the other one at that speed.
    bool SurvivesAt(float speed) {
        world.Server.Do([] {
            PutOnTrack();
            PlayerNumber(2).Owner().Get<NetworkTransform>()->Teleport(Car().Owner().Position() + Forward * 8.0f, Identity);
        });
        world.Run(0.5f);
        for (int i = 0; i < 150; ++i) {
            // Set anew before each frame, so that nothing the car touches slows it for good. At 10
            // it makes 2.8 metres a second, or 6.9 metres in 150 frames, and its nose gets to
            // player 2, who stands eight metres from its middle.
            ann.Do([&] { Car().Owner().Get<RigidBody>()->SetVelocity(Forward * (speed / 3.6f)); });
            world.Frame();
        }
        // Bob's own client answers, so word of his death has to reach it.
        return !bob.Do([] { return *HealthOf(2).isDeath; });
    }
};

TEST_F(Crashes, HurtPeopleByTheirSpeed) {
    Seat(ann, 1, 0);
    const int before = world.Server.Do([] { return *PlayerNumber(1).experiencePoints; });
    const auto health = [&] { return bob.Do([] { return *HealthOf(2).currentHealth; }); };
    // The rounds build on each other, as his health is not restored in between: 10 is harmless, 12
    // costs him some 16 of his 100, and 31 kills him.
    EXPECT_TRUE(SurvivesAt(10));
    EXPECT_EQ(health(), 100);
    EXPECT_TRUE(SurvivesAt(12));
    EXPECT_NEAR(health(), 84, 2) << "once, though the car touches him for long";
    // The car's x is counted from the origin of its place to match PlaceOf; only the distance
    // sideways matters.
    EXPECT_GT(std::abs(bob.Do([] { return PlaceOf(2).x - (Car().Owner().Position().x - Car().Place()->Origin().x); })), 0.9f)
        << "he is thrown out of its way";
    EXPECT_FALSE(SurvivesAt(31));
    // One person run over brings the driver 20, and the two rounds that he survived bring nothing.
    EXPECT_EQ(world.Server.Do([] { return *PlayerNumber(1).experiencePoints; }), before + 20);
}

TEST_F(Crashes, ThrowTheDeadAlikeOnAllScreens) {
    TestPeer& far = world.Join(3, "Alpha", {.Delay = 0.08f});
    Seat(ann, 1, 0);
    for (const float speed : {31.0f, 75.0f}) {
        SCOPED_TRACE(speed);
        EXPECT_FALSE(SurvivesAt(speed));
        std::vector<float> flights;
        for (TestPeer* peer : {&ann, &bob, &far}) {
            flights.push_back(peer->Do([] {
                const SceneObject& body = PlayerNumber(2).Owner();
                // Each peer measures on its own stage how far the hips have flown ahead of the
                // player's object.
                return body.Get<engine::Person>()->BoneObject(Bone::Hips).Position().z - body.Position().z;
            }));
        }
        const auto [least, most] = std::ranges::minmax(flights);
        EXPECT_GT(least, 4);
        EXPECT_LT(most, 30) << "the car goes no faster";
        // The screens need not agree exactly, but the shortest and the longest flight may not be
        // two metres apart.
        EXPECT_LT(most - least, 2);
        world.Run(8);
    }
}

// Somebody whom only the driver sees.
class PasserBy final : public Component, public Bystander {
public:
    // Adds up, so a second blow would show as more than 100.
    int32_t Harm = 0;

    // The first harm counts as death, whatever its amount.
    bool IsAlive() const override { return Harm == 0; }
    void Suffer(int32_t damage) override { Harm += damage; }
};
COMPONENT(PasserBy) {}

TEST_F(Crashes, KillPassersByOnTheDriversScreen) {
    const auto experience = [&] { return world.Server.Do([] { return *PlayerNumber(1).experiencePoints; }); };
    Seat(ann, 1, 0);
    const int before = experience();
    PasserBy& victim = ann.Do([]() -> PasserBy& {
        // Stands on the spot where SurvivesAt puts player 2, so that one run meets both.
        SceneObject& object =
            Car().Place()->Copy(Stage::Current().CreateTemplate("Passer-by"), Car().Place()->Origin() + Vec3(0, 0, Track + 8));
        object.SetLayer(Layers::IndexOf("Character"));
        object.Add<CapsuleCollider>().SetHeight(1.8f);
        return object.Add<PasserBy>();
    });
    SurvivesAt(10);
    EXPECT_TRUE(victim.IsAlive());
    EXPECT_EQ(experience(), before);
    // The victim exists on ann's stage alone, yet the experience is read on the server, so her
    // client has to report him.
    SurvivesAt(31);
    EXPECT_EQ(victim.Harm, 100);
    EXPECT_EQ(experience(), before + 40) << "for him, and for Bob behind him";
}

// Each player has a city of his own, and in all of them it lies there.
TEST_F(Crashes, KnockPostsOver) {
    Seat(ann, 1, 0);
    // Finds the copy of whichever peer runs this.
    const auto post = [] { return Car().Place()->Find("Own hydrant"); };
    for (TestPeer* peer : {&ann, &bob}) {
        peer->Do([] {
            const Vec3 place = Car().Place()->Origin() + Vec3(0, 0, Track + 8);
            Car().Place()->Copy(*Assets::LoadTemplate("Generated/Things/Hydrant"), place).SetName("Own hydrant");
        });
    }
    SurvivesAt(10);
    for (TestPeer* peer : {&ann, &bob}) {
        // The car has more than two metres of nose, so one held up by the post at Track + 8 would
        // stay short of this.
        EXPECT_GT(peer->Do([] { return Car().Owner().Position().z - Car().Place()->Origin().z; }), Track + 6);
        // Below 0.7 the post leans by more than 45 degrees.
        EXPECT_LT(peer->Do([&] { return post()->Up().y; }), 0.7f);
    }
    EXPECT_EQ(ann.Do([] { return *Car().Owner().Get<VehicleHealth>()->currentHealth; }), VehicleHealth::maxHealth);
}

TEST_F(Crashes, DoNotHappenInAHedge) {
    Seat(ann, 1, 0);
    world.Server.Do([] { PutOnTrack(); });
    world.Run(0.5f);
    ann.Do([] {
        const SceneObject& hedge = *Assets::LoadTemplate("Generated/Blocks/Plots")->FindBelow("Hedge");
        Car().Place()->Copy(hedge, Car().Owner().Position() + Forward * 5.0f).SetName("Own hedge");
        // Pushed once, and not in each frame as in SurvivesAt, so that the hedge can slow the car.
        Car().Owner().Get<RigidBody>()->SetVelocity(Forward * 15.0f);
    });
    world.Run(1.5f);
    ann.Do([] {
        EXPECT_GT(Car().Owner().Position().z - Car().Place()->Origin().z, 608);
        EXPECT_LT(Controls().currentSpeed, 45) << "it slows the car down";
        EXPECT_TRUE(Stage::Current().Find("Leaves")) << "one sees them fly";
        // Looks for something solid within 0.2 metres of a point half a metre above the hedge's
        // origin and that far to its side.
        const auto isBlocked = [](float aside) {
            const Vec3 place = Car().Place()->Find("Own hedge")->Position() + Vec3(aside, 0.5f, 0);
            return !OverlapSphere(place, 0.2f, {.Layers = Layers::MaskOf("Default"), .WorldOf = &Car().Owner()}).empty();
        };
        EXPECT_FALSE(isBlocked(0)) << "it leaves a gap";
        // Five metres from the gap the hedge still stands.
        EXPECT_TRUE(isBlocked(5));
        EXPECT_EQ(*Car().Owner().Get<VehicleHealth>()->currentHealth, VehicleHealth::maxHealth);
    });
}

TEST_F(Crashes, AreHeardByPassengersAndNotByLatecomers) {
    Seat(ann, 1, 0);
    Seat(bob, 2, 1);
    // The noise is an object named Crash on the stage of the peer that hears it.
    const auto hears = [](TestPeer& peer) { return peer.Do([] { return Stage::Current().Find("Crash") != nullptr; }); };
    EXPECT_FALSE(hears(bob));
    // Called right on the server without a real collision, so what bob hears can only have come
    // over the network.
    world.Server.Do([] { Car().Owner().Get<VehicleMeshesDeformation>()->CmdDent({Forward * 2.3f, -Forward * 12.0f}); });
    world.Run(0.3f);
    EXPECT_TRUE(hears(bob));
    EXPECT_FALSE(hears(ann)) << "she has heard the blow itself";
    // Joins after the blow, so the noise must not be played again for a newcomer.
    EXPECT_FALSE(hears(world.Join(3)));
}

TEST_F(Crashes, LeaveAWreckForEverybody) {
    Seat(ann, 1, 0);
    Seat(bob, 2, 1);
    const auto countVehicles = [] { return PlayerNumber(1).Place()->FindAll<VehicleSync>().size(); };
    // Counted beforehand, because a wreck is no longer among the vehicles.
    const size_t vehicles = ann.Do(countVehicles);
    int explosions = 0;
    std::string killer;
    ann.Do([&] {
        // Both listeners are added on ann's peer, so the explosion and the death have to be
        // announced on a client.
        Car().Owner().Get<VehicleHealth>()->OnDestroyed.Add([&] { ++explosions; });
        Health::OnDeathConfirmed->Add([&](const auto& name, const auto&, AttackType) { killer = name; });
    });
    // Four hits of 30 use up the 100 and leave the car burning with Bob alive in it; the fifth, a
    // rocket, explodes it.
    for (int hit = 0; hit < 5; ++hit) {
        EXPECT_FALSE(bob.Do([] { return *HealthOf(2).isDeath; })) << hit;
        const AttackType kind = hit < 4 ? AttackType::Gun : AttackType::Rockets;  // bullets only set it on fire
        world.Server.Do([&] { Car().Owner().Get<VehicleHealth>()->TakeDamage(30, kind, "X"); });
        world.Run(0.2f);
    }
    EXPECT_EQ(explosions, 1);
    EXPECT_EQ(killer, "Explosion wave of X");
    EXPECT_TRUE(ann.Do([] { return *HealthOf(1).isDeath; }));
    // Joins when all is over and must still find the wreck in place of the car.
    TestPeer& late = world.Join(3);
    for (TestPeer* peer : {&world.Server, &ann, &late}) {
        peer->Do([&] {
            EXPECT_EQ(countVehicles(), vehicles - 1);
            EXPECT_TRUE(PlayerNumber(1).Place()->Find("Wreck"));
        });
    }

    // Two minutes and a second later the car must be back at its parking place, whole, no longer
    // burning, and with the wreck gone.
    world.Run(121);
    for (TestPeer* peer : {&world.Server, &ann, &late}) {
        peer->Do([] {
            EXPECT_EQ(*Car().Owner().Get<VehicleHealth>()->currentHealth, 100);
            EXPECT_FALSE(Car().Owner().Get<VehicleHealth>()->Burns());
            EXPECT_LT(Distance(Car().Owner().Position() - Car().Place()->Origin(), {-5.5f, 0, 7}), 0.2f);
            EXPECT_FALSE(PlayerNumber(1).Place()->Find("Wreck"));
        });
    }
    Seat(late, 3, 0);
    EXPECT_TRUE(late.Do([] { return Controls().canDrive; }));
}

TEST_F(Crashes, LeaveTimeToGetOutOfACarOnItsRoof) {
    Seat(ann, 1, 0);
    Seat(bob, 2, 1);
    const auto isDead = [](int id) { return *HealthOf(id).isDeath; };
    // 80 of 100 leave it 20, which is not yet a fire, so the rest has to come from lying on its
    // roof.
    world.Server.Do([] {
        Car().Owner().Get<VehicleHealth>()->TakeDamage(80, AttackType::Gun, "X");
        const Vec3 place = Car().Place()->Origin() + Vec3(0, 1.5f, 600);
        Car().Owner().Get<NetworkTransform>()->Teleport(place, AngleAxis(180, Forward));
    });
    world.Run(3);
    EXPECT_TRUE(bob.Do([] { return WarningTextManager::Instance().toast->IsShown(); }));
    // After seven seconds on the roof they are warned but alive. Ann gets out now and Bob stays;
    // the explosion falls into the four seconds that follow.
    world.Run(4);
    EXPECT_FALSE(bob.Do([&] { return isDead(2); }));
    ann.Do([] { Person(1).Send<&PlayerInteraction::CmdRequestExiting>(); });
    world.Run(1.5f);
    // Her seat is free again, but nobody may get into a car in this state.
    ann.Do([] { EXPECT_FALSE(Car().CanBeEntered(0)); });
    world.Run(2.5f);
    EXPECT_FALSE(ann.Do([&] { return isDead(1); }));
    EXPECT_TRUE(bob.Do([&] { return isDead(2); }));
}

TEST_F(Crashes, LeaveTimeToGetOutWhenTheyTakeTheLastHealth) {
    Seat(ann, 1, 0);
    Seat(bob, 2, 1);
    const auto harm = [&](int32_t amount) {
        world.Server.Do([&] { Car().Owner().Get<VehicleHealth>()->TakeDamage(amount, AttackType::Car, {}); });
    };
    // 4 of 100 are left, and it does not burn yet; the next 10 take the last of it.
    harm(96);
    world.Run(0.2f);
    EXPECT_FALSE(bob.Do([] { return Car().Owner().Get<VehicleHealth>()->Burns(); }));
    harm(10);
    world.Run(5);
    harm(50);  // it makes no difference
    TestPeer& late = world.Join(3);
    for (TestPeer* peer : {&world.Server, &ann, &late}) {
        // The latecomer has to see the fire, too, although it broke out before he joined.
        peer->Do([] {
            EXPECT_TRUE(Car().Owner().Get<VehicleHealth>()->Burns());
            EXPECT_FALSE(Car().CanBeEntered(0));
        });
    }
    EXPECT_TRUE(ann.Do([] { return Controls().canDrive; }));
    ann.Do([] { Person(1).Send<&PlayerInteraction::CmdRequestExiting>(); });
    world.Run(2);
    // About seven seconds into the fire Bob still lives, and three seconds later he does not, so
    // the blow of 50 has neither hastened the explosion nor put it off.
    EXPECT_FALSE(bob.Do([] { return *HealthOf(2).isDeath; }));
    world.Run(3);
    EXPECT_FALSE(ann.Do([] { return *HealthOf(1).isDeath; }));
    EXPECT_TRUE(bob.Do([] { return *HealthOf(2).isDeath; }));
}

TEST_F(Crashes, ThrowWhoeverStandsBesideACarThatExplodes) {
    const auto distance = [&] {
        return bob.Do([] { return Distance(PlaceOf(2), Car().Owner().Position() - Car().Place()->Origin()); });
    };
    world.Server.Do([] {
        PutOnTrack();
        // Four metres away he is to be thrown but, with full health, not killed.
        PlayerNumber(2).Owner().Get<NetworkTransform>()->Teleport(Car().Owner().Position() + Right * 4.0f, Identity);
    });
    world.Run(1);
    const float before = distance();
    // A rocket, so that the car explodes without burning first.
    world.Server.Do([] { Car().Owner().Get<VehicleHealth>()->TakeDamage(100, AttackType::Rockets, "X"); });
    world.Run(1.5f);
    EXPECT_GT(distance(), before + 1.5f);
    EXPECT_FALSE(bob.Do([] { return *HealthOf(2).isDeath; }));
}

TEST(CrashesOfHosts, HarmThemAsOnAnyServer) {
    // Account 1 plays on the server itself, so its harm is read there and not on a client.
    TestWorld world(TestWorld::Over::Loopback, /*hostAccount=*/1);
    TestPeer& guest = world.Join(2);
    world.Server.Do([] {
        PutOnTrack();
        for (const int id : {1, 2}) {
            // One on each side at the same distance, so that both are hit alike.
            const Vec3 beside = Right * (id == 1 ? 2.2f : -2.2f);
            PlayerNumber(id).Owner().Get<NetworkTransform>()->Teleport(Car().Owner().Position() + beside, Identity);
        }
    });
    world.Run(1);
    world.Server.Do([] { Car().Owner().Get<VehicleHealth>()->TakeDamage(100, AttackType::Gun, "X"); });
    // Long enough for the burning and the explosion after it.
    world.Run(10);
    EXPECT_LT(world.Server.Do([] { return *HealthOf(1).currentHealth; }), 90);
    EXPECT_LT(guest.Do([] { return *HealthOf(2).currentHealth; }), 90);
}

// The car stands on a track, whose middle is at 0.
TEST_F(Crashes, HarmWhatIsBesideACarThatExplodesTheLessTheFartherAway) {
    TestPeer& behindWall = world.Join(3);
    // Offsets from the car that explodes first: player 1 close beside it, player 2 farther off in
    // front, and player 3 behind it, with the wall at -3 in between.
    const std::pair<int, Vec3> people[] = {{1, {2.4f, 0, 0}}, {2, {0, 0, 5.2f}}, {3, {0, 0, -4}}};
    std::vector<VehicleHealth*> cars;  // wrecks are no longer among those that Car() counts
    std::string killer;
    behindWall.Do([&] { Health::OnDeathConfirmed->Add([&](const auto& name, const auto&, AttackType) { killer = name; }); });
    world.Server.Do([&] {
        PutOnTrack();
        // Collected before anything explodes, since later the same number would mean another car.
        for (const size_t number : {0, 1, 2}) cars.push_back(&*Car(number).Owner().Get<VehicleHealth>());
        const Vec3 track = Car().Owner().Position();
        for (const auto& [id, place] : people)
            PlayerNumber(id).Owner().Get<NetworkTransform>()->Teleport(track + place, Identity);
        for (const size_t number : {1, 2}) {
            // Cars 1 and 2 stand in a row to the left, 2.6 and 5.2 metres from the first.
            const Vec3 beside = track - Right * (2.6f * static_cast<float>(number));
            Car(number).Owner().Get<NetworkTransform>()->Teleport(beside, Identity);
        }
        SceneObject& wall = Car().Place()->Copy(Stage::Current().CreateTemplate("Wall"), track - Forward * 3.0f);
        wall.Add<BoxCollider>().SetSize({6, 5, 0.2f});
        // Player 1 and car 1 are left with 20, so that the blast finishes the one and sets the
        // other on fire. Y did this earlier harm, but X, who set off the explosion, has to be
        // named as the killer.
        HealthOf(1).TakeDamage(80, AttackType::Gun, "Y");
        cars[1]->TakeDamage(80, AttackType::Gun, "Y");
        cars[0]->TakeDamage(100, AttackType::Gun, "X");
    });
    const auto healthOfCar = [&](size_t number) { return world.Server.Do([&] { return *cars[number]->currentHealth; }); };
    // At 8.5 seconds the car still burns; a second later it must have exploded.
    world.Run(8.5f);
    EXPECT_EQ(killer, "");
    world.Run(1);
    EXPECT_EQ(healthOfCar(0), 0);
    EXPECT_EQ(killer, "X");
    EXPECT_NEAR(bob.Do([] { return *HealthOf(2).currentHealth; }), 95, 4);
    EXPECT_EQ(behindWall.Do([] { return *HealthOf(3).currentHealth; }), 100);
    // A burning car keeps a health of 1 until it explodes, and only then drops to 0.
    EXPECT_EQ(healthOfCar(1), 1) << "it burns, too";
    EXPECT_GT(healthOfCar(2), 90);
    // Time for car 1 to burn out and explode in turn. Car 2 is 2.6 metres from it, but was nearly
    // whole, so it must not catch fire.
    world.Run(9);
    EXPECT_EQ(healthOfCar(1), 0);
    EXPECT_GT(healthOfCar(2), 50) << "and there it ends";
}

TEST(Cars, ComeBackWhereNobodyHasParked) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    const Vec3 first = world.Server.Do([] { return Car(0).Owner().Position(); });
    const auto put = [&](size_t number, const Vec3& place) {
        world.Server.Do([&] { Car(number).Owner().Get<NetworkTransform>()->Teleport(place + Up * 0.1f, Identity); });
    };
    // Car 1 takes the place of car 0, which is moved away before time goes on.
    put(1, first);
    put(0, first + Vec3(0, 0, 600));
    world.Run(1);
    world.Server.Do([] { Car(0).Owner().Get<VehicleHealth>()->TakeDamage(100, AttackType::Rockets, "X"); });
    world.Run(123);
    // Car 0 has to come back near its old place, but beside the car that now stands there.
    const float apart = ann.Do([] { return Distance(Car(0).Owner().Position(), Car(1).Owner().Position()); });
    EXPECT_GT(apart, 2);
    EXPECT_LT(apart, 12);
    for (const size_t number : {0, 1})
        EXPECT_EQ(ann.Do([&] { return *Car(number).Owner().Get<VehicleHealth>()->currentHealth; }), 100);

    put(0, first + Vec3(0, 0, 600));
    // Undamaged this time: a car left far away without a driver also comes back, within some three
    // minutes.
    world.Run(182);
    EXPECT_LT(ann.Do([&] { return Distance(Car(0).Owner().Position(), first); }), 12);
}

TEST(Cars, WaitForTheirDriverWhileHeIsAbout) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(0); });
    world.Run(1.5f);
    world.Server.Do([] { PutOnTrack(); });
    world.Run(0.5f);
    world.Server.Do([] { Car().RequestExiting(Person(1)); });
    world.Run(2);
    for (const float distance : {100.0f, 200.0f}) {
        world.Server.Do([&] {
            // Counted from the car, which must still be on the track when the second round begins.
            const Vec3 place = Car().Owner().Position() + Forward * distance;
            PlayerNumber(1).Owner().Get<NetworkTransform>()->Teleport(place, Identity);
        });
        world.Run(185);
        const float parked = world.Server.Do([] { return Car().Owner().Position().z - Car().Place()->Origin().z; });
        // Beyond 500 it is still on the track at 1400. It has to stay while its driver is 100
        // metres away, and to be gone once he is 200 metres away.
        EXPECT_EQ(parked > 500, distance < 150) << distance;
    }
}

TEST(Smoke, ShowsHowBadItIs) {
    // The values lie at the edges of the stages: 64 and 46 give 1, 26 gives 2 and 1 gives 3, while
    // 65, 45, 25 and 0 give no smoke.
    const std::pair<int, std::optional<int>> cases[] = {{100, {}}, {65, {}}, {64, 1}, {46, 1}, {45, {}},
                                                        {26, 2},   {25, {}}, {1, 3},  {0, {}}};
    for (const auto& [health, stage] : cases) EXPECT_EQ(VehicleHealth::SmokeOf(health), stage) << health;
}

TEST(Dents, StayWithinTheirDepth) {
    Stage stage;
    const VehicleMeshesDeformation& body = stage.Create("Car").Add<VehicleMeshesDeformation>();
    // One point at the blow, one near it and one out of its reach.
    const std::vector<Vec3> originals{{0, 0, 0}, {0.4f, 0, 0}, {2, 0, 0}};
    std::vector<Vec3> points = originals;
    // The originals stay as they are, so the depth of all 20 blows together is held against the
    // undented shape.
    for (int blow = 0; blow < 20; ++blow) body.DeformationMesh(points, originals, {Zero, {0, 0, -10}});
    EXPECT_NEAR(Length(points[0]), body.maxDeformation, 0.01f);
    EXPECT_GT(Distance(points[1], originals[1]), 0.05f);
    // Compared exactly, because a point out of reach must not move at all.
    EXPECT_EQ(points[2], originals[2]);
}

}  // namespace
}  // namespace game
