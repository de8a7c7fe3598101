// A full server, a long life of one, and a long attack on one. Each runs once, and stops by itself.
#include "tests/engine/net/Fuzzer.h"

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sys/resource.h>

#include <chrono>
#include <deque>
#include <thread>

namespace engine {
namespace {

using Watch = std::chrono::steady_clock;

double SecondsSince(Watch::time_point start) { return std::chrono::duration<double>(Watch::now() - start).count(); }

double ProcessorSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

// 32 places of 16 walking players and 10 flying crates, over sockets and in real time. The clients are bare, and run in this
// process between the server's frames.
class FullHouse {
public:
    static constexpr int Places = 32, Players = Places * 16;

    FullHouse() {
        for (int place = 0; place < Places; ++place) server_.Do([&] { AddCrates(std::to_string(place)); });
    }
    ~FullHouse() {
        crowd_.Do([&] { Clients.clear(); });
    }

    std::deque<BareClient> Clients;
    std::vector<double> Frames;  // the server's, in seconds
    double ProcessorTime = 0;

    void Run(int frames) {
        for (; frames > 0; --frames) {
            std::this_thread::sleep_until(lastFrame_ + std::chrono::microseconds(16667));
            const auto seconds = static_cast<float>(SecondsSince(lastFrame_));
            lastFrame_ = Watch::now();
            const double before = ProcessorSeconds();
            server_.Frame(seconds);
            Frames.push_back(SecondsSince(lastFrame_));
            ProcessorTime += ProcessorSeconds() - before;
            crowd_.Frame(seconds);
            crowd_.Do([&] { MoveCrowd(seconds); });
        }
    }

private:
    static void AddCrates(const std::string& room) {
        for (int i = 0; i < 10; ++i) {
            SceneObject& crate = Manager().SpawnCrate(room).Owner();
            crate.SetPosition(crate.Position() + Vec3(100, 30 + 3 * i, 100));
            crate.Get<RigidBody>()->SetVelocity(Right * 8.0f);
        }
    }
    void MoveCrowd(float seconds) {
        for (int i = 0; i < 4 && Clients.size() < Players; ++i) {
            Introduce(Clients.emplace_back(), {Password, "Walker", std::to_string(Clients.size() % Places)});
            Clients.back().Messages.Connect(game_.Address);
        }
        float heading = 0;
        for (BareClient& client : Clients) {
            client.Messages.Receive();
            ++heading;
            client.Walk(Vec3(std::sin(heading), 0, std::cos(heading)) * (5 * seconds));
            client.Messages.Flush();
        }
    }

    TestGame game_{TestNetwork::Over::Sockets};
    TestPeer &server_ = game_.Serve(), &crowd_ = game_.Add("Crowd");
    Watch::time_point lastFrame_ = Watch::now();
};

void FullServer(benchmark::State& state) {
    FullHouse house;
    house.Run(300);
    std::vector<ByteCounts> before;
    for (BareClient& client : house.Clients) before.push_back(client.Messages.Traffic()), client.SamplesHeard = 0;
    house.Frames.clear();
    house.ProcessorTime = 0;
    const Watch::time_point start = Watch::now();
    for (auto _ : state) house.Run(600);
    const double seconds = SecondsSince(start);

    double mostDown = 0, mostUp = 0, all = 0, fewestSamples = 1e9;
    for (size_t i = 0; i < house.Clients.size(); ++i) {
        const BareClient& client = house.Clients[i];
        if (client.ClosedFor || client.Player == 0) return state.SkipWithError("A client was not playing at the end");
        const double down = static_cast<double>(client.Messages.Traffic().Received - before[i].Received) / seconds;
        const double up = static_cast<double>(client.Messages.Traffic().Sent - before[i].Sent) / seconds;
        mostDown = std::max(mostDown, down), mostUp = std::max(mostUp, up), all += down + up;
        fewestSamples = std::min(fewestSamples, client.SamplesHeard / seconds);
    }
    std::ranges::sort(house.Frames);
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    state.counters = {{"frame_ms", house.Frames[house.Frames.size() / 2] * 1000},
                      {"frame99_ms", house.Frames[house.Frames.size() * 99 / 100] * 1000},
                      {"processor_ms", house.ProcessorTime / static_cast<double>(house.Frames.size()) * 1000},
                      {"down_KB/s", mostDown / 1000},
                      {"up_KB/s", mostUp / 1000},
                      {"all_MB/s", all / 1e6},
                      {"fewest_samples/s", fewestSamples},  // of 500
                      {"process_MB", static_cast<double>(usage.ru_maxrss) / 1024}};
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
        server.Do([] { diary->clear(); });
        return static_cast<double>(mallinfo2().uordblks);
    };
    const double before = visit(100);
    for (auto _ : state) state.counters["grown_KB"] = (visit(state.range(0)) - before) / 1000;
    if (server.Do([] { return Manager().Guests != 0 || Stage::Current().FindFirst<Pawn>(); }))
        state.SkipWithError("A guest is left");
}
BENCHMARK(JoinsAndLeaves)->Arg(3000)->Iterations(1)->Unit(benchmark::kSecond);

// For so many real seconds. It is meant for the build with sanitizers.
void Fuzzing(benchmark::State& state) {
    try {
        Fuzzer fuzzer(static_cast<uint32_t>(state.range(0)));
        const Watch::time_point start = Watch::now();
        for (auto _ : state) {
            while (SecondsSince(start) < static_cast<double>(state.range(0))) fuzzer.Frame();
        }
        fuzzer.Finish();
        state.counters = {{"messages", fuzzer.Messages}, {"datagrams", fuzzer.Datagrams}, {"visits", fuzzer.Visits}};
    } catch (const std::exception& fault) {
        state.SkipWithError(fault.what());
    }
}
BENCHMARK(Fuzzing)->Arg(120)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace
}  // namespace engine
