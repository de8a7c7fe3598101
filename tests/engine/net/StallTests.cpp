/*
 * Checks when a silent connection is given up, using servers and clients that talk over sockets.
 * `Play` moves the engine's clock in step with real time and works only the endpoints it is given,
 * so leaving one out stands for a program that hangs. Calling `AdvanceUptime` directly makes the
 * clock jump while hardly any real time passes.
 */
#include "engine/base/Uptime.h"
#include "engine/net/Endpoints.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace engine {
namespace {

struct Pair {
    MessageServer Server;
    MessageClient Client;

    Pair() {
        Server.OnOpened.Add([this](NetworkConnection& line) { Server.Admit(line); });
        EXPECT_TRUE(Server.Listen({.Key = ServerKey::Random(), .LongestSilence = 2.5}));
        EXPECT_TRUE(Client.Connect({.Port = Server.Port(), .TakesAnyKey = true, .LongestSilence = 2.5}));
    }
};

void Play(double seconds, std::initializer_list<Endpoint*> awake) {
    constexpr double Frame = 0.02;
    for (double passed = 0; passed < seconds; passed += Frame) {
        std::this_thread::sleep_for(std::chrono::duration<double>(Frame));
        AdvanceUptime(Frame);
        for (Endpoint* side : awake) side->Receive(), side->Flush();
    }
}

// Over real sockets and in real time, since threads of their own answer for programs that do nothing.
TEST(Line, OutlastsAGameOrAServerThatStandsStill) {
    Pair one, other;
    const auto all = {static_cast<Endpoint*>(&one.Server), static_cast<Endpoint*>(&one.Client),
                      static_cast<Endpoint*>(&other.Server), static_cast<Endpoint*>(&other.Client)};
    Play(0.5, all);
    // 3.5 s is more than the 2.5 s of allowed silence; one pair lacks its client, the other its
    // server.
    Play(3.5, {&one.Server, &other.Client});
    Play(0.1, all);
    for (const Pair* pair : {&one, &other}) EXPECT_TRUE(pair->Client.IsConnected() && pair->Server.Admitted().size() == 1);
}

// The clock runs so fast that nothing answers, as if the client's program had been killed.
TEST(Line, OfADeadProgramEndsThoughItMayBeSilent) {
    Pair pair;
    Play(0.2, {&pair.Client, &pair.Server});
    pair.Server.SetLongestSilence(*pair.Server.Admitted().front(), 60);
    // Even an allowance of 60 s does not keep a dead line: it is still there after 14 s and gone
    // by 17 s.
    for (int second = 0; second < 14; ++second) AdvanceUptime(1), pair.Server.Receive();
    EXPECT_EQ(pair.Server.Admitted().size(), 1u);
    for (int second = 0; second < 3; ++second) AdvanceUptime(1), pair.Server.Receive();
    EXPECT_EQ(pair.Server.Admitted().size(), 0u);
}

TEST(Line, BlamesNobodyForItsOwnLongFrame) {
    Pair pair;
    Play(0.2, {&pair.Client, &pair.Server});
    // A jump far beyond 2.5 s in one frame must not count as silence of the other side.
    AdvanceUptime(100);
    Play(0.1, {&pair.Client, &pair.Server});
    EXPECT_TRUE(pair.Client.IsConnected());
}

}  // namespace
}  // namespace engine
