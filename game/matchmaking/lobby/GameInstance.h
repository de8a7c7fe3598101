#pragma once

#include "engine/net/NetworkConnection.h"
#include "engine/scene/Routine.h"
#include "game/Game.h"

#include <vector>

namespace game {

// A game that has begun, on its host.
class GameInstance {
public:
    explicit GameInstance(std::string gameId) : GameId(std::move(gameId)) {}

    const std::string GameId;

    void AddPlayer(NetworkConnection& client);
    bool RemovePlayer(const NetworkConnection& client);  // false: it wasn't in it
    bool IsEmpty() const { return _players.empty(); }

    Routine StartGame() const;  // takes the server and all clients to the scene "GameScene"
    void EndGame() const;

private:
    std::vector<Ref<NetworkConnection>> _players;
};

}  // namespace game
