#include "game/dealing/people/SupplierGlobalController.h"

#include "engine/scene/Describe.h"
#include "game/character/EventBus.h"
#include "game/dealing/corner/PlayerController.h"

namespace game {

COMPONENT(SupplierGlobalController) {
    field("TalkTrigger", &SupplierGlobalController::TalkTrigger).Help("Through which players speak to him");
    field("cost", &SupplierGlobalController::cost)
        .Range(0, 1e6)
        .Help("Of a delivery. A player who asks has to have more than that");
}

void SupplierGlobalController::OnStart() {
    TalkTrigger->SetActive(true);
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) { TalkTrigger->SetActive(false); });
}

// Who refuses the first offer would have nothing to begin with, so it stands.
void SupplierGlobalController::Welcome(SceneObject& customer) {
    player = customer;
    PlayerController& buyer = *Ref(customer.Get<PlayerController>());
    const bool needsCredit = buyer.playerCash <= cost && buyer.drugs[PlayerController::Weed].Count <= 0;
    auto& talk = *Ref(Owner().Get<DialogueTrigger>());
    talk.conversation = !needsCredit ? "MoreFromSupplier" : buyer.wasSupplied ? "CreditFromSupplier" : "FirstFromSupplier";
    talk.actor = customer;
}

void SupplierGlobalController::AskForStock(SceneObject& asking) {
    Welcome(asking);
    Ref(Owner().Get<DialogueTrigger>())->Use();
}

void SupplierGlobalController::OnConversationStart(SceneObject& /*other*/) {
    TalkTrigger->SetActive(false);
    const PlayerController* buyer = player ? player->Get<PlayerController>() : nullptr;
    if (!buyer) return;
    Dialogue::Set("MoneyValue", buyer->playerCash);
    Dialogue::Set("getDrugs", false);
    Dialogue::Set("CanBuyDrugs", cost < buyer->playerCash);
}

void SupplierGlobalController::OnConversationEnd(SceneObject& /*other*/) { TalkTrigger->SetActive(true); }

}  // namespace game
