#include "game/matchmaking/lobby/LobbyPlayerController.h"

#include "engine/base/Log.h"
#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"
#include "game/matchmaking/side/MasterServerMessenger.h"

namespace game {

COMPONENT(LobbyPlayerController) {
    field("readyImage", &LobbyPlayerController::readyImage).Hidden();
    field("notReadyImage", &LobbyPlayerController::notReadyImage).Hidden();
}
NETWORKED(LobbyPlayerController, "LobbyPlayerController") {
    net.Variable(&LobbyPlayerController::playerName);
    net.Variable(&LobbyPlayerController::isReady, [](const LobbyPlayerController& card, bool, bool) { card.ShowReady(); });
    net.Variable(&LobbyPlayerController::isForgotten);
}

void LobbyPlayerController::SetupPlayerInfo(const std::string& name) {
    if (isServer()) playerName = name;
}

void LobbyPlayerController::ToggleReady() {
    if (!isServer()) return;
    isReady = !isReady;
    Log::Detail("Ready Changed {}", *isReady);
}

void LobbyPlayerController::ShowReady() const {
    if (readyImage) readyImage->Owner().SetActive(isReady);
    if (notReadyImage) notReadyImage->Owner().SetActive(!isReady);
}

void LobbyPlayerController::OnFrame() {
    if (!isServer() || !isLocalPlayer()) return;
    const auto* messenger = GetStage().FindFirst<MasterServerMessenger>();
    const bool isLost = messenger && !messenger->IsHeard();
    if (isLost != isForgotten) isForgotten = isLost;
}

}  // namespace game
