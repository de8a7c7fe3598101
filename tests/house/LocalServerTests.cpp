// These start the program that was built beside them.
#include "engine/base/Peer.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/http/Fetch.h"
#include "tests/engine/hosting/FreePort.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

namespace engine {
namespace {

using namespace std::chrono_literals;

// The link leads to the running test program, and only its last part is exchanged: /build/tests
// becomes /build/city.
std::string Program() { return std::filesystem::read_symlink("/proc/self/exe").replace_filename("city"); }

// Tells the process id of its server, and waits to be killed.
[[noreturn]] void PlayFrontEnd(int pipe) noexcept {
    const std::string program = Program();
    // The shell writes its own process id and then becomes the server through exec, which keeps
    // the id, so the number written is the server's. With -c, the argument after the script is $0,
    // here the program. The id goes to stderr, which has been turned into the pipe before the
    // shell starts and is inherited by it.
    const char* const script = R"(echo $$ >&2; exec "$0" server --threads 1 --port 0 --local --in-memory --listen 127.0.0.1)";
    ::dup2(pipe, STDERR_FILENO);
    const ServerProcess server("/bin/sh", {"-c", script, program});
    // "ready" is written only after the server has given its key, so the reader knows that it is
    // up. If that fails, _exit leaves without running the exit handlers copied from the test
    // program by fork.
    if (!server.Key().empty() && ::write(pipe, "ready", 5) > 0) ::pause();
    ::_exit(1);
}

}  // namespace

// WORLD_KILLS=20 makes it the long run.
TEST(WorldProgram, ServesAsALocalServerUntilItsFrontEndIsKilled) {
    ::prctl(PR_SET_CHILD_SUBREAPER, 1);  // whoever loses its parent is ours: in some containers nobody else looks after it
    const char* wish = std::getenv("WORLD_KILLS");
    // One round unless the environment asks for more.
    for (int kills = wish ? std::atoi(wish) : 1; kills > 0; --kills) {
        int ends[2];
        ASSERT_EQ(::pipe(ends), 0);
        const pid_t frontEnd = ::fork();
        // The child never comes back from this call. The parent then closes its own writing end,
        // as otherwise read would never report the end of the pipe if the child died early.
        if (frontEnd == 0) PlayFrontEnd(ends[1]);
        ::close(ends[1]);
        std::string said;
        char letters[256];
        // The text may come in pieces, so it is gathered until "ready" is in it. An end of the
        // pipe (0) or an error (-1) stops the loop as well, and max keeps the -1 from being used
        // as a length.
        for (ssize_t count = 1; count > 0 && said.find("ready") == std::string::npos;) {
            count = ::read(ends[0], letters, sizeof letters);
            said.append(letters, std::max<ssize_t>(count, 0));
        }
        // atoi stops at the first character that is no digit, so "4711\nready" gives 4711.
        const pid_t server = std::atoi(said.c_str());
        // Signal 0 is not delivered, it only asks whether the process exists. The id must be above
        // 0, since kill(0, ...) means the whole process group.
        EXPECT_TRUE(said.find("ready") != std::string::npos && server > 0 && ::kill(server, 0) == 0) << said;
        ::kill(frontEnd, SIGKILL);
        ::waitpid(frontEnd, nullptr, 0);
        pid_t ended = 0;
        // WNOHANG gives 0 as long as the server runs, so this asks every 10 ms, up to 200 seconds.
        // Waiting for a grandchild works only because this process is its subreaper.
        for (int tries = 0; tries < 20'000 && ended == 0; ++tries) {
            std::this_thread::sleep_for(10ms);
            ended = ::waitpid(server, nullptr, WNOHANG);
        }
        EXPECT_EQ(ended, server) << "it is still there";
        ::close(ends[0]);
    }
}

TEST(LocalServer, IsStillOpenToFriendsAfterACrash) {
    LocalServers::SetProgram(Program());
    {
        Peer ann("Ann");
        const Peer::Scope asAnn(ann);
        const int port = FreePort();
        const std::string address = fmt::format("http://127.0.0.1:{}", port);
        const auto isOpen = [&] {
            // A server needs time to start, so this tries up to 1000 times with pauses of 10 ms.
            for (int tries = 0; tries < 1000; ++tries) {
                if (!Fetch({.Url = address + "/line"}).Body.empty()) return true;
                std::this_thread::sleep_for(10ms);
            }
            return false;
        };
        LocalServers::Ensure("rooms", address);
        // Before the invitation nothing is to be had at the address.
        EXPECT_EQ(Fetch({.Url = address + "/line"}).Body, "");
        LocalServers::Invite(port, /*doesInvite=*/true);
        EXPECT_TRUE(isOpen());

        pid_t server = 0;
        // The kernel lists the children of a thread here. The main thread's id equals the process
        // id, and the first number read is taken as the server's.
        std::ifstream(fmt::format("/proc/self/task/{}/children", ::getpid())) >> server;
        ASSERT_GT(server, 0);
        ::kill(server, SIGKILL);
        ::waitid(P_PID, server, nullptr, WEXITED | WNOWAIT);
        // WNOWAIT has waited for the end of the server but left it uncollected, so its owner can
        // still find out for itself. Invite is not called again: the invitation has to outlast the
        // crash.
        LocalServers::Ensure("rooms", address);
        EXPECT_TRUE(isOpen());
    }
    LocalServers::SetProgram("");
}

TEST(LocalServer, StaysForAFriendOnTheSameMachine) {
    LocalServers::SetProgram(Program());
    const int port = FreePort();
    const std::string address = fmt::format("http://127.0.0.1:{}", port);
    {
        // Declared outside the inner block, so Ben is still there when Ann has gone.
        Peer ben("Ben");
        {
            Peer ann("Ann");
            const Peer::Scope asAnn(ann);
            LocalServers::Ensure("rooms", address);
            // Ben becomes the current peer while Ann still exists, so his claim is made before
            // hers ends. At the closing brace the scopes end in reverse order, and Ann last.
            const Peer::Scope asBen(ben);
            LocalServers::Keep(port);
        }
        EXPECT_FALSE(Fetch({.Url = address + "/line"}).Failed()) << "she has left";
    }
    LocalServers::SetProgram("");
}

}  // namespace engine
