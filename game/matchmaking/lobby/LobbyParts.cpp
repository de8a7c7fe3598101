// Small parts of a lobby that scenes may name.
#include "engine/net/Networked.h"
#include "engine/scene/Application.h"
#include "engine/scene/Stage.h"
#include "game/accounts/AccountManager.h"
#include "game/matchmaking/NetworkingConnectionManager.h"
#include "game/matchmaking/lobby/LobbyButtonUIController.h"
#include "game/matchmaking/lobby/PlayerNetworkManager.h"
#include "game/matchmaking/side/MasterServerMessenger.h"

namespace game {

COMPONENT(LobbyButtonUIController) {
    field("_notReady", &LobbyButtonUIController::_notReady);
    field("_ready", &LobbyButtonUIController::_ready);
    field("_currentImage", &LobbyButtonUIController::_currentImage).Hidden();
}

// Tells all clients that the lobby has changed. Their screens follow the cards by themselves.
struct LobbyUIController : NetworkComponent {
    void UpdateLobbyUI() {}
};
COMPONENT(LobbyUIController) {}
NETWORKED(LobbyUIController, "LobbyUIController") { net.Call<&LobbyUIController::UpdateLobbyUI>(); }

struct LobbyManagement : Component {};
COMPONENT(LobbyManagement) {}

struct LobbyPlayerTabOwnership : Component {
    int32_t playerOwnerId = 0;
};
COMPONENT(LobbyPlayerTabOwnership) { field("playerOwnerId", &LobbyPlayerTabOwnership::playerOwnerId); }

struct LobbyConstructs : Component {
    std::vector<Ref<NetworkConnection>> players;
    int32_t maxPlayers = 8;

    void AddPlayerToLobby(NetworkConnection& client) { players.emplace_back(client); }
};
COMPONENT(LobbyConstructs) { field("maxPlayers", &LobbyConstructs::maxPlayers); }

struct FrameRateLimiter : Component {
    int32_t frameRateLimit = 100;

    void OnStart() override { Application::Current().TargetFrameRate = frameRateLimit; }
};
COMPONENT(FrameRateLimiter) { field("frameRateLimit", &FrameRateLimiter::frameRateLimit).Range(1, 1000); }

// For test scenes: who is there.
struct TestHostLobby : Component {
    Ref<NetworkingConnectionManager> networkingConnectionManager;

    void OnStart() override { networkingConnectionManager = GetStage().FindFirst<NetworkingConnectionManager>(); }
};
COMPONENT(TestHostLobby) {}

struct TestingCommunication : Component {
    Ref<PlayerNetworkManager> _playerNetworkManager;
    Ref<NetworkingConnectionManager> _networkingConnectionManager;
    Ref<MasterServerMessenger> _masterServerMessenger;
    Ref<AccountManager> _accountManager;

    void OnStart() override {
        _playerNetworkManager = GetStage().FindFirst<PlayerNetworkManager>();
        _networkingConnectionManager = GetStage().FindFirst<NetworkingConnectionManager>();
        _masterServerMessenger = GetStage().FindFirst<MasterServerMessenger>();
        _accountManager = GetStage().FindFirst<AccountManager>();
    }
};
COMPONENT(TestingCommunication) {}

}  // namespace game
