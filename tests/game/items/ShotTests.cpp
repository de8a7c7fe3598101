/*
 * Fires the game's weapons over a simulated network and checks the damage, ammunition and deaths
 * that the peers read. A test builds a TestWorld, joins players, places them from the server with
 * Put, then presses a player's mouse buttons and lets time pass with Run. Do runs a lambda as one
 * peer, so the same check can be put to the server and to a client's copy. The shooters press the
 * right button before the left one. A revolver hit takes 20 of 100 health, and most expected
 * values build on that.
 */
#include "engine/physics/Colliders.h"
#include "engine/scene/Layers.h"
#include "game/combat/Projectile.h"
#include "game/rig/HitArcs.h"
#include "game/world/Situation.h"
#include "tests/game/items/Fight.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Automatic, two shots a second, twelve rounds.
void MakeWeaponAutomatic() {
    // The test runs this on each peer, so that shooter and server reckon with the same rate. With
    // 0.5 s between shots, a trigger held for 1.9 s fires at 0, 0.5, 1 and 1.5 s, which makes
    // four; a fifth would come at 2 s.
    Revolver().automatic = true;
    Revolver().cooldownInSeconds = 0.5f;
}
// Each entry is one slot: its index, the hash of the item's name, the amount and a last number
// that is 0.0 here. Slot 0 holds one revolver and slot 1 twelve rounds, in the form that Restore
// takes.
std::string TwelveRounds() { return fmt::format("[[0,{},1,0.0],[1,{},12,0.0]]", StableHash("Revolver"), StableHash("Rounds")); }

// The parameter: A is the host.
struct Fight : testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, Fight, testing::Bool());

// Four hits with the trigger held leave 100 - 4 * 20 = 20, and a single click brings the fifth,
// which kills. The test then follows the dead man until he rises again, and it asks all peers, so
// a value that stays on the server or differs on one client fails it.
TEST_P(Fight, FiveHitsKillAndEverybodyReadsIt) {
    const auto line = [](uint32_t seed) { return LinkConditions{.Delay = 0.05f, .Jitter = 0.02f, .Seed = seed}; };
    TestWorld world(TestNetwork::Over::Loopback, GetParam() ? 1 : 0);
    if (GetParam()) world.Run(0.5f);
    // As host, a is just another name for world.Server, which got account 1 in the constructor.
    // Otherwise a joins over a line of its own. The different seeds keep the three lines from
    // varying in step.
    TestPeer &a = GetParam() ? world.Server : world.Join(1, "Alpha", line(1)), &b = world.Join(2, "Alpha", line(2)),
             &c = world.Join(3, "Alpha", line(3));
    // With a host, the server stands in this list twice, which only repeats settings and checks.
    // Where a player must count once, as for the news, the loops go over a, b and c instead.
    const std::array peers{&world.Server, &a, &b, &c};
    for (TestPeer* peer : peers) peer->Do(MakeWeaponAutomatic);
    world.Server.Do([] { ThingsOf(1).Restore({.Slots = TwelveRounds()}); });

    std::vector<std::string> news;
    for (TestPeer* peer : {&a, &b, &c}) {
        peer->Do([&] {
            // The parts are joined without a gap: "P1" killing "P2" with attack type 3 gives
            // "P1P23". All three players write to the same list, so one death must leave three
            // equal entries.
            Health::OnDeathConfirmed->Add([&](const std::string& killer, const std::string& killed, AttackType kind) {
                news.push_back(killer + killed + std::to_string(static_cast<int>(kind)));
            });
        });
    }
    for (TestPeer* peer : {&a, &b, &c}) peer->Do([] { Stage::Current().Create("Arcs").Add<HitArcs>(); });
    world.Server.Do([] { Put(1, Zero), Put(2, {0, 0, 30}), Put(3, {9, 0, 9}); });
    a.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(1);
    LookAt(world, a, {0, 1.2f, 30});

    a.Do([] { Devices().Press(MouseButton::Left); });
    world.Run(1.9f);
    a.Do([] { Devices().Release(MouseButton::Left); });
    world.Run(0.6f);
    for (TestPeer* peer : peers) {
        peer->Do([] {
            EXPECT_EQ(RoundsOf(1), 8);
            EXPECT_EQ(HealthOf(2).currentHealth, 20);
            EXPECT_EQ(HealthOf(1).currentHealth, 100);
        });
    }
    EXPECT_TRUE(news.empty());
    // After four hits the arcs may show on b's screen alone, since he is the one who was hit; the
    // shooter and the bystander c must have none.
    const auto seesShooter = [] { return !Stage::Current().FindFirst<HitArcs>()->IsEmpty(); };
    a.Do([&] { EXPECT_FALSE(seesShooter()); });
    b.Do([&] { EXPECT_TRUE(seesShooter()); });
    c.Do([&] { EXPECT_FALSE(seesShooter()); });

    a.Do([] { Devices().Press(MouseButton::Left), Devices().Release(MouseButton::Left); });  // within one frame
    world.Run(0.7f);
    EXPECT_EQ(news, std::vector<std::string>(3, "P1P23"));
    // The server's position of the fall is the yardstick for the next checks: the money must lie 2
    // m in front of it, and the body must still be there seconds later.
    const Vec3 fallen = world.Server.Do([] { return PlaceOf(2); });
    for (TestPeer* peer : peers) {
        peer->Do([&] {
            EXPECT_TRUE(HealthOf(2).isDeath && PlayerNumber(2).IsDead());
            const SceneObject* money = PlayerNumber(2).Place()->Find("DroppedMoney");
            ASSERT_TRUE(money);
            // The money's position is in world coordinates and fallen is relative to the Place, so
            // the origin has to come off first.
            EXPECT_LT(Distance(money->Position() - PlayerNumber(2).Place()->Origin(), fallen + Forward * 2.0f), 0.01f);
        });
    }

    // He can't creep away, and nothing more happens to him.
    b.Do([] { Devices().Press(Key::W); });
    world.Run(3);
    world.Server.Do([&] {
        // Damage to a dead man must not count as another death: the news is still three entries
        // long when it is checked again below.
        HealthOf(2).TakeDamage(500, AttackType::Car, "P3");
        EXPECT_LT(Distance(PlaceOf(2), fallen), 0.01f);
    });
    // The key must be up before he rises, or he would walk off the spawn point that is checked
    // below.
    b.Do([] { Devices().ReleaseAll(); });
    // Since the fatal click 0.7 + 3 + 3.2 = 6.9 s have passed and he must still be dead; at 7.7 s
    // he must be up. The two checks enclose the moment of his return.
    world.Run(3.2f);
    EXPECT_TRUE(world.Server.Do([] { return *HealthOf(2).isDeath; }));
    world.Run(0.8f);
    EXPECT_EQ(news.size(), 3u);
    for (TestPeer* peer : peers) {
        peer->Do([&] {
            EXPECT_FALSE(HealthOf(2).isDeath || PlayerNumber(2).IsDead());
            EXPECT_EQ(HealthOf(2).currentHealth, 100);
            // Any of the spawn points will do. Both positions are flattened, so a difference in
            // height doesn't matter.
            bool isOnPoint = false;
            for (const SceneObject* point : PlayerNumber(2).Place()->FindAllWithTag("PlayerSpawnPoint"))
                isOnPoint |= Distance(Flat(point->Position()), Flat(PlayerNumber(2).Owner().Position())) < 0.05f;
            EXPECT_TRUE(isOnPoint);
        });
    }
    const Vec3 risen = world.Server.Do([] { return PlaceOf(2); });
    // The same key moved him less than 1 cm while he was dead; now one second of it must carry him
    // more than 1 m.
    b.Do([] { Devices().Press(Key::W); });
    world.Run(1);
    EXPECT_GT(Distance(world.Server.Do([] { return PlaceOf(2); }), risen), 1);
}

// The server sees him elsewhere: both lines are slow.
TEST(Fights, WhatTheShooterSeesIsWhatHeHits) {
    TestWorld world;
    TestPeer &a = world.Join(1, "Alpha", {.Delay = 0.08f, .Jitter = 0.02f}),
             &b = world.Join(2, "Alpha", {.Delay = 0.08f, .Jitter = 0.02f, .Seed = 2});
    world.Server.Do([] { Put(1, Zero), Put(2, {-14, 0, -9}); });  // no car stands there
    a.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(1);
    b.Do([] { Devices().Press(Key::D), Devices().Press(Key::Shift); });
    world.Run(1);
    // Aims anew for each frame at the place where a sees b, because b runs on in the meantime and
    // a single LookAt would fall behind him.
    const auto follow = [&](int frames) {
        const Vec3 ahead{0.35f, 1.2f, 0};  // the view comes after him
        while (frames-- > 0) LookAt(world, a, a.Do([] { return PlaceOf(2); }) + ahead, /*frames=*/1);
    };
    // The aim goes on for ten frames while the button is down, so it is still on him when the shot
    // leaves. Letting go makes the next press a new shot. All four must hit to leave 100 - 4 * 20
    // = 20.
    for (int shot = 1; shot <= 4; ++shot) {
        follow(20);
        a.Do([] { Devices().Press(MouseButton::Left); });
        follow(10);
        a.Do([] { Devices().Release(MouseButton::Left); });
    }
    world.Run(0.5f);
    EXPECT_EQ(world.Server.Do([] { return *HealthOf(2).currentHealth; }), 20);
}

// The server may hear of a shot late, and of its hit in time.
TEST(Fights, HitsCountAtAnyDistanceOverABadLine) {
    TestWorld world;
    TestPeer& a = world.Join(1, "Alpha", {.Delay = 0.03f, .Jitter = 0.03f, .Loss = 0.05f});
    world.Join(2);
    world.Server.Do([] { Put(1, Zero), Put(2, {0, 0, 100}); });
    a.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(1);
    LookAt(world, a, {0, 1.2f, 100});
    // Each shot is judged by itself: the health goes back to 100 afterwards, so 80 is right for
    // all fifteen, and a hit that is lost or counted twice shows up with its number. The second of
    // waiting lets late messages arrive first.
    for (int shot = 1; shot <= 15; ++shot) {
        a.Do([] { Devices().Press(MouseButton::Left); });
        LookAt(world, a, {0, 1.2f, 100}, 10);
        a.Do([] { Devices().Release(MouseButton::Left); });
        world.Run(1);
        world.Server.Do([&] {
            EXPECT_EQ(HealthOf(2).currentHealth, 80) << shot;
            HealthOf(2).currentHealth = 100;
        });
    }
}

TEST(Fights, TheHostsOwnTrafficStopsNoShotOfHisGuests) {
    TestWorld world(TestNetwork::Over::Loopback, /*hostAccount=*/1);
    world.Run(0.5f);
    TestPeer& guest = world.Join(2);
    world.Server.Do([] {
        Put(1, {0, 0, 30}), Put(2, Zero);
        // The car is put in the server's scene alone, halfway along the 30 m between guest and
        // host. The guest has no such car in his way, and his hit must still take 20 from the
        // host.
        SceneObject& car = PlayerNumber(1).Place()->Copy(Stage::Current().CreateTemplate("Car"),
                                                         PlayerNumber(1).Place()->Origin() + Forward * 15.0f);
        car.SetLayer(Layers::IndexOf("Car"));
        car.Add<BoxCollider>().SetSize({5, 4, 2});
    });
    guest.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(1);
    LookAt(world, guest, {0, 1.2f, 30});
    guest.Do([] { Devices().Press(MouseButton::Left); });
    world.Run(0.5f);
    EXPECT_EQ(world.Server.Do([] { return *HealthOf(1).currentHealth; }), 80);
}

TEST(TommyGun, FiresOnForAsLongAsTheTriggerIsHeld) {
    for (const float jitter : {0.0f, 0.03f}) {
        TestWorld world;
        TestPeer& me = world.Join(1, "Alpha", {.Delay = 0.05f, .Jitter = jitter});
        world.Server.Do([] {
            ThingsOf(1).Restore(
                {.Slots = fmt::format("[[0,{},1,0.0],[1,{},200,0.0]]", StableHash("Tommy gun"), StableHash("Rounds"))});
        });
        world.Run(0.5f);
        me.Do([] { Devices().Press(MouseButton::Right), Devices().Press(MouseButton::Left); });
        world.Run(6.5f);
        me.Do([] { Devices().ReleaseAll(); });
        world.Run(0.5f);
        // Of 200 rounds about 50 must be gone after 6.5 s, one every 0.13 s. Shots dropped because
        // their messages came unevenly would leave more than 152, so the second pass repeats this
        // with jitter.
        EXPECT_NEAR(me.Do([] { return RoundsOf(1); }), 150, 2) << jitter;
    }
}

TEST(Rockets, HarmAllWhoStandAround) {
    TestWorld world;
    TestPeer &a = world.Join(1), &b = world.Join(2), &c = world.Join(3);
    world.Server.Do([] {
        ThingsOf(1).Restore(
            {.Slots = fmt::format("[[0,{},1,0.0],[1,{},2,0.0]]", StableHash("Rocket launcher"), StableHash("Rockets"))});
        // The rocket is aimed at b. c stands 3 m to the side and 2 m further on, about 3.6 m from
        // him, and must die too, while the shooter 30 m away must live.
        Put(1, Zero), Put(2, {0, 0, 30}), Put(3, {3, 0, 32});
    });
    a.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(1);
    LookAt(world, a, {0, 1.2f, 30});
    a.Do([] { Devices().Press(MouseButton::Left); });
    world.Run(1.5f);
    for (TestPeer* peer : {&world.Server, &a, &b, &c}) {
        peer->Do([] {
            EXPECT_TRUE(HealthOf(2).isDeath && HealthOf(3).isDeath && !HealthOf(1).isDeath);
            EXPECT_EQ(RoundsOf(1), 1);
        });
    }
    world.Run(12);
    EXPECT_FALSE(a.Do([] { return Stage::Current().Find("Blast") || Stage::Current().Find("Rocket"); }));
}

TEST(Barrels, BlowUpAtTheSecondShotWithAllWhoStandThere) {
    TestWorld world;
    TestPeer &a = world.Join(1), &b = world.Join(2);
    const Vec3 barrel{9.2f, 0, -24.6f};
    world.Server.Do([&] { Put(1, barrel - Forward * 13.0f), Put(2, barrel + Right * 5.0f); });
    a.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(1);
    LookAt(world, a, barrel + Up * 0.5f);
    // isWhole is true for the first shot and false for the second, so the same two checks serve
    // both: first b lives and nothing is "Burnt", then both are reversed.
    for (const bool isWhole : {true, false}) {
        a.Do([] { Devices().Press(MouseButton::Left); });
        world.Run(0.3f);
        a.Do([] { Devices().Release(MouseButton::Left); });
        world.Run(0.4f);
        EXPECT_EQ(world.Server.Do([] { return *HealthOf(2).isDeath; }), !isWhole);
        EXPECT_EQ(b.Do([] { return Stage::Current().Find("Burnt") != nullptr; }), !isWhole);
    }
    // He was put 13 m away, so the blast must have moved him by more than 0.3 m.
    EXPECT_GT(a.Do([&] { return Distance(PlaceOf(1), barrel); }), 13.3f) << "it throws him back";
    // Who joins afterwards must find the burnt barrel, which is a lasting state, but not the
    // blast, which is over.
    TestPeer& late = world.Join(3);
    EXPECT_TRUE(late.Do([] { return Stage::Current().Find("Burnt") && !Stage::Current().Find("Blast"); }));
}

// At 15 frames a second a bullet of 300 m/s goes 20 m in one.
TEST(Bullets, StrikePeopleAndNeverTheShooterNorWhoStandsBehindAWall) {
    TestWorld world;
    TestPeer &a = world.Join(1), &b = world.Join(2);
    // Steps the peers at 15 frames a second, which world.Run wouldn't do. Parts of a frame are
    // rounded up: 0.3 s is 4.5 frames and gives 5.
    const auto run = [&](float seconds) {
        for (int frame = 0; frame < seconds * 15; ++frame) {
            for (TestPeer* peer : {&world.Server, &a, &b}) peer->Frame(1 / 15.0f);
        }
    };
    // Returns what b lacks to 100 health, so it must be set back to 100 before the next call if he
    // was hit. The time after the release lets the bullet arrive: 45 m takes three steps of 20 m.
    const auto fire = [&] {
        a.Do([] { Devices().Press(MouseButton::Left); });
        run(0.3f);
        a.Do([] { Devices().Release(MouseButton::Left); });
        run(0.7f);
        return world.Server.Do([] { return 100 - HealthOf(2).currentHealth; });
    };
    world.Server.Do([] { Put(1, Zero), Put(2, {0, 0, 27}); });
    a.Do([] { Devices().Press(MouseButton::Right); });
    run(1);
    LookAt(world, a, {0, 1.2f, 27});
    EXPECT_EQ(fire(), 20);
    for (const float distance : {0.3f, 0.8f, 3.1f, 45.0f}) {
        world.Server.Do([&] { HealthOf(2).currentHealth = 100, Put(2, {0, 0, distance}); });
        run(0.5f);
        // Under 2 m the aim stays on a point 30 m ahead on the same line, not on a spot right in
        // front of the shooter.
        LookAt(world, a, {0, 1.2f, distance < 2 ? 30 : distance});
        EXPECT_EQ(fire(), 20) << distance;
    }
    std::vector<SceneObject*> walls;
    // Each peer has its own scene, so the wall is built in all three. walls keeps them in this
    // order, and the loop that changes their layer must go through the peers in the same order to
    // give each its own wall.
    for (TestPeer* peer : {&world.Server, &a, &b}) {
        peer->Do([&] {
            NetworkPlace& place = *PlayerNumber(1).Place();
            SceneObject& wall = place.Copy(Stage::Current().CreateTemplate("Wall"), place.Origin() + Forward * 0.4f);
            wall.Add<BoxCollider>().SetSize({20, 6, 0.1f});  // the muzzle pokes through it
            walls.push_back(&wall);
        });
    }
    world.Server.Do([] { HealthOf(2).currentHealth = 100; });
    EXPECT_EQ(fire(), 0);
    EXPECT_EQ(world.Server.Do([] { return *HealthOf(1).currentHealth; }), 100);

    for (size_t i = 0; TestPeer * peer : {&world.Server, &a, &b})
        peer->Do([&] { walls[i++]->SetLayer(Layers::IndexOf("Barrier")); });
    EXPECT_GT(fire(), 0) << "that only holds back who walks";
}

}  // namespace
}  // namespace game
