#pragma once

#include "engine/ui/Controls.h"
#include "game/matchmaking/NetworkingConnectionManager.h"

namespace game {

// What a player can do about match-making. On the account's page it adds the button that searches for a game.
class MatchMenuManager final : public Component {
public:
    void EnterLobby();
    void TestReadyUp();
    void TestSignalToDisconnect();  // ends the program, once the others know

    void OnCreate() override;
    void OnFrame() override;

private:
    void AddTo(SceneObject& page);
    static NetworkingConnectionManager& Manager() { return **NetworkingConnectionManager::Instance; }

    Ref<ui::Button> find_;
    Ref<ui::Label> waiting_, trouble_;
};

}  // namespace game
