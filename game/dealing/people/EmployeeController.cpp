#include "game/dealing/people/EmployeeController.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(EmployeeController) { field("TalkTrigger", &EmployeeController::TalkTrigger); }

void EmployeeController::TalkToPlayer(SceneObject& /*player*/) {}
void EmployeeController::RecieveDrugs(const std::string& drug, int32_t amount) { drugs[drug] += amount; }
void EmployeeController::RemoveStock(const std::string& /*drug*/) {}
void EmployeeController::CustomerPaysEmployee(int32_t cash) { dealerCash += cash; }
void EmployeeController::PayThePlayer() {}
void EmployeeController::NotifyEmployer(const std::string& /*drugThatRanLow*/) {}

}  // namespace game
