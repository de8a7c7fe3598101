#include "game/matchmaking/lobby/GameInstance.h"

#include "engine/base/Log.h"
#include "engine/net/NetworkManager.h"
#include "engine/scene/Describe.h"
#include "game/matchmaking/MatchMessages.h"

namespace game {

void GameInstance::AddPlayer(NetworkConnection& client) {
    _players.emplace_back(client);
    client.Send(GameStartMessage{GameId});
}

bool GameInstance::RemovePlayer(const NetworkConnection& client) {
    return std::erase_if(_players, [&](const Ref<NetworkConnection>& player) { return player == &client; }) > 0;
}

// It may outlive the game.
Routine GameInstance::StartGame() const {
    const std::string id = GameId;
    NetworkManager::Active()->ServerChangeScene("GameScene");
    co_await Seconds(1);
    Log::Detail("Game started with ID{}", id);
}

void GameInstance::EndGame() const {
    for (const Ref<NetworkConnection>& player : _players) {
        if (player) player->Send(GameEndMessage{GameId});
    }
    Log::Detail("Game ended with ID:{}", GameId);
}

// A client hears when the game begins and ends.
struct GameClient : Component {
    void OnStart() override {
        NetworkClient::Messages().Handle<GameStartMessage>(
            this, [](const GameStartMessage& message) { Log::Detail("Game started {}", message.GameID.value_or("")); });
        NetworkClient::Messages().Handle<GameEndMessage>(
            this, [](const GameEndMessage& message) { Log::Detail("Game ended {}", message.GameID.value_or("")); });
    }
};
COMPONENT(GameClient) {}

}  // namespace game
