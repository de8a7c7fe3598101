// What a client waits for: one request over the loopback, with the database on the disk. And what many of them cost the server.
#include "engine/services/ServicesServer.h"
#include "tests/engine/services/TestServices.h"

#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

namespace engine {

namespace {

struct Running {
    ScratchFolder Folder;
    ServicesServer Server{{.DataFolder = Folder.Path, .ConfirmsByItself = true}};
    Caller Client{Server.Address()};
};

void Measure(benchmark::State& state, const std::function<HttpResponse()>& request) {
    for (auto _ : state) {
        if (!request().Failed()) continue;
        state.SkipWithError("A request has failed");
        break;
    }
}

// Two different ones take turns, since the database does not write what is there already.
std::string Record(const benchmark::State& state, int turn) {
    return '"' + std::string(state.range(0) - 2, 'a' + turn % 2) + '"';
}

void LogIn(benchmark::State& state) {
    Running running;
    running.Client.SignUp("Ann", "open sesame");
    Measure(state, [&] { return running.Client.LogIn("Ann", "open sesame"); });
}
BENCHMARK(LogIn)->UseRealTime()->Unit(benchmark::kMillisecond);

void ReadProfile(benchmark::State& state) {
    Running running;
    running.Client.SignIn('a');
    running.Client.Write("Currency", Record(state, 0));
    Measure(state, [&] { return running.Client.Read("Currency"); });
}
BENCHMARK(ReadProfile)->Arg(256)->Arg(8 << 10)->UseRealTime()->Unit(benchmark::kMillisecond);

void WriteProfile(benchmark::State& state) {
    Running running;
    running.Client.SignIn('a');
    int turn = 0;
    Measure(state, [&] { return running.Client.Write("Currency", Record(state, ++turn)); });
}
BENCHMARK(WriteProfile)->Arg(256)->Arg(8 << 10)->UseRealTime()->Unit(benchmark::kMillisecond);

// A process of its own, so that its time can be told from that of the clients. It ends when `life` is closed.
pid_t StartServer(int address, const int (&life)[2]) {
    const pid_t server = ::fork();
    if (server != 0) return server;
    ::close(life[1]);
    {
        const Running running;
        const std::string& here = running.Client.Address;
        char end;
        if (::write(address, here.data(), here.size()) > 0) static_cast<void>(::read(life[0], &end, 1) + 0);
    }
    ::_exit(0);
}

// Each iteration is a second, in which eight clients send 1,000 requests: they read, and one in ten writes. On a busy machine
// it takes longer, as `a_second` shows.
void AThousandRequestsASecond(benchmark::State& state) {
    using Time = std::chrono::steady_clock;
    static constexpr int Clients = 8, RequestsOfEach = 125;
    int address[2], life[2];
    if (::pipe(address) != 0 || ::pipe(life) != 0) return state.SkipWithError("No pipe can be had");
    const pid_t server = StartServer(address[1], life);
    char text[100] = "";
    if (::read(address[0], text, sizeof text - 1) <= 0) return state.SkipWithError("The server has not started");
    std::vector<Caller> clients(Clients, Caller{text});
    for (char machine = '0'; Caller & client : clients) client.SignIn(machine++), client.Write("Currency", "1");

    std::atomic<int> failures = 0;
    Time::time_point due = Time::now();
    for (auto _ : state) {
        std::vector<std::jthread> threads;
        for (const Caller& client : clients) {
            threads.emplace_back([&client, &failures, due] {
                for (int request = 0; request < RequestsOfEach; ++request) {
                    std::this_thread::sleep_until(due + std::chrono::seconds(1) * request / RequestsOfEach);
                    const bool writes = request % 10 == 0;
                    failures += (writes ? client.Write("Currency", std::to_string(request)) : client.Read("Currency")).Failed();
                }
            });
        }
        due += std::chrono::seconds(1);
        threads.clear();
        std::this_thread::sleep_until(due);
    }
    rusage used{};
    ::close(life[1]);
    ::wait4(server, nullptr, 0, &used);
    for (const int end : {address[0], address[1], life[0]}) ::close(end);
    if (failures > 0) state.SkipWithError(fmt::format("{} requests have failed", failures.load()).c_str());
    const double requests = static_cast<double>(state.iterations()) * Clients * RequestsOfEach;
    const auto microseconds = [](const timeval& time) { return static_cast<double>(time.tv_sec) * 1e6 + time.tv_usec; };
    state.counters["user_us"] = microseconds(used.ru_utime) / requests;
    state.counters["system_us"] = microseconds(used.ru_stime) / requests;
    state.counters["a_second"] = benchmark::Counter(requests, benchmark::Counter::kIsRate);
}
BENCHMARK(AThousandRequestsASecond)->UseRealTime()->Unit(benchmark::kSecond);

}  // namespace

}  // namespace engine
