/*
 * Drives a game server in real time against a crowd of bare clients and reports what its frames,
 * processor time and traffic come to. MeasureServer calls RunServer twice, first to let the
 * clients join and then for the measurement, and takes the difference of the traffic counts around
 * the second run. RunServer lets server and crowd take turns on one thread and times only the
 * server's part. Fuzz stands apart and shares only the clock: it repeats frames of an attack until
 * its time is up.
 */
#pragma once

#include "tests/engine/net/BareClient.h"
#include "tests/engine/net/TestNetwork.h"

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sys/resource.h>

#include <chrono>
#include <thread>

// How any game's server is measured.
namespace engine {

using Watch = std::chrono::steady_clock;

inline double SecondsSince(Watch::time_point start) { return std::chrono::duration<double>(Watch::now() - start).count(); }

struct ServerFrames {
    // Real time of each server frame, in the order they ran until MeasureServer sorts them.
    std::vector<double> Seconds;
    double ProcessorTime = 0;
};

// In real time. The bare clients run in circles, in this process and between the server's frames.
template <typename Clients>
ServerFrames RunServer(int count, TestPeer& server, TestPeer& crowd, Clients& clients, const std::function<void()>& addClient) {
    ServerFrames frames;
    for (Watch::time_point last = Watch::now(); count > 0; --count) {
        // Waits for a sixtieth of a second after the last frame began. If that has already passed,
        // it goes on at once, and the longer time is handed to the server as one bigger step.
        std::this_thread::sleep_until(last + std::chrono::microseconds(16667));
        const auto seconds = static_cast<float>(SecondsSince(last));
        last = Watch::now();
        // std::clock counts the processor time of the whole process, so the work of other threads
        // is included and the sum can exceed real time.
        const std::clock_t before = std::clock();
        server.Frame(seconds);
        frames.Seconds.push_back(SecondsSince(last));
        frames.ProcessorTime += static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
        crowd.Frame(seconds);
        crowd.Do([&] {
            // At most four join in a frame, which leaves room for 1,200 in the 300 frames of the
            // first run.
            for (int i = 0; i < 4; ++i) addClient();
            auto heading = static_cast<float>(Uptime());
            for (BareClient& client : clients) {
                client.Messages.Receive();
                // One radian further for each client, so that they walk in different directions.
                ++heading;
                client.Walk(Vec3(std::sin(heading), 0, std::cos(heading)) * (5 * seconds));
                client.Messages.Flush();
            }
        });
    }
    return frames;
}

// Clients come for five seconds, and the next ten are measured. `addClient` does nothing once all are there.
template <typename Clients>
void MeasureServer(benchmark::State& state, TestPeer& server, TestPeer& crowd, Clients& clients,
                   const std::function<void()>& addClient) {
    RunServer(300, server, crowd, clients, addClient);
    std::vector<ByteCounts> before;
    // Traffic counts from the start of the connection, so its state is noted here, while the
    // samples can simply begin at 0 again.
    for (BareClient& client : clients) before.push_back(client.Messages.Traffic()), client.SamplesHeard = 0;
    ServerFrames frames;
    const Watch::time_point start = Watch::now();
    // Keeps the frames of the last iteration only, whereas the traffic covers them all, so this is
    // meant for a single iteration.
    for (auto _ : state) frames = RunServer(600, server, crowd, clients, addClient);
    const double seconds = SecondsSince(start);

    double mostDown = 0, mostUp = 0, all = 0, fewestSamples = 1e9;
    // Runs alongside the clients, so none may be added or removed since the counts were noted. It
    // moves on in the line for `up`, after `down` has used it.
    auto earlier = before.begin();
    for (const BareClient& client : clients) {
        if (client.ClosedFor || client.Player == 0) return state.SkipWithError("A client was not playing at the end");
        const double down = static_cast<double>(client.Messages.Traffic().Received - earlier->Received) / seconds;
        const double up = static_cast<double>(client.Messages.Traffic().Sent - earlier++->Sent) / seconds;
        mostDown = std::max(mostDown, down), mostUp = std::max(mostUp, up), all += down + up;
        fewestSamples = std::min(fewestSamples, client.SamplesHeard / seconds);
    }
    std::ranges::sort(frames.Seconds);
    const size_t count = frames.Seconds.size();
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    state.counters = {{"frame_ms", frames.Seconds[count / 2] * 1000},
                      {"frame99_ms", frames.Seconds[count * 99 / 100] * 1000},
                      {"processor_ms", frames.ProcessorTime / static_cast<double>(count) * 1000},
                      {"down_KB/s", mostDown / 1000},
                      {"up_KB/s", mostUp / 1000},
                      {"all_MB/s", all / 1e6},
                      {"fewest_samples/s", fewestSamples},  // of 500
                      {"process_MB", static_cast<double>(usage.ru_maxrss) / 1024}};
}

// For as many real seconds as the benchmark's argument says. It is meant for the build with sanitizers.
template <typename Attack>
void Fuzz(benchmark::State& state) {
    try {
        Attack fuzzer(static_cast<uint32_t>(state.range(0)));
        const Watch::time_point start = Watch::now();
        // The inner loop uses up the whole time in the first iteration, and any further one would
        // end at once.
        for (auto _ : state) {
            while (SecondsSince(start) < static_cast<double>(state.range(0))) fuzzer.Frame();
        }
        fuzzer.Finish();
        state.counters = {{"messages", fuzzer.Messages}, {"datagrams", fuzzer.Datagrams}, {"visits", fuzzer.Visits}};
    } catch (const std::exception& fault) {
        state.SkipWithError(fault.what());
    }
}

}  // namespace engine
