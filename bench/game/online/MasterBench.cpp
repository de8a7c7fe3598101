/*
 * Two load tests for the servers behind the lobby: one measures the processor time and the answer
 * times of a master with many signed-in players, the other fills a game server and has it save
 * every player's account each second. Both first sign players up at a TestMaster. The first then
 * keeps its crowd connected over real sockets, while the second takes only the tokens and joins
 * the game server with them. Master and clients are moved on in turn by a local run function, so
 * nothing arrives unless that is called.
 */
#include "bench/engine/net/ServerLoad.h"
#include "game/online/link/MasterLink.h"
#include "game/world/Instance.h"
#include "tests/game/online/TestMaster.h"
#include "tests/game/world/TestWorld.h"

#include <ctime>

namespace game {
namespace {

// The whole crowd comes from one machine, so ordinary limits on tries and new accounts would stop
// it.
constexpr Rate AnyNumber{.Tries = 1'000'000, .Seconds = 1};

// Processor time of the calling thread alone: sleeping and the work of other threads don't count.
double ThreadSeconds() {
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

// Real sockets, in real time: what the master server's own thread takes while so many players are signed in and each refreshes
// its list of 20 worlds every 10 s. Meanwhile ten others a second sign in. The second argument is the cost of a password's
// hash.
void PlayersInTheLobby(benchmark::State& state) {
    const LogCapture quiet;
    const auto players = static_cast<size_t>(state.range(0));
    TestMaster master(TestNetwork::Over::Sockets, {.MostOfOneAddress = 10'000,
                                                   .PasswordCost = static_cast<int>(state.range(1)),
                                                   .WrongTries = AnyNumber,
                                                   .NewAccounts = AnyNumber});
    // Points into master.Talkers, so its elements must stay where they are while more are added.
    // The game server's talker is not in here.
    std::deque<Talker*> crowd;
    double masterTime = 0, longestAnswer = 0;
    size_t signIns = 0, tick = 0;
    Watch::time_point asked;
    // The first player asks again as soon as it is answered. The others are served every tenth tick, to leave time for that.
    const auto run = [&](double seconds, const std::function<void()>& work) {
        Watch::time_point last = Watch::now();
        // The tick is kept between calls, so the turns of the talkers go on where the last call
        // stopped.
        for (const Watch::time_point start = last; SecondsSince(start) < seconds; ++tick) {
            std::this_thread::sleep_until(last + std::chrono::milliseconds(20));
            // Both sides' clocks are moved on by the time that really passed, which may be more
            // than the 20 ms asked for.
            const double passed = SecondsSince(last);
            last = Watch::now();
            master.Home.Do([&] {
                AdvanceUptime(passed);
                const double before = ThreadSeconds();
                master.Master->Frame();
                masterTime += ThreadSeconds() - before;
            });
            master.Den.Do([&] {
                AdvanceUptime(passed);
                work();
                for (size_t number = 0; Talker & talker : master.Talkers) {
                    // number is already raised when the remainder is taken. The first talker is
                    // served in each tick, the second when the tick ends in 2, the third when it
                    // ends in 3.
                    if (number++ > 0 && number % 10 != tick % 10) continue;
                    talker.Messages.Receive();
                    // The exchange empties the answer, so it is timed once, and the next question
                    // goes out at once.
                    if (number == 1 && std::exchange(talker.Worlds, std::nullopt)) {
                        longestAnswer = std::max(longestAnswer, SecondsSince(asked));
                        asked = Watch::now();
                        talker.Say(GetInstancesPacket());
                    }
                    talker.Messages.Flush();
                }
            });
        }
    };
    const std::string key = master.KeyOfPlayers();
    const auto signIn = [&] {
        Talker& talker = master.Talkers.emplace_back(master.Address, key);
        std::string name = "a";
        // Writes the count in base 26, lowest digit first, so no two names are alike: sign-in 27
        // gives "abb", and "abbxx" with the ending.
        for (size_t rest = ++signIns; rest > 0; rest /= 26) name += static_cast<char>('a' + rest % 26);
        // The request is built now and held by value, since the name is gone when the connection
        // opens.
        talker.Messages.OnOpened.Add([&talker, request = SignUpOf(name + "xx")](NetworkConnection&) { talker.Say(request); });
        crowd.push_back(&talker);
    };
    while (signIns < players) run(0.1, [&] { signIns < players ? (signIn(), signIn()) : void(); });
    const auto countIn = [&] {
        return static_cast<size_t>(std::ranges::count_if(crowd, [](const Talker* talker) { return talker->Auth.Code == 101; }));
    };
    // Waits up to 20 s in steps of one second, and stops as soon as all are in.
    for (int seconds = 0; seconds < 20 && countIn() < players; ++seconds) run(1, [] {});
    const size_t in = countIn();
    if (in < players) state.SkipWithError(fmt::format("only {} of {} are signed in", in, players).c_str());

    std::vector<InstanceInfo> worlds;
    while (worlds.size() < 20) worlds.push_back({fmt::format("World number {}", worlds.size()), 8, 20});
    // A game server that offers the 20 worlds, so that each refresh has a full list to carry. It
    // gets a second to connect before it speaks.
    Talker& server =
        master.Den.Do([&]() -> Talker& { return master.Talkers.emplace_back(master.Address, SecretOfGameServers); });
    run(1, [] {});
    master.Den.Do([&] { server.Say(ConnectionInfoPacket{"game.example.org:5230/key"}, InstancesPacket::Of(worlds)); });
    run(1, [] {});

    // What the sign-ins cost is dropped, so only the measured stretch counts.
    masterTime = longestAnswer = 0;
    asked = Watch::now();
    // Starts the chain of the first player. From here each answer sets off the next question in
    // run.
    master.Den.Do([&] { crowd.front()->Say(GetInstancesPacket()); });
    constexpr double Length = 20;
    size_t next = 0;
    for (auto _ : state) {
        run(Length, [&] {
            // At 50 ticks a second, players / 500 in each tick comes to every player once in 10 s:
            // 3,000 make 6 a tick, or 300 a second. The index leaves out the first, who asks by
            // itself, and those who sign in later.
            for (const size_t end = next + players / 500; next < end; ++next)
                crowd[1 + next % (players - 1)]->Say(GetInstancesPacket());
            // Every fifth tick of 20 ms makes ten a second.
            if (tick % 5 == 0) signIn();
        });
    }
    const auto lost = std::ranges::count_if(crowd, [](const Talker* talker) { return talker->ClosedFor.has_value(); });
    // Processor seconds over real seconds: 5 s of work in these 20 s would be 0.25.
    state.counters = {{"share_of_a_core", masterTime / Length},
                      {"longest_answer_ms", longestAnswer * 1000},
                      {"lost", static_cast<double>(lost)}};
}
BENCHMARK(PlayersInTheLobby)
    ->Args({3000, 4})
    ->Args({50, Secrets::PasswordCost})
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kSecond);

// 512 players on one game server, and what each carries changes all the time. It is 8 KB long.
void FullGameServer(benchmark::State& state) {
    constexpr int Players = Instance::MaxNumOfInstances * Instance::MaxNumOfPlayersPerInstance;
    const LogCapture log;
    TestMaster master(TestNetwork::Over::Loopback,
                      {.PasswordCost = 4, .HashingThreads = 0, .WrongTries = AnyNumber, .NewAccounts = AnyNumber});
    TestPeer& server = master.Add("Server");
    // The wanted master is set before the scene loads. The port is given as 0, so the real one can
    // be read only after the server has started.
    const ConnectOptions address = server.Do([&] {
        *MasterLink::Wanted = {master.Address, SecretOfGameServers};
        Stage::Current().LoadScene("Scenes/OpenWorld");
        Manager().port = 0;
        Manager().maxOfOneAddress = 10'000;
        Manager().StartServer();
        return ConnectOptions{.Port = NetworkServer::Messages().Port(), .Key = Manager().PublicKey()};
    });
    master.Run(0.2f);
    std::list<BarePlayer> players;
    const auto run = [&](float seconds) {
        // Rounded, so that a product just under a whole number doesn't lose a frame: 0.2 s are 12
        // frames, 0.05 s are 3.
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) {
            master.Frame();
            master.Den.Do([&] {
                for (BarePlayer& player : players) player.Messages.Receive(), player.Messages.Flush();
            });
        }
    };
    std::vector<Request> requests;
    // Everybody gets a token from the master and leaves again before anyone joins the game server.
    // The names count in base 26, so player 27 is "pabbxx". The remainder spreads the players
    // evenly, so each instance is filled exactly.
    for (int i = 0; i < Players; ++i) {
        Talker& talker =
            master.Player(SignUpOf(fmt::format("p{}{}{}xx", static_cast<char>('a' + i / 676),
                                               static_cast<char>('a' + i / 26 % 26), static_cast<char>('a' + i % 26))));
        requests.push_back({talker.Auth.Token, std::to_string(i % Instance::MaxNumOfInstances)});
        master.Leave(talker);
    }
    // Three frames lie between two arrivals, so they don't all knock at once.
    for (const Request& request : requests) {
        master.Den.Do([&] { players.emplace_back(address, request); });
        run(0.05f);
    }
    run(1);
    for (auto _ : state) {
        for (int second = 0; second < 30; ++second) {
            server.Do([&] {
                MasterLink& link = *Stage::Current().FindFirst<MasterLink>();
                for (const auto& [id, player] : *NetPlayer::onlinePlayers) {
                    // Letter and funds differ from those of the second before, even when 'z' goes
                    // back to 'a', so no save repeats the last one. With 512 players that is about
                    // 4 MB a second.
                    Account account{
                        .Id = id, .Funds = second, .Slots = std::string(8000, static_cast<char>('a' + second % 26))};
                    link.Save(account);
                }
            });
            run(1);
        }
    }
    // Shows whether all were still there at the end, since the time alone wouldn't tell.
    state.counters["playing"] = static_cast<double>(server.Do([] { return NetPlayer::onlinePlayers->size(); }));
    if (log.Contains("The master server is gone")) state.SkipWithError("The game server has lost its connection");
}
BENCHMARK(FullGameServer)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace game
