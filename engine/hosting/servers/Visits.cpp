/*
 * Lets a server know which games use it without a byte being sent: Visit connects to the socket
 * that Visitors listens on, and the open connection is the whole message. AreThere takes in new
 * connections and drops those whose other end has closed. StartTurn uses a second name per port as
 * a lock, since only one socket at a time can be bound to it.
 */
#include "engine/hosting/servers/Visits.h"

#include <fmt/core.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstddef>
#include <string>
#include <thread>

namespace engine {

namespace {

constexpr size_t MostVisitors = 256;
constexpr std::string_view Door = "living-city/", Turn = "living-city/start/";  // of a port

int NewSocket() { return ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0); }

// A name that begins with a zero leaves no file behind.
template <typename Call>
bool WithName(std::string_view prefix, int port, const Call& call) {
    // The first byte of sun_path stays zero and the length counts it but no closing zero. For port
    // 8080 the text has 16 letters, so the length is 2 + 1 + 16 = 19.
    sockaddr_un name{.sun_family = AF_UNIX, .sun_path = {}};
    const std::string text = fmt::format("{}{}", prefix, port);
    std::ranges::copy(text, name.sun_path + 1);
    return call(reinterpret_cast<const sockaddr*>(&name), offsetof(sockaddr_un, sun_path) + 1 + text.size()) == 0;
}

// EAGAIN means connected with nothing to read. A closed other end gives 0 and an unconnected
// socket another error. A byte that arrived would also count as gone, so neither side may write.
bool IsHeld(int socket) {
    char letter;
    return ::recv(socket, &letter, 1, MSG_PEEK) < 0 && errno == EAGAIN;
}

}  // namespace

Visit::Visit(int port) : socket_(NewSocket()) {
    WithName(Door, port, [&](const sockaddr* name, size_t size) { return ::connect(socket_, name, size); });
}
Visit::~Visit() { ::close(socket_); }
bool Visit::IsOpen() const { return IsHeld(socket_); }

static ucred HostOf(int visit) {
    ucred host{};
    socklen_t size = sizeof host;
    return ::getsockopt(visit, SOL_SOCKET, SO_PEERCRED, &host, &size) == 0 ? host : ucred{};
}

std::optional<uid_t> Visit::Host() const {
    const ucred host = HostOf(socket_);
    return host.pid > 0 ? std::optional(host.uid) : std::nullopt;
}

void Visit::Invite(bool doesInvite) const {
    // A pid of 0 would make kill signal the caller's whole process group.
    if (const ucred host = HostOf(socket_); host.pid > 0) ::kill(host.pid, doesInvite ? SIGUSR1 : SIGUSR2);
}

StartTurn::StartTurn(int port) : socket_(NewSocket()) {
    const auto until = std::chrono::steady_clock::now() + std::chrono::seconds(20);  // a server that hangs is given up then
    const auto bind = [&](const sockaddr* name, size_t size) { return ::bind(socket_, name, size); };
    while (port != 0 && !WithName(Turn, port, bind) && std::chrono::steady_clock::now() < until)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
}
StartTurn::~StartTurn() { ::close(socket_); }

Visitors::Visitors(int port) : port_(port), door_(NewSocket()) {}
Visitors::~Visitors() {
    ::close(door_);
    for (const int socket : sockets_) ::close(socket);
}

void Visitors::Open() {
    const auto bind = [&](const sockaddr* name, size_t size) { return ::bind(door_, name, size); };
    if (!isOpen_ && WithName(Door, port_, bind)) isOpen_ = ::listen(door_, 64) == 0;
}

bool Visitors::AreThere() {
    Open();  // the last server at this port may have closed its own door only now
    while (sockets_.size() < MostVisitors) {
        // The door doesn't block: with nobody waiting, or before it listens, this fails and ends
        // the loop.
        const int socket = ::accept4(door_, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
        if (socket < 0) break;
        sockets_.push_back(socket);
    }
    const auto gone = std::partition(sockets_.begin(), sockets_.end(), IsHeld);
    std::for_each(gone, sockets_.end(), ::close);
    sockets_.erase(gone, sockets_.end());
    return !sockets_.empty();
}

}  // namespace engine
