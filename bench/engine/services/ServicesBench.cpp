// What a client waits for: one request over the loopback, with the database on the disk.
#include "engine/services/ServicesServer.h"
#include "tests/engine/services/TestServices.h"

#include <benchmark/benchmark.h>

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
BENCHMARK(ReadProfile)->Arg(256)->Arg(64 << 10)->UseRealTime()->Unit(benchmark::kMillisecond);

void WriteProfile(benchmark::State& state) {
    Running running;
    running.Client.SignIn('a');
    int turn = 0;
    Measure(state, [&] { return running.Client.Write("Currency", Record(state, ++turn)); });
}
BENCHMARK(WriteProfile)->Arg(256)->Arg(64 << 10)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace engine
