#pragma once

#include "engine/net/NetworkConnection.h"
#include "engine/scene/Routine.h"
#include "game/world/Accounts.h"

#include <deque>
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

    // What players have is kept until the game ends, for those who come back. None but the player knows its code.
    Account TakeAccount(const std::string& code, const std::string& name);  // a new one for whoever hasn't been here
    void KeepAccount(const std::string& code, const NetworkConnection& client);

    Routine StartGame() const;  // takes the server and all clients to the scene "GameScene"
    void EndGame() const;

private:
    struct Leaver {
        std::string Code;
        game::Account Account;
    };
    std::vector<Ref<NetworkConnection>> _players;
    std::deque<Leaver> leavers_;  // the last one is the latest
    int32_t lastId_ = 0;          // of an account
};

}  // namespace game
