/*
 * Checks how things are carried: stacking, splitting, dropping, taking, eating, spoiling, being
 * kept between visits, and being described. Most tests fill the slots on the server, act there or
 * by a command from the client, and compare the slots that still hold something. Apples stand for
 * anything that stacks, with a size set to ten so that the sums stay small. Shelf life is part of
 * what makes two apples alike.
 */
#include "game/items/ItemDrop.h"
#include "game/items/PlayerNutritionModule.h"
#include "game/world/Leftovers.h"
#include "tests/game/items/Fight.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using Slots = std::vector<std::pair<int, int>>;  // of apples that keep for an hour: slot and amount

struct Carrying : testing::Test {
    TestWorld world;
    TestPeer& me = world.Join(1);

    // On the server, with ten apples to a slot.
    template <typename Work>
    auto Do(const Work& work) {
        // The stack size belongs to the kind, which apples share, so it is set before the work
        // touches any slot.
        return world.Server.Do([&] {
            Apple().Kind()->stackSize = 10;
            return work(ThingsOf(1));
        });
    }
    static Item Apple(float shelfLife = 3600) { return Item::Of("Apple", shelfLife); }
    // LoadInventory empties the slots first, so nothing from an earlier case or from the starting
    // outfit is left.
    void Fill(const Slots& slots) {
        Do([&](PlayerInventoryModule& things) {
            things.LoadInventory();
            for (const auto& [slot, amount] : slots) things.slots.Set(slot, {Apple(), amount});
        });
    }
    // Lists filled slots in rising order, so the result compares directly with a list written that
    // way. It tells amounts, not what lies in the slot.
    Slots Held() {
        return Do([](PlayerInventoryModule& things) {
            Slots held;
            for (int i = 0; i < std::ssize(things.slots); ++i) {
                if (things.slots[i].amount > 0) held.emplace_back(i, things.slots[i].amount);
            }
            return held;
        });
    }
};

// Pins the bytes of an item and the hashes of two remote calls, since peers that disagree about
// either would not understand each other.
TEST(Items, HaveTheirBytes) {
    NetWriter out;
    out.Write(Item::Of("Apple", 3725));
    EXPECT_EQ(out.Take(), (Bytes{0x83, 0x09, 0x08, 0x2B, 0x00, 0xD0, 0x68, 0x45}));
    EXPECT_EQ(static_cast<uint32_t>(detail::Remote<&Health::RpcRespawn>::Info.Hash), 0x95A7F50Fu);
    EXPECT_EQ(static_cast<uint32_t>(detail::Remote<&PlayerInventoryModule::CmdUseItem>::Info.Hash), 0xC6AF2B39u);
}

TEST_F(Carrying, StacksAreFilledAndSplit) {
    struct Case {
        Slots Before;
        std::function<bool(PlayerInventoryModule&)> Does;
        bool Succeeds;
        Slots After;
    };
    // The comma drops whatever the command gives and returns true, so for commands the slots
    // afterwards are the real check.
    const auto tell = [](auto command, int from, int to) {
        return [=](PlayerInventoryModule& things) { return (things.*command)(from, to), true; };
    };
    using T = PlayerInventoryModule;
    // Slot 4 holds 7 and takes 3 of 5 apples, and the other 2 go to slot 5; with another shelf
    // life all 5 start a new stack. Slots 4 to 66 have room for 630, so with one apple there
    // already 630 more are refused whole. Removing 5 where 4 are held returns false but takes the
    // 4. Splitting 7 leaves the larger half, 4, behind. Moves to slot 0 or to 67 change nothing.
    const Case cases[] = {
        {{{4, 7}}, [](T& things) { return things.Add(Apple(), 5); }, true, {{4, 10}, {5, 2}}},
        {{{4, 7}}, [](T& things) { return things.Add(Apple(60), 5); }, true, {{4, 7}, {5, 5}}},
        {{}, [](T& things) { return things.Add(Apple(), 25); }, true, {{4, 10}, {5, 10}, {6, 5}}},
        {{{4, 1}}, [](T& things) { return things.Add(Apple(), 630); }, false, {{4, 1}}},
        {{}, [](T& things) { return things.Add(Item::Of("Nothing"), 1); }, false, {}},
        {{{2, 3}, {9, 1}}, [](T& things) { return things.Remove(Apple(), 3); }, true, {{9, 1}}},
        {{{4, 3}, {9, 1}}, [](T& things) { return things.Remove(Apple(), 5); }, false, {}},
        {{{4, 5}, {9, 8}}, tell(&T::CmdInventoryMerge, 9, 4), true, {{4, 10}, {9, 3}}},
        {{{5, 7}}, tell(&T::CmdInventorySplit, 5, 9), true, {{5, 4}, {9, 3}}},
        {{{5, 1}}, tell(&T::CmdInventorySplit, 5, 9), true, {{5, 1}}},
        {{{5, 7}}, tell(&T::CmdSwapInventoryInventory, 5, 9), true, {{9, 7}}},
        {{{5, 7}}, tell(&T::CmdSwapInventoryInventory, 5, 0), true, {{5, 7}}},
        {{{5, 7}}, tell(&T::CmdSwapInventoryInventory, 5, 67), true, {{5, 7}}},
    };
    for (const Case& each : cases) {
        Fill(each.Before);
        // Prints the number of the case, counted from 0, as cases have no names.
        EXPECT_EQ(Do(each.Does), each.Succeeds) << &each - cases;
        EXPECT_EQ(Held(), each.After) << &each - cases;
    }
}

TEST_F(Carrying, ADropLiesThereUntilSomebodyTakesAll) {
    Fill({{10, 4}});
    me.Do([] { Me().Owner().Get<PlayerInventoryModule>()->Send<&PlayerInventoryModule::CmdDropItem>(10); });
    world.Run(0.2f);
    me.Do([] {
        ASSERT_EQ(Me().Place()->FindAll<ItemDrop>().size(), 1u);
        const ItemDrop& drop = *Me().Place()->FindAll<ItemDrop>()[0];
        EXPECT_EQ(drop.GetInfoText(), "Apple (4)");
        EXPECT_LE(Distance(drop.Owner().Position(), Me().Owner().Position()), 2.01f);
        EXPECT_TRUE(drop.Owner().FindBelow("Apple"));
    });
    EXPECT_EQ(Held(), Slots());
    const auto take = [](PlayerInventoryModule& things) {
        for (ItemDrop* drop : things.Place()->FindAll<ItemDrop>()) drop->OnServerInteract(things);
    };
    Do([&](PlayerInventoryModule& things) {
        // Full stacks of another shelf life leave no room, so taking must leave the drop with its
        // 4 apples.
        for (int i = 4; i < things.SlotCount; ++i) things.slots.Set(i, {Apple(60), 10});
        take(things);
        EXPECT_EQ(things.Place()->FindAll<ItemDrop>()[0]->amount, 4);
    });
    Fill({{6, 9}});
    Do(take);
    // The stack begun in slot 6 is filled first, from 9 to 10, and the other 3 go to the first
    // free slot.
    EXPECT_EQ(Held(), (Slots{{4, 3}, {6, 10}}));
    // With remove set, the slot is emptied and nothing is left on the ground.
    Do([](PlayerInventoryModule& things) { things.DropItemAndClearSlot(4, /*remove=*/true); });
    world.Run(0.2f);
    EXPECT_EQ(Held(), (Slots{{6, 10}}));
    EXPECT_TRUE(me.Do([] { return Me().Place()->FindAll<ItemDrop>().empty(); }));
}

TEST_F(Carrying, TheOldestDropOfWhoDropsMostGoesWhenManyLieThere) {
    constexpr int OfSomebodyElse = 1000;
    const auto drops = [](int first, int last) {
        return [=](PlayerInventoryModule& things) {
            // The amounts serve as names here: each drop gets its own number, by which it is found
            // again below.
            for (int amount = first; amount <= last; ++amount) {
                things.slots.Set(4, {Apple(), amount});
                things.DropItemAndClearSlot(4, /*remove=*/false);
            }
        };
    };
    const int most = static_cast<int>(Leftovers::Most);
    // The oldest drop there, but not the player's, so it must outlast his when there are too many.
    Do([](PlayerInventoryModule& things) {
        SceneObject& made = things.Make(*ConfigurationSO::Instance().itemDropPrefab, Zero);
        ItemDrop& drop = *Ref(made.Get<ItemDrop>());
        drop.amount = OfSomebodyElse;
        Leftovers::Add(made, drop);
    });
    Do(drops(1, most));
    // A drop that went by other means must no longer count. Most lie there before; one less and
    // three more make two too many, so two more of the player's oldest go.
    Do([](PlayerInventoryModule& things) { NetworkServer::Destroy(&things.Place()->FindAll<ItemDrop>()[3]->Owner()); });
    world.Run(0.1f);
    Do(drops(most + 1, most + 3));
    world.Run(0.1f);
    me.Do([&] {
        std::set<int> left;
        for (const ItemDrop* drop : Me().Place()->FindAll<ItemDrop>()) left.insert(drop->amount);
        // A set holds each amount once, so this also shows that no two drops share a number.
        EXPECT_EQ(left.size(), Leftovers::Most);
        EXPECT_TRUE(!left.contains(1) && !left.contains(3) && left.contains(5) && left.contains(most + 3));
        EXPECT_TRUE(left.contains(OfSomebodyElse));
    });
}

TEST_F(Carrying, FoodFeedsOnceInAWhileAndSpoils) {
    Do([](PlayerInventoryModule& things) {
        things.LoadInventory();
        things.slots.Set(4, {Apple(100), 2});
        things.slots.Set(5, {Apple(300), 3});
        things.Owner().Get<PlayerNutritionModule>()->value = 90;
    });
    for (int i = 0; i < 2; ++i) {
        me.Do([] { Me().Owner().Get<PlayerInventoryModule>()->Send<&PlayerInventoryModule::CmdUseItem>(5); });
        world.Run(0.2f);
    }
    // The second use comes 0.2 s after the first and is not served, so slot 5 goes from 3 to 2 and
    // not to 1.
    EXPECT_EQ(Held(), (Slots{{4, 2}, {5, 2}}));
    const auto fed = [] { return *Me().Owner().Get<PlayerNutritionModule>()->value; };
    // An apple is worth 15, but 90 and 15 stop at 100.
    EXPECT_EQ(me.Do(fed), 100);
    world.Run(125);
    // Apples that keep for 100 s are still there after 125 and gone after 185, so spoiling is not
    // exact to the second. Those that keep for 300 s stay.
    EXPECT_EQ(Held(), (Slots{{4, 2}, {5, 2}}));
    world.Run(60);
    EXPECT_EQ(Held(), (Slots{{5, 2}}));
    EXPECT_EQ(me.Do(fed), 97);
}

TEST_F(Carrying, WhatIsLeftIsThereNextTime) {
    EXPECT_EQ(Held(), (Slots{{0, 1}, {1, 60}}));
    me.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(0.5f);
    // Five single shots, with the button let go after each and a pause before the next, take the
    // rounds from 60 to 55.
    for (int i = 0; i < 5; ++i) {
        me.Do([] { Devices().Press(MouseButton::Left); });
        world.Run(0.2f);
        me.Do([] { Devices().Release(MouseButton::Left); });
        world.Run(0.4f);
    }
    world.Remove(me);
    world.Run(0.2f);
    TestPeer& again = world.Join(1);
    EXPECT_EQ(Held(), (Slots{{0, 1}, {1, 55}}));
    world.Server.Do([] {
        // An entry with too few values and one for a slot past the end must both be refused with
        // an exception.
        EXPECT_THROW(ThingsOf(1).Restore({.Slots = "[[0,5]]"}), std::runtime_error);
        EXPECT_THROW(ThingsOf(1).Restore({.Slots = "[[67,5,1,0.0]]"}), std::runtime_error);
    });
    // The new client must see the kept rounds too, not just the server.
    EXPECT_TRUE(again.Do([] { return RoundsOf(1) == 55; }));
}

TEST(Tooltips, SayWhatAThingIs) {
    Stage stage;
    // Makes 93725 s, which is 26 hours, 2 minutes and 5 seconds; the tooltip shows what is left
    // beyond the full day, 02:02:05.
    ItemSlot slot{Item::Of("Apple", 90'000 + 3725), 4};
    slot.Item.Kind()->tooltipText = "{NAME} {PRICE}/{SELL_PRICE} {NUTRITION} {CURRENT_SHELF_LIFE} x{AMOUNT}";
    EXPECT_EQ(slot.TooltipText(), "Apple 4/1 +15 02:02:05 x4");
    EXPECT_TRUE(Item::Of("Revolver").TooltipText().ends_with("Takes Rounds"));
}

}  // namespace
}  // namespace game
