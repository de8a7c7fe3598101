#include "tests/game/trade/Trader.h"
#include "tests/game/world/Liars.h"
#include "tests/game/world/WorldFuzzer.h"

#include <gtest/gtest.h>

namespace game {
namespace {

std::string StateOf(int id) {
    Account kept;
    ThingsOf(id).Save(kept);
    return fmt::format("{} with {}", *PlayerNumber(id).funds, kept.Slots);
}

TEST(Liar, MakesNoMoneyAndNoThings) {
    const auto say = [](std::string_view command, auto... arguments) {
        return [=](BarePlayer& liar, const Known&) { SayOfTrade(liar, liar.Player, command, arguments...); };
    };
    const Lie lies[] = {
        {"is given money", say("CmdAddMoney", 1000), /*IsClosed=*/true},
        {"buys for another price",
         [](BarePlayer& liar, const Known&) {
             SayOfTrade(liar, liar.Player, "CmdAddItem", ThingsAddress{liar.Player}, 1, Item::Of("Pistol"), 1);
         }},
        {"buys many for the price of one",
         [](BarePlayer& liar, const Known&) {
             SayOfTrade(liar, liar.Player, "CmdAddItem", ThingsAddress{liar.Player}, 4, Item::Of("Apple"), 100);
         }},
        {"buys what no stand sells", [](BarePlayer& liar, const Known&) { Buy(liar, Kind("Shell")); }},
        {"buys with another one's money",
         [](BarePlayer& liar, const Known& known) {
             SayOfTrade(liar, liar.Player, "CmdAddItem", ThingsAddress{known.Neighbour}, 4, Item::Of("Apple"), 1);
             SayOfTrade(liar, known.Neighbour, "CmdAddItem", ThingsAddress{known.Neighbour}, 4, Item::Of("Apple"), 1);
         }},
        {"sells what was never there", [](BarePlayer& liar, const Known&) { Sell(liar, 40); }},
        {"puts in less than nothing", [](BarePlayer& liar, const Known&) { Gamble(liar, -50), Gamble(liar, 10'000); }},
        {"reaches across the square",
         [](BarePlayer& liar, const Known&) {
             const Vec3 far = liar.Origin() + Vec3(1.5f, 1, 8);
             SayOfTrade(liar, liar.Player, "CmdInteract", far, Up * -1.0f);
         }},
    };
    ExpectHarmless(lies, StateOf, [] { Put(2, AtTheStand); });
}

// What honest traders say, for the WorldFuzzer to mutate.
const bool isTrading = [] {
    const auto say = [](std::string_view command, auto arguments) {
        return [=](const BarePlayer& client, RandomGenerator&) {
            NetWriter body;
            arguments(client, body);
            return Pack(client.CommandFor(client.Player, ComponentNumber<PlayerInteractionModule>(),
                                          FunctionHash("PlayerInteractionModule", command), body.View()));
        };
    };
    auto& messages = WorldFuzzer::MoreMessages;
    messages.emplace_back(say("CmdAddItem", [](const BarePlayer& client, NetWriter& out) {
        out.Write(ThingsAddress{client.Player}, 4, Item::Of("Apple"), 1);
    }));
    messages.emplace_back(say("CmdRemoveItem", [](const BarePlayer& client, NetWriter& out) {
        out.Write(ThingsAddress{client.Player}, PlayerAddress{client.Player}, 1, Item::Of("Apple"), 1);
    }));
    messages.emplace_back(
        say("CmdRemoveMoney", [](const BarePlayer& client, NetWriter& out) { out.Write(ThingsAddress{client.Player}, 50); }));
    messages.emplace_back(say("CmdInteract", [](const BarePlayer& client, NetWriter& out) {
        out.Write(client.Origin() + client.Position + Up, Forward - Up);
    }));
    return true;
}();

TEST(Liar, CannotHarmByMutationsOfTrade) {
    ASSERT_TRUE(isTrading);
    WorldFuzzer fuzzer(3);
    for (int frame = 0; frame < 300; ++frame) fuzzer.Frame();
    fuzzer.Finish();
    EXPECT_GT(fuzzer.Messages, 100);
}

}  // namespace
}  // namespace game
