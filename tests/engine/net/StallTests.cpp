#include "engine/base/Uptime.h"
#include "engine/net/Endpoints.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace engine {
namespace {

// Over real sockets and in real time, since a thread of its own answers for a game that does nothing.
TEST(Line, OutlastsAGameThatStandsStill) {
    MessageServer server;
    MessageClient client;
    ASSERT_TRUE(server.Listen({.Key = ServerKey::Random(), .LongestSilence = 2.5}));
    server.OnOpened.Add([&](NetworkConnection& line) { server.Admit(line); });
    ASSERT_TRUE(client.Connect({.Port = server.Port(), .TakesAnyKey = true}));
    const auto play = [&](double seconds, bool isStalling) {
        constexpr double Frame = 0.02;
        for (double passed = 0; passed < seconds; passed += Frame) {
            std::this_thread::sleep_for(std::chrono::duration<double>(Frame));
            AdvanceUptime(Frame);
            server.Receive();
            server.Flush();
            if (isStalling) continue;
            client.Receive();
            client.Flush();
        }
    };
    play(0.5, /*isStalling=*/false);
    ASSERT_EQ(server.Admitted().size(), 1u);
    play(3.5, /*isStalling=*/true);
    EXPECT_EQ(server.Admitted().size(), 1u);
    play(0.1, /*isStalling=*/false);
    EXPECT_TRUE(client.IsConnected());
}

}  // namespace
}  // namespace engine
