#pragma once

#include <sys/types.h>

#include <optional>
#include <vector>

// Which games of this machine use a local server. Each holds a socket open that is named after the server's port, so the kernel
// tells when a game has ended, however it did.
namespace engine {

class Visit {
public:
    explicit Visit(int port);  // nothing when no local server runs there
    ~Visit();
    Visit(const Visit&) = delete;
    bool IsOpen() const;
    std::optional<uid_t> Host() const;  // whose server it is; none when no local server runs there
    // The player of this machine invites friends from other ones, or no longer. The kernel lets him say so to his own server
    // only.
    void Invite(bool doesInvite) const;

private:
    int socket_;
};

// While one game starts the server of a port, the others wait for it.
class StartTurn {
public:
    explicit StartTurn(int port);  // 0, of which each game gets one of its own, needs no turn
    ~StartTurn();
    StartTurn(const StartTurn&) = delete;

private:
    int socket_;
};

class Visitors {
public:
    explicit Visitors(int port);
    ~Visitors();
    Visitors(const Visitors&) = delete;
    void Open();  // lets them in. Only for a server that runs: one whose port was taken would keep the other one's visitors out
    bool AreThere();

private:
    int port_, door_;
    bool isOpen_ = false;
    std::vector<int> sockets_;
};

}  // namespace engine
