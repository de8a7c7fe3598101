#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

#include <map>

namespace game {

// The players' places on the lobby's screen, and how long their lines are.
class PlayerConnectionManager final : public NetworkComponent {
public:
    std::vector<Ref<SceneObject>> playerSlots;
    Ref<SceneObject> testLogic;               // an entry that shows at the start, for trying out a new look
    std::map<int32_t, int32_t> _playerPings;  // milliseconds, by connection; on the host

    // Puts a copy of the entry into the slot after those that are taken. Null when there is none left.
    SceneObject* AddPlayer(const std::string& playerName, int playersAlreadyAdded, const SceneObject& entry);

    // The client that owns this object answers by the command.
    void RequestPingFromPlayers();
    void CmdReportPingToServer(int32_t ping);

    void OnStart() override;
};

}  // namespace game
