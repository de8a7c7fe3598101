// Whether the books balance while many trade, and what the window costs. Each runs once, and stops by itself.
#include "engine/base/Random.h"
#include "engine/net/NetworkPlace.h"
#include "engine/ui/OnScreen.h"
#include "game/items/ItemDrop.h"
#include "game/property/PlaceableObject.h"
#include "game/property/PlacementModule.h"
#include "game/property/PropertyArea.h"
#include "game/trade/UIPlayerInventory.h"
#include "tests/game/trade/Trader.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <set>

namespace game {

namespace {

// Clients 0 and 1 lie, and the last one is their victim.
constexpr int Players = 16, Liars = 2;

// All money, all things by their kinds, in hands and on the ground, and all buildings.
struct Books {
    int64_t Funds = 0;
    std::set<int64_t> DroppedMoney;  // by their ids
    std::map<int32_t, int64_t> Things;
    std::map<uint32_t, const PlaceableSO*> Buildings;  // by their ids

    // Has to run on the server's peer. Two such snapshots, a frame apart, are what the auditor
    // compares.
    static Books Of(NetworkPlace& place) {
        Books books;
        for (const NetPlayer* player : place.FindAll<NetPlayer>()) {
            books.Funds += player->funds;
            for (const ItemSlot& slot : player->Owner().Get<PlayerInventoryModule>()->slots) {
                if (slot.amount > 0) books.Things[slot.Item.hash] += slot.amount;
            }
        }
        // Added to the same sums as the slots, so a drop or a pick-up changes nothing: 5 in hand
        // and 3 on the ground are 8 either way.
        for (const ItemDrop* drop : place.FindAll<ItemDrop>()) {
            if (drop->amount > 0) books.Things[drop->item->hash] += drop->amount;
        }
        // The kind is kept beside the id, because its price is still needed when the building
        // itself is gone.
        for (const PlaceableObject* building : place.FindAll<PlaceableObject>())
            books.Buildings[building->NetId()] = PlaceableSO::GetPlaceableSO(*building->placeableSOUniqueName);
        for (const SceneObject* root : place.GetScene().Roots()) {
            if (root->Name() == "DroppedMoney") books.DroppedMoney.insert(root->InstanceId());
        }
        return books;
    }
};

// What one player does in one frame explains every change, or something came out of nothing.
class Auditor {
public:
    // Works out every prize the machine can give. The machine is held by reference and must
    // outlive the auditor.
    explicit Auditor(const SlotMachineManager& machine) : machine_(machine) {
        const auto count = static_cast<int32_t>(machine.symbols.size());
        // Reads i as three digits in base count. With 4 symbols, 27 gives 3, 2 and 1, and i runs
        // through all 64 rows.
        for (int32_t i = 0; i < count * count * count; ++i)
            prizes_.insert(machine.PrizeFor(std::array{i % count, i / count % count, i / count / count}));
    }
    int Purchases = 0, Sales = 0, Spins = 0, PickUps = 0, Meals = 0, Built = 0, Demolished = 0;

    // Empty when it is in order.
    std::string Fault(const Books& before, const Books& after) {
        // Each pile that has vanished accounts for 10 of the money. If two are gone and the funds
        // rose by 20, nothing is left to explain.
        const auto pickedUp =
            std::ranges::count_if(before.DroppedMoney, [&](int64_t id) { return !after.DroppedMoney.contains(id); });
        const int64_t money = after.Funds - before.Funds - 10 * pickedUp;
        PickUps += static_cast<int>(pickedUp);
        // Starts from what is there now and takes off what was, so a kind that vanished altogether
        // turns up as a negative number: 5 before and 3 after make -2. Zeros are erased, so an
        // empty map means that no thing changed.
        std::map<int32_t, int64_t> changes = after.Things;
        for (const auto& [hash, amount] : before.Things) changes[hash] -= amount;
        std::erase_if(changes, [](const auto& change) { return change.second == 0; });
        // Once a building came or went, the money must match to the dollar and no thing may have
        // changed in the same frame.
        if (const std::optional<int64_t> due = DueForBuildings(before.Buildings, after.Buildings))
            return changes.empty() && money == *due ? "" : fmt::format("${} for buildings of ${}", money, *due);
        // Only money may have changed here. The order matters, because IsSpin counts and
        // IsLateSale uses up a debt: zero is accepted first, and a late sale is tried only when no
        // spin fits.
        if (changes.empty())
            return money == 0 || IsSpin(money) || IsLateSale(money) ? "" : fmt::format("${} come from nothing", money);

        // Each kind that changed has to explain the whole sum by itself.
        for (const auto& [hash, amount] : changes) {
            const ItemSO& kind = *ItemSO::GetItemSO(hash);
            // One purchase brings at most a stack, for exactly one price.
            const bool isBought = amount > 0 && amount <= kind.stackSize && money == -kind.price;
            const bool isSold = amount < 0 && money == kind.PriceFor(static_cast<int32_t>(-amount));
            const bool isGone = amount < 0 && money == 0;  // eaten, old, or thrown away for good
            // Lost without pay, so its worth is remembered in case the money comes in a later
            // frame. Where the worth is 0, the sale counts as settled.
            if (isGone && !isSold) unpaid_.insert(kind.PriceFor(static_cast<int32_t>(-amount)));
            // A worthless thing that goes for nothing fits both cases and is counted as a meal,
            // not as a sale.
            Purchases += isBought, Sales += isSold && money > 0, Meals += isGone;
            if (!isBought && !isSold && !isGone) return fmt::format("{} of \"{}\" for ${}", amount, kind.uniqueName, money);
        }
        return "";
    }

private:
    // What they cost, and what is paid back for them. None when all stand as before.
    std::optional<int64_t> DueForBuildings(const std::map<uint32_t, const PlaceableSO*>& before,
                                           const std::map<uint32_t, const PlaceableSO*>& after) {
        int64_t due = 0;
        // The old counts show afterwards whether anything was built or torn down. The sum can't,
        // as it may be 0 even then.
        const int built = Built, demolished = Demolished;
        for (const auto& [id, kind] : after) {
            if (!before.contains(id)) due -= kind->price, ++Built;
        }
        for (const auto& [id, kind] : before) {
            if (!after.contains(id)) due += kind->sellPrice, ++Demolished;
        }
        // With a price of 100 and a sellPrice of 50, one built and one torn down make -50. Nothing
        // at all gives no value, and Fault goes on to the things.
        return Built == built && Demolished == demolished ? std::nullopt : std::optional(due);
    }

    // The change is the prize less the stake, so each possible stake is added back. With a
    // defaultBet of 50, a change of 200 fits a bet of 2 and a prize of 300. The first bet that
    // fits counts as one spin.
    bool IsSpin(int64_t money) {
        for (int32_t bet = 1; bet <= machine_.maxMultiplierValue; ++bet) {
            if (prizes_.contains(money + int64_t{bet} * machine_.defaultBet)) return ++Spins, true;
        }
        return false;
    }

    // A liar may throw something away first, and have it paid for later.
    bool IsLateSale(int64_t money) {
        const auto sold = unpaid_.find(money);
        if (sold == unpaid_.end()) return false;
        // Erases this one entry and not all of equal worth, so each loss can be paid for only
        // once.
        unpaid_.erase(sold);
        return true;
    }

    const SlotMachineManager& machine_;
    std::set<int64_t> prizes_;
    // What lost things were worth. Equal sums may stand here several times.
    std::multiset<int64_t> unpaid_;
};

// The upper bound of NextInt is not included, so the size is a valid limit. A name may have no
// kind, which the buyer has to check.
std::string_view AnyKind(RandomGenerator& random) {
    constexpr std::array Names{"Apple", "Coffee", "Rounds", "Football", "Suit", "Pistol", "Shell", "Gold bar", "Nothing"};
    return Names[static_cast<size_t>(random.NextInt(0, static_cast<int>(Names.size())))];
}

// Calls the PlacementModule of the given player, who need not be the client itself. The lies
// depend on that.
template <typename... Arguments>
void SayOfBuildings(BarePlayer& client, uint32_t player, std::string_view command, const Arguments&... arguments) {
    client.Command(player, ComponentNumber<PlacementModule>(), FunctionHash("PlacementModule", command), arguments...);
}

// Picks among the buildings this client has been told of, whoever owns them. Gives 0 when it knows
// none.
uint32_t AnyBuilding(const BarePlayer& client, RandomGenerator& random) {
    std::vector<uint32_t> all;
    for (const auto& [id, seen] : client.Objects) {
        if (seen.Source.ends_with("Building")) all.push_back(id);
    }
    return all.empty() ? 0 : all[static_cast<size_t>(random.NextInt(0, static_cast<int>(all.size())))];
}

// On one of 16 plots. Only its owner gets anything for his money there, and nobody else pays.
int Build(BarePlayer& client, uint32_t player, std::span<const Vec3> plots, RandomGenerator& random) {
    constexpr std::array Names{"Wall", "Wooden floor", "Stairs", "Table", "Palace"};
    // Up to 7 to each side of the plot's middle and up to 9 high, so some places overlap and some
    // hang in the air.
    const Vec3 place = plots[static_cast<size_t>(random.NextInt(0, static_cast<int>(plots.size())))] +
                       Vec3(random.NextFloat(-7, 7), random.NextFloat(0, 9), random.NextFloat(-7, 7));
    // One in four moves a building, one in four tears one down, and half place a new one. The 1
    // after each comma is the number of commands sent.
    switch (random.NextInt(0, 4)) {
        case 0:
            return SayOfBuildings(client, player, "CmdEdit", AnyBuilding(client, random), place, Identity), 1;
        case 1:
            return SayOfBuildings(client, player, "CmdEditDelete", AnyBuilding(client, random)), 1;
        default:
            return SayOfBuildings(client, player, "CmdPlace",
                                  std::string(Names[static_cast<size_t>(random.NextInt(0, std::ssize(Names)))]), place,
                                  Identity),
                   1;
    }
}

// Returns how many commands that were.
int TradeHonestly(BarePlayer& client, const std::vector<Vec3>& drops, const Vec3& plot, RandomGenerator& random) {
    // Slots 4 to 11.
    const int slot = random.NextInt(4, 12);
    // Of ten draws, two build, two buy, and one each sells, gambles, drops, uses, moves things
    // between slots, or looks for something to pick up.
    switch (random.NextInt(0, 10)) {
        case 8:
        case 9:
            return Build(client, client.Player, {&plot, 1}, random);
        case 0:
        case 1:
            if (const ItemSO* kind = Item::Of(AnyKind(random)).Kind()) Buy(client, *kind);
            return 1;
        case 2:
            Sell(client, slot);
            return 2;
        case 3:
            Gamble(client, 50 * random.NextInt(1, 4));
            return 1;
        case 4:
            SayOfThings(client, client.Player, "CmdDropItem", slot);
            return 1;
        case 5:
            Use(client, slot);
            return 1;
        case 6:
            SayOfThings(client, client.Player, "CmdInventorySplit", slot, random.NextInt(4, 20));
            SayOfThings(client, client.Player, "CmdInventoryMerge", slot, random.NextInt(4, 20));
            return 2;
        default:
            // Takes the first drop less than 2 away. Both positions are relative to the place's
            // origin. With none in reach, no command is sent.
            for (const Vec3& drop : drops) {
                if (Distance(drop, client.Position) < 2) return TakeFrom(client, drop), 1;
            }
            return 0;
    }
}

// Sends a command that the client has no right to, or with senseless numbers. Half of them are
// addressed to the victim's player instead of the liar's own.
int Lie(BarePlayer& liar, uint32_t victim, std::span<const Vec3> plots, RandomGenerator& random) {
    const uint32_t player = random.NextInt(0, 2) ? liar.Player : victim;
    // Two times in three from -100 to 99, otherwise the largest number there is, where a sum or a
    // product would overflow.
    const int number = random.NextInt(0, 3) ? random.NextInt(-100, 100) : INT32_MAX;
    const Item item = Item::Of(AnyKind(random), random.NextFloat(0, 1e9f));
    switch (random.NextInt(0, 7)) {
        case 5:
        case 6:
            return Build(liar, player, plots, random);
        case 0:
            return SayOfTrade(liar, player, "CmdAddItem", ThingsAddress{player}, number, item, number), 1;
        case 1:
            return SayOfTrade(liar, player, "CmdRemoveItem", ThingsAddress{player}, PlayerAddress{liar.Player}, number, item,
                              number),
                   1;
        case 2:
            return SayOfTrade(liar, player, "CmdRemoveMoney", ThingsAddress{player}, number), 1;
        case 3:
            return SayOfThings(liar, player, "CmdDropAndRemoveItem", number, random.NextInt(0, 2) == 1), 1;
        default:
            return SayOfTrade(liar, player, "CmdInteract",
                              liar.Origin() + Vec3(random.NextFloat(-9, 9), 1, random.NextFloat(-9, 9)), Up * -1.0f),
                   1;
    }
}

// 16 players buy, sell, gamble, build, eat, drop, pick up and die for five minutes of simulated time, and two of them always
// lie. One of them acts in a frame, so each frame's change has one cause.
void FiveMinutes(benchmark::State& state) {
    // 18,000 frames. With 16 players in turn, each one acts in 1,125 of them.
    constexpr int Frames = 300 * 60;
    const LogCapture quiet;
    TestWorld world;
    std::vector<BarePlayer*> clients;
    for (int id = 1; id <= Players; ++id) clients.push_back(&world.AddBare(Request{TokenOf(id), "Alpha"}));
    world.Run(1);
    NetworkPlace& place = world.Server.Do([]() -> NetworkPlace& { return *PlayerNumber(1).Place(); });
    // In the order of the ids, so plots[i] belongs to clients[i].
    const std::vector<Vec3> plots = world.Server.Do([] {
        std::vector<Vec3> all;
        for (int id = 1; id <= Players; ++id)
            all.push_back(PlayerNumber(id).Owner().Get<PlacementModule>()->propertyArea->Owner().Position());
        return all;
    });
    // A fixed seed draws the same numbers in every run, which helps to meet a fault again at the
    // frame it names.
    RandomGenerator random(11);
    int commands = 0, deaths = 0;
    std::string fault;
    for (auto _ : state) {
        Auditor auditor = world.Server.Do([&] { return Auditor(*place.FindAll<SlotMachineManager>().at(0)); });
        Books before = world.Server.Do([&] { return Books::Of(place); });
        for (int frame = 0; frame < Frames && fault.empty(); ++frame) {
            const size_t acting = static_cast<size_t>(frame) % Players;
            std::vector<Vec3> drops;
            world.Server.Do([&] {
                for (const ItemDrop* drop : place.FindAll<ItemDrop>())
                    drops.push_back(drop->Owner().Position() - place.Origin());
                // Once in 200 frames, which makes 90 deaths in the whole run.
                if (frame % 200 == 0) ++deaths, HealthOf(random.NextInt(1, Players + 1)).TakeDamage(100, AttackType::Gun, "");
                // Only the piles are read anew. Funds, things and buildings stay as of the last
                // frame, so what a death does to them is audited too.
                before.DroppedMoney = Books::Of(place).DroppedMoney;  // what the dead drop may be taken within the frame
            });
            world.Den.Do([&] {
                for (size_t i = 0; i < clients.size(); ++i) {
                    const float turn = static_cast<float>(frame) / 90 + static_cast<float>(i);
                    // A point on a circle of radius 2 that all follow, each one radian ahead of
                    // the one before. It moves by one radian in 90 frames.
                    const Vec3 goal = Vec3(std::sin(turn) * 2, 0, 9 + std::cos(turn) * 2);
                    const Vec3 way = Flat(goal - clients[i]->Position);
                    // At most 0.08 a frame: with 2 to go the factor is 0.04, and with 0.05 to go
                    // it is 1 and the goal is reached. The lower bound keeps a length of 0 from
                    // dividing.
                    clients[i]->Walk(way * std::min(1.0f, 0.08f / std::max(0.001f, Length(way))));
                }
                BarePlayer& client = *clients[acting];
                // Liars may pick any plot, honest players only get their own.
                commands += acting < Liars ? Lie(client, clients[Players - 1]->Player, plots, random)
                                           : TradeHonestly(client, drops, plots[acting], random);
            });
            world.Frame();
            Books after = world.Server.Do([&] { return Books::Of(place); });
            fault = world.Server.Do([&] { return auditor.Fault(before, after); });
            if (!fault.empty()) fault = fmt::format("Frame {}: {}", frame, fault);
            // Each frame is compared with the one before it, so the first fault names its frame,
            // and the loop ends there.
            before = std::move(after);
        }
        state.counters = {{"commands", commands},   {"purchases", auditor.Purchases}, {"sales", auditor.Sales},
                          {"spins", auditor.Spins}, {"pick_ups", auditor.PickUps},    {"meals", auditor.Meals},
                          {"deaths", deaths},       {"built", auditor.Built},         {"demolished", auditor.Demolished}};
    }
    if (!fault.empty()) state.SkipWithError(fault.c_str());
    // Books would also balance if clients had been thrown out and no longer traded, so a closed
    // connection fails the run.
    for (const BarePlayer* client : clients) {
        if (client->ClosedFor) state.SkipWithError(client->ClosedFor->c_str());
    }
}
BENCHMARK(FiveMinutes)->Iterations(1)->Unit(benchmark::kSecond);

// The open window, while all slots change in every frame: what it costs more than one in which nothing does.
void InventoryWindow(benchmark::State& state) {
    const LogCapture quiet;
    TestWorld world;
    TestPeer& me = world.Join(1);
    const bool changes = state.range(0) == 1;
    me.Do([&] {
        (*UIPlayerInventory::Instance)->Open();
        // Goes up with each fill, so the kind alternates between "Shell" and "Rounds" and no slot
        // keeps what it had.
        int32_t amount = 2;
        PlayerInventoryModule& things = *Me().Owner().Get<PlayerInventoryModule>();
        const auto fill = [&] {
            const Item item = Item::Of(amount % 2 ? "Shell" : "Rounds");
            // Amounts run from 2 to 91 and are never 0: with amount 5, slot 0 gets 7 and slot 88
            // gets 5.
            for (int32_t i = 0; i < std::ssize(things.slots); ++i) things.slots.Set(i, {item, 2 + (amount + i) % 90});
            ++amount;
        };
        // A second of changing frames first, so that what is built only once doesn't count.
        for (int i = 0; i < 60; ++i) fill(), Stage::Current().Frame(1 / 60.0f), ui::Painted();
        for (auto _ : state) {
            // Filled before the clock starts, so the time holds only the window's frame and the
            // painting.
            if (changes) fill();
            const auto start = std::chrono::steady_clock::now();
            (*UIPlayerInventory::Instance)->OnFrame();
            benchmark::DoNotOptimize(ui::Painted().Version());
            state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
        }
    });
}
BENCHMARK(InventoryWindow)
    ->ArgName("changes")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(2000)
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace game
