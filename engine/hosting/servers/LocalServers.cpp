#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Url.h"
#include "engine/hosting/servers/Visits.h"

#include <netdb.h>
#include <unistd.h>

#include <map>
#include <memory>
#include <set>

namespace engine::LocalServers {

namespace {

std::string program;
PerPeer<std::map<int, std::unique_ptr<Visit>>> visits;                   // by port, to those that other games have started
PerPeer<std::set<int>> invited;                                          // the ports at which friends of other machines come
PerPeer<std::map<std::string, std::unique_ptr<ServerProcess>>> started;  // by command and port, as they were asked for

bool Accepts(const addrinfo& address) {
    const int socket = ::socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC, 0);
    const timeval patience{.tv_sec = 1};
    ::setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    const bool accepts = ::connect(socket, address.ai_addr, address.ai_addrlen) == 0;
    ::close(socket);
    return accepts;
}

bool Answers(const Url& url) {
    const addrinfo wish{.ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    if (url.Port == 0 || ::getaddrinfo(url.Host.c_str(), std::to_string(url.Port).c_str(), &wish, &found) != 0) return false;
    bool answers = false;
    for (const addrinfo* one = found; one && !answers; one = one->ai_next) answers = Accepts(*one);
    ::freeaddrinfo(found);
    return answers;
}

// Somebody has the port for datagrams.
bool IsTaken(int port) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(static_cast<uint16_t>(port))};
    const bool isTaken = ::bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0;
    ::close(socket);
    return isTaken;
}

constexpr int MostUsers = 16, BetweenUsers = 1000;  // ports

// A local server keeps what belongs to the user who started it, so each user of this machine has his own. The first one's takes
// the usual port. One there that was started by hand is for everybody; a program that answers without hearing datagrams is
// none.
int PortOfUser(Url url, Hears hears) {
    const int usual = url.Port;
    int free = 0;
    for (int user = 0; user < MostUsers && url.Port <= UINT16_MAX; ++user, url.Port += BetweenUsers) {
        const std::optional<uid_t> host = Visit(url.Port).Host();
        if (host == ::getuid()) return url.Port;
        if (host || free != 0) continue;
        const bool answers = Answers(url), isTaken = IsTaken(url.Port);
        const bool isForAll = user == 0 && answers && (isTaken || hears == Hears::HttpAlone);
        if (isForAll || (!answers && !isTaken)) free = url.Port;
    }
    return free != 0 ? free : usual;
}

// The server of a peer that keeps nothing keeps nothing either.
std::vector<std::string> ArgumentsOf(std::string_view command, const std::string& host, int port) {
    std::vector<std::string> arguments{std::string(command), "--local", "--listen", host, "--port", std::to_string(port)};
    const std::string& folder = Peer::Current().DataFolder();
    if (folder.empty()) arguments.push_back("--in-memory");
    else arguments.insert(arguments.end(), {"--data", fmt::format("{}/servers/{}", folder, command)});
    return arguments;
}

std::unique_ptr<ServerProcess>& Own(std::string_view command, int port) {
    return (*started)[fmt::format("{} {}", command, port)];
}

void Use(std::string_view command, int port) {
    const std::unique_ptr<ServerProcess>& own = Own(command, port);
    if (!own || !own->IsRunning()) Keep(port);
}

// The server that friends were invited to may have crashed, and this be the next one.
void KeepInvitation(int port) {
    if (invited->contains(port)) Visit(port).Invite(/*doesInvite=*/true);
}

// Throws a std::runtime_error when the server does not start.
const ServerProcess& Running(std::string_view command, const std::string& host, int port) {
    std::unique_ptr<ServerProcess>& server = Own(command, port);
    if (server && server->IsRunning()) return *server;
    server = std::make_unique<ServerProcess>(program, ArgumentsOf(command, host, port));
    Log::Detail("The local server \"{}\" runs at {}", command, server->Address());
    return *server;
}

}  // namespace

void SetProgram(std::string path) { program = std::move(path); }

std::string Ensure(std::string_view command, const std::string& url, Hears hears) {
    std::optional<Url> parts = Url::Parse(url);
    if (program.empty() || !parts || parts->IsSecure || !parts->IsOnThisMachine()) return url;
    const StartTurn turn(parts->Port);
    const int port = parts->Port == 0 ? 0 : PortOfUser(*parts, hears);
    const std::string path = parts->Path == "/" ? "" : parts->Path;
    const std::string address = std::exchange(parts->Port, port) == port ? url : parts->Origin() + path;
    if (Answers(*parts)) {
        Use(command, port);
        KeepInvitation(port);
        return address;
    }
    try {
        const ServerProcess& server = Running(command, parts->Host, port);
        if (port == 0) return server.Address() + path;
        KeepInvitation(port);
    } catch (const std::runtime_error& error) {
        Log::Error("{}", error.what());
    }
    return address;
}

bool IsPortOf(int usualPort, int port) {
    const int beyond = port - usualPort;
    return beyond >= 0 && beyond % BetweenUsers == 0 && beyond / BetweenUsers < MostUsers;
}

void Keep(int port) {
    std::unique_ptr<Visit>& visit = (*visits)[port];
    if (!visit || !visit->IsOpen()) visit = std::make_unique<Visit>(port);
}

void Invite(int port, bool doesInvite) {
    if (doesInvite) invited->insert(port);
    else invited->erase(port);
    Visit(port).Invite(doesInvite);
}

void EndAll() {
    visits->clear();
    started->clear();
}

}  // namespace engine::LocalServers
