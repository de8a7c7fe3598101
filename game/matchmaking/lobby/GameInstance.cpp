#include "game/matchmaking/lobby/GameInstance.h"

#include "engine/base/Log.h"
#include "engine/net/NetworkManager.h"
#include "engine/scene/Describe.h"
#include "game/matchmaking/MatchMessages.h"
#include "game/matchmaking/NetworkingConnectionManager.h"
#include "game/world/NetPlayer.h"

namespace game {

void GameInstance::AddPlayer(NetworkConnection& client) {
    _players.emplace_back(client);
    client.Send(GameStartMessage{GameId});
}

bool GameInstance::RemovePlayer(const NetworkConnection& client) {
    return std::erase_if(_players, [&](const Ref<NetworkConnection>& player) { return player == &client; }) > 0;
}

Account GameInstance::TakeAccount(const std::string& code, const std::string& name) {
    Account account{.Id = lastId_ + 1};
    const auto known = code.empty() ? leavers_.end() : std::ranges::find(leavers_, code, &Leaver::Code);
    if (known != leavers_.end()) {
        account = std::move(known->Account);
        leavers_.erase(known);
    }
    lastId_ = std::max(lastId_, account.Id);
    account.Username = name;
    return account;
}

void GameInstance::KeepAccount(const std::string& code, const NetworkConnection& client) {
    constexpr size_t MostLeavers = 100;
    const SceneObject* object = NetworkServer::PlayerOf(client);
    const NetPlayer* player = object ? object->Get<NetPlayer>() : nullptr;
    if (!player || code.empty()) return;
    Account account{.Id = player->id};
    for (const AccountPart* part : object->GetAllInChildren<AccountPart>(/*includeInactive=*/true)) part->Save(account);
    leavers_.push_back({code, std::move(account)});
    if (leavers_.size() > MostLeavers) leavers_.pop_front();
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
        NetworkClient::Messages().Handle<GameEndMessage>(this, [](const GameEndMessage& message) {
            Log::Detail("Game ended {}", message.GameID.value_or(""));
            if (NetworkingConnectionManager* manager = NetworkingConnectionManager::Instance->Get()) manager->EndGame();
        });
    }
};
COMPONENT(GameClient) {}

}  // namespace game
