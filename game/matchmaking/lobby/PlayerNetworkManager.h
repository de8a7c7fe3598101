#pragma once

#include "engine/scene/SceneObject.h"
#include "game/world/Accounts.h"

namespace engine {
class NetworkConnection;
}

namespace game {

// What each player of a hosted game becomes in the scene that is open: a card in the lobby, a figure in the game.
class PlayerNetworkManager final : public Component {
public:
    Ref<SceneObject> playerPrefab;
    Ref<SceneObject> instancePrefab;  // of the world that the figures stand in. Cards need none

    // On the host. The account counts where players are figures.
    void AddPlayer(NetworkConnection& client, const Account& account) const;
    void NoteDisconnect(const NetworkConnection& client) const;
};

}  // namespace game
