#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace engine {

class Options;
class Visitors;

// What every server's command takes: --port, --listen, --connections, --data or --in-memory, and --local when a front end has
// started it.
struct ServerOptions {
    int Port = 0;  // 0: a free one
    std::string Host;
    std::string DataFolder;  // empty: nothing is kept
    bool IsLocal = false;
    std::optional<int> MostOfOneAddress;  // connections at once; none: what is usual for this server

    // Without --data, the folder is "servers/<command>" in the user's data folder. It becomes that of the current peer.
    static ServerOptions Read(Options& options, std::string_view command, int usualPort,
                              const std::string& usualHost = "127.0.0.1");
    // What the server proves itself by. All those that a player's games have started share one, so that friends need one line
    // for all games. Throws a std::runtime_error when it can't be kept.
    std::string ReadKey(const std::string& usualFile) const;
};

// Prints "<command> listens on <address>", with " key <key>" if it has one. Call it once the server answers.
// A front end reads no further, so all else belongs in the log. One that has a ServerEnd announces itself there.
void AnnounceServer(std::string_view command, std::string_view address, std::string_view key = {});

// When a server is to end: after Ctrl-C or a polite end signal, which no longer end the process by themselves. A local server
// ends once the front end that has started it is gone, and all other games of this machine that use it. A signal from elsewhere
// gives them 5 s.
class ServerEnd {
public:
    explicit ServerEnd(int port = 0);  // that others ask for it; 0: nobody knows it yet. Make it before any thread starts
    ~ServerEnd();
    void Announce(std::string_view command, std::string_view address, std::string_view key = {});
    void Wait();     // for a server without frames: until it is to end
    bool HasCome();  // for one with frames, which asks in each of them
    // Whether the player invites friends from other machines, when he has just changed his mind. `HasCome` hears it.
    std::optional<bool> TakeInvitation() { return std::exchange(invitation_, std::nullopt); }

private:
    void TakeSignals();

    std::optional<int> frontEnd_;  // its process id
    std::unique_ptr<Visitors> visitors_;
    bool isFrontEndGone_ = false, hasCome_ = false;
    std::optional<std::chrono::steady_clock::time_point> endsAt_;
    std::optional<bool> invitation_;
};

// A server in a process of its own. It ends with this object, and with this process however that ends, unless other games use
// it. Main thread only.
class ServerProcess {
public:
    enum class Start : uint8_t { IsAwaited, GoesOn };

    // `arguments` begin with the command. Blocks until the server has announced itself, unless the start may go on by itself;
    // throws a std::runtime_error when the server ends first or takes more than 20 s.
    ServerProcess(const std::string& program, const std::vector<std::string>& arguments, Start start = Start::IsAwaited);
    ~ServerProcess();
    ServerProcess(const ServerProcess&) = delete;

    std::string Address() const;
    std::string Key() const;
    bool HasAnnounced();
    bool IsRunning();
    void Invite(bool doesInvite);  // friends from other machines, or no longer
    void AskToEnd();               // without waiting for it
    void Kill();                   // as a crash would

private:
    bool Hear(std::chrono::milliseconds patience);
    void End(int signal);

    int id_ = -1, output_ = -1;
    std::string said_;
};

// The servers that a front end starts for itself. They end with the current peer, or with the last game that uses them.
namespace LocalServers {

// The program that has the servers' commands. While none is set, as in tests, nothing is started.
void SetProgram(std::string path);

// What a server hears besides HTTP, at the same port.
enum class Hears : uint8_t { HttpAlone, Datagrams };

// Starts the command if the http address lies on this machine and nothing answers there. Its data lies in
// "servers/<command>" of the peer's data folder. The result is the address to use: port 0 becomes the one that the server
// took, and another one stands for a usual port at which another user's server runs, or another program. A server that does not
// start is an error in the log, and one that another game has started stays for this peer, too.
std::string Ensure(std::string_view command, const std::string& url, Hears hears = Hears::HttpAlone);
// The key of the servers that keep their data below this folder, which is "servers" in a peer's data folder.
std::optional<std::string> KeyIn(const std::string& folder);
// Whether some user's server of that usual port may run there.
bool IsPortOf(int usualPort, int port);
// The local server of this port, which another game of this machine has started, stays until this peer ends.
void Keep(int port);
// Other machines reach the local server of this port from now on, or no longer. One that was started by hand stays as it is.
void Invite(int port, bool doesInvite);
// For the first peer, which is never destroyed. Unless others use a server, its port is free then, even if it hangs.
void EndAll();

}  // namespace LocalServers

}  // namespace engine
