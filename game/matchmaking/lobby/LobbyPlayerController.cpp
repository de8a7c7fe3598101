#include "game/matchmaking/lobby/LobbyPlayerController.h"

#include "engine/base/Log.h"
#include "engine/net/Networked.h"

namespace game {

COMPONENT(LobbyPlayerController) {
    field("readyImage", &LobbyPlayerController::readyImage).Hidden();
    field("notReadyImage", &LobbyPlayerController::notReadyImage).Hidden();
}
NETWORKED(LobbyPlayerController, "LobbyPlayerController") {
    net.Variable(&LobbyPlayerController::playerName);
    net.Variable(&LobbyPlayerController::isReady, [](const LobbyPlayerController& card, bool, bool) { card.ShowReady(); });
}

void LobbyPlayerController::SetupPlayerInfo(const std::string& name) {
    if (isServer()) playerName = name;
}

void LobbyPlayerController::ToggleReady() {
    if (!isServer()) return;
    isReady = !isReady;
    Log::Information("Ready Changed {}", *isReady);
}

void LobbyPlayerController::ShowReady() const {
    if (readyImage) readyImage->Owner().SetActive(isReady);
    if (notReadyImage) notReadyImage->Owner().SetActive(!isReady);
}

}  // namespace game
