#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Component.h"
#include "engine/scene/Event.h"
#include "game/Game.h"

namespace game {

// Where a player stands with the master server. There is no connection to one yet.
class MSClient final : public Component {
public:
    enum class NetworkState : int32_t { Idle, Pending, Lobby, InGame };

    static NetworkState State() { return *state_; }
    static void SetState(NetworkState state);
    static inline PerPeer<Event<>> OnStateChanged;  // whenever it is set, also to what it was

    void OnCreate() override;

private:
    static inline PerPeer<NetworkState> state_;
};

}  // namespace game
