#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

class Options;

// What every server's command takes: --port, --listen, --data or --in-memory, and --local when a front end has started it.
struct ServerOptions {
    int Port = 0;  // 0: a free one
    std::string Host;
    std::string DataFolder;  // empty: nothing is kept
    bool IsLocal = false;

    // Without --data, the folder is "servers/<command>" in the user's data folder. It becomes that of the current peer.
    static ServerOptions Read(Options& options, std::string_view command, int usualPort,
                              const std::string& usualHost = "127.0.0.1");
};

// Prints "<command> listens on <address>", with " key <key>" if it has one. Call it once the server answers.
// A front end reads no further, so all else belongs in the log.
void AnnounceServer(std::string_view command, std::string_view address, std::string_view key = {});

// Ctrl-C and polite end signals, which no longer end the process by themselves. Make it before any thread starts. In a local
// server, one that comes from elsewhere counts when the front end has ended too, or after 5 s.
class ServerEnd {
public:
    ServerEnd();
    void Wait();     // for a server without frames: until it is to end
    bool HasCome();  // for one with frames, which asks in each of them

private:
    bool IsFromFrontEnd(int sender) const { return !frontEnd_ || sender == *frontEnd_; }

    std::optional<int> frontEnd_;  // its process id
    std::optional<std::chrono::steady_clock::time_point> endsAt_;
};

// A server in a process of its own. It ends with this object, and with this process however that ends. Main thread only.
class ServerProcess {
public:
    // `arguments` begin with the command. Blocks until the server has announced itself; throws a std::runtime_error when
    // it ends first or takes more than 20 s.
    ServerProcess(const std::string& program, const std::vector<std::string>& arguments);
    ~ServerProcess();
    ServerProcess(const ServerProcess&) = delete;

    const std::string& Address() const { return address_; }
    const std::string& Key() const { return key_; }
    bool IsRunning();
    void AskToEnd();  // without waiting for it
    void Kill();      // as a crash would

private:
    bool ReadAnnouncement();
    void End(int signal);

    int id_ = -1, output_ = -1;
    std::string address_, key_;
};

// The servers that a front end starts for itself. They end with the current peer.
namespace LocalServers {

// The program that has the servers' commands. While none is set, as in tests, nothing is started.
void SetProgram(std::string path);

// Starts the command if the http address lies on this machine and nothing answers there. Its data lies in
// "servers/<command>" of the peer's data folder. The result is the address to use: port 0 becomes the one that the server
// took. A server that does not start is an error in the log.
std::string Ensure(std::string_view command, const std::string& url);
// The same without the question, for a server that does not speak HTTP. Null after an error line.
const ServerProcess* Start(std::string_view command, const std::string& host, int port);
// For the first peer, which is never destroyed. The ports are free when it returns, also those of servers that hang.
void EndAll();

}  // namespace LocalServers

}  // namespace engine
