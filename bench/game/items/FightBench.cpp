// Fights of clients without objects. Each runs once, and stops by itself.
#include "bench/engine/net/ServerLoad.h"
#include "engine/base/Random.h"
#include "engine/net/NetworkIdentity.h"
#include "tests/game/items/BareFighter.h"
#include "tests/game/items/Fight.h"

#include <set>

namespace game {

namespace {

// Fires whenever its weapon is ready, at somebody else of its instance, and reports what it hits.
struct Fighter {
    // Borrowed from the world, which must outlive the fighter.
    BarePlayer* Client;
    // Seconds from one shot to the next.
    double Pause;
    double NextShot = 0;
    // Numbers of its bullets that it has already reported, so that none is reported twice.
    std::set<uint32_t> Spent;  // of its shots

    // The target is drawn from all places, its own included; if it draws itself, it does nothing
    // in this call. Hits are reported before the check of the pause, so bullets are dealt with
    // while the weapon is not ready.
    void Fight(const std::map<uint32_t, Vec3>& others, RandomGenerator& random) {
        BarePlayer& client = *Client;
        if (client.Player == 0 || others.size() < 2) return;
        const auto& [target, place] = *std::next(others.begin(), random.NextInt(0, static_cast<int>(others.size())));
        if (target == client.Player) return;
        for (const auto& [id, seen] : client.Objects) {
            // The insertion comes last, so only its own bullets get into Spent, and each passes
            // just once.
            if (!seen.IsMine || !seen.Source.ends_with("Bullet") || !Spent.insert(id).second) continue;
            // One bullet in four hurts the target. The damage is sent before the collision, which
            // is reported for each bullet.
            if (random.NextInt(0, 4) == 0)
                client.Command(id, 0, FunctionHash("Projectile", "CmdTakeDamage"), target, ComponentNumber<Health>(), 20);
            client.Command(id, 0, FunctionHash("Projectile", "CmdCollided"));
        }
        if (Uptime() < NextShot) return;
        // A delay of up to 0.02 seconds is made up for, and a longer one is not. With a pause of
        // 0.13, a shot due at 10.00 and fired at 10.01 sets the next to 10.13. Fired at 12.00, it
        // sets 12.11, so a long wait leads to no burst.
        NextShot = std::max(NextShot, Uptime() - 0.02) + Pause;
        Use(client);
        Shoot(client, client.Origin(), Normalized(place - client.Position));
    }
};

// Fighters are dealt out to the instances in turn, so those of one instance lie a fixed step
// apart. With 32 instances, instance 1 has the indices 1, 33, 65 and so on. Clients whose player
// number is still 0 are left out.
std::map<uint32_t, Vec3> PlacesIn(const std::vector<Fighter>& fighters, size_t instance, size_t instances) {
    std::map<uint32_t, Vec3> places;
    for (size_t i = instance; i < fighters.size(); i += instances) {
        if (fighters[i].Client->Player != 0) places[fighters[i].Client->Player] = fighters[i].Client->Position;
    }
    return places;
}

// Dropped money is left out, so that it does not count among the objects that a fight leaves
// behind.
int CountNetworked() {
    return static_cast<int>(std::ranges::count_if(Stage::Current().FindAll<NetworkIdentity>(), [](const NetworkIdentity* each) {
        return each->NetId() != 0 && each->Name() != "DroppedMoney";
    }));
}

// 16 players with tommy guns fight for five minutes of simulated time.
void FiveMinutes(benchmark::State& state) {
    const LogCapture quiet;
    TestWorld world(TestNetwork::Over::Sockets);
    // The cast to a reference throws if the server keeps its accounts in another type.
    auto& accounts = world.Server.Do(
        []() -> auto& { return dynamic_cast<NumberedAccounts&>(*Manager().Owner().Get<CustomNetAuthenticator>()->Accounts); });
    std::vector<Fighter> fighters;
    for (int id = 1; id <= 16; ++id) {
        accounts.Kept[id] = {.Id = id, .Username = fmt::format("P{}", id)};
        // The gun and its rounds are in the account before its player joins.
        accounts.Kept[id].Slots = fmt::format("[[0,{},1,0],[1,{},9999,0]]", StableHash("Tommy gun"), StableHash("Rounds"));
        fighters.push_back({&world.AddBare(Request{TokenOf(id), "Alpha"}), 0.13});
    }
    world.Run(1);
    RandomGenerator random(7);
    // Counted after all have joined and before the first shot, as the base for left_objects.
    const int objects = world.Server.Do(CountNetworked);
    int deaths = 0;
    world.Server.Do([&] {
        for (const auto& [id, player] : *NetPlayer::onlinePlayers) player->Owner().Get<Health>()->OnDied.Add([&] { ++deaths; });
    });
    // What the clients received while they joined is subtracted later.
    std::vector<uint64_t> before;
    for (const Fighter& each : fighters) before.push_back(each.Client->Messages.Traffic().Received);
    const auto run = [&](float seconds, bool fights) {
        for (int frame = 0; frame < seconds * 60; ++frame) {
            world.Frame();
            world.Den.Do([&] {
                // With a step of 1 all fighters form one group, since all of them joined the same
                // instance.
                const auto places = PlacesIn(fighters, 0, 1);
                auto heading = static_cast<float>(Uptime());
                for (Fighter& each : fighters) {
                    // Each fighter heads one radian further than the one before. As the time turns
                    // the heading too, they run in circles, at 5 / 60 in a frame or 5 in a second.
                    ++heading;
                    each.Client->Walk(Vec3(std::sin(heading), 0, std::cos(heading)) * (5 / 60.0f));
                    if (fights) each.Fight(places, random);
                }
            });
        }
    };
    for (auto _ : state) run(300, /*fights=*/true);
    // Taken before the quiet minute below, because the rate divides by the 300 seconds of the
    // fight. 3,000,000 bytes give 10 KB/s.
    uint64_t most = 0;
    for (size_t i = 0; i < fighters.size(); ++i)
        most = std::max(most, fighters[i].Client->Messages.Traffic().Received - before[i]);
    // A minute without new shots gives bullets time to go before the objects are counted again.
    run(60, /*fights=*/false);
    state.counters = {{"down_KB/s", static_cast<double>(most) / 300 / 1000},
                      {"deaths", deaths},
                      {"left_objects", world.Server.Do(CountNetworked) - objects}};
    for (const Fighter& each : fighters) {
        if (each.Client->ClosedFor) state.SkipWithError(each.Client->ClosedFor->c_str());
    }
}
BENCHMARK(FiveMinutes)->Iterations(1)->Unit(benchmark::kSecond);

// 32 instances of 16 players who run in circles. Every second one shoots.
void FullServer(benchmark::State& state) {
    constexpr int Players = Instance::MaxNumOfInstances * Instance::MaxNumOfPlayersPerInstance;
    const LogCapture quiet;
    TestWorld world(TestNetwork::Over::Sockets);
    std::vector<Fighter> fighters;
    RandomGenerator random(7);
    int calls = 0;
    MeasureServer(state, world.Server, world.Den, world.Bare, [&] {
        const auto number = static_cast<int>(world.Bare.size());
        if (number < Players) {
            // The remainder deals players out to the instances in the same order in which PlacesIn
            // gathers them.
            const std::string instance = std::to_string(number % Instance::MaxNumOfInstances);
            fighters.push_back({&world.AddBare(Request{TokenOf(number + 1), instance}), 0.45});
        }
        if (++calls % 4 != 0) return;  // once in a frame
        for (size_t i = 0; i < Instance::MaxNumOfInstances; i += 2) {
            const auto places = PlacesIn(fighters, i, Instance::MaxNumOfInstances);
            for (size_t each = i; each < fighters.size(); each += Instance::MaxNumOfInstances)
                fighters[each].Fight(places, random);
        }
    });
    // These are the projectiles that exist at the end, not all that were fired.
    state.counters["shots"] = world.Server.Do([] { return Stage::Current().FindAll<Projectile>().size(); });
}
BENCHMARK(FullServer)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

// One forged shot, hit, slot move or fall, for itself or for the victim. It reports for all of its shots.
void TellALie(BarePlayer& liar, uint32_t victim, RandomGenerator& random) {
    const uint32_t player = random.NextInt(0, 2) ? liar.Player : victim;
    // The range goes from -2 to 69, so that negative numbers are tried too.
    const int slot = random.NextInt(-2, 70), other = random.NextInt(-2, 70);
    switch (random.NextInt(0, 6)) {
        case 0:
            Use(liar);
            return Shoot(liar, Zero, {random.NextFloat(-1, 1), random.NextFloat(-1, 1), -1});  // he stands on the other side
        case 1:
            // The damage runs from -100 to 99, so it may also be negative.
            return SayOfShots(liar, "CmdTakeDamage", victim, ComponentNumber<Health>(), random.NextInt(-100, 100));
        case 2:
            return SayOfShots(liar, "CmdTakeDamage", victim, ComponentNumber<Health>(), 20);
        case 3:
            return SayOfThings(liar, player, "CmdSwapInventoryInventory", slot, other);
        case 4:
            return SayOfThings(liar, player, "CmdInventoryMerge", slot, other);
        // The remainder keeps its sign, so the last argument lies between -2 and 2.
        default:
            return liar.Command(player, ComponentNumber<Health>(), FunctionHash("Health", "CmdFallFromVehicle"), slot % 3);
    }
}

// At a pace that closes no connection.
void Liar(benchmark::State& state) {
    const LogCapture quiet;
    TestWorld world;
    world.Join(1);
    BarePlayer& liar = world.AddBare(Request{TokenOf(2), "Alpha"});
    world.Run(0.5f);
    // Puts the health of both players and the things of the first into one text, so that a single
    // comparison finds a change in any of them. The liar's own things are not in it, since it may
    // move those.
    const auto others = [] {
        Account kept;
        ThingsOf(1).Save(kept);
        return fmt::format("{} {} {}", *HealthOf(1).currentHealth, kept.Slots, *HealthOf(2).currentHealth);
    };
    world.Server.Do([] { Put(1, {0, 0, 40}); });
    const std::string before = world.Server.Do(others);
    const uint32_t victim = world.Server.Do([] { return PlayerNumber(1).NetId(); });
    RandomGenerator random(3);
    size_t mostShots = 0;
    for (auto _ : state) {
        // The loop also ends once the connection is closed, and the reason is then reported as the
        // error.
        for (int64_t told = 0; told < state.range(0) && !liar.ClosedFor; ++told) {
            if (told % 1000 == 0) world.Server.Do([] { ThingsOf(2).Restore({}); });  // it has a weapon again
            world.Den.Do([&] { TellALie(liar, victim, random); });
            world.Frame();
            mostShots = std::max(mostShots, world.Server.Do([] { return Stage::Current().FindAll<Projectile>().size(); }));
        }
    }
    state.counters["most_shots"] = static_cast<double>(mostShots);
    if (liar.ClosedFor) return state.SkipWithError(liar.ClosedFor->c_str());
    if (world.Server.Do(others) != before) state.SkipWithError("Somebody was harmed");
}
BENCHMARK(Liar)->Arg(100'000)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
