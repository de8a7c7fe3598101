// A full server, a long life of one, and a long attack on one. Each runs once, and stops by itself.
#include "bench/engine/net/ServerLoad.h"
#include "tests/engine/net/Fuzzer.h"

namespace engine {
namespace {

void AddCrates(const std::string& room) {
    for (int i = 0; i < 10; ++i) {
        SceneObject& crate = Manager().SpawnCrate(room).Owner();
        crate.SetPosition(crate.Position() + Vec3(100, 30 + 3 * i, 100));
        crate.Get<RigidBody>()->SetVelocity(Right * 8.0f);
    }
}

// 32 places of 16 walking players and 10 flying crates, over sockets.
void FullServer(benchmark::State& state) {
    constexpr int Places = 32, Players = Places * 16;
    TestGame game(TestNetwork::Over::Sockets);
    TestPeer &server = game.Serve(), &crowd = game.Add("Crowd");
    for (int place = 0; place < Places; ++place) server.Do([&] { AddCrates(std::to_string(place)); });
    std::list<BareClient> clients;
    MeasureServer(state, server, crowd, clients, [&] {
        if (clients.size() == Players) return;
        Introduce(clients.emplace_back(), {Password, "Walker", std::to_string(clients.size() % Places)});
        clients.back().Messages.Connect(game.Address);
    });
    crowd.Do([&] { clients.clear(); });
}
BENCHMARK(FullServer)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

// Clients come and go on the loopback, and every third falls silent instead of leaving.
void JoinsAndLeaves(benchmark::State& state) {
    TestGame game;
    TestPeer& server = game.Serve();
    const auto visit = [&](int64_t count) {
        for (int i = 0; i < count; ++i) {
            TestPeer& guest = game.Join("Guest", std::to_string(i % 4));
            i % 3 == 0 ? game.Kill(guest) : game.Remove(guest);
        }
        game.Run(LongestSilence + 1);
        server.Do([] { *diary = std::vector<std::string>(); });  // with its capacity
        return static_cast<double>(mallinfo2().uordblks);
    };
    const double before = visit(100);
    for (auto _ : state) state.counters["grown_KB"] = (visit(state.range(0)) - before) / 1000;
    if (server.Do([] { return Manager().Guests != 0 || Stage::Current().FindFirst<Pawn>(); }))
        state.SkipWithError("A guest is left");
}
BENCHMARK(JoinsAndLeaves)->Arg(3000)->Iterations(1)->Unit(benchmark::kSecond);

void Fuzzing(benchmark::State& state) { Fuzz<Fuzzer>(state); }
BENCHMARK(Fuzzing)->Arg(120)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace
}  // namespace engine
