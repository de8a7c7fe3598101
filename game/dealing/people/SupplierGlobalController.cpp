#include "game/dealing/people/SupplierGlobalController.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(SupplierGlobalController) {
    field("TalkTrigger", &SupplierGlobalController::TalkTrigger);
    field("cost", &SupplierGlobalController::cost).Range(0, 1e6);
}

void SupplierGlobalController::AskForStock(SceneObject& /*asking*/) {}

}  // namespace game
