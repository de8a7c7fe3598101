#pragma once

#include "engine/hosting/HttpListener.h"
#include "engine/hosting/Servers.h"
#include "engine/net/Endpoints.h"
#include "engine/net/ServerAddress.h"

#include <atomic>
#include <mutex>

namespace engine {

// How a game's server is found. Games on the same machine ask it by HTTP, at the number of its UDP port. Others are let in when
// their player invites friends, or from the start if the server was told to listen there.
class ServerDoor {
public:
    struct Facts {
        std::string Command;
        int UsualPort = 0;
        int HttpPort = 0;     // 0: a free one
        std::string Host;     // where it listens
        std::string Address;  // under which other machines reach it; empty: this one's own
        std::string PublicKey;
        bool HostsGames = true;  // no: it only leads players to each other, and their games go on without it
    };

    // `tell` writes what games on this machine hear, and runs on the listener's threads. Throws a std::runtime_error when the
    // HTTP port is taken.
    ServerDoor(MessageServer& server, Facts facts, std::function<std::string(const ServerDoor&)> tell);

    void Announce(ServerEnd& end, bool isLocal) const;  // to people in the log, too, unless a game has started it
    void Follow(ServerEnd& end);                        // in each frame: the player may invite friends, or stop that

    bool IsOpen() const { return isOpen_; }
    ServerAddress Here() const;    // for games on this machine
    ServerAddress Public() const;  // for all others
    std::string LocalUrl() const { return listener_.Address(); }

private:
    static constexpr size_t LongestScene = 100;  // bytes of its name
    HttpAnswer SetScene(const std::string& scene);

    MessageServer& server_;
    const Facts facts_;
    const int port_;
    std::atomic<bool> isOpen_;
    std::string ownAddress_;
    std::atomic<int> guests_ = 0;  // players of other machines whose game it hosts. Those of this one keep it running
    std::mutex sceneLock_;
    std::string scene_;      // that the player of this machine is in, see PlayerIsInMessage
    HttpListener listener_;  // last, so that it ends first
};

}  // namespace engine
