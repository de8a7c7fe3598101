#include "game/dealing/corner/PlayerController.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(PlayerController) {}

void PlayerController::RecieveCash(int32_t) {}
void PlayerController::RemoveDrugs(const std::string&, int32_t) {}
void PlayerController::ReceiveDrugs(int32_t) {}
void PlayerController::GiveDrugsToEmployee(SceneObject&) {}
void PlayerController::EnterSellPoint() {}
void PlayerController::ExitSellMode(SceneObject*, bool) {}
void PlayerController::DisableInput() {}
void PlayerController::EnableInput() {}
void PlayerController::EmployeeHasRunAway() {}
void PlayerController::RecieveNotification(const std::string&, SceneObject&) {}
void PlayerController::AddToContacts(SceneObject&) {}
void PlayerController::RemoveFromContacts(SceneObject&) {}

}  // namespace game
