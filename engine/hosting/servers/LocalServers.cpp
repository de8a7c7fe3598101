#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Url.h"
#include "engine/hosting/servers/Visits.h"

#include <netdb.h>
#include <unistd.h>

#include <map>
#include <memory>

namespace engine::LocalServers {

namespace {

std::string program;
PerPeer<std::map<int, std::unique_ptr<Visit>>> visits;                   // by port, to those that other games have started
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
    std::unique_ptr<Visit>& visit = (*visits)[port];
    if ((own && own->IsRunning()) || (visit && visit->IsOpen())) return;
    visit = std::make_unique<Visit>(port);
}

// Throws a std::runtime_error when the server does not start.
const ServerProcess& Running(std::string_view command, const std::string& host, int port) {
    std::unique_ptr<ServerProcess>& server = Own(command, port);
    if (server && server->IsRunning()) return *server;
    server = std::make_unique<ServerProcess>(program, ArgumentsOf(command, host, port));
    Log::Information("The local server \"{}\" runs at {}", command, server->Address());
    return *server;
}

}  // namespace

void SetProgram(std::string path) { program = std::move(path); }

std::string Ensure(std::string_view command, const std::string& url) {
    const std::optional<Url> parts = Url::Parse(url);
    if (program.empty() || !parts || parts->IsSecure || !parts->IsOnThisMachine()) return url;
    const StartTurn turn(parts->Port);
    if (Answers(*parts)) {
        Use(command, parts->Port);
        return url;
    }
    try {
        const ServerProcess& server = Running(command, parts->Host, parts->Port);
        if (parts->Port == 0) return server.Address() + (parts->Path == "/" ? "" : parts->Path);
    } catch (const std::runtime_error& error) {
        Log::Error("{}", error.what());
    }
    return url;
}

void EndAll() {
    visits->clear();
    started->clear();
}

}  // namespace engine::LocalServers
