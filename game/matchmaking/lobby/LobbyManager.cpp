#include "game/matchmaking/lobby/LobbyManager.h"

#include "engine/base/Log.h"
#include "engine/hosting/Secrets.h"
#include "engine/net/NetworkManager.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(LobbyManager) {}

namespace {

// A random GUID: version 4 in the third group, and the variant in the fourth.
std::string NewGuid() {
    std::string digits = Secrets::RandomToken(16);
    digits[12] = '4';
    digits[16] = "89ab"[digits[16] % 4];
    for (const size_t at : {8, 13, 18, 23}) digits.insert(at, 1, '-');
    return digits;
}

}  // namespace

void LobbyManager::OnCreate() {
    if (*Instance) Destroy(this);
    else *Instance = this;
}

void LobbyManager::OnStart() {
    if (NetworkManager* manager = GetStage().FindFirst<NetworkManager>()) manager->StartServer();
}

void LobbyManager::HandleJoinRequest(const NetworkConnection& client) {
    const auto lobby = std::ranges::find_if_not(_lobbies, &LobbyInfo::IsFull);
    if (lobby == _lobbies.end()) return CreateLobby(client);
    const PlayerInfo& player = lobby->Players.emplace_back(PlayerInfo{.playerName = fmt::format("Player{}", client.Id())});
    Log::Information("Player {} joined the lobby: {}", player.playerName, lobby->lobbyId);
}

void LobbyManager::CreateLobby(const NetworkConnection& client) {
    const std::string host = fmt::format("Host {}", client.Id());
    const LobbyInfo& lobby = _lobbies.emplace_back(LobbyInfo{.lobbyId = NewGuid(), .Players = {{.playerName = host}}});
    Log::Information("A new lobby has been created {} with the host player being {}", lobby.lobbyId, host);
}

}  // namespace game
