#pragma once

#include "engine/scene/Component.h"
#include "game/matchmaking/side/PlayerActionData.h"

namespace game {

// Reports to the master server over HTTP, which needs no open connection to it. Nobody waits for the answers.
class MasterServerMessenger final : public Component {
public:
    std::string _portAddress;  // "http://203.0.113.5:8088", which each search sets

    void NotifyMasterServerOfPlayerAction(std::string playerName, PlayerActions action, std::string serverName, int players);

    bool IsHeard() const { return isHeard_; }  // the last time
    // It has started anew since the game was registered. Says so once for each answer.
    bool HasForgottenGame() { return std::exchange(hasForgottenGame_, false); }

    void OnStart() override;

private:
    Routine SendPostRequest(std::string url, std::string body);

    bool isHeard_ = true, hasForgottenGame_ = false;
};

}  // namespace game
