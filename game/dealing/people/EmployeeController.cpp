#include "game/dealing/people/EmployeeController.h"

#include "engine/animation/Animator.h"
#include "engine/scene/Describe.h"
#include "game/character/EventBus.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/dealing/people/NPCStateMachine.h"

namespace game {

COMPONENT(EmployeeController) {
    using T = EmployeeController;
    field("employeeUIAnimationController", &T::employeeUIAnimationController);
    field("TalkTrigger", &T::TalkTrigger).Help("Through which a player speaks to him; inactive at first");
}
COMPONENT(EmployeeUIAnimationController) {}

void EmployeeUIAnimationController::SetAnimatorOutOfStockBool(bool isOutOfStock) {
    Ref(Owner().Get<Animator>())->SetBool("Pulse", isOutOfStock);
}

void EmployeeController::OnCreate() {
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) {
        TalkTrigger->SetActive(false);
        if (Employer()) Employer()->RemoveFromContacts(Owner());
    });
}

PlayerController* EmployeeController::Employer() const {
    return EmployerPlayer ? EmployerPlayer->Get<PlayerController>() : nullptr;
}

// Conversations

void EmployeeController::TalkToPlayer(SceneObject& player) {
    const bool isAtPoint = Ref(Owner().Get<NPCStateMachine>())->currentState == NPCStateMachine::NPCState::Dealing;
    auto& talk = *Ref(Owner().Get<DialogueTrigger>());
    talk.conversation = isAtPoint ? "AskForMore" : "SummonedConvo";
    talk.actor = player;
    Dialogue::Set("Takings", dealerCash);
    talk.Use();
}

void EmployeeController::OnConversationEnd(SceneObject& player) {
    auto* boss = player.Get<PlayerController>();
    const std::string& title = Ref(Owner().Get<DialogueTrigger>())->conversation;
    if (title == "OfferToDeal" && Dialogue::GetBool("EmployeeThisStaff") && Employer()) Employer()->AddToContacts(Owner());
    if (title == "AskForMore" || title == "SummonedConvo") {
        if (boss) TakeMoreStock(*boss);
        PayThePlayer();
    }
    TalkTrigger->SetActive(false);
}

// He gets what leaves the player, at most what that one has.
void EmployeeController::TakeMoreStock(PlayerController& player) {
    const int32_t stock = std::max(player.drugs[PlayerController::Weed].Count, 0);
    const int32_t given = std::clamp(Dialogue::GetInteger("GiveMoreWeed"), 0, stock);
    if (given == 0) return;
    player.RemoveDrugs(PlayerController::Weed, given);
    RecieveDrugs(PlayerController::Weed, given);
}

// Stock and cash

void EmployeeController::RecieveDrugs(const std::string& drug, int32_t amount) {
    drugs[drug] += amount;
    employeeUIAnimationController->SetAnimatorOutOfStockBool(false);
}

bool EmployeeController::IsLowOn(const std::string& drug) const {
    constexpr int32_t LowStock = 3;
    return drugs.at(drug) <= LowStock;
}

bool EmployeeController::NeedsGoods() const {
    return Ref(Owner().Get<NPCStateMachine>())->IsAtWork() && IsLowOn(PlayerController::Weed);
}

void EmployeeController::RemoveStock(const std::string& drug) {
    if (drugs[drug] > 0) {
        CustomerPaysEmployee(PlayerController::SalePrice);
        --drugs[drug];
        const Ref<SceneObject>& point = Ref(Owner().Get<NPCStateMachine>())->employeeSellPoint;
        if (Employer() && point) Employer()->CountCorner(*point);
    }
    if (!IsLowOn(drug)) return;
    NotifyEmployer(drug);
    TalkTrigger->SetActive(true);
}

void EmployeeController::PayThePlayer() {
    if (Employer()) Employer()->RecieveCash(std::exchange(dealerCash, 0));
}

void EmployeeController::NotifyEmployer(const std::string& drugThatRanLow) {
    if (drugThatRanLow.empty()) {
        Write("I have been shot, leaving my spot");
        if (Employer()) Employer()->EmployeeHasRunAway();
    } else {
        employeeUIAnimationController->SetAnimatorOutOfStockBool(true);
        constexpr std::string_view LowOnStock = "low on stock, losing money here boss";
        Write(dealerCash > 0 ? fmt::format("{}. I got {} burning a hole in my pocket", LowOnStock, dealerCash)
                             : std::string(LowOnStock));
    }
}

void EmployeeController::Write(const std::string& message) {
    if (Employer()) Employer()->RecieveNotification(message, Owner());
}

}  // namespace game
