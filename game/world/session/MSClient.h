#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Event.h"
#include "game/Game.h"

namespace game {

struct InstanceInfo {
    std::string uniqueName;
    int32_t numberOfPlayers = 0;
    int32_t ping = 0;  // milliseconds between its server and the master server
};

// Where a player stands with the master server, and what a game server has to tell that. There is no connection to one yet.
class MSClient {
public:
    enum class NetworkState : int32_t { Idle, Pending, Lobby, InGame };

    static NetworkState State() { return *state_; }
    static void SetState(NetworkState state) {
        *state_ = state;
        OnStateChanged->Raise();
    }
    static inline PerPeer<Event<>> OnStateChanged;  // whenever it is set, also to what it was

    // For the connection: it keeps the first up to date, and sends what the second hands it.
    static inline PerPeer<int32_t> Ping;
    static inline PerPeer<Event<const std::vector<InstanceInfo>&>> OnSendInstances;

private:
    static inline PerPeer<NetworkState> state_;
};

}  // namespace game
