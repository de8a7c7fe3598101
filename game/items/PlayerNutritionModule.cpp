/*
 * Counts a player's value down by one per interval on the server and shows it on the local
 * player's HUD. Its state goes to the owner alone.
 */
#include "game/items/PlayerNutritionModule.h"

#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"
#include "game/combat/UIHUD.h"

namespace game {

COMPONENT(PlayerNutritionModule) {
    field("intervalInSeconds", &PlayerNutritionModule::intervalInSeconds)
        .Range(1, 1e6)
        .Unit("s")
        .Help("In which it goes down by 1");
}
NETWORKED(PlayerNutritionModule, "PlayerNutritionModule") {
    net.Variable(&PlayerNutritionModule::value);
    net.StateToOwnerOnly();
}

void PlayerNutritionModule::OnFrame() {
    if (UIHUD* hud = UIHUD::Instance->Get(); hud && isLocalPlayer()) hud->ShowNutrition(value);
    if (!isServer() || value <= 0) return;
    timeLeft_ -= GetStage().Time.Now().Delta;
    if (timeLeft_ > 0) return;
    // Starts afresh from the full interval, so a long frame costs at most 1.
    timeLeft_ = intervalInSeconds;
    value -= 1;
}

}  // namespace game
