#include "game/matchmaking/lobby/LobbyParts.h"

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

COMPONENT(LobbyUIController) {}
NETWORKED(LobbyUIController, "LobbyUIController") { net.Call<&LobbyUIController::UpdateLobbyUI>(); }

COMPONENT(LobbyConstructs) { field("maxPlayers", &LobbyConstructs::maxPlayers); }

COMPONENT(LobbyPlayerTabOwnership) { field("playerOwnerId", &LobbyPlayerTabOwnership::playerOwnerId); }

COMPONENT(LobbyManagement) {}

// While its scene is open.
struct FrameRateLimiter : Component {
    int32_t frameRateLimit = 100;

    void OnStart() override { Application::Current().TargetFrameRate = frameRateLimit; }
    void OnDestroy() override { Application::Current().TargetFrameRate.reset(); }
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
