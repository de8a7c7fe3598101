#include "game/dealing/people/SupplierGlobalController.h"

#include "engine/scene/Describe.h"
#include "game/character/EventBus.h"
#include "game/dealing/corner/PlayerController.h"

namespace game {

COMPONENT(SupplierGlobalController) {
    field("TalkTrigger", &SupplierGlobalController::TalkTrigger).Help("Through which players speak to him");
    field("cost", &SupplierGlobalController::cost).Range(0, 1e6).Help("A player who asks has to have more than that");
}

void SupplierGlobalController::OnStart() {
    TalkTrigger->SetActive(true);
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) { TalkTrigger->SetActive(false); });
}

void SupplierGlobalController::AskForStock(SceneObject& asking) {
    player = asking;
    auto& talk = *Ref(Owner().Get<DialogueTrigger>());
    talk.conversation = "MoreFromSupplier";
    talk.actor = asking;
    talk.Use();
}

void SupplierGlobalController::OnConversationStart(SceneObject& /*other*/) {
    TalkTrigger->SetActive(false);
    const PlayerController* buyer = player ? player->Get<PlayerController>() : nullptr;
    if (!buyer) return;
    Dialogue::Set("MoneyValue", buyer->playerCash);
    Dialogue::Set("getDrugs", false);
    Dialogue::Set("CanBuyDrugs", cost < static_cast<float>(buyer->playerCash));
}

void SupplierGlobalController::OnConversationEnd(SceneObject& /*other*/) { TalkTrigger->SetActive(true); }

}  // namespace game
