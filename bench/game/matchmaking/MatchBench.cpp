/*
 * One benchmark times the single master frame that answers a player's search, the other sends a
 * master forged and damaged traffic and then checks that a game can still be found and joined.
 * Both build a TestMatch and act for the clients inside match.Den, while the master's frame runs
 * apart from it. What a client asks for shows in its MatchTalker only after later frames and a
 * Receive, so requests and checks have to keep that order.
 */
#include "tests/game/matchmaking/MatchFuzzer.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <thread>

namespace game {
namespace {

using Watch = std::chrono::steady_clock;

double SecondsSince(Watch::time_point start) { return std::chrono::duration<double>(Watch::now() - start).count(); }

// The master server's frame in which it answers a search. Of so many games only the last one has room.
void Answer(benchmark::State& state) {
    const LogCapture log;
    TestMatch match;
    for (int64_t i = 0; i < state.range(0); ++i) {
        GameServerInfo& game =
            match.Games().emplace_back(GameServerInfo{.RegisteredFrom = fmt::format("10.0.{}.{}", i / 256 % 256, i % 256),
                                                      .ServerName = fmt::format("GameServer_{}_1", 639'339'620'926'369'527 + i),
                                                      .ServerIp = "10.0.0.1",
                                                      .MaxPlayers = 8,
                                                      .InitialHosting = true,
                                                      .LastHeard = 1e9});
        // With 10,000 games, numbers 0 to 9,998 hold 8 of 8 and number 9,999 holds one. With a
        // single game, that one has room.
        game.Players.resize(i + 1 < state.range(0) ? 8 : 1);
        for (PlayerServerInfo& player : game.Players) player.PlayerName = "Somebody", player.HasArrived = true;
    }
    MatchTalker& player = match.Connect();
    match.Run(0.1f);
    for (auto _ : state) {
        // Cleared first, or the offer of the round before would pass for an answer below.
        player.Offer.reset();
        match.Den.Do([&] { player.Messages.Send(GameServerAvailabilityRequestMessage()), player.Messages.Flush(); });
        // Only the master's frame lies between the two clock readings. Sending and receiving stay
        // out of the manual time.
        const Watch::time_point start = Watch::now();
        match.Home.Frame();
        state.SetIterationTime(SecondsSince(start));
        match.Den.Do([&] { player.Messages.Receive(); });
        if (!player.Offer) return state.SkipWithError("no answer");
    }
}
BENCHMARK(Answer)->Arg(1)->Arg(10'000)->UseManualTime()->Unit(benchmark::kMicrosecond);

// So many seconds of forged and damaged messages, datagrams and reports against a game that isn't the forgers' own. With
// MATCH_MASTER, which is what ./run master says, they go to that one.
void Fuzzing(benchmark::State& state) {
    const LogCapture log;
    TestMatch match(TestNetwork::Over::Sockets);
    if (const char* other = std::getenv("MATCH_MASTER")) match.Address = MatchMaster::Parse(other).value();
    MatchTalker& host = match.Connect();
    const auto run = [&](double seconds, const std::function<void()>& work) {
        Watch::time_point last = Watch::now();
        // The next round is due 16.667 ms after the last one ended, so a slow round delays those
        // that follow instead of making them hurry.
        for (const Watch::time_point start = last; SecondsSince(start) < seconds;) {
            std::this_thread::sleep_until(last + std::chrono::microseconds(16667));
            match.Den.Do(work);
            match.Frame();
            last = Watch::now();
        }
    };
    // The pauses before and after give real sockets time to connect and to deliver, so the caller
    // can check the result at once.
    const auto tell = [&](MatchTalker& talker, const auto&... messages) {
        run(0.3, [] {});
        match.Den.Do([&] { (talker.Messages.Send(messages), ...); });
        run(0.3, [] {});
    };
    tell(host, GameServerRegistrationMessage{"One", 8, "127.0.0.1"},
         GameServerPlayerJoinedServerRequestMessage{"One", "127.0.0.1", 0, "ann", true});
    match.Post({"ann", PlayerActions::PlayerBeganHosting, "One"});
    // Held in an optional so that it can be destroyed inside Den, before the guest connects.
    std::optional<MatchFuzzer> fuzzer(std::in_place, match.Address, "One", "ann", 1);
    for (auto _ : state) run(static_cast<double>(state.range(0)), [&] { fuzzer->Frame(); });
    state.counters = {{"messages", fuzzer->Messages},
                      {"datagrams", fuzzer->Datagrams},
                      {"reports", fuzzer->Reports},
                      {"visits", fuzzer->Visits}};
    match.Den.Do([&] { fuzzer.reset(); });

    MatchTalker& guest = match.Connect();
    tell(guest, GameServerAvailabilityRequestMessage());
    tell(guest, GameServerPlayerJoinedServerRequestMessage{"One", "", 0, "bert", false});
    const bool isOnOffer = guest.Offer && guest.Offer->GameServerAddress == "One" && guest.Joined;
    if (!isOnOffer || host.ClosedFor) state.SkipWithError("the game is no longer on offer");
    // Two are ann, who hosts, and bert, who has just joined. The games of another master can't be
    // read from here.
    if (!std::getenv("MATCH_MASTER") && match.Games().at(0).CurrentPlayers() != 2) state.SkipWithError("the count is wrong");
    if (log.Count(LogLevel::Error) > 0) state.SkipWithError("an error was logged");
}
BENCHMARK(Fuzzing)->Arg(120)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
