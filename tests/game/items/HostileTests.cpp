/*
 * Lets a client that keeps to no rules speak to the server, and checks that this harms nobody
 * else. Single lies come first, with the players' state compared as text; then shots and hits,
 * where honest cases stand beside false ones so that a server refusing everything fails too. At
 * the end, honest messages are handed to the WorldFuzzer to be mutated. Shots follow a fixed
 * order: a use, a shot, and a report of the hit in the name of the bullet.
 */
#include "engine/physics/Colliders.h"
#include "game/combat/Projectile.h"
#include "tests/game/items/BareFighter.h"
#include "tests/game/items/Fight.h"
#include "tests/game/world/Liars.h"
#include "tests/game/world/WorldFuzzer.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// A reference to a player's health, as it travels.
struct HealthAddress {
    uint32_t Player;
    uint8_t Component = ComponentNumber<Health>();
};

// Of account 2 the rounds are its own business.
std::string StateOf(int id) {
    Account kept;
    PlayerInventoryModule& things = ThingsOf(id);
    things.Save(kept);
    // Its slots may change by its own doing, but their number must not.
    if (id == 2) kept.Slots = std::to_string(things.slots.size());
    // Places count in steps of a fifth, so a small drift does not look like harm: 1.23 becomes
    // 6.65 and then 6.
    const Int3 place(PlaceOf(id) * 5.0f + 0.5f);
    return fmt::format("health {} dead {} funds {} at {} {} {} with {}", *HealthOf(id).currentHealth, *HealthOf(id).isDeath,
                       *PlayerNumber(id).funds, place.x, place.y, place.z, kept.Slots);
}

TEST(Liar, HarmsNobodyButItself) {
    // Says the same command to its own player, to a neighbour and to a foreigner. Arguments are
    // captured by value, because the lie is told after this call has returned.
    const auto slots = [](std::string_view command, auto... arguments) {
        return [=](BarePlayer& liar, const Known& known) {
            for (const uint32_t player : {liar.Player, known.Neighbour, known.Foreigner})
                SayOfThings(liar, player, command, arguments...);
        };
    };
    const auto health = [](std::string_view command, auto... arguments) {
        return [=](BarePlayer& liar, const Known& known) {
            for (const uint32_t player : {liar.Player, known.Neighbour})
                liar.Command(player, ComponentNumber<Health>(), FunctionHash("Health", command), arguments...);
        };
    };
    // Slot 0 holds the weapon and slot 1 the rounds; 67 is the first number past the last slot.
    const Lie lies[] = {
        {"merges slots that are not there", slots("CmdInventoryMerge", INT32_MIN, 5)},
        {"splits what it has not", slots("CmdInventorySplit", 9, 70)},
        {"makes rounds a weapon", slots("CmdSwapInventoryInventory", 1, 0)},
        {"drops its weapon", slots("CmdDropItem", 0)},
        {"drops nothing", slots("CmdDropAndRemoveItem", 66, true)},
        {"uses what it has not", slots("CmdUseItem", 67)},
        {"falls from no aeroplane", health("CmdFallFromVehicle", 2), false, true, 8},
        {"hurts before it shoots",
         [](BarePlayer& liar, const Known& known) { SayOfShots(liar, "CmdTakeDamage", HealthAddress{known.Neighbour}, 20); }},
    };
    ExpectHarmless(lies, StateOf, [] { Put(1, {0, 0, 20}); });
}

// A real player as the victim, and a bare client with account 2 that says whatever a test wants.
// The first Run gives both time to arrive.
struct Shooting : testing::Test {
    TestWorld world;
    TestPeer& victim = world.Join(1);
    BarePlayer& liar = world.AddBare(Request{TokenOf(2), "Alpha"});

    Shooting() { world.Run(0.3f); }
    // Says something as the bare client and then lets the server hear it and act on it.
    template <typename Work>
    void Lie(const Work& work, float seconds = 0.2f) {
        world.Den.Do(work);
        world.Run(seconds);
    }
    size_t CountShots() {
        return world.Server.Do([] { return Stage::Current().FindAll<Projectile>().size(); });
    }
};

TEST_F(Shooting, NeedsAUseAndAMuzzleInItsHand) {
    // Shots is what the server must hold afterwards; cases that leave it out expect none.
    struct Case {
        const char* What;
        std::function<void(BarePlayer&)> Tell;
        size_t Shots = 0;
    };
    // One use pays for one shot, and a second use within the pause pays for nothing. Speed 300 is
    // accepted and 301 is not.
    const Case cases[] = {
        {"honest", [](BarePlayer& liar) { Use(liar), Shoot(liar, Zero, Forward); }, 1},
        {"without a use", [](BarePlayer& liar) { Shoot(liar, Zero, Forward); }},
        {"twice by one use", [](BarePlayer& liar) { Use(liar), Shoot(liar, Zero, Forward), Shoot(liar, Zero, Forward); }, 1},
        {"before the pause is over",
         [](BarePlayer& liar) { Use(liar), Use(liar), Shoot(liar, Zero, Forward), Shoot(liar, Zero, Up); }, 1},
        {"from beside itself",
         [](BarePlayer& liar) {
             // The muzzle is 4 units ahead of the shooter, where no hand of his can be.
             Use(liar), Shoot(liar, Zero, Forward, {0, 1, 4});
         }},
        {"too fast", [](BarePlayer& liar) { Use(liar), Shoot(liar, Zero, Forward, Up, 301); }},
        {"nowhere", [](BarePlayer& liar) { Use(liar), Shoot(liar, Zero, Zero); }},
        {"a rocket from a revolver",
         [](BarePlayer& liar) {
             Use(liar), SayOfThings(liar, liar.Player, "CmdShootRocket", liar.Position + Up, Identity, Forward, 300.0f);
         }},
    };
    for (const Case& each : cases) {
        Lie([&] { each.Tell(liar); });
        EXPECT_EQ(CountShots(), each.Shots) << each.What;
        // Waits until the bullets have ended their life, so that the next case counts from none.
        world.Run(Projectile::SecondsOfLife);
        EXPECT_EQ(CountShots(), 0u) << each.What;
    }
    world.Server.Do([] { HealthOf(2).TakeDamage(100, AttackType::Gun, "P1"); });
    Lie([&] { Use(liar), Shoot(liar, Zero, Forward); });
    EXPECT_EQ(CountShots(), 0u) << "the dead don't shoot";
}

TEST_F(Shooting, HitsOnlyWhatItCanHaveMet) {
    // Harm is the health the victim must have lost in the end, and stays 0 for reports to be
    // refused.
    struct Case {
        const char* What;
        Vec3 Victim;  // seen from the shooter
        Vec3 Way = Forward;
        float Seconds = 0.2f;  // until the report, after the shot has arrived
        int Damage = 20, Reports = 1;
        bool HasWall = false;
        int Harm = 0;
    };
    // At 300 units a second a shot needs 0.1 s for 30 units, so the usual report comes after it
    // has arrived. In "too soon" the victim is 100 away, a third of a second, and the report comes
    // after 0.04 s, when the shot has gone 12. The wall stands at 15, so 14 is before it and 16
    // behind. Three reports of one bullet harm once, and 2.5 to the side is still believed while 4
    // is not.
    const Case cases[] = {
        {.What = "honest", .Victim = {0, 0, 30}, .Harm = 20},
        {.What = "he has gone on", .Victim = {2.5f, 0, 30}, .Harm = 20},
        {.What = "right before the muzzle", .Victim = {0, 0, 0.3f}, .Harm = 20},
        {.What = "twice", .Victim = {0, 0, 30}, .Reports = 3, .Harm = 20},
        {.What = "beside the way", .Victim = {4, 0, 30}},
        {.What = "behind the shooter", .Victim = {0, 0, -5}},
        {.What = "too soon", .Victim = {0, 0, 100}, .Seconds = 0},
        {.What = "too much", .Victim = {0, 0, 30}, .Damage = 21},
        {.What = "healing", .Victim = {0, 0, 30}, .Damage = -20},
        {.What = "behind a wall", .Victim = {0, 0, 30}, .HasWall = true},
        {.What = "close behind a wall", .Victim = {0, 0, 16}, .HasWall = true},
        {.What = "before a wall", .Victim = {0, 0, 14}, .HasWall = true, .Harm = 20},
    };
    const Vec3 shooter = liar.Position;
    const uint32_t target = world.Server.Do([] { return PlayerNumber(1).NetId(); });
    for (const Case& each : cases) {
        SCOPED_TRACE(each.What);
        world.Server.Do([&] {
            // Cases share one victim, so each begins with full health.
            HealthOf(1).currentHealth = 100;
            Put(1, shooter + each.Victim);
            if (!each.HasWall) return;
            SceneObject& wall =
                PlayerNumber(1).Place()->Copy(Stage::Current().CreateTemplate("Wall"), shooter + Forward * 15.0f);
            wall.Add<BoxCollider>().SetSize({20, 6, 0.2f});
        });
        world.Run(1);
        // The 0.04 s let the bullet reach the liar even when Seconds is 0; SayOfShots speaks for
        // bullets among its objects and would otherwise say nothing.
        Lie([&] { Use(liar), Shoot(liar, Zero, each.Way); }, 0.04f + each.Seconds);
        Lie([&] {
            for (int i = 0; i < each.Reports; ++i) SayOfShots(liar, "CmdTakeDamage", HealthAddress{target}, each.Damage);
        });
        EXPECT_EQ(world.Server.Do([] { return 100 - HealthOf(1).currentHealth; }), each.Harm);
        world.Server.Do([] { Destroy(PlayerNumber(1).Place()->Find("Wall")); });
        // Old bullets must be gone, or SayOfShots would report for them too in the next case.
        world.Run(Projectile::SecondsOfLife);
    }
}

// Packs a command for the client's own player as bytes, without sending it.
Bytes Said(const BarePlayer& client, uint8_t component, int32_t function, const auto&... arguments) {
    NetWriter body;
    body.Write(arguments...);
    return Pack(client.CommandFor(client.Player, component, function, body.View()));
}

// What honest fighters say, for the WorldFuzzer to mutate.
const bool isFighting = [] {
    // Keeps its arguments by value, as the messages are made long after this has run. The command
    // is kept as a view, so it must be a literal or live as long.
    const auto things = [](std::string_view command, const auto&... arguments) {
        return [=](const BarePlayer& client, RandomGenerator&) {
            return Said(client, ComponentNumber<PlayerInventoryModule>(), FunctionHash(InventoryClass, command), arguments...);
        };
    };
    auto& messages = WorldFuzzer::MoreMessages;
    messages.emplace_back(things("CmdUseItem", 0));
    messages.emplace_back(things("CmdAim"));
    messages.emplace_back(things("CmdInventorySplit", 1, 9));
    messages.emplace_back(things("CmdDropItem", 9));
    messages.emplace_back(things("CmdSwapInventoryInventory", 9, 12));
    messages.emplace_back([](const BarePlayer& client, RandomGenerator&) {
        const Vec3 muzzle = client.Position + Vec3(0, 1.4f, 0.5f);
        return Said(client, ComponentNumber<PlayerInventoryModule>(), FunctionHash(InventoryClass, "CmdShootBullet"), muzzle,
                    Identity, muzzle, Identity, Forward, 300.0f);
    });
    messages.emplace_back([](const BarePlayer& client, RandomGenerator& random) {
        NetWriter body;
        // The victim is a small random number, which may or may not belong to somebody.
        body.Write(HealthAddress{static_cast<uint32_t>(random.NextInt(0, 8))}, 20);
        // Takes the first object of its own, bullet or not, and speaks in the name of 0 if it has
        // none.
        const auto own = std::ranges::find_if(client.Objects, [](const auto& each) { return each.second.IsMine; });
        return Pack(client.CommandFor(own == client.Objects.end() ? 0 : own->first, 0,
                                      FunctionHash("Projectile", "CmdTakeDamage"), body.View()));
    });
    // The value serves to have the messages registered while the program starts, before the tests
    // run.
    return true;
}();

TEST(Liar, CannotHarmByMutationsOfAFight) {
    ASSERT_TRUE(isFighting);
    WorldFuzzer fuzzer(2);
    for (int frame = 0; frame < 400; ++frame) fuzzer.Frame();
    fuzzer.Finish();
    // Guards against a run that passes because hardly anything was said.
    EXPECT_GT(fuzzer.Messages, 100);
}

}  // namespace
}  // namespace game
