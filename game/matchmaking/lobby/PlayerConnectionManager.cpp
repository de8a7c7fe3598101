#include "game/matchmaking/lobby/PlayerConnectionManager.h"

#include "engine/base/Log.h"
#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Elements.h"

namespace game {

COMPONENT(PlayerConnectionManager) {
    field("playerSlots", &PlayerConnectionManager::playerSlots).Hidden();
    field("testLogic", &PlayerConnectionManager::testLogic).Help("An entry that shows at the start, for trying out a look");
}
NETWORKED(PlayerConnectionManager, "Brannock_Velmora.Scripts.Server_Classes.Network_Behaviour.PlayerConnectionManager") {
    net.Call<&PlayerConnectionManager::RequestPingFromPlayers>();
    net.Command<&PlayerConnectionManager::CmdReportPingToServer>();
}

void PlayerConnectionManager::OnStart() {
    if (testLogic) AddPlayer("Test player", /*playersAlreadyAdded=*/-1, *testLogic);
}

SceneObject* PlayerConnectionManager::AddPlayer(const std::string& playerName, int playersAlreadyAdded,
                                                const SceneObject& entry) {
    const auto index = static_cast<size_t>(playersAlreadyAdded + 1);
    SceneObject* slot = index < playerSlots.size() ? playerSlots[index].Get() : nullptr;
    if (!slot) return nullptr;
    if (SceneObject* searching = slot->FindChild("Searching")) searching->SetActive(false);
    SceneObject& added = GetStage().Copy(entry, slot);
    const SceneObject* area = added.FindBelow("Player_Name_Area");
    if (ui::Label* name = area ? area->GetInChildren<ui::Label>() : nullptr) name->text = playerName;
    return &added;
}

void PlayerConnectionManager::RequestPingFromPlayers() {
    const double milliseconds = NetworkClient::Messages().RoundTrip() * 1000;
    if (hasAuthority()) Send<&PlayerConnectionManager::CmdReportPingToServer>(static_cast<int32_t>(milliseconds));
}

void PlayerConnectionManager::CmdReportPingToServer(int32_t ping) {
    _playerPings[Sender().Id()] = ping;
    Log::Detail("Ping received from player {} : {}ms", Sender().Id(), ping);
}

}  // namespace game
