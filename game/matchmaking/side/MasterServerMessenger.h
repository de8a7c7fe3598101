#pragma once

#include "engine/net/Endpoints.h"
#include "engine/net/ServerAddress.h"
#include "engine/scene/Component.h"
#include "game/matchmaking/side/PlayerActionData.h"

namespace game {

// Reports to the master server, beside the connection by which the player plays. Nobody waits for the answers.
class MasterServerMessenger final : public Component {
public:
    std::string _portAddress;  // "http://203.0.113.5:8088", which each search sets. Empty: the reports are encrypted
    ServerAddress Master;      // that gets them then

    void NotifyMasterServerOfPlayerAction(std::string playerName, PlayerActions action, std::string serverName, int players);

    bool IsHeard() const { return isHeard_; }  // the last time
    // It has started anew since the game was registered. Says so once for each answer.
    bool HasForgottenGame() { return std::exchange(hasForgottenGame_, false); }

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;
    void Finish();  // before the program ends: sends what waits

private:
    Routine SendPostRequest(std::string url, std::string body);
    void NoteWhetherHeard(bool isHeard, const std::string& what);
    void SendWaiting();

    MessageClient line_;
    std::vector<std::string> waiting_;  // for the line
    double lastReport_ = 0;
    bool isHeard_ = true, hasForgottenGame_ = false;
};

}  // namespace game
