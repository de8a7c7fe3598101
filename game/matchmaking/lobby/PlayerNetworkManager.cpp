#include "game/matchmaking/lobby/PlayerNetworkManager.h"

#include "engine/base/Log.h"
#include "engine/net/NetworkManager.h"
#include "engine/scene/Describe.h"
#include "game/matchmaking/lobby/LobbyPlayerController.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(PlayerNetworkManager) {
    field("playerPrefab", &PlayerNetworkManager::playerPrefab);
    field("instancePrefab", &PlayerNetworkManager::instancePrefab).Help("The world that players stand in. Cards need none");
}

void PlayerNetworkManager::AddPlayer(NetworkConnection& client, const Account& account) const {
    NetworkManager::Active()->playerPrefab = playerPrefab;
    if (instancePrefab) {
        Instance::Enter(client, account, "Game", instancePrefab.Get());
        return Log::Detail("Player {} has been added to the game.", client.Id());
    }
    SceneObject& card = NetworkServer::Make(*playerPrefab, /*place=*/nullptr, Zero);
    NetworkServer::AddPlayer(client, card);
    if (LobbyPlayerController* controller = card.Get<LobbyPlayerController>()) controller->SetupPlayerInfo(account.Username);
    Log::Detail("Player {} spawned in the game.", client.Id());
}

void PlayerNetworkManager::NoteDisconnect(const NetworkConnection& client) const {
    if (instancePrefab) Log::Detail("Player {} has disconnected from the game.", client.Id());
    else Log::Detail("Player {} disconnected from the server.", client.Id());
}

}  // namespace game
