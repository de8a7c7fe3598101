#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace engine {
class NetworkConnection;
}

namespace game {

struct PlayerInfo {
    int32_t connectionId = 0;
    std::string playerName;
};

// Several lobbies on one server, for one that is dedicated to them. The games that players host have one lobby each, and do
// without it.
class LobbyManager final : public Component {
public:
    static constexpr int MaxPlayersPerLobby = 8, MinPlayersPerLobby = 4;
    static inline PerPeer<Ref<LobbyManager>> Instance;

    struct LobbyInfo {
        std::string lobbyId;  // random, as a GUID is written
        std::vector<PlayerInfo> Players;
        bool isGameStarted = false;

        int PlayerCount() const { return static_cast<int>(Players.size()); }
        bool IsFull() const { return PlayerCount() >= MaxPlayersPerLobby; }
    };

    void HandleJoinRequest(const NetworkConnection& client);  // into the first one that has room, or a new one
    void CreateLobby(const NetworkConnection& client);
    void StartGameForLobby(LobbyInfo& lobby) { lobby.isGameStarted = true; }
    std::vector<LobbyInfo>& Lobbies() { return _lobbies; }

    void OnCreate() override;
    void OnStart() override;

private:
    std::vector<LobbyInfo> _lobbies;
};

}  // namespace game
