#include "engine/net/NetworkPlace.h"
#include "engine/physics/Colliders.h"
#include "engine/ui/Elements.h"
#include "engine/ui/OnScreen.h"
#include "game/items/ItemDrop.h"
#include "game/screens/WorldLabel.h"
#include "game/trade/ItemShop.h"
#include "tests/game/trade/Trader.h"

#include <gtest/gtest.h>

namespace game {
namespace {

std::vector<ItemDrop*> Drops(std::string_view name) {
    std::vector<ItemDrop*> drops = PlayerNumber(1).Place()->FindAll<ItemDrop>();
    std::erase_if(drops, [&](const ItemDrop* drop) { return !(*drop->item == Item::Of(name)); });
    return drops;
}
int AmountOf(int id, std::string_view name) {
    int sum = 0;
    for (const ItemSlot& slot : ThingsOf(id).slots) sum += slot.Item.Kind() == &Kind(name) ? slot.amount : 0;
    return sum;
}

// At the stand and the machine that content/World/Instance.template places.
struct Trading : testing::Test {
    TestWorld world;
    TestPeer& me = world.Join(1);

    int Funds() {
        return world.Server.Do([] { return static_cast<int>(PlayerNumber(1).funds); });
    }
    void GoTo(const Vec3& place) {
        world.Server.Do([&] { Put(1, place); });
        world.Run(0.3f);
    }
    void Press(Key key) {
        me.Do([&] { Devices().Press(key); });
        world.Frame();
        me.Do([&] { Devices().Release(key); });
        world.Run(0.2f);
    }
    PlayerInteractionModule& Mine() { return *Me().Owner().Get<PlayerInteractionModule>(); }
};

TEST_F(Trading, AFriendTakesWhatHasBeenDropped) {
    TestPeer& other = world.Join(2);
    world.Server.Do([] {
        ThingsOf(1).slots.Set(20, {Item::Of("Shell"), 3});
        ThingsOf(2).slots.Set(9, {Item::Of("Shell"), 4});
        Put(2, {1, 0, -2});
        Put(1, {0, 0, -4});
    });
    world.Run(0.3f);
    me.Do([] { ThingsOf(1).Send<&PlayerInventoryModule::CmdDropItem>(20); });
    world.Run(0.2f);
    const Vec3 place = world.Server.Do([] {
        Drops("Shell").back()->Owner().SetPosition(PlayerNumber(2).Owner().Position() + Vec3(0.2f, 0, 1.3f));
        return Drops("Shell").back()->Owner().Position();
    });
    other.Do([&] { Drops("Shell").back()->Owner().SetPosition(place); });
    world.Run(0.1f);
    other.Do([] {
        const auto& seen = Me().Owner().Get<PlayerInteractionModule>()->currentInteractable;
        ASSERT_TRUE(seen);
        EXPECT_EQ(seen->Get<ItemDrop>()->GetInfoText(), "Shell (3)");
        Devices().Press(Key::F);
    });
    world.Run(0.2f);
    world.Server.Do([] { EXPECT_EQ(ThingsOf(2).slots[9].amount, 7); });
    other.Do([] { EXPECT_TRUE(ui::IsOnScreen("Item: Shell 3x taken")); });
}

TEST_F(Trading, OneOfTwoGetsWhatBothReachFor) {
    BarePlayer *a = &world.AddBare(Request{TokenOf(2), "Alpha"}), *b = &world.AddBare(Request{TokenOf(3), "Alpha"});
    world.Run(0.3f);
    world.Server.Do([] { Put(2, {0, 0, -5}), Put(3, {1, 0, -5}); });
    world.Run(0.3f);
    constexpr Vec3 Between{0.5f, 0, -4};
    for (int round = 1; round <= 100; ++round) {
        world.Server.Do([&] {
            ThingsOf(2).slots.Set(66, {Item::Of("Football"), 1}), ThingsOf(2).DropItemAndClearSlot(66, false);
        });
        world.Server.Do([&] { Drops("Football").back()->Owner().SetPosition(PlayerNumber(1).Place()->Origin() + Between); });
        world.Frame();
        world.Den.Do([&] { TakeFrom(*a, Between), TakeFrom(*b, Between); });
        std::swap(a, b);
        world.Run(0.05f);
        world.Server.Do([&] {
            EXPECT_EQ(AmountOf(2, "Football") + AmountOf(3, "Football"), 1) << round;
            for (const int id : {2, 3}) ThingsOf(id).Remove(Item::Of("Football"), 1);
        });
    }
    const auto money = [] { return PlayerNumber(2).funds + PlayerNumber(3).funds; };
    for (int round = 1; round <= 100; ++round) {  // both stand where somebody dies
        const int before = world.Server.Do([&] {
            NetworkServer::Spawn(PlayerNumber(2).Make(*Assets::LoadTemplate("World/DroppedMoney"),
                                                      PlayerNumber(2).Place()->Origin() + Vec3(0.5f, 0, -5)));
            return money();
        });
        world.Run(0.1f);
        EXPECT_EQ(world.Server.Do(money), before + 10) << round;
    }
}

TEST_F(Trading, NobodyReachesRoundAMachine) {
    BarePlayer& liar = world.AddBare(Request{TokenOf(2), "Alpha"});
    world.Run(0.3f);
    constexpr Vec3 Behind{4.1f, 0, 13.9f};
    const auto takesFrom = [&](const Vec3& place) {
        world.Server.Do([&] {
            Put(2, place);
            ThingsOf(2).slots.Set(66, {Item::Of("Football"), 1}), ThingsOf(2).DropItemAndClearSlot(66, false);
            Drops("Football").back()->Owner().SetPosition(PlayerNumber(1).Place()->Origin() + Behind);
        });
        world.Run(0.3f);
        world.Den.Do([&] { SayOfTrade(liar, liar.Player, "CmdInteract", liar.Origin() + Behind + Up, Up * -1.0f); });
        world.Run(0.1f);
        return world.Server.Do([] { return AmountOf(2, "Football") == 1; });
    };
    EXPECT_FALSE(takesFrom(AtTheMachine));
    EXPECT_TRUE(takesFrom(Behind + Vec3(1, 0, 1)));
}

TEST_F(Trading, NobodyPicksUpWhatIsBeingSold) {
    BarePlayer& liar = world.AddBare(Request{TokenOf(2), "Alpha"});
    world.Run(0.3f);
    world.Server.Do([] {
        Put(2, AtTheStand);
        ThingsOf(2).slots.Set(20, {Item::Of("Football"), 1});
    });
    world.Run(0.3f);
    world.Den.Do([&] {
        SayOfThings(liar, liar.Player, "CmdDropAndRemoveItem", 20, true);
        for (int i = 0; i < 100; ++i) {
            const Vec3 above(static_cast<float>(i % 10) * 0.4f - 2, 1, static_cast<float>(i / 10) * 0.4f - 2);
            SayOfTrade(liar, liar.Player, "CmdInteract", liar.Origin() + AtTheStand + above, -Up);
        }
    });
    world.Run(0.2f);
    world.Server.Do([] { EXPECT_EQ(AmountOf(2, "Football"), 0); });
}

TEST_F(Trading, MoneyOfTheDeadIsPickedUpOnce) {
    world.Join(2);
    world.Server.Do([] {
        Put(1, {0, 0, -8});
        Put(2, {0, 0, -4});
    });
    world.Run(0.3f);
    world.Server.Do([] {
        HealthOf(1).TakeDamage(100, AttackType::Gun, "P2");
        Put(2, {0, 0, -6});
    });
    world.Run(0.5f);
    world.Server.Do([] {
        EXPECT_EQ(PlayerNumber(2).funds, 510);
        EXPECT_FALSE(PlayerNumber(1).Place()->Find("DroppedMoney"));
    });
}

TEST_F(Trading, ADoorOpensForWhoComesNear) {
    world.Server.Do([] {
        const SceneObject& door = *Assets::LoadTemplate("World/SlidingDoor");
        NetworkServer::Spawn(PlayerNumber(1).Make(door, PlayerNumber(1).Place()->Origin() + Vec3(0, 0, -20)));
    });
    const auto leafAfter = [&](const Vec3& place) {
        GoTo(place);
        world.Run(0.8f);
        return me.Do([] {  // the world may have doors of its own
            const NetworkPlace& here = *Me().Place();
            const std::vector<BoxCollider*> solids = here.FindAll<BoxCollider>();
            const auto leaf = std::ranges::find_if(solids, [&](const BoxCollider* each) {
                return each->Owner().Name() == "Leaf" && std::abs(each->Owner().Position().z - here.Origin().z + 20) < 1;
            });
            return (*leaf)->Owner().LocalPosition().x;
        });
    };
    EXPECT_EQ(leafAfter({0, 0, -10}), 0);
    EXPECT_NEAR(leafAfter({0, 0, -19}), 1.1f, 0.01f);
    EXPECT_NEAR(leafAfter({0, 0, -10}), 0, 0.01f);
}

// With the keys alone.
TEST_F(Trading, TheStandBuysAndSells) {
    GoTo(AtTheStand);
    Press(Key::F);
    me.Do([&] {
        ASSERT_TRUE((*ItemShop::Instance)->IsOpen());
        Mine().AddItem(Kind("Coffee"));
        Mine().AddItem(Kind("Rounds"));
        Mine().AddItem(Kind("Gold bar"));  // he is too poor
    });
    world.Run(0.2f);
    EXPECT_EQ(Funds(), 500 - 7 - 120);
    world.Server.Do(
        [] { EXPECT_TRUE(AmountOf(1, "Coffee") == 1 && AmountOf(1, "Rounds") == 160 && AmountOf(1, "Gold bar") == 0); });
    me.Do([&] { Mine().RemoveItem(ThingsOf(1).GetSlotIndex("Coffee")); });
    world.Run(0.2f);
    EXPECT_EQ(Funds(), 500 - 7 - 120 + 2);
    world.Server.Do([] { EXPECT_TRUE(AmountOf(1, "Coffee") == 0 && Drops("Coffee").empty()); });
    GoTo({0, 0, -10});
    EXPECT_FALSE(me.Do([] { return (*ItemShop::Instance)->IsOpen(); }));
    GoTo({2, 0, -22});
    Press(Key::F);
    EXPECT_TRUE(me.Do([] { return (*ItemShop::Instance)->IsOpen(); })) << "at the market as well";
}

TEST_F(Trading, WhoDiedAtTheStandHasLeftIt) {
    GoTo(AtTheStand);
    world.Server.Do([] { HealthOf(1).TakeDamage(100, AttackType::Gun, "P2"); });
    world.Run(9);
    GoTo({0, 0, -10});
    Press(Key::E);
    EXPECT_FALSE(me.Do([] { return (*ItemShop::Instance)->IsOpen(); }));
}

TEST_F(Trading, StandsSideBySideSellTheirOwn) {
    GoTo(AtTheStand);
    world.Server.Do([] {
        SceneObject& other = PlayerNumber(1).Place()->Copy(Stage::Current().CreateTemplate("Other stand"),
                                                           PlayerNumber(1).Owner().Position() + Vec3(3, 0, 2));
        other.Add<ItemShopInteraction>().items = {Item::Of("Shell").Kind()};
    });
    me.Do([&] { Mine().AddItem(Kind("Coffee")), Mine().AddItem(Kind("Shell")); });
    world.Run(0.2f);
    world.Server.Do([] { EXPECT_TRUE(AmountOf(1, "Coffee") == 1 && AmountOf(1, "Shell") == Kind("Shell").stackSize); });
}

TEST_F(Trading, WhoHasFiredAllRoundsTakesFurtherOnes) {
    world.Server.Do([] {
        ThingsOf(1).slots.Set(PlayerInventoryModule::AmmoSlot, {Item::Of("Rounds"), 1});
        ThingsOf(1).slots.Set(30, {Item::Of("Rounds"), 12});
    });
    me.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(0.6f);
    for (int shot = 0; shot < 3; ++shot) {
        me.Do([] { Devices().Press(MouseButton::Left); });
        world.Run(0.3f);
        me.Do([] { Devices().Release(MouseButton::Left); });
        world.Run(0.4f);
    }
    EXPECT_EQ(world.Server.Do([] { return RoundsOf(1); }), 11);
}

// The slot machine

TEST_F(Trading, TheMachineBooksStakeAndPrizeAtOnce) {
    GoTo(AtTheMachine);
    Press(Key::F);
    Press(Key::Space);
    me.Do([] {
        ASSERT_TRUE(*SlotMachineManager::inUse);
        EXPECT_EQ((*SlotMachineManager::inUse)->CurrentBet(), 100);
    });
    world.Server.Do([] {  // whatever is drawn pays 200
        for (SlotMachineManager* machine : Stage::Current().FindAll<SlotMachineManager>()) {
            machine->symbols.resize(1);
            machine->prizes = {{.PrizeSprite = machine->symbols[0], .TriplePrizeValue = 200}};
        }
    });
    me.Do([] { Devices().Press(Key::Return); });
    world.Run(0.1f);
    EXPECT_EQ(Funds(), 500 - 100 + 200);
    EXPECT_EQ(me.Do([] { return (*SlotMachineManager::inUse)->Funds(); }), 400) << "the reels still turn";
    world.Kill(me);
    world.Run(5);
    EXPECT_EQ(Funds(), 600);
}

TEST_F(Trading, AFriendSeesWhoPlaysAndHowTheReelsTurn) {
    TestPeer& other = world.Join(2);
    GoTo(AtTheMachine);
    world.Server.Do([] {
        for (SlotMachineManager* machine : Stage::Current().FindAll<SlotMachineManager>()) machine->symbols.resize(1);
    });
    const auto seen = [&] {
        return other.Do([] { return SlotMachineManager::NextTo(PlayerNumber(1).Owner())->whoPlays->label->text; });
    };
    Press(Key::F);
    EXPECT_EQ(seen(), "");
    Press(Key::Return);
    EXPECT_EQ(seen(), world.Server.Do([] { return *PlayerNumber(1).username; }) + " plays");
    const auto reel = [&] {
        return other.Do([] { return SlotMachineManager::NextTo(PlayerNumber(1).Owner())->reels[0]->Child(0)->IsActive(); });
    };
    EXPECT_FALSE(reel()) << "it turns";
    world.Run(14);
    EXPECT_EQ(seen(), "");
}

TEST_F(Trading, WhatLiesBeforeTheMachineIsTakenFirst) {
    GoTo(AtTheMachine);
    world.Server.Do([] {
        const Vec3 place = PlayerNumber(1).Owner().Position() + Vec3(0.1f, 0, 0.5f);
        SceneObject& made = PlayerNumber(1).Make(*ConfigurationSO::Instance().itemDropPrefab, place);
        made.Get<ItemDrop>()->item = Item::Of("Football");
        made.Get<ItemDrop>()->amount = 1;
        NetworkServer::Spawn(made);
    });
    world.Run(0.2f);
    const auto sits = [&] { return me.Do([] { return static_cast<bool>(*SlotMachineManager::inUse); }); };
    me.Do([] { EXPECT_TRUE(ui::IsOnScreen("Slot machine") && ui::IsOnScreen("Football")) << "each has a key"; });
    Press(Key::F);
    EXPECT_EQ(world.Server.Do([] { return AmountOf(1, "Football"); }), 1);
    EXPECT_FALSE(sits());
    Press(Key::E);
    EXPECT_TRUE(sits());
}

TEST(SlotMachine, PaysByItsTable) {
    Stage stage;
    SlotMachineManager& machine = stage.Create("Machine").Add<SlotMachineManager>();
    for (const char* name : {"A", "B", "C"}) machine.symbols.emplace_back(stage.CreateTemplate(name));
    machine.prizes = {{"", machine.symbols[0], 200, 20}, {"", machine.symbols[1], 300, 30}};
    struct Case {
        std::array<int32_t, 3> Drawn;
        int32_t Prize;
    };
    const Case cases[] = {{{0, 0, 0}, 200}, {{0, 1, 0}, 0},  {{0, 1, 2}, 0}, {{0, 0, 1}, 20},
                          {{1, 0, 0}, 50},  {{2, 0, 0}, 20}, {{2, 2, 2}, 0}, {{0, 2, 2}, 20}};
    for (const Case& each : cases) EXPECT_EQ(machine.PrizeFor(each.Drawn), each.Prize) << &each - cases;
    for (const int32_t stake : {50, 100, 150}) EXPECT_TRUE(machine.Takes(stake));
    for (const int32_t stake : {0, -50, 51, 200, INT32_MIN}) EXPECT_FALSE(machine.Takes(stake));
}

TEST(SlotMachine, KeepsATenthOfTheLowestStake) {
    Stage stage;
    const SlotMachineManager& machine = *Assets::LoadTemplate("World/SlotMachine")->Get<SlotMachineManager>();
    const auto count = static_cast<int32_t>(machine.symbols.size());
    int sum = 0;
    for (int32_t a = 0; a < count; ++a) {
        for (int32_t b = 0; b < count; ++b) {
            for (int32_t c = 0; c < count; ++c) sum += machine.PrizeFor(std::array{a, b, c});
        }
    }
    const float kept = 1 - static_cast<float>(sum) / static_cast<float>(count * count * count * machine.defaultBet);
    EXPECT_NEAR(kept, 0.1f, 0.02f);
}

}  // namespace
}  // namespace game
