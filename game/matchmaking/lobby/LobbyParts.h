#pragma once

#include "engine/net/NetworkComponent.h"
#include "engine/net/NetworkConnection.h"
#include "game/Game.h"

// Small parts of a lobby that scenes may name.
namespace game {

// Tells all clients that the lobby has changed. Their screens follow the cards by themselves.
struct LobbyUIController final : NetworkComponent {
    void UpdateLobbyUI() {}
};

struct LobbyConstructs final : Component {
    std::vector<Ref<NetworkConnection>> players;
    int32_t maxPlayers = 8;

    void AddPlayerToLobby(NetworkConnection& client) { players.emplace_back(client); }
};

struct LobbyPlayerTabOwnership final : Component {
    int32_t playerOwnerId = 0;
};

struct LobbyManagement final : Component {};

}  // namespace game
