/*
 * Checks how computer-played characters behave on a server with two clients joined. A test changes
 * the world inside Server.Do, lets time pass with world.Run, then asks the peers what they see.
 * The bot lookups read the stage of whichever peer is current, so they belong inside a Do, and a
 * bot found on one peer must not be carried to another. Many waits are set just before and just
 * after a change in behaviour, so they depend on the bots' own delays.
 */
#include "engine/animation/Animator.h"
#include "engine/scene/Layers.h"
#include "game/bots/PlayerAI.h"
#include "game/combat/ManageTPController.h"
#include "game/combat/Projectile.h"
#include "game/vehicles/CarAI.h"
#include "tests/game/bots/MeadowWorld.h"
#include "tests/game/vehicles/Garage.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// These ask the current peer. Bots are numbered as content/World/Instance.template lists them; the fourth one has a car.
std::vector<PlayerAI*> Bots() {
    // Sorting by NetId gives the peers one common order, so Stroller() and Driver() mean the same
    // bot on the server and on a client.
    std::vector<PlayerAI*> bots = Stage::Current().FindAll<PlayerAI>();
    std::erase_if(bots, [](const PlayerAI* each) { return !each->isSetAsAi; });
    std::ranges::sort(bots, {}, &PlayerAI::NetId);
    return bots;
}
PlayerAI& Stroller() { return *Bots().front(); }
PlayerAI& Driver() { return *Bots().at(3); }
bool Rides(const PlayerAI& bot) { return bot.Owner().Get<PlayerInteraction>()->State() == Ride::Seated; }
bool HasPose(const PlayerAI& bot, const char* name) {
    return bot.Owner().Get<Animator>()->CurrentState(/*layer=*/2).IsName(name);
}

struct Bot : testing::Test {
    MeadowWorld world;
    TestPeer &ann = world.Join(1), &bob = world.Join(2);

    Bot() {
        PutAnn({110, 0, 90});
        world.Run(0.5f);
    }
    void PutAnn(const Vec3& place) {
        world.Server.Do([&] {
            PlayerNumber(1).Owner().Get<NetworkTransform>()->Teleport(PlayerNumber(1).Place()->Origin() + place, Identity);
        });
    }
    // Takes a function, not a bot, so that the lookup happens on the server inside Do. The origin
    // is subtracted because PutAnn adds one: a bot at origin + (10, 0, 5) gives (10, 0, 9).
    void PutAnnBeside(PlayerAI& (*bot)()) {
        PutAnn(world.Server.Do([&] { return bot().Owner().Position() - bot().Place()->Origin() + Vec3(0, 0, 4); }));
    }
    void Aim(int32_t value) {
        world.Server.Do([&] { PlayerNumber(1).Owner().Get<ManageTPController>()->aimValue = value; });
    }
    void ShootPast(PlayerAI& (*bot)()) {
        world.Server.Do([&] {
            // At speed 100 the bullet makes up the 30 behind in about 0.3 s and passes 10 to the
            // side of the bot.
            const Vec3 start = bot().Owner().Position() + Vec3(10, 1.2f, -30);
            SceneObject& bullet = bot().Make(*Assets::LoadTemplate("World/Shots/Bullet"), start);
            bullet.Get<Projectile>()->SetupProjectile_ServerSide(PlayerNumber(1).Owner(), "P1", Forward * 100.0f);
            NetworkServer::Spawn(bullet);
        });
    }
    // Each client runs isTrue against its own copies, so the lambda has to look its bot up itself.
    template <typename F>
    void ExpectOnClients(const F& isTrue) {
        for (TestPeer* peer : {&ann, &bob}) EXPECT_TRUE(peer->Do(isTrue));
    }
};

TEST_F(Bot, FearsWeaponsAndRaisesItsHandsBeforeThem) {
    PutAnnBeside(&Stroller);
    world.Run(0.5f);
    ExpectOnClients([] { return HasPose(Stroller(), "FearfulWalk"); });
    PutAnn({110, 0, 90});
    world.Run(5);
    ExpectOnClients([] { return HasPose(Stroller(), "Free"); });

    PutAnnBeside(&Stroller);
    Aim(1);
    world.Run(0.6f);
    ExpectOnClients([] { return HasPose(Stroller(), "HandsUp"); });
    const Vec3 place = world.Server.Do([] { return Stroller().Owner().Position(); });
    // The hands are still up 0.6 + 2.3 = 2.9 s after the aim, and at 3.9 s the bot must be
    // running. The change has to fall between the two.
    world.Run(2.3f);
    ExpectOnClients([] { return HasPose(Stroller(), "HandsUp"); });
    EXPECT_LT(Distance(place, world.Server.Do([] { return Stroller().Owner().Position(); })), 0.5f);
    // The length between two unit vectors is nearly their angle in radians, so 0.1 allows about 6
    // degrees.
    EXPECT_LT(world.Server.Do([] {
        const Vec3 way = PlayerNumber(1).Owner().Position() - Stroller().Owner().Position();
        return Length(Normalized(Flat(way)) - Stroller().Owner().Forward());
    }),
              0.1f);

    world.Run(1);
    ExpectOnClients([] { return HasPose(Stroller(), "FearfulRunning"); });
    const auto away = [&] { return world.Server.Do([] { return Distance(Stroller().Owner().Position(), PlaceOf(1)); }); };
    const float before = away();
    world.Run(3);
    EXPECT_GT(away(), before + 10);
    // Fear outlasts its cause: with Ann gone and her aim lowered it still holds after 25 s and is
    // over by 27 s. After mere closeness, above, 5 s were enough.
    PutAnn({110, 0, 90});
    Aim(0);
    world.Run(25);
    EXPECT_TRUE(world.Server.Do([] { return *Stroller().isfearful; }));
    world.Run(2);
    ExpectOnClients([] { return HasPose(Stroller(), "Free"); });
}

TEST_F(Bot, DrivesFromWaypointToWaypointUntilItHearsAShot) {
    world.Run(10);
    ASSERT_TRUE(world.Server.Do([] { return Rides(Driver()); }));
    std::set<const SceneObject*> destinations;
    for (int i = 0; i < 60; ++i) {
        world.Run(1);
        world.Server.Do([&] {
            const SceneObject& car = Driver().Owner().Get<PlayerInteraction>()->MyVehicle()->Owner();
            destinations.insert(car.Get<CarAI>()->currentWaypoint.Get());
            // A car that stops at one of the 60 looks fails here, since each speed must lie
            // between 9.5 and 12.5.
            EXPECT_NEAR(Vehicle::SpeedOf(car), 11, 1.5f);
        });
    }
    EXPECT_GT(destinations.size(), 5u);

    ShootPast(&Driver);
    world.Run(3);
    ExpectOnClients([] { return HasPose(Driver(), "FearfulRunning"); });
    world.Run(30);
    EXPECT_LT(world.Server.Do([] {
        return Distance(Driver().Owner().Position(), Driver().Place()->FindWithTag("BOTWAYPOINT")->Position());
    }),
              2);
    ExpectOnClients([] { return *Driver().isStopped && HasPose(Driver(), "Free"); });
}

TEST_F(Bot, GetsOutWithItsHandsUpBeforeAWeapon) {
    world.Run(10);
    PutAnnBeside(&Driver);
    Aim(1);
    // The hands go up while he is still seated; he has 5 s more to get out and run.
    world.Run(0.6f);
    ExpectOnClients([] { return Rides(Driver()) && HasPose(Driver(), "HandsUp"); });
    ExpectOnClients([] {
        const VehicleSync& car = *Driver().Owner().Get<PlayerInteraction>()->MyVehicle();
        return car.CanBeEntered(0) && !car.CanBeEntered(1);  // he can be pulled out, but takes nobody along
    });
    world.Run(5);
    ExpectOnClients([] { return !Rides(Driver()) && HasPose(Driver(), "FearfulRunning"); });
}

TEST_F(Bot, StandsOnLandAgainAfterItOrItsCarFellIntoTheWater) {
    world.Run(10);
    world.Server.Do([] {
        SceneObject& lake = Stage::Current().Create("Lake", &PlayerNumber(1).instance->Owner());
        lake.SetTag("Water");
        lake.SetLayer(Layers::IndexOf("Unaimed"));
        lake.SetLocalPosition({70, 0, 0});
        BoxCollider& water = lake.Add<BoxCollider>();
        water.SetSize({20, 2, 20});
        water.SetTrigger(true);
        // For the driver it is the car that is moved. The 10 s above give him time to get in, as
        // MyVehicle() is dereferenced here.
        for (const SceneObject* each : {&Stroller().Owner(), &Driver().Owner().Get<PlayerInteraction>()->MyVehicle()->Owner()})
            each->Get<NetworkTransform>()->Teleport(lake.Position(), Identity);
    });
    world.Run(2);
    for (TestPeer* peer : {&world.Server, &ann}) {
        EXPECT_LT(peer->Do([] { return Stroller().Owner().Position().x; }), 50);
        EXPECT_LT(peer->Do([] { return Driver().Owner().Position().x; }), 50);
    }
}

TEST_F(Bot, StrollsFromWaypointToWaypointUntilItDiesAndIsReplaced) {
    std::set<const SceneObject*> destinations;
    const uint32_t first = world.Server.Do([] { return Stroller().NetId(); });
    for (int i = 0; i < 120; ++i) {
        world.Run(1);
        world.Server.Do([&] { destinations.insert(Stroller().Destination()); });
    }
    EXPECT_GT(destinations.size(), 3u);
    const size_t count = world.Server.Do([] { return Bots().size(); });
    world.Server.Do([] { Stroller().Owner().Get<Health>()->TakeDamage(100, AttackType::Gun, "P1"); });
    // The dead bot stays for 29 s and must be gone by 31 s. Stroller() then names whichever bot
    // has the lowest NetId, so it is the unchanged count that shows a replacement came.
    world.Run(29);
    EXPECT_EQ(world.Server.Do([] { return Stroller().NetId(); }), first);
    world.Run(2);
    EXPECT_NE(world.Server.Do([] { return Stroller().NetId(); }), first);
    for (TestPeer* peer : {&world.Server, &ann, &bob}) EXPECT_EQ(peer->Do([] { return Bots().size(); }), count);
}

}  // namespace
}  // namespace game
