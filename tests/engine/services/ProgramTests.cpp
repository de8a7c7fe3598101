// These start the program that was built beside them.
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Store.h"
#include "engine/hosting/servers/Visits.h"
#include "tests/engine/hosting/FreePort.h"
#include "tests/engine/services/TestServices.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <future>
#include <random>

namespace engine {

namespace {

using namespace std::chrono_literals;

// The link leads to the running test, and its file name is exchanged: /build/tests becomes
// /build/city.
std::string Program() { return std::filesystem::read_symlink("/proc/self/exe").replace_filename("city"); }

// The status is 0 when nobody answered, so even a 404 shows that a server is there.
bool Answers(const std::string& address) { return Fetch({.Url = address}).Status != 0; }
// Asks up to 3000 times with 10 ms between, which gives the server at least 30 seconds to end, and
// goes on as soon as it is silent.
void ExpectEnd(const std::string& address) {
    for (int tries = 0; tries < 3000 && Answers(address); ++tries) std::this_thread::sleep_for(10ms);
    EXPECT_FALSE(Answers(address));
}

// It spans two pages of the database, and a torn write would show in either.
std::string RecordNumber(int number) { return fmt::format("[{}, \"{}\"]", number, std::string(8000, 'a' + number % 26)); }

// Goes on until the server is gone, and gives the first number that it has not answered.
int CountOn(int number, const std::function<HttpResponse(int)>& ask) {
    HttpResponse response;
    while (!(response = ask(number)).Failed()) ++number;
    // The loop must have ended because the connection was lost; a status here would mean that the
    // server refused the request.
    EXPECT_EQ(response.Status, 0) << response.Body;
    return number;
}
// All numbers go to the same record, so the one found later is the last that was stored.
int WriteRecords(const Caller& caller, int number) {
    return CountOn(number, [&](int next) { return caller.Write("Stats", RecordNumber(next)); });
}
// The number is the user name, starting at 0, while the server counts its accounts from 1.
int MakeAccounts(const Caller& caller, int number) {
    return CountOn(number, [&](int next) { return caller.SignUp(std::to_string(next), "word"); });
}

// Tells the address of its server, and waits to be killed.
[[noreturn]] void PlayFrontEnd(int pipe) noexcept {
    // Port 0 lets the system choose a free one, and the address is known once the server has
    // announced it.
    const ServerProcess server(Program(), {"services", "--port", "0", "--in-memory"});
    if (::write(pipe, server.Address().data(), server.Address().size()) > 0) ::pause();
    ::_exit(1);
}

}  // namespace

// SERVICES_KILLS=200 makes it the long run.
TEST(ServicesProgram, LosesNothingThatItAnsweredWhenItIsKilled) {
    const char* wish = std::getenv("SERVICES_KILLS");
    const int kills = wish ? std::atoi(wish) : 4;
    const ScratchFolder folder;
    // The seed is fixed, so the waits before the kills are the same in each run.
    std::mt19937 random(1);
    int record = 0, account = 0;  // those that were on their way at the kill
    // There is one start more than kills: the last one just checks what the kill before it left.
    for (int kill = 0; kill <= kills; ++kill) {
        ServerProcess server(Program(), {"services", "--port", "0", "--local", "--data", folder.Path});
        Caller caller{server.Address()};
        caller.SignIn('a');
        const std::string stored = caller.Read("Stats").Body;
        // The write under way at the kill may have been stored without an answer. If record is 7,
        // the server may hold 7, and then 8 is next, or it holds 6. Anything older is a lost
        // write, and anything else a torn one.
        if (stored == RecordNumber(record)) ++record;
        ASSERT_TRUE(stored == (record == 0 ? "" : RecordNumber(record - 1))) << "after kill " << kill;

        // The same question for the sign-up that was under way: if its name is known, it counts as
        // made.
        if (caller.Get(fmt::format("/api/AccountData/GetAccountIdFromUsername/{}", account)).Status == 200) ++account;
        if (account > 0) {
            ASSERT_EQ(caller.LogIn(std::to_string(account - 1), "word").Status, 200);
            // Account names start at 0 and mails at 1, so the mail of name 2 is 3.eml.
            ASSERT_TRUE(std::filesystem::exists(fmt::format("{}/outbox/{}.eml", folder.Path, account)));
        }
        if (kill == kills) break;

        // Both threads get their own copy of the caller and go on until the server is gone.
        auto records = std::async(std::launch::async, WriteRecords, caller, record);
        auto accounts = std::async(std::launch::async, MakeAccounts, caller, account);
        // Between 0 and half a second, so the kill falls at different points of the writes.
        std::this_thread::sleep_for(1us * (random() % 500'000));
        // The kill has to come before get, since the threads do not return while the server
        // answers.
        server.Kill();
        record = records.get();
        account = accounts.get();
    }
    // The last server object went with the loop, so the file is opened after its time.
    Store store(folder.Path + "/services.db");
    EXPECT_EQ(store.Find("PRAGMA integrity_check")->Text(0), "ok");
    // Holds because account is the first number without an account, which is also how many there
    // are.
    EXPECT_EQ(store.Find("SELECT count(*) FROM accounts")->Integer(0), account);
    fmt::print("{} kills, {} records, {} accounts\n", kills, record, account);
}

TEST(ServicesProgram, IsStartedOnlyWhereNothingAnswersAndEndsWithItsPeer) {
    const LogCapture log;
    LocalServers::SetProgram(Program());
    std::string api;
    {
        Peer ann("Ann"), bob("Bob");
        const Peer::Scope asAnn(ann);
        // An address on another machine comes back as it is, and nothing is started for it.
        EXPECT_EQ(LocalServers::Ensure("services", "http://far.example/api"), "http://far.example/api");
        // With port 0 the answer holds the port that the new server really got, and the path
        // stays.
        api = LocalServers::Ensure("services", "http://127.0.0.1:0/api");
        EXPECT_EQ(Fetch({.Url = api + "/EmailConfirmation/IsEmailConfirmed/Ann"}).Body, "false");
        EXPECT_EQ(LocalServers::Ensure("services", "http://127.0.0.1:0/api"), api);
        const Peer::Scope asBob(bob);
        EXPECT_EQ(LocalServers::Ensure("services", api), api);
        // Four calls logged one line, so one server was started and then shared by both peers.
        EXPECT_EQ(log.Lines().size(), 1u);
        LocalServers::Ensure("no-such-command", "http://127.0.0.1:0");
        EXPECT_EQ(log.Count(LogLevel::Error), 1);
    }
    // Ending the peers has ended the server too, so this needs no waiting.
    EXPECT_FALSE(Answers(api));
    LocalServers::SetProgram("");
}

TEST(ServicesProgram, StaysForOthersWhenWhoStartedItHasGone) {
    const LogCapture log;
    LocalServers::SetProgram(Program());
    const std::string address = fmt::format("http://127.0.0.1:{}", FreePort());
    {
        // Bob is declared outside the inner block, so he is still there when Ann, who started the
        // server, is gone.
        Peer bob("Bob");
        {
            Peer ann("Ann");
            const Peer::Scope asAnn(ann);
            LocalServers::Ensure("services", address);
            const Peer::Scope asBob(bob);
            // The server answers by now, so Bob does not start another but joins those it stays
            // for.
            LocalServers::Ensure("services", address);
        }
        EXPECT_TRUE(Answers(address));
    }
    LocalServers::SetProgram("");
    // Nobody is left who needs the server, but it may take a moment to end.
    ExpectEnd(address);
}

TEST(ServicesProgram, LeavesThePortToAnotherProgram) {
    const LogCapture log;
    LocalServers::SetProgram(Program());
    // The port is held once for datagrams and once for connections; rooms needs it for both, so
    // either one is in the way.
    for (const int kind : {SOCK_DGRAM, SOCK_STREAM}) {
        const int port = FreePort(), other = ::socket(AF_INET, kind, 0);
        // The address is left at zero, which stands for all addresses of this machine.
        const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(static_cast<uint16_t>(port))};
        ASSERT_EQ(::bind(other, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(kind == SOCK_STREAM ? ::listen(other, 8) : 0, 0);
        Peer ann("Ann");
        const Peer::Scope asAnn(ann);
        const std::string rooms =
            LocalServers::Ensure("rooms", fmt::format("http://127.0.0.1:{}", port), LocalServers::Hears::Datagrams);
        // A taken port is passed over for the one 1000 higher, so 41000 becomes 42000.
        EXPECT_EQ(rooms, fmt::format("http://127.0.0.1:{}", port + 1000));
        EXPECT_TRUE(Answers(rooms));
        ::close(other);
    }
    LocalServers::SetProgram("");
}

TEST(ServicesProgram, OfAnotherUserIsLeftToHim) {
    if (::getuid() != 0) GTEST_SKIP() << "only root can be two users";
    const int port = FreePort(), other = port + 1000;
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    // The child plays a server of another user. It takes the port as root, gives up root and then
    // opens the door, so whoever connects meets a process of user 65534.
    const pid_t neighbour = ::fork();
    if (neighbour == 0) {
        Visitors door(port);
        const bool isOther = ::setuid(65534) == 0;
        door.Open();
        ::_exit(::write(ends[1], "x", 1) == 1 && isOther ? ::pause() : 1);
    }
    char letter;
    // Blocks until the child has opened its door, so that Ensure does not find the port silent.
    ASSERT_EQ(::read(ends[0], &letter, 1), 1);
    const LogCapture log;
    LocalServers::SetProgram(Program());
    {
        Peer ann("Ann");
        const Peer::Scope as(ann);
        // The first visit starts a server 1000 ports higher, and the second has to find that one
        // again.
        for (int visit = 0; visit < 2; ++visit) {
            EXPECT_EQ(LocalServers::Ensure("services", fmt::format("http://127.0.0.1:{}/api", port)),
                      fmt::format("http://127.0.0.1:{}/api", other));
        }
    }
    LocalServers::SetProgram("");
    ::kill(neighbour, SIGKILL);
    ::waitpid(neighbour, nullptr, 0);
    ::close(ends[0]), ::close(ends[1]);
}

TEST(ServerProcess, LearnsTheAddressAndTheKeyThatWereAnnounced) {
    // The announcement is caught and then printed by echo as if by a server, so writer and reader
    // are tested against each other. The line before it has to be skipped.
    testing::internal::CaptureStdout();
    AnnounceServer("worlds", "127.0.0.1:7777", "c0ffee");
    const ServerProcess server("/bin/echo", {"a line before\n" + testing::internal::GetCapturedStdout()});
    EXPECT_EQ(server.Address(), "127.0.0.1:7777");
    EXPECT_EQ(server.Key(), "c0ffee");
}

TEST(ServicesProgram, StaysForItsFrontEndsLastSaveWhenTheMachineShutsDown) {
    // The shell leaves its process id in a file, and becomes the server.
    const ScratchFolder folder;
    // The arguments after the script become $0 and $1, the program and the folder. With exec the
    // server keeps the process id that was written down.
    const char* script = R"(mkdir -p "$1"; echo $$ >"$1/id"; exec "$0" services --port 0 --in-memory)";
    const ServerProcess server("/bin/sh", {"-c", script, Program(), folder.Path});
    // Without a signal's name kill sends SIGTERM, as a machine does when it shuts down. This test
    // is the front end and still runs, so the server has to stay.
    ASSERT_EQ(std::system(fmt::format("kill $(cat '{}/id')", folder.Path).c_str()), 0);
    std::this_thread::sleep_for(100ms);
    EXPECT_TRUE(Answers(server.Address()));
}

TEST(ServicesProgram, EndsWhenItsFrontEndIsKilled) {
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const pid_t frontEnd = ::fork();
    if (frontEnd == 0) PlayFrontEnd(ends[1]);
    ::close(ends[1]);
    // One byte is left out of the read, so the address always ends in a zero.
    char address[64] = "";
    EXPECT_TRUE(::read(ends[0], address, sizeof address - 1) > 0 && Answers(address));
    ::close(ends[0]);
    ::kill(frontEnd, SIGKILL);
    ::waitpid(frontEnd, nullptr, 0);
    // A killed process cannot stop its server, so the server has to notice by itself.
    ExpectEnd(address);
}

}  // namespace engine
